/*
 * Pulls the histogram's white point towards the white that the skin of faces suggests. Mean
 * colours of face windows, and of tiles that have lain under faces for some frames, become bins of
 * the chroma plane; a table of skins and whites turns their centre into a white, and a hill around
 * it is added to the histogram. The calls build on each other: window and tile means, then
 * UpdateFDTileProbTable, BinSkinColors and ModifyColorHistogramFD_fdProbApproach. What lasts
 * between frames is in fdAWBMetaData, while whiteHist is rebuilt for each hill.
 */
#include "camera/drivers/Algorithm/3A/white_balance/assists/CAWBAFEFDAssist.h"

#include "camera/drivers/Algorithm/3A/common/tile_coverage.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"

using namespace awb;

namespace {

// The windows before this one are not for faces: tap to white reads window 0.
constexpr std::size_t firstFaceWindow = 2;

// A tile under a face becomes skin in the sixth frame.
constexpr int evidenceGain = 40, evidenceDecay = 8, evidenceOfSkin = 193;
// The applied weight moves by at most this much a frame, so going from 0 to 1 takes 32 frames.
constexpr float weightStep = 1.f / 32;

// Pairs of a measure and its weight. Close, dense or numerous colours weigh up to 1, and doubtful
// ones little. The points of lutDistanceCurve stay above 0, so that a far entry still has some
// say.
constexpr struct {
    Curve skinClusterCurve = {{1.5f, 1}, {3, 0.5f}, {6, 0.01f}};
    Curve lutDistanceCurve = {{1.5f, 1}, {4, 0.01f}, {6, 0.00001f}};
    Curve countCurve = {{3, 0.25f}, {8, 0.7f}, {16, 1}};
    Curve spreadCurve = {{0.5f, 1}, {5, 0.5f}, {8, 0.1f}};
    Curve minDistanceCurve = {{0.5f, 1}, {1, 0.85f}, {5, 0.1f}};
    Curve overlapCurve = {{0.3f, 0.5f}, {0.5f, 0.7f}, {1, 1}};
} fdAssistedWPConfigDefault;

// clang-format off
/// How whites and skins scatter around a light's own, by bin.
constexpr u16 fdWhiteChistDist[17][5] = {
    {0,   2,   16,   10,  0}, {0,  10,   56,  25,  0}, {0,  38,  124,  98, 2}, {0,  75,  371,  181, 10},
    {3, 107, 1111,  177,  9}, {6, 259, 1519, 610,  8}, {7, 345, 2657, 697, 5}, {1, 991, 2660, 1135, 17},
    {8, 745, 3482,  809, 14}, {8, 508, 3819, 291,  4}, {9, 639, 2168, 497, 4}, {4, 364, 1688,  237,  1},
    {1, 402,  593,  118,  3}, {2, 112,  421,  37,  1}, {0,  57,  155,   2, 0}, {2,  41,   34,    5,  0},
    {0,   4,   12,    0,  0},
};
constexpr u16 fdSkinChistDist[11][7] = {
    {},
    {0, 0,   0,  23,   7, 0, 0}, {0, 0,   3, 135,  46, 0, 0}, {0, 0,  21, 209, 135, 1, 0},
    {0, 4, 178, 475, 243, 3, 0}, {0, 8, 274, 477, 279, 3, 0}, {0, 6, 291, 440, 238, 1, 0},
    {0, 3, 181, 195,  91, 0, 0}, {0, 1,  64,  33,  13, 0, 0}, {0, 0,  12,   3,   1, 0, 0},
    {},
};
// clang-format on

/// Between the entries of such a table, at an offset from its middle; 0 a bin beyond its edge.
template <int rows, int columns>
float scatter_at(const u16 (&table)[rows][columns], Point offset) {
    // Rounding down keeps the fraction positive for negative offsets. At -0.25 in a table of 5
    // columns, left is -1, the columns are 1 and 2, and the fraction is 0.75.
    const float left = std::floor(offset.x), top = std::floor(offset.y);
    const auto at = [&](int down, int across) -> float {
        const int row = int(top) + rows / 2 + down, column = int(left) + columns / 2 + across;
        return row >= 0 && row < rows && column >= 0 && column < columns ? table[row][column] : 0;
    };
    return mix(mix(at(0, 0), at(0, 1), offset.x - left), mix(at(1, 0), at(1, 1), offset.x - left),
               offset.y - top);
}

// Widened before multiplying, as the product of two 32-bit sides may need 64 bits.
u64 area_of(const sCIspFDRect& face) { return u64{face.width} * face.height; }

/// Hair and background are left out: a tenth on each side.
sCIspFDRect inner_box(const sCIspFDRect& face) {
    // Computed in 64 bits and limited, so a face near the largest coordinate does not wrap. A face
    // at 100 that is 50 wide gives a box at 105 that is 40 wide.
    const auto start = [](s64 at, u32 length) {
        return s32(std::min<s64>(at + length / 10, INT32_MAX));
    };
    const auto length = [](u64 whole) { return u32(whole * 80 / 100); };
    return {start(face.x, face.width), start(face.y, face.height), length(face.width),
            length(face.height)};
}

void add_evidence(fdAWBMetaData& faces, const sCIspFDRect& face, const StatsView& stats) {
    aaa::TileCoverage coverage = {};
    aaa::add_coverage(coverage, stats.scaled(inner_box(face)), aaa::tile_region(stats.header()));
    // Walks in step with the coverage, so fdTileProb must hold its tiles row by row in the same
    // grid.
    u8* evidence = faces.fdTileProb.data();
    for (const auto& row : coverage)
        for (const u32 cover : row) {
            // The gain follows the covered share: a half covered tile gets 20 of the 40. Faces
            // that overlap each add theirs, up to 255.
            if (cover != 0)
                *evidence = capped<u8>(
                    *evidence + aaa::rounded_quotient(cover * evidenceGain, aaa::whole_tile_cover));
            ++evidence;
        }
}

/// The mean of the skin colours, in which those far from the others count little.
void find_skin_point(fdAWBMetaData& faces) {
    // Needs at least two colours, which the caller ensures; the variance below divides by count -
    // 1.
    const std::span colours(faces.skinBin.data(), faces.skinColorCount);
    const float count = faces.skinColorCount;
    Point mean;
    for (const Point it : colours)
        mean = {mean.x + it.x, mean.y + it.y};
    mean = {mean.x / count, mean.y / count};

    float distances = 0, squares = 0, weights = 0;
    Point sum;
    for (const Point it : colours) {
        // Distances are taken from the plain mean of the first pass; a second mean then weighs
        // each colour by its distance.
        const float away = distance(it, mean),
                    weight = fdAssistedWPConfigDefault.skinClusterCurve(away);
        distances += away;
        squares += away * away;
        weights += weight;
        sum = {sum.x + weight * it.x, sum.y + weight * it.y};
    }
    faces.skinPointWeighted = {sum.x / weights, sum.y / weights};
    // The sample variance of the distances. Distances of 1, 1 and 2 give (6 - 16/3) / 2 = 1/3, so
    // a spread of about 0.58.
    const float variance = (squares - distances * distances / count) / (count - 1);
    // Two colours are equally far from their mean and say nothing about spread. The test for above
    // 0 also keeps a rounding error from reaching the square root as a negative number.
    faces.skinSpread = count > 2 && variance > 0 ? std::sqrt(variance) : 0;
}

/// The mean of the table's whites. `offset(entry)` is the way from an entry's skin to the faces',
/// and `weigh(offset)` its weight. Nothing if no entry has any.
template <typename Offset, typename Weigh>
std::optional<Point> mean_white(fdAWBMetaData& faces, const AWBSkinTable& lut, Offset offset,
                                Weigh weigh) {
    // A start beyond real distances. The minimum is a second result, which WeighHill reads, and
    // each mapping starts it again, so the last one counts.
    faces.minLutDistance = 1000;
    float weights = 0;
    Point sum;
    for (const auto& entry : lut) {
        const Point way = offset(entry);
        faces.minLutDistance = std::min(faces.minLutDistance, distance(way, {}));
        const float weight = weigh(way);
        weights += weight;
        sum = {sum.x + weight * entry.whiteX, sum.y + weight * entry.whiteY};
    }
    if (weights <= 0) return std::nullopt;
    return Point{sum.x / weights / 256, sum.y / weights / 256};
}

/// By how likely each light is to give this skin.
std::optional<Point> MapSkinColorToWhite_weighted(fdAWBMetaData& faces, const AWBSkinTable& lut) {
    // Brought to the table's 8 fraction bits first, so that the differences are taken between
    // integers.
    const s32 x = rounded<s32>(faces.skinPointFiltered.x * 256),
              y = rounded<s32>(faces.skinPointFiltered.y * 256);
    return mean_white(
        faces, lut,
        [=](auto entry) {
            return Point{float(x - entry.skinX) / 256, float(y - entry.skinY) / 256};
        },
        [](Point way) {
            return std::abs(way.x) < 3 && std::abs(way.y) < 5 ? scatter_at(fdSkinChistDist, way)
                                                              : 0;
        });
}

/// For skin that no light explains: by distance alone.
Point MapSkinColorToWhite_probWeighted(fdAWBMetaData& faces, const AWBSkinTable& lut) {
    const Point skin = faces.skinPointFiltered;
    // Taking the value without a test relies on a table with at least one entry and on weights
    // above 0.
    return *mean_white(
        faces, lut,
        [=](auto entry) {
            // The shift drops the entry's fraction, so the distance is to its whole bin: 2700
            // counts as 10, not 10.55.
            return Point{skin.x - float(entry.skinX >> 8), skin.y - float(entry.skinY >> 8)};
        },
        [](Point way) { return fdAssistedWPConfigDefault.lutDistanceCurve(distance(way, {})); });
}

// With the history invalid, the next skin is taken over at once instead of being blended. The
// evidence of the tiles is not cleared and fades by itself.
void forget_skin(fdAWBMetaData& faces) {
    faces.fdAssistState = FD_ASSIST_NO_SKIN;
    faces.fdTimes = 0;
    faces.fdHistoryValid = false;
    faces.appliedWeight = faces.fdMixWeight = 0;
    faces.skinSpread = faces.minLutDistance = faces.overlapRatio = 0;
    faces.skinPointFiltered = faces.whitePointFiltered = {};
}

} // namespace

void CAWBAFEFDAssist::GetfdWindowRGB(fdAWBMetaData& faces, const StatsView& stats) {
    faces.fdWindowCount = 0;
    // Windows without size or counted pixels are skipped and the rest packed together, so a place
    // in fdWindowRGB is not a window's number.
    for (std::size_t i = firstFaceWindow; i < firstFaceWindow + faces.windows; ++i)
        if (stats.header().awbWindowSize[i] && stats.windows()[i].count[PF1] != 0)
            faces.fdWindowRGB[faces.fdWindowCount++] = means(stats.windows()[i], PF1);
}

void CAWBAFEFDAssist::GetfdTileRGB_fdProbApproach(fdAWBMetaData& faces, const StatsView& stats) {
    constexpr u32 grid = aaa::grid_side;
    faces.tileRGBCount = 0;
    for (u32 i = 0; i < faces.tiles; ++i) {
        // The statistics may have another grid.
        const u32 row = i / grid * stats.tiles_y() / grid,
                  column = i % grid * stats.tiles_x() / grid;
        const _TILE_Stat_Elem& tile = stats.tiles()[row * stats.tiles_x() + column];
        // Stored under the tile's own number and not packed, because UpdateFDTileProbTable looks
        // it up with the index of fdTileProb.
        faces.tileRGB[i] = means(tile, PF1);
        if (tile.count[PF1] != 0) ++faces.tileRGBCount;
    }
}

void CAWBAFEFDAssist::UpdateFDTileProbTable(fdAWBMetaData& faces, const StatsView& stats) {
    // Fading comes before the new evidence. A fully covered tile goes 40, 72, 104, 136, 168, 200
    // and so passes 193 in the sixth frame; from 255 it stops being skin in the eighth frame
    // without a face.
    for (u8& evidence : faces.fdTileProb)
        evidence = u8(std::max(evidence - evidenceDecay, 0));

    if (const sCIspFDRect* const inFocus = faces.FaceInFocus()) {
        faces.fdTimes = capped<s32>(u64(faces.fdTimes) + 1);
        // Small faces are left out: beside one of 200 by 200 in focus, one of 100 by 100 is
        // exactly a quarter and does not count.
        for (const sCIspFDRect& face : faces.Rects())
            if (area_of(face) > area_of(*inFocus) / 4) add_evidence(faces, face, stats);
    } else {
        faces.fdTimes = 0;
    }

    // Window colours go first and tiles behind them, so skinRGB must have room for both.
    std::copy_n(faces.fdWindowRGB.begin(), faces.fdWindowCount, faces.skinRGB.begin());
    faces.skinColorCount = faces.fdWindowCount;
    for (std::size_t i = 0; i < faces.tiles; ++i)
        if (faces.fdTileProb[i] >= evidenceOfSkin)
            faces.skinRGB[faces.skinColorCount++] = faces.tileRGB[i];
}

void CAWBAFEFDAssist::BinSkinColors(fdAWBMetaData& faces, const ChromaPlane& plane) {
    // The span keeps the old count before it is set to 0. From here on skinColorCount counts bins,
    // not colours, and those on or beyond the plane's edge are gone.
    const std::span colours(faces.skinRGB.data(), faces.skinColorCount);
    faces.skinColorCount = 0;
    for (const Rgb colour : colours)
        if (const Point it = plane.GetBinIndices(colour, AWB_STAT_RYB);
            it.x > 0 && it.x < side && it.y > 0 && it.y < side)
            faces.skinBin[faces.skinColorCount++] = it;
}

void CAWBAFEFDAssist::ModifyColorHistogramFD_fdProbApproach(fdAWBMetaData& faces,
                                                            const AWBSkinTable& lut,
                                                            Histogram& hist, bool flashChanges) {
    // Leaves the histogram as it is, since one colour alone shows no cluster.
    if (faces.skinColorCount < 2) return forget_skin(faces);

    // After a change of flash the old points belong to another light, so the new ones replace
    // them. Otherwise they move a quarter of the way: from 10 towards 14 gives 11.
    const bool afresh = flashChanges || !faces.fdHistoryValid;
    const auto follow = [=](Point& filtered, Point now) {
        filtered = afresh ? now : mix(filtered, now, 0.25f);
    };
    find_skin_point(faces);
    follow(faces.skinPointFiltered, faces.skinPointWeighted);

    const std::optional<Point> likely = MapSkinColorToWhite_weighted(faces, lut);
    // A white at exactly x = 0 counts as no answer, like an empty result, and the mapping by
    // distance takes over.
    faces.whitePointMapped =
        likely && likely->x != 0 ? *likely : MapSkinColorToWhite_probWeighted(faces, lut);
    // With no face in focus the white holds still, while the skin point goes on following the
    // tiles that remain.
    if (afresh || faces.fdTimes != 0) follow(faces.whitePointFiltered, faces.whitePointMapped);

    // The hill must stand before WeighHill sums it, and the sums must be taken before the hill is
    // added to the histogram.
    calculateWhiteColorHist(faces.whitePointFiltered);
    WeighHill(faces, hist);
    const float lack = faces.targetWeight - faces.appliedWeight;
    // Moves only while a face is in focus, and stops within one step of the target: from 0 towards
    // 0.5 it rests at 15/32 after 15 frames.
    if (faces.fdTimes != 0 && std::abs(lack) > weightStep)
        faces.appliedWeight = unit(faces.appliedWeight + std::copysign(weightStep, lack));

    // Added in 64 bits and then capped, so that a nearly full bin does not wrap to a small count.
    for (u32 bin = 0; bin < bins; ++bin)
        if (whiteHist[bin] != 0)
            hist[bin] =
                capped<u32>(u64{hist[bin]} + u32(faces.appliedWeight * float(whiteHist[bin])));
    faces.fdHistoryValid = true;
    faces.fdAssistState = FD_ASSIST_MODIFIED;
    faces.fdMixWeight = faces.appliedWeight;
}

void CAWBAFEFDAssist::calculateWhiteColorHist(Point white) {
    // One more than half the table's 5 columns and 17 rows, as interpolation reaches just short of
    // one bin beyond the edge.
    constexpr int reachX = 3, reachY = 9;
    whiteHist.fill(0);
    // The loops are cut at the plane's borders, so a white near an edge gets only part of its
    // hill. The half added below measures from the middle of each bin.
    const int centreX = rounded<s16>(white.x), centreY = rounded<s16>(white.y);
    for (int row = std::max(centreY - reachY, 0); row < std::min<int>(centreY + reachY, side);
         ++row)
        for (int column = std::max(centreX - reachX, 0);
             column < std::min<int>(centreX + reachX, side); ++column)
            whiteHist[u32(row) * side + u32(column)] = saturate<u32>(scatter_at(
                fdWhiteChistDist, {float(column) + 0.5f - white.x, float(row) + 0.5f - white.y}));
}

/// The hill is to weigh as much as the whole histogram when there is no doubt about it.
void CAWBAFEFDAssist::WeighHill(fdAWBMetaData& faces, const Histogram& hist) const {
    u64 all = 0, hill = 0, overlap = 0;
    for (u32 bin = 0; bin < bins; ++bin) {
        all += hist[bin];
        hill += whiteHist[bin];
        if (whiteHist[bin] != 0) overlap += hist[bin];
    }
    faces.histTotal = all;
    faces.whiteHistTotal = hill;
    faces.overlapTotal = overlap;
    // The share of the histogram that already lies under the hill. A white that the picture itself
    // supports gets more weight.
    faces.overlapRatio = quotient(float(overlap), float(all));

    const auto& curves = fdAssistedWPConfigDefault;
    faces.countWeight = curves.countCurve(faces.skinColorCount);
    faces.spreadWeight = curves.spreadCurve(faces.skinSpread);
    faces.distanceWeight = curves.minDistanceCurve(faces.minLutDistance);
    faces.overlapWeight = curves.overlapCurve(faces.overlapRatio);
    // The four weights are multiplied, so a single doubt lowers the whole. A histogram of 60000
    // and a hill of 30000 with a product of 0.25 give a target of 0.5.
    faces.targetWeight =
        quotient(float(all), float(hill)) *
        (faces.countWeight * faces.spreadWeight * faces.distanceWeight * faces.overlapWeight);
}
