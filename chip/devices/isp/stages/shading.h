/*
 * Multiplies each sample inside the stage's area by a gain blended from the four surrounding grid
 * samples of the same mosaic phase. The constructor turns registers into one axis per direction;
 * the call operator asks both for a node, blends along two rows, then between them. Outside the
 * area a value passes unchanged.
 */
#pragma once
// A stage that corrects the lens's shading. Its grid is a small raw picture of gains, of which a
// channel brings a part.

#include "chip/devices/core/refuse.h"
#include "chip/devices/isp/pixels.h"
#include "chip/devices/isp/stages/arithmetic.h"

#include <optional>

namespace chip::isp {

class Shading {
  public:
    Shading(Coprocessor& coprocessor, const Bank& bank, const ShadingStage& stage,
            std::uint32_t channel, std::uint32_t base = 0)
        : area_(bank, stage.bypass, stage.region, base),
          first_pixel_(get(bank, stage.first_pixel.in(base))) {
        // An empty area leaves the grid unset and its channel unchecked, so the call operator has
        // to test the area before it touches the grid.
        if (area_.is_empty()) return;
        if (!is_enabled(bank, channel))
            refuse("ISP DMA", map.channels[channel].offset, "the job needs a channel that is off");
        grid_.emplace(PixelReader(coprocessor, plane_of(bank, channel)));
        const auto value = [&](Field<> it) { return std::int64_t{get(bank, it.in(base))}; };
        axes_[0] = {value(stage.offset_x) << 17, value(stage.step_x), value(stage.spacing.x) << 31,
                    grid_->plane().offset_x};
        axes_[1] = {value(stage.offset_y) << 17, value(stage.step_y), value(stage.spacing.y) << 31,
                    grid_->plane().offset_y};
    }

    std::int32_t operator()(Point at, std::int32_t value, std::uint32_t colour) const {
        constexpr int unit_shift = 13;
        if (!area_.contains(at)) return value;
        const std::uint32_t phases = colour ^ first_pixel_;
        const Node x = axes_[0].node(at.x, phases & 1), y = axes_[1].node(at.y, phases >> 1);
        const auto row = [&](std::int32_t index) {
            return blend(grid_->get(x.index, index), grid_->get(x.index + 2, index), x.fraction);
        };
        const std::int64_t gain = blend(row(y.index), row(y.index + 2), y.fraction);
        // Gains have 13 fraction bits: 8192 keeps the value.
        return static_cast<std::int32_t>(value * gain >> unit_shift);
    }

  private:
    struct Node {
        std::int32_t index;
        std::int32_t fraction;
    };
    /// Places on the grid have 32 fraction bits.
    struct Axis {
        std::int64_t start, step, spacing, first;

        // Nodes of one phase lie two grid samples apart, so the bits from 33 up count pairs and
        // the 16 below them are the fraction. A place of 5.0 with `odd` 0 gives index 4 and
        // fraction 0x8000, halfway to 6. Subtracting `first` makes the index relative to the part
        // that the channel brought.
        Node node(std::int32_t pixel, std::uint32_t odd) const {
            const std::int64_t place =
                std::max<std::int64_t>(start + pixel * step - odd * spacing, 0);
            return {static_cast<std::int32_t>((place >> 33 << 1) + odd - first),
                    static_cast<std::int32_t>(place >> 17 & 0xFFFF)};
        }
    };

    Area area_;
    std::uint32_t first_pixel_;
    std::optional<Grid> grid_;
    Axis axes_[2] = {};
};

} // namespace chip::isp
