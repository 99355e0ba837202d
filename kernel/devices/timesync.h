#pragma once
// Carries the time and the next deadline over a loss of power.

#include "kernel/devices/device.h"

#include <cstdint>

struct kor_timesync : kor_device {
    constexpr kor_timesync();

    enum class Mode : std::uint32_t {
        copy,            ///< the local time is the source's
        keep_difference, ///< the local time runs beside the source's
    };

    kor_device* source = nullptr;     ///< a timebase that runs on while the core sleeps
    kor_device* wake_timer = nullptr; ///< a decrementer that does
    Mode mode = Mode::copy;
    kor_device* timebase = nullptr;    ///< null: the kernel's
    kor_device* decrementer = nullptr; ///< null: the kernel's
    std::uint64_t hibernated_at = 0;
    std::uint64_t next_deadline = 0; ///< 0: none
    std::uint64_t local_reference = 0, source_reference = 0;
};
extern kor_timesync KOR_dev_timesync_0;
