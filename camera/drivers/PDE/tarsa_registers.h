#pragma once
// The depth engine's register window, as an image in memory: no value is made in the window itself.

#include "arch/field.h"
#include "arch/saturate.h"

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

/// The window's blocks, and the registers that several rooms speak of.
enum TarsaRegister : std::uint32_t {
    TARSA_READ_SIZE_0 = 0x000B0, ///< what the read channels bring: height, width
    TARSA_READ_SIZE_1 = 0x000C4,
    TARSA_SCALER_0 = 0x01000, ///< a scaler for each picture,
    TARSA_SCALER_1 = 0x02000,
    TARSA_FILTER_0 = 0x01800, ///< and a filter behind it
    TARSA_FILTER_1 = 0x02800,
    TARSA_UNITS = 0x04000, ///< ten, each 0x800 bytes
    TARSA_PSB = 0x08000,   ///< one of them counts matches by their distance
    TARSA_PSB_DEPTH_BIN_0 = 0x08050,
    TARSA_RG = 0x09000, ///< matches the pictures
    TARSA_RG_ROI_X = 0x090B0,
    TARSA_RG_ROI_Y = 0x090B4,
    TARSA_RG_SIZE = 0x090B8,
    TARSA_SHIFT = 0x090CC,      ///< of the secondary picture: x, y
    TARSA_PREDICTION = 0x0A000, ///< where a match may lie
    TARSA_DSC = 0x10000,        ///< takes the lenses' distortion out of matches
    TARSA_GMS = 0x15000,        ///< collects matches
    TARSA_DXC = 0x16000,        ///< makes normalised disparities of them
    TARSA_RGS_0 = 0x17000,      ///< carries these to an output's pixels
    TARSA_RGS_1 = 0x19000,
    TARSA_WRITE_ENABLES = 0x1A000,
    TARSA_S2D = 0x1B034,            ///< makes distances of them
    TARSA_READ_CHANNELS = 0x1E040,  ///< each 0x28 bytes
    TARSA_WRITE_CHANNELS = 0x1F040, ///< each 0x30 bytes
};

/// A whole register, as CDeviceDriver loads lists of them.
struct TarsaWord {
    std::uint32_t offset, value;
};

/// Some bits of a register, and what they get. What doesn't fit is cut off.
struct TarsaField {
    std::uint32_t offset;
    arch::Field bits;
    std::uint32_t value;
};
inline constexpr arch::Field whole_word = {0, 32};

/// A number with so many bits behind the point, rounded, halves away from zero. One that doesn't
/// fit saturates; not-a-number is 0.
inline std::uint32_t fixed(double value, int fraction = 0) {
    return static_cast<std::uint32_t>(
        arch::saturate<std::int32_t>(std::round(std::ldexp(value, fraction))));
}

/// How a number stands in the low bits of a register.
struct TarsaNumber {
    int fraction; ///< bits behind the point
    unsigned bits;
};

struct tarsaRegs_t {
    std::array<std::uint32_t, 31940> words = {};

    std::uint32_t& at(std::uint32_t offset) { return words[offset / 4]; }
    std::uint32_t at(std::uint32_t offset) const { return words[offset / 4]; }

    /// All other bits stay. Each field's place counts from `base`.
    void put(const TarsaField& field, std::uint32_t base = 0) {
        field.bits.put(at(base + field.offset), field.value);
    }
    void put(std::initializer_list<TarsaField> fields, std::uint32_t base = 0) {
        for (const TarsaField& field : fields)
            put(field, base);
    }
    /// One number a register, from `offset` on.
    void put(std::uint32_t offset, std::span<const TarsaNumber> formats, const double* numbers) {
        for (const TarsaNumber& format : formats) {
            put({offset, {0, format.bits}, fixed(*numbers++, format.fraction)});
            offset += 4;
        }
    }
};
static_assert(sizeof(tarsaRegs_t) == 127760);

/// What the engine's registers hold after a reset. Once, in a new image.
void tarsaResetValues(tarsaRegs_t* image);
/// The defaults of this generation of the chip, with which every build begins.
void PresetVelmo(tarsaRegs_t* image);

/// Carries an image to the engine, in its order. What a channel's second and third word hold there,
/// stays. With `cropOnly`, only what a new crop changes.
void tarsaRegs_memcpy(tarsaRegs_t* window, const tarsaRegs_t* image, bool cropOnly);
