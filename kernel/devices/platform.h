#pragma once
// The hardware around the core, as an image's record describes it.

#include <cstddef>
#include <cstdint>
#include <span>

struct kor_device;

/// A device that the wrapper starts.
struct kor_platform_device {
    enum class Sleep : std::uint8_t {
        by_itself,            ///< follows the power state in a way of its own
        when_context_is_lost, ///< is told when its registers lose their values
        always,
    };
    kor_device* device;
    std::uint32_t offset = 0; ///< of its register window in the wrapper
    std::uint32_t size = 0;   ///< 0: it has no registers there
    Sleep sleep = Sleep::by_itself;

    constexpr bool is_in_step(bool context_is_lost) const {
        return sleep == Sleep::always || (sleep == Sleep::when_context_is_lost && context_is_lost);
    }
};

/// What most wrappers hold, in the order in which it starts.
extern const kor_platform_device _kor_standard_devices[7];
inline constexpr std::span<const kor_platform_device> kor_standard_devices = _kor_standard_devices;

struct kor_platform {
    std::uint64_t wrapper = 0x236400000;
    std::uint32_t wrapper_size = 0x5c000;
    std::uint64_t core = 0x236000000;
    std::span<const kor_platform_device> devices{};
    /// Hears how little power the core may need from now on: 0 none, 2 its registers'.
    void (*set_minimum_power_state)(std::uint32_t state) = nullptr;
};
