/*
 * Makes up the statistics that a camera would deliver for a subject at a given lens position. The
 * setup calls place subjects and switch on windows, grids and blur objects; LookAt then starts a
 * new frame and fills whatever is switched on. Windows, tiles and blur scores all take their
 * values from Sharpness, so they peak at the position of their subject.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusScene.h"

#include <cmath>
#include <numbers>

namespace aaa::test {

namespace {

/// The summed-area table has an empty first row and column, for corners at the edge.
constexpr int table_side = FocusScene::cells + 1;

// All filters peak at the same place but differ in scale: if the first gets 100, the second gets
// 200 and the third 300.
void fill(auto& sums, u64 first) {
    sStatSum* const filters[AF_FILTERS] = {&sums.bayerY_3x3[0],      &sums.bayerY_3x3[1],
                                           &sums.bayerY_15x3_bpf[0], &sums.bayerY_15x3_bpf[1],
                                           &sums.bayerY_hiir,        &sums.bayerY_viir,
                                           &sums.raw_7x1_hfir[0],    &sums.raw_7x1_hfir[1],
                                           &sums.raw_7x1_hfir[2],    &sums.raw_7x1_hfir[3]};
    for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
        *filters[filter] = sStatSum::of(first * (filter + 1));
}

} // namespace

FocusScene::FocusScene() : SmallScene(table_side * table_side) {
    constexpr int extent = table_side * cell_side;
    Header().denseGrid = {0, 0, extent, extent, cell_side, cell_side, table_side, table_side};
    UseWindows(1);
    meta.frameRate = 30 << 8;
    meta.ae.luxLevel = u16(lux);
    meta.af.afStepSizeFine = 10;
    meta.af.afStepSizeMedium = 21;
    meta.af.afStepSizeCoarse = 25;
    meta.af.apsSensitivity = 1;
}

// Overwrites every window, cell and blur tile, so single ones have to be changed after this call.
void FocusScene::Place(Subject subject) {
    window.fill(subject);
    for (auto& row : cell)
        std::ranges::fill(row, subject);
    for (auto& object : blur_tile)
        object.fill(subject);
}

void FocusScene::UseWindows(std::size_t count) {
    for (std::size_t i = 0; i < focus::max_places; ++i) {
        // FillWindows goes by the size, not by this flag, so a window that is off also needs an
        // empty size.
        Header().afWindowEnable[i] = i < count;
        Header().afWindowSize[i] = i < count ? sStatSize{window_side, window_side} : sStatSize{};
    }
}

void FocusScene::UseGrid(std::size_t grid, int left, int top, int side) {
    sAFRoiMap& map = Header().afRoi;
    Header().afRoiEnable[grid] = 1;
    map.cellCount[grid] = focus::max_places;
    // Four tiles to a row, with corners in cells and sizes in pixels. For left 0, top 0 and side
    // 2, tile 1 has its corners at x 3 and 5, y 1 and 3.
    for (u32 tile = 0; tile < focus::max_places; ++tile) {
        for (u32 corner = 0; corner < std::size(map.corner); ++corner) {
            map.corner[corner].x[grid][tile] = 1 + left + (tile % 4 + corner % 2) * side;
            map.corner[corner].y[grid][tile] = 1 + top + (tile / 4 + corner / 2) * side;
        }
        map.cellSize.x[grid][tile] = map.cellSize.y[grid][tile] = side * cell_side;
    }
}

void FocusScene::UseFaceWindow(u16 index) {
    Header().faceAFWindow = index;
    Header().faceAFSize = {window_side, window_side};
}

void FocusScene::UseBlurObject(eBlurMObject object) {
    constexpr double across[] = {5, 1, 4, 0}, downward[] = {3, 1, 4, 0};
    // Has to be the level that FillBlur reads, which is fixed at 1. Objects enabled by earlier
    // calls stay enabled.
    sBlurMLevel& level = blur.frame.levels[blur.frame.useLvl = 1];
    std::ranges::copy(across, level.maxTilesX);
    std::ranges::copy(downward, level.maxTilesY);
    level.enable[object] = 1;
    level.x0[object] = level.y0[object] = 100;
    level.x1[object] = level.y1[object] = 200;
    (object == BLURM_FD    ? blur.frame.isFD
     : object == BLURM_TTF ? blur.frame.isTTF
                           : blur.frame.isDEFAULT) = 1;
}

/// In doubles: two C libraries differ in the last bit of a float's exponential, and that decides
/// between slopes that are as good as equal.
double FocusScene::Sharpness(Subject subject, u16 lens) const {
    const double defocus = lens - subject.position;
    const auto left_of = [=](double deviation) {
        return std::exp(-defocus * defocus / (2 * deviation * deviation));
    };
    double left = 0;
    // Finer periods give narrower curves. Each adds a third, so that the sum is still 1 in focus.
    if (thin_lens) {
        constexpr double aperture = 0.002, periods[] = {0.002, 0.004, 0.008};
        for (const double period : periods)
            left += left_of(2 * period / (std::numbers::pi * aperture * dioptres_a_code)) /
                    std::size(periods);
    } else {
        // At 40 codes from the subject, exp(-0.5) leaves about 0.61 of the contrast.
        left = left_of(40);
    }
    // Depth is the share that defocus can take away: at 0.2 the value falls from 1 to 0.8 at most,
    // and at 0 the curve is flat.
    return 1 - subject.depth + subject.depth * left;
}

u64 FocusScene::CellSum(int row, int column, u16 lens) const {
    return u64(1e8 * Sharpness(cell[row][column], lens));
}

void FocusScene::LookAt(u16 lens) {
    ++meta.frameCount;
    meta.timestamp += 200'000;
    meta.af.lensPosition = lens;
    FillWindows(lens);
    if (std::ranges::count(Header().afRoiEnable, 1u) != 0) FillTiles(lens);
    FillBlur(lens);
}

void FocusScene::FillWindows(u16 lens) {
    for (std::size_t i = 0; i < focus::max_places; ++i) {
        if (!Header().afWindowSize[i]) continue;
        // Between -1 and 1, so noise of 0.02 scales a window by 0.98 to 1.02. Noise must not
        // exceed 1, as a negative product can't become a u64.
        const double chance = 2.0 * double(random_()) / double(random_.max()) - 1;
        const double sharpness = Sharpness(window[i], lens) * (1 + noise * chance);
        fill(WindowStats(i).filters, u64(1e9 * sharpness));
        WindowStats(i).edges[0].count = u32(1e6 * sharpness);
    }
}

void FocusScene::FillTiles(u16 lens) {
    auto* const table = At<_AF_Tile_Stat_Elem>(Header().afTileOffset);
    // Holds the sum of each column's block down to the last row. With cells of 1, the first row
    // gives 1, 2 and the second 2, 4. Entries go one row and column further in, which leaves the
    // table's empty edge untouched.
    u64 above[cells] = {};
    for (int row = 0; row < cells; ++row) {
        u64 left = 0;
        for (int column = 0; column < cells; ++column) {
            left += CellSum(row, column, lens);
            fill(table[(row + 1) * table_side + column + 1].filters, above[column] += left);
        }
    }
}

void FocusScene::FillBlur(u16 lens) {
    blur.frame.lensPosition = lens;
    for (std::size_t object = 0; object < BLURM_OBJECTS; ++object) {
        if (blur.frame.levels[1].enable[object] == 0) continue;
        for (std::size_t i = 0; i < BLURM_TILES; ++i) {
            const auto sharpness = float(Sharpness(blur_tile[object][i], lens));
            sBlurMTileScores& tile = blur.tiles[i];
            // L1 runs from 2 to 62 and L2 from 4 to 54. The extent goes the other way, from 0.7
            // down to 0.5 in focus.
            tile.sharpnessL1[object] = 2 + 60 * sharpness;
            tile.sharpnessL2[object] = 4 + 50 * sharpness;
            tile.blurConf[object] = 0.1f + 0.4f * sharpness;
            tile.blurExtent[object] = 0.7f - 0.2f * sharpness;
        }
    }
}

} // namespace aaa::test
