#pragma once
// The interrupt controller in the wrapper of a coprocessor core. Reading its event register hands
// out the next interrupt and masks that line until its mask is cleared.

#include "kernel/containers/hash.h"
#include "kernel/devices/device.h"

#include <array>
#include <cstdint>

/// What serves an interrupt. Its address in the handler table has bit 0 set when firmware may
/// trigger the line.
struct kor_interrupt_record {
    void (*handler)(void* argument);
    void* argument;
};

struct dev_wisp_icu : kor_device {
    constexpr dev_wisp_icu();

    std::array<kor_hash_table::bucket, 19> buckets{};
    kor_hash_table handlers;
    std::uint32_t current;     ///< the identifier being served
    bool unmask_after = false; ///< the line being served is to go on
    std::array<std::uint32_t, 4> saved_masks{};
    std::array<std::uint32_t, 2> saved_local_masks{}; ///< the timers'
};
extern dev_wisp_icu _kor_wrapper_icu;
