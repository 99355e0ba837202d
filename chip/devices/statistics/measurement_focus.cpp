// The statistics of sharpness.

#include "chip/devices/statistics/scan.h"

#include <bit>

namespace chip::statistics {

namespace {

// FocusSums is one flat row of sums, and its named constants are where each group starts. Raw has
// four filters, the other groups two, and the recursive pair goes first to the horizontal and then
// to the vertical field.
void put_filters(sAFFilterSums& to, const FocusSums& sums) {
    const auto sum = [&](std::size_t index) { return sStatSum::of(sums[index]); };
    for (std::size_t n = 0; n < 4; ++n)
        to.raw_7x1_hfir[n] = sum(FocusSums::raw + n);
    for (std::size_t n = 0; n < 2; ++n) {
        to.bayerY_3x3[n] = sum(FocusSums::bayer + n);
        to.camY_3x3[n] = sum(FocusSums::camera + n);
        to.bayerY_15x3_bpf[n] = sum(FocusSums::band_pass + n);
    }
    to.bayerY_hiir = sum(FocusSums::iir);
    to.bayerY_viir = sum(FocusSums::iir + 1);
}

_AF_Stat_Elem_Esko window_element(const FocusSums& sums) {
    // Starts from zeros, because the whole struct is later copied out word by word, and a field
    // that isn't filled below must not carry leftovers.
    _AF_Stat_Elem_Esko it = {};
    put_filters(it.filters, sums);
    for (std::size_t n = 0; n < std::size(it.edges); ++n)
        it.edges[n].count = static_cast<std::uint32_t>(sums[FocusSums::edges + n]);
    for (std::size_t n = 0; n < AF_STAT_CHANNELS; ++n) {
        it.sum[n] = sStatSum::of(sums[FocusSums::levels + n]);
        it.sumOfSquares[n] = sStatSum::of(sums[FocusSums::squares + n]);
    }
    for (std::size_t n = 0; n < std::size(it.validCount); ++n)
        it.validCount[n] = static_cast<std::uint32_t>(sums[FocusSums::valid + n]);
    // Edge and valid counts were cut to 32 bits on the way, while the filters' sums, levels and
    // squares keep the wider form of sStatSum.
    return it;
}

/// A tile's words: the filters' sums have two each, then come the counts.
constexpr std::size_t tile_sums = FocusSums::filters, tile_counts = FocusSums::levels - tile_sums;

} // namespace

// Takes each window that is on through three steps: scan() lays out the cells, one strip in the
// middle of each cell is measured and weighted with the cell's quads, and the result goes both to
// the registers and to the packed words. A window that is off leaves its registers alone and sets
// no done bit.
void Measurement::measure_focus_windows() {
    for (std::uint32_t id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        const focus::Control control = focus::control(id);
        if (!get(settings_, control.on)) continue;
        // A strip is far smaller than its cell, and must stay sharp whatever the cell's size.
        std::vector<Box> cells;
        // Only collects the boxes, because scan() sets the footprint to the size of a cell. With
        // Detail::none it calls nothing, so the list stays empty, yet the element is still written
        // and the window reported.
        scan(Grid::single(settings_.box(focus::region(id))), {6, 5},
             [&](std::size_t, Box cell) { cells.push_back(cell); });
        // Has to follow scan(), which would replace it, and come before the first strip is
        // measured.
        path_.set_footprint(1);
        FocusSums sums;
        for (const Box& cell : cells)
            sums.add(focus_.at((cell.left + cell.right) / 2, (cell.top + cell.bottom) / 2),
                     cell.quads());

        const _AF_Stat_Elem_Esko element = window_element(sums);
        const auto words = std::bit_cast<std::array<std::uint32_t, focus::result_words>>(element);
        // Some words of the element have no register; focus::result() marks them with no_result
        // and they are skipped.
        for (std::uint32_t word = 0; word < words.size(); ++word)
            if (const std::uint32_t at = focus::result(id, word); at != focus::no_result)
                settings_.write(at, words[word]);
        // Everything in front of the channel sums is packed each time. The parts after it are
        // there only if their setting is on, so a reader finds them by the same settings, in this
        // order.
        pack(element, offsetof(_AF_Stat_Elem_Esko, sum));
        if (get(settings_, control.sums)) pack(element.sum);
        if (get(settings_, control.squares)) pack(element.sumOfSquares);
        // Either setting brings the valid counts, and both together still bring them once. They
        // take 32 bytes, or eight words, even if the array is shorter.
        if (get(settings_, control.valid_count) || get(settings_, control.camera_valid_count))
            pack(element.validCount, 32);
        done_.windows |= done::focus_window(id);
    }
}

/// Neighbouring tiles share a strip.
void Measurement::measure_focus_tiles() {
    const Grid grid = Grid::over(
        settings_.box(focus::tile_region),
        {settings_.whole(focus::tile_interval.x), settings_.whole(focus::tile_interval.y)}, false);
    // Room is taken and the output marked as done before the detail is looked at, so that
    // Detail::none still delivers an output of the full size.
    const std::span memory = room(output::focus_tiles, grid.size() * sizeof(_AF_Tile_Stat_Elem));
    done_.dma |= done::focus_tiles;
    if (detail_ == Detail::none) return;

    const auto sharing = [this](std::int32_t tiles, std::int32_t strips) {
        const std::int32_t factor = detail_ == Detail::coarse ? 1
                                    : detail_ == Detail::fine ? 4
                                                              : tiles;
        // Rounds up, so there are never more strips than allowed. With 40 tiles and 16 strips,
        // coarse gives (40 + 15) / 16 = 3 tiles to a strip; fine allows 64 strips and gives 1.
        return std::max((tiles + strips * factor - 1) / (strips * factor), 1);
    };
    const Point shared = {sharing(grid.count.x, 16), sharing(grid.count.y, 9)};
    const bool integral = get(settings_, focus::tile_integrals) != 0;
    const bool selected = get(settings_, focus::tile_outputs) != 0;
    // The weight of a strip is one tile, however many tiles share it, since each of them gets the
    // full values.
    const Box tile = {0, 0, grid.block.x, grid.block.y};
    path_.set_footprint(1);

    using Values = std::array<std::uint64_t, tile_sums + tile_counts>;
    // "own" outlives a row, because the rows of a group reuse what its first row measured. "above"
    // holds the totals of the row before, which the integrals build on.
    std::vector<Values> own(grid.count.x), above(grid.count.x);
    std::byte* next = memory.data();
    for (std::int32_t row = 0; row < grid.count.y; ++row) {
        // Measures only in the first row of a group. If the tile outputs aren't selected, "own"
        // keeps its zeros and the tiles go out empty.
        for (std::int32_t column = 0; selected && row % shared.y == 0 && column < grid.count.x;
             column += shared.x) {
            // The last group in each direction may be smaller than the others.
            const std::int32_t columns = std::min(shared.x, grid.count.x - column),
                               rows = std::min(shared.y, grid.count.y - row);
            // Doubled coordinates find the middle without fractions of a tile: for column 4, two
            // columns and blocks of 32 it is (8 + 2) * 32 / 2 = 160, halfway between 128 and 192.
            const Point middle = {grid.within.left + (2 * column + columns) * grid.block.x / 2,
                                  grid.within.top + (2 * row + rows) * grid.block.y / 2};
            FocusSums sums;
            if (middle.x < path_.frame().right && middle.y < path_.frame().bottom)
                sums.add(focus_.at(middle.x, middle.y), tile.quads());
            Values values;
            for (std::size_t i = 0; i < values.size(); ++i)
                values[i] = sums[i];
            // A tile has its band-pass filters before the recursive ones.
            std::swap_ranges(&values[FocusSums::iir], &values[FocusSums::band_pass],
                             &values[FocusSums::band_pass]);
            std::fill_n(own.begin() + column, columns, values);
        }
        Values left = {};
        for (std::int32_t column = 0; column < grid.count.x; ++column) {
            const std::uint64_t* const mine = own[column].data();
            std::uint64_t* const total = above[column].data();
            // The two words after the counts stay zero and fill the element up to its size.
            std::uint32_t counts[tile_counts + 2] = {};
            for (std::size_t i = 0; i < left.size(); ++i) {
                // An integral is the total above plus this row's sum so far. Tiles of 1, 2 over 3,
                // 4 give 1, 3 and then 1 + 3 = 4, 3 + 7 = 10. Without integrals the tile's own
                // value replaces the total.
                total[i] = integral ? total[i] + (left.data()[i] += mine[i]) : mine[i];
                if (i >= tile_sums) counts[i - tile_sums] = static_cast<std::uint32_t>(total[i]);
            }
            static_assert(8 * tile_sums + sizeof(counts) == sizeof(_AF_Tile_Stat_Elem));
            std::memcpy(next, total, 8 * tile_sums);
            std::memcpy(next + 8 * tile_sums, counts, sizeof(counts));
            next += sizeof(_AF_Tile_Stat_Elem);
        }
    }
}

} // namespace chip::statistics
