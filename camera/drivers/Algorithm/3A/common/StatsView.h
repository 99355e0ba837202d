#pragma once
// The checked way to a frame's statistics. The host can send a record back, so nothing in it is
// trusted: the view reads the header's offsets and counts once, and an area that is switched off,
// misaligned or not wholly inside the buffer is empty. The values in the areas can still be
// anything.
//
// A view is cheap to copy, and valid as long as its buffer.

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/records/faces/faces.h"
#include "camera/records/statistics/statistics.h"

#include <span>

namespace aaa {

class StatsView {
  public:
    using Header = _FE_3A_Stats_Fiske;
    template <typename T>
    using Area = std::span<const T>;

    /// Without a record: all areas are empty, and the header is all zero.
    StatsView() = default;
    /// `size` is that of the buffer. One that has no room for a header counts as no record.
    StatsView(const Header* record, std::size_t size);

    explicit operator bool() const { return header_ != &no_header; }
    /// For sizes, positions and flags. Index nothing with what it says.
    const Header& header() const { return *header_; }

    /// Both are 0 without tiles.
    u32 tiles_x() const { return tiles_x_; }
    u32 tiles_y() const { return tiles_y_; }
    /// Row after row.
    Area<_TILE_Stat_Elem> tiles() const { return tiles_; }

    // Each of these is whole or empty.
    /// A word for four lines.
    Area<u32> row_sums() const { return row_sums_; }
    /// 64 rows of 64 bins.
    Area<u32> colour_histogram() const { return colour_histogram_; }
    /// 256 bins for each of three components; the first is luma.
    Area<u32> histograms() const { return histograms_; }
    Area<u32> luma_histogram() const {
        return histograms_.first(histograms_.empty() ? 0 : FE_HISTOGRAM_BINS);
    }
    /// 256 bins for each of the four colours of the raw pixels.
    Area<u32> raw_histograms() const { return raw_histograms_; }
    /// All eight, and all sixteen: the header tells which are switched on.
    Area<_AEAWB_Stat_Elem> windows() const { return windows_; }
    Area<_AF_Stat_Elem_Esko> focus_windows() const { return focus_windows_; }
    /// As many as the header's size has room for, row after row.
    Area<_AF_Tile_Stat_Elem> focus_tiles() const { return focus_tiles_; }
    Area<u16> thumbnails() const { return thumbnails_; }

    /// From the sensor's pixels to those of the statistics, with 16 fraction bits.
    u32 scale_x() const { return scale_x_; }
    u32 scale_y() const { return scale_y_; }
    /// What lies left of the frame or above it starts at its edge.
    sCIspFDRect scaled(const sCIspFDRect& rect) const;

  private:
    static const Header no_header;

    const Header* header_ = &no_header;
    u32 tiles_x_ = 0, tiles_y_ = 0, scale_x_ = 0, scale_y_ = 0;
    Area<_TILE_Stat_Elem> tiles_;
    Area<u32> row_sums_, colour_histogram_, histograms_, raw_histograms_;
    Area<_AEAWB_Stat_Elem> windows_;
    Area<_AF_Stat_Elem_Esko> focus_windows_;
    Area<_AF_Tile_Stat_Elem> focus_tiles_;
    Area<u16> thumbnails_;
};

} // namespace aaa
