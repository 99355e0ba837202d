#pragma once
// The control block of a coprocessor's core. Its settings are lost in deep sleep, so the device
// remembers them.

#include "arch/tag.h"
#include "kernel/devices/device.h"
#include "kernel/sync/lock.h"

#include <cstdint>

struct dev_wisp_v2 : kor_device {
    constexpr dev_wisp_v2();

    kor_lock lock{}; ///< guards the control register
    std::uint64_t control = 0;
    std::uint32_t setting_a = 0;
    std::uint32_t setting_b = 0;
    std::uint64_t kind_setting = 0;
    std::uint32_t crashlog_tag = arch::tag("CwsC"); ///< an image may name its section otherwise
};
extern dev_wisp_v2 KOR_dev_wisp;
extern kor_device* const KOR_DEV_WISP;

namespace kor_core {
/// All ones count as 0.
using set_control = kor_slot<3, void(std::uint64_t value)>;
using get_control = kor_slot<4, std::uint64_t()>;
using set_setting_b = kor_slot<5, void(std::uint32_t value)>;
using get_setting_b = kor_slot<6, std::uint32_t()>;
using set_setting_a = kor_slot<7, void(std::uint32_t value)>;
using get_setting_a = kor_slot<8, std::uint32_t()>;
/// A bit that only some kinds of processors have; the others answer with their kind.
using set_kind_setting = kor_slot<9, std::uint64_t(std::uint64_t value)>;
using get_kind_setting = kor_slot<10, std::uint64_t()>;
/// Six words for crash reports.
inline constexpr std::size_t status_words = 6;
using status = kor_slot<11, void(std::uint64_t* words)>;
} // namespace kor_core
