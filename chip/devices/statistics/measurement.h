#pragma once
// All that an engine measures of one frame. No statistic looks at every pixel: each cuts its region
// into cells, and counts the middle of a cell for all its quads.

#include "camera/records/statistics/statistics.h"
#include "chip/devices/statistics/focus_filters.h"

namespace chip::statistics {

class Measurement {
  public:
    Measurement(Coprocessor& coprocessor, Settings settings, RawInput& input, Detail detail);

    /// Bits of the engine's two status registers.
    struct Done {
        std::uint32_t windows = 0, dma = 0;
    };
    /// Writes memory, result registers and result tables.
    Done run();

  private:
    using Words = std::vector<std::uint32_t>;

    /// So many equal blocks from a corner on, as far as they lie in `within`.
    struct Grid {
        Box within;
        Point block, count;
        static Grid single(Box box) { return {box, {box.width(), box.height()}, {1, 1}}; }
        static Grid over(Box box, Point block, bool with_partial_blocks);
        std::size_t size() const { return static_cast<std::size_t>(count.x * count.y); }
    };
    /// Calls `use` with each cell and its block's number, row after row. At the
    /// coarse detail a block has so many cells.
    void scan(const Grid& grid, Point cells, auto use);
    /// The same, with the cell's raw colours and its number of quads.
    void scan_colours(const Grid& grid, Point cells, auto use);

    bool is_on(std::uint32_t output) const;
    /// Refuses more than the channel was given room for.
    std::span<std::byte> room(std::uint32_t output, std::size_t bytes) const;
    template <typename T>
    void deliver(std::uint32_t output, const std::vector<T>& data, std::uint32_t done);
    template <typename T>
    void pack(const T& element, std::size_t bytes = sizeof(T), std::size_t from = 0);

    std::vector<_TILE_Stat_Elem> filtered_sums(const Grid& grid, Point cells, isp::Field<> filters);
    void measure_tiles();
    void measure_luma_sums();
    void measure_colour_histogram();
    void measure_histogram(const Histogram& histogram, TableId table);
    void measure_windows();
    void measure_thumbnails();
    void measure_local_histograms();
    void write_pixels();

    void measure_focus_windows();
    void measure_focus_tiles();

    Coprocessor& coprocessor_;
    const Settings settings_;
    const Detail detail_;
    ColourPath path_;
    FocusFilters focus_;
    Words misc_;
    Done done_;
};

} // namespace chip::statistics
