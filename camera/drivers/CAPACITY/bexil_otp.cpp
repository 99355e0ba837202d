/*
 * Turns the raw bytes of the projector's OTP into a serial number, thermistor coefficients and a
 * printed report. Byte 0, the version, picks one of two layouts, and most fields are found through
 * that layout's offsets. print_report takes the serial number and the coefficients already
 * decoded, from serial_of and thermistor_of, and reads the rest from the OTP itself. Nothing is
 * kept between calls, and odd bytes give odd text, not an error return.
 */
#include "camera/drivers/CAPACITY/bexil_otp.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/smb_request.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace bexil {

namespace {

constexpr std::uint8_t second_layout_version = 5;
constexpr std::size_t code_size = 11;

// The index is shared with Layout::parts, so a name and its offset must keep the same place in
// both lists.
constexpr const char* part_names[] = {"Fesk",  "Dravo", "Trisko", "Substrate",
                                      "Varne", "Flex",  "Lomet"};
constexpr const char* first_emitters[] = {"LHD", "LHS", "LCD", "LCS", "MHD", "MHS",
                                          "MCD", "MCS", "HHD", "HHS", "HCD", "HCS"};
constexpr const char* second_emitters[] = {"LHD", "LCD", "HHD", "HCD"};

// Twelve emitter records of 8 bytes from 0x3C end at 0x9C, short of the dead emitters at 0xA0.
constexpr Layout first_layout = {.size = 216,
                                 .parts = {0x03, 0x10, 0x08, 0x18, 0x19, 0x1A, 0x1B},
                                 .configuration = 0x1C,
                                 .serial = 0x27,
                                 .thermistor = 0x34,
                                 .emitters = 0x3C,
                                 .deadEmitters = 0xA0,
                                 .emitterNames = first_emitters};
constexpr Layout second_layout = {.size = 192,
                                  .parts = {0x03, 0x05, 0x04, 0x06, 0x07, 0x08, 0x09},
                                  .configuration = 0x0B,
                                  .serial = 0x2E,
                                  .thermistor = 0x40,
                                  .emitters = 0x50,
                                  .deadEmitters = 0x48,
                                  .emitterNames = second_emitters};

/// Most significant first. A first digit that is too large becomes a question mark.
template <std::size_t digits>
std::array<char, digits + 1> base34_digits(std::uint32_t value) {
    constexpr char alphabet[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
    constexpr std::uint32_t base = sizeof(alphabet) - 1;
    std::array<char, digits + 1> text = {};
    // Fills from the last digit back: 35 in four digits gives "0011". The index is tested before
    // it is lowered, so the unsigned count ends after 0.
    for (std::size_t i = digits; i-- > 0; value /= base)
        text[i] = alphabet[value % base];
    // What is left didn't fit. Four digits hold up to 1336335, and three bytes can say more.
    if (value != 0) text[0] = '?';
    return text;
}

void print_fol_number(const Otp& otp, int debugLevel) {
    constexpr std::size_t station = 0x3D;
    if (otp[0] < second_layout_version) {
        const std::uint32_t value = otp[0xAA] << 16 | otp[0xAB] << 8 | otp[0xAC];
        CLogger::Print("[BEXIL] - FOL Number: %03x%02x%02x%sABCDEF\n", otp[0x07], otp[0xA8],
                       otp[0xA9], base34_digits<4>(value).data());
    } else if (otp[0] == second_layout_version) {
        const std::uint32_t mask = (otp[0x16] & 0x1F) << 8 | otp[0x17];
        CLogger::Print("[BEXIL] - FOL Number: %03x%02x%02x%sABCDE\n", otp[station], otp[0x14],
                       otp[0x15], base34_digits<5>((otp[0x18] << 8 | otp[0x19]) & mask).data());
    } else {
        // The text is a temporary that lives until Print has returned, so its pointer holds just
        // long enough.
        CLogger::Print("[BEXIL] - FOL Number: %s\n",
                       base34(&otp[0x14], "[BEXIL] folVal incorrect! %s\n", debugLevel).data());
        CLogger::Print("[BEXIL] - Station ID: %03x\n", otp[station]);
    }
}

/// Each nibble is a decimal digit.
void print_emitter(const char* name, const std::uint8_t* r) {
    // 0x45 becomes 45. Nibbles above 9 aren't refused: 0xFF becomes 165.
    const auto two = [](std::uint8_t byte) { return 10 * (byte >> 4) + (byte & 15); };
    // The wavelength's leading 9 is fixed in the text: 0x40 and 0x25 print 940.25 nm. The last
    // value has one digit before the point and three after: 0x12 and 0x34 print 1.234 nm.
    CLogger::Print(
        "[BEXIL] - %s:  PTOT %04d mW, CWL 9%02d.%02d nm, TEMP %02d.%02d C, SPW %01d.%03d nm\n",
        name, 100 * two(r[6]) + two(r[7]), two(r[0]), two(r[1]), two(r[4]), two(r[5]), r[2] >> 4,
        100 * (r[2] & 15) + two(r[3]));
}

} // namespace

const Layout& layout_of(const Otp& otp) {
    // Versions above 5 are read like 5. The result is one of two constants, so the reference stays
    // valid and its address tells the layouts apart.
    return otp[0] < second_layout_version ? first_layout : second_layout;
}

Serial base34(const std::uint8_t* code, const char* warning, int debugLevel) {
    Serial text = {};
    // The warning is a format string with one %s. Null keeps a failed check silent; the text comes
    // back either way.
    if (!Base34SNString(code, text.data(), text.size()) && warning != nullptr)
        PELLUM_WARNING(debugLevel, warning, HexText({code, code_size}).c_str());
    // Ends the text whatever was written, so printing it with %s stops after 17 characters at
    // most.
    text.back() = '\0';
    return text;
}

Serial serial_of(const Otp& otp) { return base34(&otp[layout_of(otp).serial], nullptr, 0); }

/// Each has a sign, a mantissa that stands for a number below ten, and a negative exponent.
Thermistor thermistor_of(const Otp& otp, int debugLevel) {
    const std::uint8_t* const bytes = &otp[layout_of(otp).thermistor];
    const int exponents[] = {bytes[6] >> 4, bytes[6] & 15, bytes[7] >> 4};
    Thermistor ntc;
    for (std::size_t k = 0; k < ntc.size(); ++k) {
        const int sign = (bytes[2 * k] & 0x80) != 0 ? 1 : -1;
        // Fourteen bits; the lowest bit of the pair is dropped. 0x84 0xD2 is positive, as its top
        // bit is set, and gives 4 * 128 + 105 = 617, which the loop makes 6.17. With exponent 3
        // the result is 0.00617.
        auto mantissa = static_cast<float>((bytes[2 * k] & 0x7F) << 7 | bytes[2 * k + 1] >> 1);
        // Four rounds at most, since 16383 is the largest mantissa. Zero stays zero.
        while (mantissa >= 10)
            mantissa /= 10;
        PELLUM_MESSAGE(debugLevel, "l 0: %d %f %d\n", sign, mantissa, exponents[k]);
        ntc[k] = static_cast<float>(sign * double{mantissa} / std::pow(10.0, exponents[k]));
    }
    return ntc;
}

void print_report(const Otp& otp, const Serial& serial, const Thermistor& ntc, int debugLevel) {
    const Layout& layout = layout_of(otp);
    CLogger::Print("[BEXIL] - version %x, Integrator %02x, Plat %02x\n", otp[0], otp[2] >> 3,
                   otp[2] & 7);
    for (std::size_t i = 0; i < layout.parts.size(); ++i) {
        const char* const name = part_names[i];
        // Three bits, three bits and two bits: 0x4D is vendor 2, version 3, variant 1.
        const std::uint8_t part = otp[layout.parts[i]];
        CLogger::Print("[BEXIL] - %s vendor %02x, %s version %02x, %s variant %02x\n", name,
                       part >> 5, name, part >> 2 & 7, name, part & 3);
    }
    print_fol_number(otp, debugLevel);
    CLogger::Print("[BEXIL] - Serial Number: %s\n", serial.data());

    const std::uint8_t* const name = &otp[layout.configuration];
    // 1 prints as A, 2 as B, and 0 as a space.
    if (const std::uint8_t letter = otp[0x25]; &layout == &first_layout)
        CLogger::Print("[BEXIL] - Config Name: C%02x%02x%c\n", name[0], name[1],
                       letter == 0 ? ' ' : 0x40 + letter);
    else
        CLogger::Print("[BEXIL] - Config Name: C%02x%02x\n", name[0], name[1]);

    const std::uint8_t* const dead = &otp[layout.deadEmitters];
    CLogger::Print("[BEXIL] - Dead Emitter Sparse: %02x, %02x, %02x\n", dead[0], dead[1], dead[2]);
    CLogger::Print("[BEXIL] - Dead Emitter Dense:  %02x, %02x, %02x\n", dead[3], dead[4], dead[5]);
    CLogger::Print("[BEXIL] - NTC Calibration:  a %.12f, b %.12f, c %.12f\n", ntc[0], ntc[1],
                   ntc[2]);
    // The names set the count of records: twelve in the first layout, four in the second.
    for (std::size_t i = 0; i < layout.emitterNames.size(); ++i)
        print_emitter(layout.emitterNames[i], &otp[layout.emitters + 8 * i]);
}

} // namespace bexil
