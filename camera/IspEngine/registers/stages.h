#pragma once
// Kinds of stages that occur in several blocks. A field for each colour or component names the
// first register of its row: `stage.gain[colour]`.

#include "camera/IspEngine/registers/curves.h"
#include "camera/IspEngine/registers/description.h"

namespace isp {

using Signed = Field<std::int32_t>;

/// The end lies behind the last pixel.
struct Region {
    Pair start, end;
    constexpr explicit Region(std::uint32_t at, std::uint8_t x_width = 13)
        : start(at, x_width, 13), end(at + 4, x_width, 13) {}
};

/// What gain and matrix stages share. Inside the region: the first offset, the stage's own work,
/// the second offset, then the clips, which count the pixels that they change.
struct ClippingStage {
    std::uint32_t colours;
    Flag bypass;
    Region region;
    Signed first_offset, second_offset;
    Signed clip_min;
    Field<> clip_max, low_count, high_count;

  protected:
    /// The five rows from the second offset on lie back to back.
    constexpr ClippingStage(std::uint32_t count, std::uint32_t base, std::uint32_t region_at,
                            std::uint32_t first_at, std::uint32_t second_at, std::uint8_t counter)
        : colours(count), bypass{base}, region(base + region_at),
          first_offset{base + first_at, 0, 17}, second_offset{base + second_at, 0, 17},
          clip_min(second_offset[count]), clip_max{clip_min[count].offset, 0, 16},
          low_count{clip_max[count].offset, 0, counter}, high_count(low_count[count]) {}
};

/// GOC: (in + first) x gain x 2^shift / 4096 + second.
struct GainStage : ClippingStage {
    Field<> gain, shift;

    /// By eColorChannel.
    static constexpr GainStage raw(std::uint32_t base) { return {4, base, 0xC, 22}; }
    static constexpr GainStage rgb(std::uint32_t base) { return {3, base, 0x4, 32}; }

  private:
    constexpr GainStage(std::uint32_t count, std::uint32_t base, std::uint32_t region_at,
                        std::uint8_t counter)
        : ClippingStage(count, base, region_at, region_at + 8 + 4 * count,
                        region_at + 8 + 8 * count, counter),
          gain{base + region_at + 8, 0, 16}, shift{gain.offset, 20, 3} {}
};

/// matrix x (in + first) / 4096 + second.
struct MatrixStage : ClippingStage {
    Signed coefficients; ///< nine, row by row

    constexpr explicit MatrixStage(std::uint32_t base)
        : ClippingStage(3, base, 0x4, 0xC, 0x3C, 32), coefficients{base + 0x18, 0, 16} {}
};

/// A curve for each of three components.
struct GammaStage {
    Flag bypass;
    int table;
    constexpr GammaStage(std::uint32_t base, int id) : bypass{base}, table(id) {}
};

/// LSC: gains from a grid that a DMA channel brings.
struct ShadingStage {
    Flag bypass;
    Region region;
    Field<> first_pixel;
    Field<> step_x, step_y; ///< 2^32 / the grid's interval
    Pair spacing;
    Field<> offset_x, offset_y;

    constexpr explicit ShadingStage(std::uint32_t base)
        : bypass{base},
          region(base + 0xC), first_pixel{base + 0x14, 0, 2}, step_x{base + 0x18}, step_y{base +
                                                                                          0x1C},
          spacing(base + 0x20, 2), offset_x{base + 0x24, 0, 29}, offset_y{base + 0x28, 0, 29} {}
};

inline constexpr std::uint32_t unit_step = 0x10000;

/// A polyphase scaler. Output pixel n lies at crop + n x step of the input.
struct Scaler {
    static constexpr std::uint32_t taps = 9, centre_tap = 4;
    static constexpr std::int32_t unit_coefficient = 8192;

    Flag bypass;
    Pair output_size;
    Field<> crop_x, crop_y, step_x, step_y; ///< 16 fraction bits
    std::uint32_t phases;
    /// Banks of coefficients, tap by tap: `bank[tap * phases + phase]`.
    Signed luma_horizontal, luma_vertical, chroma_horizontal, chroma_vertical;
};

/// The weights with which a picture is split into bands, and merged again.
struct BandWindow {
    static constexpr std::uint32_t usual_weights[] = {1, 12, 22, 32};
    /// 65536 / the sum of the weights, for each part of the window that can lie inside the picture.
    static constexpr std::uint32_t reciprocals[] = {
        65536, 17476, 10082, 7085, 5461, 10486, 7282, 5578, 4520, 5699, 4599, 3855,
        3913,  3361,  2979,  7490, 5699, 4599,  3855, 4681, 3913, 3361, 3404, 2979,
        2675,  3972,  3404,  2979, 3013, 2675,  2427, 2703, 2427, 2222, 2048};
    static constexpr std::uint32_t reciprocal(std::uint32_t, std::uint32_t i) {
        return reciprocals[i];
    }

    Field<> weights, options;
    int table;
    constexpr BandWindow(std::uint32_t at, int id)
        : weights{at}, options{at + 0x10, 0, 6}, table(id) {}
};

using Matrix = std::array<std::int32_t, 9>;
using Triple = std::array<std::int32_t, 3>;

// BT.601, full range.
inline constexpr Matrix rgb_to_ycc = {1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333};
inline constexpr Matrix ycc_to_rgb = {4098, 1, 5743, 4098, -1408, -2924, 4096, 7260, 1};
constexpr Matrix diagonal(std::int32_t gain) { return {gain, 0, 0, 0, gain, 0, 0, 0, gain}; }
constexpr Triple all(std::int32_t value) { return {value, value, value}; }

/// A block's reset values. Those of its stages are placeholders, chosen so that a raw frame becomes
/// a picture with its colours unchanged.
struct Resets : List<Reset, 128> {
    constexpr Resets with(std::initializer_list<Reset> rows) const {
        Resets more = *this;
        for (const Reset& row : rows)
            more.push_back(row);
        return more;
    }
    constexpr Resets everywhere(Region region) const { return with({region.end(~0u, ~0u)}); }
    constexpr Resets bypassed(const ShadingStage& it) const {
        return with({it.bypass(true)}).everywhere(it.region);
    }
    /// Raw pixels may lie below black.
    constexpr Resets neutral(const GainStage& it) const {
        const std::uint32_t lowest = it.clip_min(it.colours == 4 ? floor_level : 0).bits;
        return everywhere(it.region).with({{it.gain.offset, unit_gain, it.colours},
                                           {it.clip_min.offset, lowest, it.colours},
                                           {it.clip_max.offset, 0xFFFF, it.colours}});
    }
    constexpr Resets neutral(const Scaler& it) const {
        Resets more = with({it.step_x(unit_step), it.step_y(unit_step)});
        for (const Signed& bank :
             {it.luma_horizontal, it.luma_vertical, it.chroma_horizontal, it.chroma_vertical})
            more.push_back(
                {bank[it.centre_tap * it.phases].offset, it.unit_coefficient, it.phases});
        return more;
    }
    constexpr Resets matrix(const MatrixStage& it, Matrix coefficients, Triple first, Triple second,
                            Triple lowest) const {
        Resets more = everywhere(it.region).with({{it.clip_max.offset, 0xFFFF, 3}});
        for (std::uint32_t i = 0; i < coefficients.size(); ++i)
            more.push_back(it.coefficients[i](coefficients[i]));
        for (std::uint32_t i = 0; i < it.colours; ++i)
            more = more.with({it.first_offset[i](first[i]), it.second_offset[i](second[i]),
                              it.clip_min[i](lowest[i])});
        return more;
    }
};

} // namespace isp
