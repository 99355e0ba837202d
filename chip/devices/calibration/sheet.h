#pragma once
// The pen with which a factory writes numbers into a block of a module's memory.

#include <cstdint>
#include <functional>
#include <ranges>
#include <span>
#include <type_traits>

namespace chip::calibration {

/// How a number is stored: its value is `base` + `scale` times what the bytes say.
struct Code {
    enum Form { natural, integer, real, sign_and_magnitude };

    Form form;
    unsigned bytes;
    bool high_first = false;
    double scale = 1, base = 0;
    unsigned whole_bits = 0; ///< of sign_and_magnitude

    /// The nearest number that the bytes can hold.
    std::uint64_t encode(double value) const;
    double decode(std::uint64_t bits) const;
};

inline constexpr Code u8{Code::natural, 1}, u16{Code::natural, 2}, i16{Code::integer, 2};
inline constexpr Code u16be{Code::natural, 2, true}, u24be{Code::natural, 3, true};
inline constexpr Code u32be{Code::natural, 4, true};
inline constexpr Code f16{Code::real, 2}, f24{Code::real, 3}, f32{Code::real, 4},
    f64{Code::real, 8};

constexpr Code scaled(Code code, double scale, double base = 0) {
    code.scale = scale;
    code.base = base;
    return code;
}

/// Every field that is written is left as the bytes hold it, so that a description tells afterwards
/// exactly what a reader must find. A field is a number or a range of numbers.
class Sheet {
  public:
    /// Gives the values in place of the fields.
    using Inventor = std::function<double(const Code&)>;

    Sheet(std::span<std::uint8_t> bytes, const Inventor& inventor)
        : bytes_(bytes), inventor_(inventor) {}

    Sheet from(std::size_t at) const { return {bytes_.subspan(at), inventor_}; }
    std::uint8_t& operator[](std::size_t at) const { return bytes_[at]; }
    std::span<std::uint8_t> part(std::size_t at, std::size_t size) const {
        return bytes_.subspan(at, size);
    }

    /// Writes the fields one behind the other.
    void put(std::size_t at, const Code& code, auto&&... fields) const {
        (each(fields,
              [&](auto& number) {
                  store(at, code, inventor_ ? inventor_(code) : static_cast<double>(number));
                  also(at, code, number);
                  at += code.bytes;
              }),
         ...);
    }
    /// For a number that isn't the module's own, such as a revision or an offset.
    void set(std::size_t at, const Code& code, double value) const { store(at, code, value); }
    /// For fields that have no bytes of their own: each gets the number that stands there.
    void also(std::size_t at, const Code& code, auto&... numbers) const {
        ((numbers = narrowed<std::remove_reference_t<decltype(numbers)>>(load(at, code))), ...);
    }

  private:
    static void each(auto& field, auto visit) {
        if constexpr (std::ranges::range<decltype(field)>)
            for (auto& number : field)
                visit(number);
        else
            visit(field);
    }
    template <typename Number>
    static Number narrowed(double value) {
        if constexpr (std::is_integral_v<Number>)
            return static_cast<Number>(static_cast<std::int64_t>(value));
        else
            return static_cast<Number>(value);
    }

    void store(std::size_t at, const Code& code, double value) const;
    double load(std::size_t at, const Code& code) const;

    std::span<std::uint8_t> bytes_;
    const Inventor& inventor_;
};

/// So many of an array's elements, from one of them on.
template <typename Number>
std::span<Number> some(Number* array, std::size_t count, std::size_t first = 0) {
    return {array + first, count};
}

} // namespace chip::calibration
