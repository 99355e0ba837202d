#pragma once
// What a raw scaler does with its picture's focus pixels, which it finds where its registers say.
// The phase-pixel stage gives them gains. The correction replaces those that still differ from
// their two next neighbours of the same colour by more than a threshold. Both are collected: the
// record of a focus pixel tells how it differs from these neighbours, and how steep the picture is
// there.

#include "chip/devices/isp/job.h"
#include "chip/devices/isp/stages/arithmetic.h"

namespace chip::isp {

class FocusPixelStage {
  public:
    FocusPixelStage(const Job& job, int unit);

    bool include(std::int32_t x, std::int32_t y) const {
        return (columns_[y % period] >> x % period & 1) != 0 && pattern_at({x, y}) != nullptr;
    }
    /// A pixel as the later stages get it.
    std::int32_t corrected(const PixelReader& picture, Point at, std::int32_t value) const {
        const auto holds = [&](const Places& places) {
            return (places[at.y % period] >> at.x % period & 1) != 0;
        };
        if (holds(columns_)) return replaced(picture, at, value);
        return holds(beside_) ? levelled(picture, at, value) : value;
    }
    /// Through the two channels, as far as they are on.
    void collect(const Job& job, const PixelReader& picture) const;

  private:
    static constexpr std::int32_t period = 16;
    using Places = std::array<std::uint16_t, period>; ///< a bit for each column, by row

    struct Pattern {
        Point start, spacing, count;
        std::uint32_t kind; ///< H0, H1, V0, V1

        bool is_vertical() const { return kind >= 2; }
        /// Whether one of its rows lies there.
        bool has_row(std::int32_t y) const {
            return y >= start.y && (y - start.y) % spacing.y == 0 &&
                   (y - start.y) / spacing.y < count.y;
        }
        std::int32_t end() const { return start.x + count.x * spacing.x; }
    };
    /// In 16 bits, without the black level.
    struct Reading {
        std::int32_t pixel, around;
        std::int32_t slope; ///< over eight pixels
    };
    struct Region {
        Point start, end;
    };

    const Pattern* pattern_at(Point at) const;
    std::int32_t replaced(const PixelReader& picture, Point at, std::int32_t value) const;
    std::int32_t levelled(const PixelReader& picture, Point at, std::int32_t value) const;
    std::int32_t evened_out(std::int32_t value, Point at, std::uint32_t kind) const;
    Reading read(const PixelReader& picture, Point at, const Pattern& pattern,
                 bool is_second) const;
    std::array<std::uint16_t, 3> record(const Reading& it, std::uint32_t kind) const;
    template <typename Take>
    void visit_row(std::int32_t y, std::int32_t left, std::int32_t right, bool vertical,
                   const Take& take) const;

    const std::uint32_t records_channel_, values_channel_;
    std::vector<Pattern> patterns_;
    Places columns_ = {}; ///< that may have one
    Places beside_ = {};  ///< that may have one's neighbour, which holds a slope for the records
    std::int32_t black_ = 0;

    bool has_gains_ = false, corrects_ = false;
    std::array<std::vector<std::uint16_t>, 4> gains_; ///< by kind, on 17 x 17 points
    std::int64_t step_x_ = 0, step_y_ = 0, start_x_ = 0, start_y_ = 0; ///< in the points' grid
    std::array<std::int32_t, 33> thresholds_ = {};

    bool collects_[2] = {}; ///< the pairs across, and those down
    Region region_ = {}, vertical_region_ = {};
    std::int32_t saturated_ = 0;
};

} // namespace chip::isp
