#pragma once
// The time-of-flight sensor's self tests: lists of register fields. One test measures the
// linearity (DNL) in four phases, whose frames are also described to the host.

#include "camera/common/HeapArray.h"

#include <cstdint>
#include <span>

namespace tof {

/// Callers bring lists of these, too.
struct SelfTestEntry {
    constexpr SelfTestEntry() = default;
    constexpr SelfTestEntry(std::uint16_t at, std::uint8_t bits, std::uint8_t first,
                            std::uint8_t content)
        : reg(at), width(bits), lowest(first), value(content) {}

    std::uint16_t reg = 0;
    std::uint8_t width = 0; ///< bits; 8: the whole register
    std::uint8_t reserved0 = 0;
    std::uint8_t lowest = 0;
    std::uint8_t reserved1 = 0;
    std::uint16_t value = 0;

    constexpr std::uint8_t over(std::uint8_t before) const {
        if (width >= 8) return static_cast<std::uint8_t>(value);
        const int mask = ((1 << width) - 1) << lowest;
        return static_cast<std::uint8_t>((before & ~mask) | (value << lowest & mask));
    }
};

static_assert(sizeof(SelfTestEntry) == 8);

inline constexpr unsigned dnl_phases = 4, dnl_variants = 3;
inline constexpr std::size_t dnl_frame_size = 2048;

/// One of the phases, in one of the test's variants.
class DnlPhase {
  public:
    static constexpr std::size_t length = 75;

    DnlPhase(unsigned phase, unsigned variant);
    std::span<const SelfTestEntry> entries() const { return entries_; }
    /// The configuration of a frame that does the same.
    void Describe(std::span<std::uint8_t> frame) const;

  private:
    std::uint8_t ValueOf(std::uint16_t reg, std::uint8_t width, std::uint8_t lowest) const;

    SelfTestEntry entries_[length];
};

extern const std::span<const SelfTestEntry> self_test_access, burn_in_clock, burn_in;

} // namespace tof
