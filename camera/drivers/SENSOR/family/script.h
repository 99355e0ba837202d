#pragma once
// Fixed sequences of register writes, as data.

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>

namespace imx {

/// A value for `size` consecutive registers, high byte first. Without a size it is a pause of
/// `value` kernel ticks.
struct Write {
    constexpr Write(std::integral auto to, std::integral auto what, unsigned bytes = 1)
        : address(static_cast<std::uint16_t>(to)), size(static_cast<std::uint8_t>(bytes)),
          value(static_cast<std::uint32_t>(what)) {}

    constexpr std::uint8_t byte(unsigned i) const {
        return static_cast<std::uint8_t>(value >> 8 * (size - 1 - i));
    }

    std::uint16_t address;
    std::uint8_t size;
    std::uint32_t value;
};

constexpr Write word(unsigned address, std::integral auto value) { return {address, value, 2}; }
constexpr Write triple(unsigned address, std::integral auto value) { return {address, value, 3}; }
constexpr Write pause(unsigned ticks) { return {0, ticks, 0}; }

/// A place for a value: `field(value)` is the write.
struct Field {
    std::uint16_t address;
    std::uint8_t size = 1;

    constexpr Write operator()(std::integral auto value) const { return {address, value, size}; }
};

/// An array of writes or, as an argument, a list of them in braces.
struct Script : std::span<const Write> {
    using span::span;
    constexpr Script(std::initializer_list<Write> writes) : span(writes.begin(), writes.size()) {}
};

// What all these chips have in the same place.
inline constexpr Field model_id{0x0000, 2}, revision_byte{0x0002}, es_revision{0x0008};
inline constexpr Field mode_select{0x0100}, software_reset{0x0103};
inline constexpr Field test_pattern{0x0600, 2};
// The module's memory is read a page at a time.
inline constexpr Field nvm_start{0x3200}, nvm_status{0x3201}, nvm_page{0x3202};
inline constexpr unsigned nvm_window = 0x3204, nvm_page_size = 64;

/// Opens the manufacturer's registers after a reset.
inline constexpr Write access_sequence[] = {
    {0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF}, {0x300B, 0xFF}};
/// Follows it where a second level has to be opened.
inline constexpr Write second_access_sequence[] = {{0x30EB, 0x05}, {0x30EB, 0x09}};

} // namespace imx
