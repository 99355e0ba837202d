#include "camera/common/SysUtil.h"

#include "arch/big_endian.h"
#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/memory/stored_data.h"

#include <algorithm>
#include <string_view>

// --- pixels --------------------------------------------------------------------------------------

std::uint32_t BayerFirstPixelConvert(eFEFirstPixelType type) {
    PELLUM_CHECK_TEXT(ASSERT, "false", type <= FE_FIRST_PIXEL_GB);
    return type ^ 1; // the hardware starts each row of the pattern with its other pixel
}

std::uint32_t RawPixelCountGet(eFEPixelFormat format) {
    if (format == FE_PIXEL_FORMAT_RAW16) return 16;
    PELLUM_CHECK_TEXT(ASSERT, "false", format <= FE_PIXEL_FORMAT_RAW14);
    return 8 + 2 * format;
}

std::uint32_t DMAPixelCountGet(eDMAPixelFormat format) {
    if (format <= DMA_PIXEL_FORMAT_RAW16) return 8 + 2 * format;
    PELLUM_CHECK_TEXT(ASSERT, "false",
                      format >= DMA_PIXEL_FORMAT_YCC4228_1PLANE &&
                          format <= DMA_PIXEL_FORMAT_YCC42010_2PLANE);
    return format % 2 == 0 ? 8 : 10; // they take turns
}

std::uint32_t RawStoredBitsGet(eFEPixelFormat format, eFEPixelPackType packType) {
    const std::uint32_t bits = RawPixelCountGet(format);
    return packType == FE_PIXEL_PACKED ? bits : arch::round_up(bits, 8);
}

std::uint64_t RawImageBufferSizeGet(std::uint64_t width, std::uint64_t height,
                                    eFEPixelFormat format, eFEPixelPackType packType) {
    constexpr std::size_t row_alignment = 64;
    const std::uint64_t row = (RawStoredBitsGet(format, packType) * width + 7) / 8;
    return arch::round_up(row, row_alignment) * height;
}

std::uint32_t GetSensorConfigMode(std::uint16_t a, std::uint16_t b, std::uint8_t binning, bool hdr,
                                  bool nonQuadra, bool) {
    constexpr std::uint32_t plain = 0, high_dynamic_range = 10, non_quadra = 11, other = 12;
    if (hdr) return high_dynamic_range;
    if (nonQuadra) return non_quadra;
    if (a == 0 && b == 0) return plain;
    // Each factor has three rows: both directions, the first alone, the second alone.
    const std::uint32_t first_row = binning == 2 ? 1 : binning == 1 ? 4 : binning == 4 ? 7 : other;
    if (first_row == other || a > 1 || b > 1) return other;
    return first_row + (a == b ? 0 : a == 1 ? 1 : 2);
}

// --- texts ---------------------------------------------------------------------------------------

namespace {

/// Above every base for what isn't a digit.
std::uint32_t digit_of(char c) {
    if (c >= '0' && c <= '9') return static_cast<std::uint32_t>(c - '0');
    const char lower = static_cast<char>(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? static_cast<std::uint32_t>(lower - 'a' + 10) : ~0u;
}

constexpr std::string_view alphabet = base34_digits;
constexpr std::size_t serial_length = 17;

/// The first symbol gets all that is left of a number, which may be too much.
void write_symbols(std::uint32_t value, char* text, std::size_t count) {
    for (std::size_t i = count - 1; i > 0; --i, value /= alphabet.size())
        text[i] = alphabet[value % alphabet.size()];
    text[0] = value < alphabet.size() ? alphabet[value] : '?';
}

/// The check character makes the weighted sum a multiple of the base.
bool checks(std::string_view serial) {
    std::size_t sum = 0;
    for (std::size_t i = 0; i < serial.size(); ++i) {
        const std::size_t value = alphabet.find(serial[i]);
        if (value == alphabet.npos) return false;
        sum += i % 2 == 1 ? 3 * value : value;
    }
    return sum % alphabet.size() == 0;
}

} // namespace

std::int32_t NewAtoi(const char* text) {
    const bool negative = *text == '-';
    while (*text == '+' || *text == '-')
        ++text;
    const bool hexadecimal = text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    const std::uint32_t base = hexadecimal ? 16 : 10;
    std::uint32_t value = 0;
    for (text += hexadecimal ? 2 : 0; digit_of(*text) < base; ++text)
        value = value * base + digit_of(*text);
    return static_cast<std::int32_t>(negative ? 0 - value : value);
}

bool Base34SNString(const std::uint8_t* pCode, char* pSN, std::int32_t size) {
    PELLUM_CHECK(ASSERT, pCode && pSN && (size > 17));
    std::fill_n(pSN, size, '\0');
    constexpr struct { std::size_t bytes, symbols; } fields[] = {{4, 6}, {3, 5}, {4, 6}};
    char* text = pSN;
    for (const auto [bytes, symbols] : fields) {
        write_symbols(arch::big_endian({pCode, bytes}), text, symbols);
        pCode += bytes;
        text += symbols;
    }
    return checks({pSN, serial_length});
}
