/*
 * Holds the self tests as tables of register fields and builds the list for one DNL phase. A
 * DnlPhase fills its 75 entries in the constructor; Describe then looks values up in them, so the
 * host's frame follows from the same list as the register writes. frame_places decides which field
 * lands in which byte.
 */
#include "camera/drivers/SENSOR/IMX590/SelfTest.h"

#include <algorithm>
#include <array>

namespace tof {

namespace {

constexpr SelfTestEntry access_entries[] = {{0x30EB, 4, 0, 5},   {0x30EB, 4, 0, 12},
                                            {0x300A, 8, 0, 255}, {0x300B, 8, 0, 255},
                                            {0x30EB, 4, 0, 5},   {0x30EB, 4, 0, 9}};
// Both entries go to one register: bits 0 to 6 become 80 and bit 7 becomes 1, which
// SelfTestEntry::over combines to 0xD0.
constexpr SelfTestEntry clock_entries[] = {{0x5E88, 7, 0, 80}, {0x5E88, 1, 7, 1}};

// PLACEHOLDER: between the first and the last entries of both tests the vendor's are missing. These
// write zeros to registers from 0xE200 on.
constexpr std::uint16_t first_filler = 0xE200;
constexpr SelfTestEntry filler(std::size_t i) {
    return {static_cast<std::uint16_t>(first_filler + i), 8, 0, 0};
}
constexpr auto burn_in_entries = [] {
    std::array<SelfTestEntry, 13> list = {
        {{0x0939, 5, 0, 1}, {0x093A, 8, 0, 33}, {0x093B, 8, 0, 16}}};
    for (std::size_t i = 3; i < 10; ++i)
        list[i] = filler(i);
    list[10] = {0x492C, 3, 0, 3};
    list[11] = {0x492C, 1, 4, 1};
    list[12] = {0x5EC3, 1, 0, 1};
    return list;
}();

// The field serves as a search key: register, width and lowest bit must all equal those of an
// entry in the phase's list, or the value counts as 0.
struct FramePlace {
    std::uint16_t byte;
    SelfTestEntry field; ///< without a value
    std::uint8_t shift = 0;
};
constexpr FramePlace frame_places[] = {
    {4, {0x0301, 8, 0, 0}},    {5, {0x0300, 8, 0, 0}},    {1596, {0x093B, 8, 0, 0}},
    {1597, {0x093A, 8, 0, 0}}, {1598, {0x0939, 6, 0, 0}}, {1600, {0x093F, 8, 0, 0}},
    {1601, {0x093E, 8, 0, 0}}, {1602, {0x093D, 6, 0, 0}}, {1618, {0x094F, 8, 0, 0}},
    {1619, {0x094E, 2, 0, 0}}, {1620, {0x0950, 4, 0, 0}}, {1620, {0x0950, 4, 4, 0}, 4},
    {1622, {0x0952, 5, 0, 0}}, {1623, {0x0953, 5, 0, 0}}, {1642, {0x0131, 8, 0, 0}}};

} // namespace

const std::span<const SelfTestEntry> self_test_access = access_entries,
                                     burn_in_clock = clock_entries, burn_in = burn_in_entries;

// The variant must be below dnl_variants, since it indexes the nibbles; the phase is cut to eight
// bits.
DnlPhase::DnlPhase(unsigned phase, unsigned variant) {
    constexpr std::uint8_t nibbles[dnl_variants][2] = {{13, 1}, {2, 1}, {1, 3}}; // high, low
    const SelfTestEntry first[] = {{0xA598, 3, 0, 3},
                                   {0xD299, 8, 0, 0},
                                   {0x5E88, 7, 0, 0x74},
                                   {0x5E88, 1, 7, 1},
                                   {0x0300, 8, 0, 0},
                                   {0x0301, 8, 0, static_cast<std::uint8_t>(phase)},
                                   {0x0950, 4, 4, nibbles[variant][0]},
                                   {0x0950, 4, 0, nibbles[variant][1]}};
    constexpr SelfTestEntry last[] = {{0x0280, 1, 0, 0}, {0x0284, 1, 0, 0}, {0xA598, 3, 0, 0}};
    for (std::size_t i = 0; i < length; ++i)
        entries_[i] = filler(i);
    // The fillers went in first, and these now overwrite both ends: entries 0 to 7 and 72 to 74.
    std::ranges::copy(first, entries_);
    std::ranges::copy(last, std::end(entries_) - std::size(last));
}

std::uint8_t DnlPhase::ValueOf(std::uint16_t reg, std::uint8_t width, std::uint8_t lowest) const {
    const auto* const found = std::ranges::find_if(entries_, [&](const SelfTestEntry& it) {
        return it.reg == reg && it.width == width && it.lowest == lowest;
    });
    return found != std::end(entries_) ? found->value : 0;
}

// The frame needs at least 1643 bytes, as the last place is 1642. It is cleared first because
// values are ORed in, which lets the two halves of 0x0950 share byte 1620: variant 1 gives 1 | 2
// << 4 = 0x21.
void DnlPhase::Describe(std::span<std::uint8_t> frame) const {
    std::ranges::fill(frame, 0);
    for (const FramePlace& it : frame_places)
        frame[it.byte] |= ValueOf(it.field.reg, it.field.width, it.field.lowest) << it.shift;
}

} // namespace tof
