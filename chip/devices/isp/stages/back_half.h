#pragma once
// From the demosaic block's luma and chroma to the finished picture: the matrices and gammas around
// the noise filters, and the colour block.

#include "chip/devices/isp/stages/front_half.h"

namespace chip::isp {

/// Scales a pixel by what a grid of local curves and then a global one make of its luma. The grid
/// may have a colour matrix in each cell as well.
class ToneMapping {
  public:
    explicit ToneMapping(const Job& job);
    Pixel operator()(Point at, Pixel in) const;
    std::int32_t luma_of(Pixel in) const;

  private:
    /// Between the four cells around a pixel. `of_cell` gets a reader of one cell's entries.
    std::int32_t between_cells(Point at, auto of_cell) const;
    std::int32_t local_curves(Point at, std::int32_t luma) const;
    Pixel local_matrices(Point at, Pixel in) const;

    Area area_;
    std::int32_t gain_;
    Triple weights_ = {};
    std::uint32_t luma_shift_;
    Curves global_;
    std::optional<Grid> grid_;
    std::int32_t cell_entries_ = 0;
    std::int64_t grid_start_[2] = {}, grid_step_[2] = {};
};

class ColourLookUp {
  public:
    explicit ColourLookUp(Bank& bank);
    Pixel operator()(Pixel in) const;

  private:
    bool on_;
    Curves gamma_;
    Triple first_ = {}, second_ = {};
    std::span<const std::uint32_t> nodes_[3];
};

class BackHalf {
  public:
    BackHalf(const Job& job, const FrontHalf& front);
    /// In the coordinates of the colour block's output.
    Pixel operator()(Point at) const;
    static Point size(const Bank& bank);

    // Where the statistics look, in the coordinates of the block's input.
    Pixel before_tone_mapping(Point at) const {
        return tone_input(at, {at.x << merges_, at.y << merges_});
    }
    Pixel before_gamma(Point at, Pixel tone_input) const;
    const ToneMapping& tone_mapping() const { return tone_; }

  private:
    Pixel tone_input(Point at, Point full) const;

    const FrontHalf& front_;
    bool merges_;
    ColourMatrix to_rgb_, to_ycc_, back_to_rgb_, noise_correction_, correction_, output_;
    Curves first_gamma_, second_gamma_, gamma_;
    ToneMapping tone_;
    Gain first_gain_, second_gain_;
    ColourLookUp look_up_;
};

} // namespace chip::isp
