#pragma once
// The defective pixels that a raw scaler replaces: those of its static table, and those that stand
// out. How far one may do so is this model's own rule. It compares the eight next pixels of the
// same colour: what lies beyond all of them by more than the noise and a share of their own range
// is defective. While the curve of the noise is empty, nothing is.

#include "chip/devices/isp/stages/focus_pixels.h"

namespace chip::isp {

/// Reads a picture without its defects, and with its focus pixels corrected. The first question
/// searches it.
class MendedReader {
  public:
    MendedReader(const Job& job, int unit, std::uint32_t channel, std::uint32_t first_pixel,
                 bool has_focus_pixels);

    const Plane& plane() const { return reader_.plane(); }
    std::int32_t get(std::int32_t x, std::int32_t y) const { return mend(reader_.get(x, y), x, y); }
    /// From `x` on.
    std::array<std::int32_t, 3> get_three(std::int32_t x, std::int32_t y) const;

    /// Writes the defects' numbers into the scaler's registers, and their places through its
    /// channel.
    void report(const Job& job) const;
    void collect_focus_pixels(const Job& job) const {
        if (focus_pixels_) focus_pixels_->collect(job, reader_);
    }

  private:
    struct Defect {
        std::int32_t y, x, value;
        auto operator<=>(const Defect&) const = default;
    };
    /// For each colour.
    struct Settings {
        std::array<std::int32_t, 33> texture, noise;
        std::array<std::int32_t, 24> weights; ///< of the neighbours within 5 x 5
        std::int32_t black;
    };
    using Defects = std::vector<Defect>;

    std::uint32_t colour_at(std::int32_t x, std::int32_t y) const {
        return first_pixel_ ^ (x & 1) ^ (y & 1) << 1;
    }
    std::int32_t mend(std::int32_t value, std::int32_t x, std::int32_t y) const {
        if (focus_pixels_) value = focus_pixels_->corrected(reader_, {x, y}, value);
        const Defects& all = defects();
        return all.empty() ? value : replaced(all, value, x, y);
    }
    static std::int32_t replaced(const Defects& all, std::int32_t value, std::int32_t x,
                                 std::int32_t y);
    const Defects& defects() const {
        if (!searched_) search();
        return defects_;
    }
    void search() const;
    void search_row(std::int32_t y) const;
    bool stands_out(std::int32_t x, std::int32_t y, std::int32_t value) const;
    /// Beyond the edges lie pixels of the same colour.
    std::int32_t neighbour(std::int32_t x, std::int32_t y) const;
    std::int32_t made_up(std::int32_t x, std::int32_t y) const;

    const PixelReader reader_;
    std::optional<FocusPixelStage> focus_pixels_;
    const int unit_;
    const std::uint32_t first_pixel_;
    std::vector<Settings> settings_; ///< none: the stage is off
    std::vector<std::uint32_t> known_;
    bool finds_ = false;
    mutable bool searched_ = false;
    mutable Defects defects_; ///< row by row
};

} // namespace chip::isp
