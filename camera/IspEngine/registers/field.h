#pragma once
// Bit fields of the ISP's registers, and the one way to read and write them. It works on anything
// with read(offset) and write(offset, value): a register image (ImageRegisters), a bank
// (RegisterBlock) and the model's bank.
//
//   inline constexpr Flag bypass = {0x2C, 0};
//   inline constexpr Field<std::int32_t> input_offset = {0x38, 0, 17};
//   set(registers, bypass.in(block)(true));
//   set(registers, width(640), height(480));      // one store: both lie in one register
//   get(registers, input_offset[colour].in(block));

#include <concepts>
#include <cstdint>
#include <type_traits>

namespace isp {

template <typename R>
concept ReadableRegisters = requires(const R& registers, std::uint32_t offset) {
    { registers.read(offset) } -> std::convertible_to<std::uint32_t>;
};

/// A field with a value, shifted into place.
struct Setting {
    std::uint32_t offset;
    std::uint32_t mask;
    std::uint32_t bits;

    constexpr std::uint32_t applied_to(std::uint32_t word) const { return (word & ~mask) | bits; }
};

/// Values are cut to the field's width. A signed type is read with its sign extended.
template <typename T = std::uint32_t>
struct Field {
    std::uint32_t offset;
    std::uint8_t shift = 0;
    std::uint8_t width = std::same_as<T, bool> ? 1 : 32;

    constexpr std::uint32_t mask() const { return ~0u >> (32 - width) << shift; }
    /// The same field of a block that begins at `base`.
    constexpr Field in(std::uint32_t base) const { return {base + offset, shift, width}; }
    /// The same field in a row of like registers.
    constexpr Field operator[](std::uint32_t index) const { return in(4 * index); }

    constexpr Setting operator()(T value) const {
        return {offset, mask(), static_cast<std::uint32_t>(value) << shift & mask()};
    }
    constexpr T of(std::uint32_t word) const {
        using Word = std::conditional_t<std::is_signed_v<T>, std::int32_t, std::uint32_t>;
        return static_cast<T>(static_cast<Word>(word << (32 - shift - width)) >> (32 - width));
    }
};
using Flag = Field<bool>;

/// Two settings of one register as one.
constexpr Setting operator|(Setting a, Setting b) {
    return {a.offset, a.mask | b.mask, b.applied_to(a.bits)};
}
/// The setting with all other bits of its register cleared.
constexpr Setting whole(Setting it) { return {it.offset, ~0u, it.bits}; }

/// A place or a size: x in the lower half of a register, y in the upper.
struct Pair {
    Field<> x, y;

    constexpr Pair(std::uint32_t offset, std::uint8_t width = 13) : Pair(offset, width, width) {}
    constexpr Pair(std::uint32_t offset, std::uint8_t x_width, std::uint8_t y_width)
        : x{offset, 0, x_width}, y{offset, 16, y_width} {}
    constexpr Pair in(std::uint32_t base) const { return {base + x.offset, x.width, y.width}; }
    constexpr Pair operator[](std::uint32_t index) const { return in(4 * index); }
    constexpr Setting operator()(std::uint32_t x_value, std::uint32_t y_value) const {
        return x(x_value) | y(y_value);
    }
};

template <ReadableRegisters R, typename T>
constexpr T get(const R& registers, Field<T> field) {
    return field.of(registers.read(field.offset));
}

/// Neighbours in the list that lie in the same register are written with one store. A register
/// that is replaced whole isn't read first.
template <ReadableRegisters R, std::same_as<Setting>... More>
constexpr void set(R&& registers, Setting first, More... more) {
    const auto store = [&](Setting it) {
        registers.write(it.offset,
                        it.mask == ~0u ? it.bits : it.applied_to(registers.read(it.offset)));
    };
    [[maybe_unused]] const auto add = [&](Setting next) {
        if (next.offset == first.offset) {
            first = first | next;
        } else {
            store(first);
            first = next;
        }
    };
    (add(more), ...);
    store(first);
}

/// One value for each register of a row. The registers are replaced whole.
template <ReadableRegisters R, typename T, typename Value>
constexpr void set_row(R&& registers, Field<T> first, const Value* values, std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i)
        set(registers, whole(first[i](static_cast<T>(values[i]))));
}
template <ReadableRegisters R, typename T>
constexpr void fill_row(R&& registers, Field<T> first, std::type_identity_t<T> value,
                        std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i)
        set(registers, whole(first[i](value)));
}
template <ReadableRegisters R, typename T, typename Value>
constexpr void get_row(const R& registers, Field<T> first, Value* values, std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i)
        values[i] = static_cast<Value>(get(registers, first[i]));
}
template <ReadableRegisters R, typename T, typename Value>
constexpr void access_row(R&& registers, Field<T> first, Value* values, std::uint32_t count,
                          bool write) {
    write ? set_row(registers, first, values, count) : get_row(registers, first, values, count);
}

} // namespace isp
