#pragma once
// Mixes the two LEDs' light to a colour, and tells how bright a pair of codes is. It is arithmetic
// alone, and every code that it answers fits its chip.

#include "camera/drivers/STROBE/led/chip.h"

#include <array>

namespace led {

class Mixer {
  public:
    static constexpr std::size_t MAX_LED_COLOR_POINTS = 70, MAX_LED_LUMA_POINTS = 50;

    /// With the chip's own tables.
    explicit Mixer(const Chip& chip);

    // A table may lie at any address. False: it is of no use, and the old one stays.
    /// Automatic colours keep between the two temperatures.
    bool setColours(unsigned cctMin, unsigned cctMax, std::size_t rows, const void* table);
    bool setLuminances(unsigned ratio, std::size_t rows, const void* table);

    const Scale& scale(Mode mode) const { return chip_.scale[mode]; }
    /// The coolest pair.
    std::uint16_t nominal(Mode mode) const { return colours_.ranges[mode].nominal; }
    std::uint16_t warmestCCT() const { return colours_.rows[0].cct; }
    /// That of the nearest row.
    std::uint16_t pairAt(Mode mode, unsigned cct) const;
    /// For a scene of that colour. In the dark there is no colour to match, and the light is cool.
    std::uint16_t MapCCT(Mode mode, unsigned cct, unsigned lux) const;
    /// A flash of so many mA in the proportions of a torch.
    std::uint16_t flashLike(unsigned torchPair, unsigned milliamperes) const;
    double warmFraction(Mode mode, unsigned pair) const;
    /// Against half of the nominal flash; at most 1.
    float intensity(unsigned flashPair) const;

    /// 1000 is the cool LED's at the nominal flash.
    Both RegisterToNormalizedLuminance(Mode mode, unsigned pair) const;
    std::uint16_t NormalizedLuminanceToRegister(Mode mode, Both luminance) const;
    /// How much brighter the flash is than the torch, with 8 fraction bits.
    std::uint16_t gain(unsigned torchPair, unsigned flashPair) const;
    /// The flash that is factor / 256 as bright.
    std::uint16_t adjusted(unsigned flashPair, std::uint16_t factor) const;

  private:
    struct Colours {
        std::array<ColourRow, MAX_LED_COLOR_POINTS> rows;
        int count;
        struct Range {
            int first, last;
            std::uint16_t nominal;
            double lowLightWarmFraction;
        } ranges[2];
    };
    using Column = std::uint16_t LumaRow::*;

    bool findRange(Colours& colours, Mode mode, unsigned cctMin, unsigned cctMax) const;
    int rowOf(unsigned cct) const;
    unsigned nominalCurrent() const { return scale(flash).currents(nominal(flash)).cool; }
    unsigned lookUp(unsigned value, Column from, Column to) const;

    const Chip& chip_;
    Colours colours_ = {};
    std::array<LumaRow, MAX_LED_LUMA_POINTS> luminances_ = {};
    std::size_t luminanceCount_ = 0;
    unsigned luminanceRatio_ = 0;
};

} // namespace led
