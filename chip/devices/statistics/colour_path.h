#pragma once
// What an engine makes of raw pixels before it measures them. It takes its settings when it is
// built. Defects, phase-detection pixels and the three spare stages aren't modelled.

#include "camera/records/statistics/config.h"
#include "chip/devices/isp/stages/shading.h"
#include "chip/devices/statistics/raw_input.h"
#include "chip/devices/statistics/settings.h"

namespace chip::statistics {

using isp::Pixel, isp::Point;

/// A quad in each eFEStatsColor, with 16 bits.
using Colours = std::array<Pixel, FESTATS_COLOR_camYC1C2 + 1>;

class ColourPath {
  public:
    ColourPath(Coprocessor& coprocessor, Settings settings, RawInput& input);

    /// What there is to measure.
    Box frame() const { return frame_; }
    void set_footprint(float pixels);

    // These take a place in the engine's pixels, and answer by eColorChannel.
    Quad corrected(float x, float y);
    Quad for_focus(float x, float y);

    static Pixel rgb_of(const Quad& it) {
        return {it[COLOR_CHANNEL_R], (it[COLOR_CHANNEL_GR] + it[COLOR_CHANNEL_GB]) / 2,
                it[COLOR_CHANNEL_B]};
    }
    Colours colours(Pixel raw) const;
    std::int32_t camera_luma(Pixel raw) const { return camera_(raw, 0); }
    /// What a thumbnail or a local histogram with this eFEStatsThumbnailInputSel gets.
    std::int32_t local(Pixel raw, std::uint32_t input) const;

  private:
    /// matrix x (in + first) / 4096 + second, clipped.
    struct Matrix {
        std::int32_t rows[3][3] = {};
        Pixel first = {}, second = {}, lowest = {}, highest = isp::all(0xFFFF);

        std::int32_t operator()(const Pixel& in, std::size_t row) const {
            std::int64_t sum = 2048;
            for (std::size_t i = 0; i < in.size(); ++i)
                sum += std::int64_t{in[i] + first[i]} * rows[row][i];
            return static_cast<std::int32_t>(std::min<std::int64_t>(
                std::max<std::int64_t>((sum >> 12) + second[row], lowest[row]), highest[row]));
        }
        Pixel operator()(const Pixel& in) const {
            return {(*this)(in, 0), (*this)(in, 1), (*this)(in, 2)};
        }
    };
    static Matrix matrix_of(Settings settings, const Converter& converter);
    Quad without_black(float x, float y, Point at);

    RawInput& input_;
    std::uint32_t first_pixel_;
    Point origin_ = {}, step_ = {1, 1}; ///< of the decimation
    Box frame_;
    isp::Curves linearisation_, focus_curve_;
    isp::Gain black_level_, inverse_black_level_, focus_black_level_;
    isp::Shading shading_;
    bool focus_before_shading_;
    std::vector<std::int32_t> gamma_; ///< empty: bypassed
    Matrix linear_, chroma_, camera_, local_;
    Pixel luma_weights_;
};

} // namespace chip::statistics
