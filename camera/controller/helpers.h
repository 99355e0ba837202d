#pragma once
// Small things that all of the controller uses.

#include "camera/records/channels.h"
#include "pellum/objects/CLogger.h"

#include <cstdint>
#include <source_location>

namespace camera {

/// How many settings no filter has taken.
inline std::uint32_t lost_settings = 0;

/// For settings that their filter takes unless it is full: a sensor that falls silent, for one,
/// lets them pile up. The rest goes on without the lost one, and the host's command fails.
inline void must(int rc, std::source_location where = std::source_location::current()) {
    if (rc == 0) [[likely]]
        return;
    ++lost_settings;
    CLogger::Error("ERR: ", where.file_name(), where.line(), "a setting is lost");
}

/// Tells whether a setting has been lost since its own beginning.
class SettingsWatch {
  public:
    bool HasLost() const { return lost_settings != before_; }

  private:
    std::uint32_t before_ = lost_settings;
};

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

inline constexpr std::uint32_t front_cameras = 1 << RGB_CAM_CH | 1 << IR_CAM_CH;

/// The camera itself and the other one whose frames are counted with its own.
constexpr std::uint32_t pair_of(std::uint64_t channel) {
    return is_rear(channel) ? ~front_cameras : front_cameras;
}

} // namespace camera
