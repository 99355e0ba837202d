#pragma once
// Small things that all of the controller uses.

#include "camera/records/channels.h"
#include "pellum/check.h"

#include <cstdint>
#include <source_location>

namespace camera {

/// For calls that only a fault of the firmware itself can fail.
inline void must(int rc, std::source_location where = std::source_location::current()) {
    if (rc != 0) [[unlikely]]
        pellum::check_failed(pellum::Check::ASSERT, where.file_name(), where.line(), "rc == 0");
}

/// 0 for a divisor of 0: sizes and rates are 0 until a configuration is selected.
template <typename T, typename Divisor>
constexpr auto quotient(T dividend, Divisor divisor) -> decltype(dividend / divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

constexpr bool has_channel(std::uint32_t mask, std::uint64_t channel) {
    return (mask >> channel & 1) != 0;
}

constexpr bool is_rear(std::uint64_t channel) {
    return channel == WIDE_CAM_CH || channel == TELE_CAM_CH;
}

} // namespace camera
