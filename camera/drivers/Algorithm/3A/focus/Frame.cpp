/*
 * Turns one frame's focus records into scores: a weighted mean for the frame, and details by
 * window, tile and blur object. TakeStats() and TakeBlur() come first, since they settle which
 * windows, grids and objects exist; the scoring methods then read the records through what was
 * kept. ScorePlain(), ScoreLegacy() and ScoreBank() are alternatives that fill the same results.
 * MeasureLight() has to run before ScoreBank(), which reads its normalise flags, and before
 * BestLumaWeights(), which averages its noise weights.
 */
#include "camera/drivers/Algorithm/3A/focus/Frame.h"

#include "camera/records/host/sections_3a.h"

namespace aaa::focus {

namespace {

constexpr std::size_t luma_filters = rawGr_7x1_hfir;
/// Places in a window's valid counts: the four colours, then luma as two kinds of filter see it.
constexpr std::size_t valid_3x3 = 5, valid_band_pass = 6;
// The last entry has to stay last: MeasureLight() takes its share through back() to decide on
// normalising.
constexpr std::size_t reported_counts[] = {0, 1, 2, 3, valid_3x3, valid_band_pass};

/// In the order of eAFFilter. Windows and tiles have their sums in different orders.
PerFilter<u64> sums_of(const auto& it) {
    // A sum's index here is its filter's number from now on, and so decides which shift, divisor
    // and debug row it gets.
    return {it.bayerY_3x3[0],
            it.bayerY_3x3[1],
            it.bayerY_15x3_bpf[0],
            it.bayerY_15x3_bpf[1],
            it.bayerY_hiir,
            it.bayerY_viir,
            it.raw_7x1_hfir[AF_STAT_GR],
            it.raw_7x1_hfir[AF_STAT_R],
            it.raw_7x1_hfir[AF_STAT_B],
            it.raw_7x1_hfir[AF_STAT_GB]};
}

u64 bank_score(std::size_t filter, u64 sum, u64 divisor) {
    // Shifting before the division keeps the fraction: for a luma filter, a sum of 3 over a
    // divisor of 4096 gives 3 * 2097152 / 4096 = 1536 instead of 0. Raw filters get 7 bits more.
    return quotient(sum << (filter < luma_filters ? 21 : 28), divisor);
}

// Each Bayer colour place has one pixel in a block of 2 by 2, so a window of 64 by 48 has 768
// pixels of each.
u32 quads(sStatSize size) { return size.area() >> 2; }

float diagonal(float width, float height) { return std::sqrt(width * width + height * height); }

class Mean {
  public:
    void add(const Scores& scores, u32 weight) {
        // Products are summed whole and divided once in write(), so rounding doesn't pile up from
        // window to window.
        sums_.main += scores.main * weight;
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            sums_.filter[filter] += scores.filter[filter] * weight;
        weights_ += weight;
    }
    void write(Scores& mean) const {
        mean.main = quotient(sums_.main, weights_);
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            mean.filter[filter] = quotient(sums_.filter[filter], weights_);
    }
    WeightedSum sum() const { return {sums_.main, weights_}; }

  private:
    Scores sums_;
    u32 weights_ = 0;
};

void report_window(const Scoring& scoring, std::size_t window, const Scores& scores, bool bank) {
    if (scoring.host != nullptr) {
        scoring.host->windowScores[window] = scores.main;
        scoring.host->scoresValid = 1;
        if (bank) scoring.host->rawWindowScores[window] = scores.filter[rawGb_7x1_hfir];
    }
    if (!bank || scoring.debug == nullptr) return;
    for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
        scoring.debug->windowScores[filter][window] = scores.filter[filter];
}

constexpr Scores no_scores;

} // namespace

void Frame::TakeStats(const StatsView& view) {
    stats = view;
    const StatsView::Header& head = view.header();
    tallestWindow = 0;
    for (std::size_t window = 0; window < max_places; ++window) {
        // Without the section of window records all sizes become 0, and the scoring loops then
        // never call Window().
        windowSize[window] = view.focus_windows().empty() ? sStatSize{} : head.afWindowSize[window];
        if (head.afWindowEnable[window] != 0)
            tallestWindow = std::max(tallestWindow, head.afWindowSize[window].height);
    }
    roi = {head.faceAFStartX, head.faceAFStartY, head.faceAFSize.width, head.faceAFSize.height,
           head.faceAFWindow};
    excludedWindowIndex = head.floatingAFWindow;
    hasExcludedWindow = bool(head.floatingAFSize);
    // The cap comes before the cast to 8 bits, so a large cell count can't wrap, and loops over
    // tiles stay within max_places.
    for (std::size_t grid = 0; grid < tile_grids; ++grid)
        grids[grid] = {head.afRoiEnable[grid] == 1,
                       u8(std::min<u32>(head.afRoi.cellCount[grid], max_places))};

    const sStatSize face = roi.index < max_places ? windowSize[roi.index] : sStatSize{};
    // The face's diagonal has to reach 12 * 0.9 = 10.8 tile diagonals: with tiles of 8 by 6, whose
    // diagonal is 10, that is 108. A face index out of range counts as a size of 0.
    const float tile = diagonal(u32(head.denseGrid.tileWidth), u32(head.denseGrid.tileHeight));
    faceHasTiles_ =
        grids[face_grid].enabled && diagonal(face.width, face.height) >= tile * 12 * 0.9f;
}

void Frame::TakeBlur(const sBlurMOutput& output) {
    // Only the address is kept; GetObjBlurMTileScore() reads the tiles through it later.
    blurOutput = &output;
    blurLensPosition = output.frame.lensPosition;
    blurHasFace_ = output.frame.isFD != 0;
    blurHasTap_ = output.frame.isTTF != 0;
    blurObjects = {};
    blurTap = {};
    const std::size_t used = output.frame.useLvl;
    // The objects and the tap have just been cleared, so a level out of range leaves nothing
    // enabled.
    if (used >= BLURM_LEVELS) return;
    const sBlurMLevel& level = output.frame.levels[used];
    for (std::size_t object = 0; object < BLURM_OBJECTS; ++object) {
        // 20 by 20 tiles are 400, which saturates to 255 where a plain cast would wrap to 144; the
        // cap at max_places follows.
        const u8 tiles = saturate<u8>(level.maxTilesX[object] * level.maxTilesY[object]);
        blurObjects[object] = {level.enable[object] == 1, std::min<u8>(tiles, max_places)};
    }
    // A face's window can pass for a tap, and comes and goes by chance.
    if (blurHasTap_ && !blurHasFace_ && blurObjects[BLURM_TTF].enabled)
        blurTap = {level.x0[BLURM_TTF], level.y0[BLURM_TTF], level.x1[BLURM_TTF],
                   level.y1[BLURM_TTF]};
}

u16 Frame::BlurObjectToFollow() const {
    // A face goes before a tap, and each needs both its flag and an enabled object. The default is
    // the answer even if that object isn't enabled, so callers still have to check.
    if (blurHasFace_ && blurObjects[BLURM_FD].enabled) return BLURM_FD;
    return blurHasTap_ && blurObjects[BLURM_TTF].enabled ? BLURM_TTF : BLURM_DEFAULT;
}

/// Only for a window that has a size: then the record has the windows' area.
const _AF_Stat_Elem_Esko& Frame::Window(std::size_t window) const {
    return stats.focus_windows()[window];
}

bool Frame::CountsValidPixels(std::size_t window) const {
    // One bit for each window: a mask of 5 stands for windows 0 and 2.
    return (stats.header().afExtensions[2] >> window & 1) != 0;
}

void Frame::ScorePlain(const Scoring& scoring) {
    WeightedSum all;
    numValidWindows = 0;
    windowScores = {};
    excludedAverage.main = slaveAverage.main = 0;
    for (std::size_t window = 0; window < max_places; ++window) {
        const sStatSize size = windowSize[window];
        Scores scores;
        if (size.area() != 0) {
            const sStatSum(&sums)[2] = Window(window).filters.bayerY_3x3;
            // The low 16 bits of the sum are dropped first, so sums below 65536 score 0. A sum of
            // 65536000 in a window of 100 by 100 gives 1000 * 4096 / 100 / 100 = 409.
            scores.main = ((sums[0] + sums[1]) >> 16 << 12) / size.height / size.width;
        }
        // With a face only its window is scored, even one without a size, which then scores 0.
        const bool scored = roi ? window == roi.index : bool(size);
        const bool excluded = scored && window == excludedWindowIndex;
        if (excluded) excludedAverage.main = excludedWindowScore = scores.main;
        windowUsed[window] = scored && !excluded;
        report_window(scoring, window, windowUsed[window] ? scores : no_scores, false);
        if (!windowUsed[window]) continue;
        windowScores[numValidWindows++] = scores.main;
        all.sum += scores.main * scoring.weights[window];
        all.weights += scoring.weights[window];
    }
    weighted.main = quotient(all.sum, all.weights);
    roiAverage.main = roi ? weighted.main : 0;
    weightedSum = all;
}

/// `score` gets a window's number and its rank.
template <typename Score>
void Frame::ScoreWindows(const Scoring& scoring, bool bank, Score score) {
    Mean all;
    std::optional<Scores> face;
    numValidWindows = 0;
    excludedAverage = slaveAverage = no_scores;
    for (std::size_t window = 0; window < max_places; ++window) {
        windowUsed[window] = bool(windowSize[window]);
        if (!windowUsed[window]) {
            report_window(scoring, window, no_scores, bank);
            continue;
        }
        // The rank handed over is also the window's place in windowScores, so both stay in step
        // and Core::Vote() can go through the places without gaps.
        const Scores scores = score(window, numValidWindows);
        windowScores[numValidWindows++] = scores.main;
        // An excluded window stays in use and keeps its rank, unlike in ScorePlain(). It is only
        // left out of the mean and reported as 0.
        const bool excluded = window == excludedWindowIndex;
        if (excluded) {
            excludedAverage = scores;
            excludedWindowScore = scores.main;
        } else {
            all.add(scores, scoring.weights[window]);
        }
        // Taken whether or not the window is excluded, so a face or slave window keeps its own
        // score even when the mean leaves it out.
        if (roi && window == roi.index) face = scores;
        if (s32(window) == scoring.slaveWindowID) slaveAverage = scores;
        report_window(scoring, window, excluded ? no_scores : scores, bank);
    }
    all.write(weighted);
    roiAverage = face.value_or(weighted); // its window may be off
    weightedSum = all.sum();
}

void Frame::ScoreLegacy(const Scoring& scoring) {
    ScoreWindows(scoring, false, [&](std::size_t window, std::size_t) {
        const _AF_Stat_Elem_Esko& it = Window(window);
        // Valid counts are in blocks of 2 by 2, hence the 4. A sum of 100000 over 10000 pixels
        // gives 40960, and 160 after the shift.
        const u64 pixels = CountsValidPixels(window) ? 4 * u64{it.validCount[valid_3x3]}
                                                     : windowSize[window].area();
        const u64 sum = it.filters.bayerY_3x3[0] + it.filters.bayerY_3x3[1];
        return Scores{.main = quotient(sum * 4096, pixels) >> 8};
    });
}

/// The square of a large and bright window leaves 64 bits. Its last 16 are left out: divided by the
/// whole of it, a sharp face would score as little as a blurred one.
static u64 squared_over(u64 sum, u64 area) {
    // The 128 bits are needed for the square alone: a sum of 2^40 over an area of 2^20 squares to
    // 2^80, and comes back as 2^44.
    return area != 0 ? u64((unsigned __int128){sum} * sum / area >> 16) : 0;
}

void Frame::ScoreBank(const Scoring& scoring) {
    ScoreWindows(scoring, true, [&](std::size_t window, std::size_t rank) {
        const _AF_Stat_Elem_Esko& it = Window(window);
        const u64 area = quads(windowSize[window]);
        Scores scores = {.filter = sums_of(it.filters)};
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter) {
            // A raw filter's distance from the first one is used as its channel's number, so the
            // raw filters and the channels have to keep the same order.
            const u64 sum = it.sum[filter < luma_filters ? AF_STAT_BAYER_Y : filter - luma_filters];
            // A dark window's square can come out as 0, and the 1 keeps the divisor above that.
            const u64 divisor = light.normalise[window] ? squared_over(sum, area) + 1 : area;
            u64& score = scores.filter[filter];
            // The slot holds the filter's plain sum until this line replaces it with the score.
            // Details are stored by rank, not by window number.
            detail.windows[filter][rank] = score = bank_score(filter, score, divisor);
        }
        for (std::size_t counter = 0; counter < Detail::counters; ++counter)
            detail.windowCounters[counter][rank] = it.edges[counter].count;
        scores.main = scores.filter[bayerY_15x3_bpf_f0];
        return scores;
    });
}

void Frame::MeasureLight(Normalise normalise) {
    constexpr float unclipped_percent = 96;
    for (std::size_t window = 0; window < max_places; ++window) {
        if (!windowSize[window]) continue;
        const _AF_Stat_Elem_Esko& it = Window(window);
        const auto area = float(quads(windowSize[window]));
        for (std::size_t i = 0; i < std::size(reported_counts); ++i)
            light.countPercent[i][window] =
                CountsValidPixels(window) ? it.validCount[reported_counts[i]] / area * 100 : 100;
        // With 2300 of 2500 blocks valid, the share is 92 percent, below 96, so `decide`
        // normalises the window. `keep` leaves the flags as the curve's beginning set them. A
        // window without valid counts reads 100 and is never normalised.
        if (normalise != Normalise::keep)
            light.normalise[window] = normalise == Normalise::decide &&
                                      light.countPercent.back()[window] < unclipped_percent;

        for (std::size_t channel = 0; channel < light.means.size(); ++channel)
            light.means[channel][window] = float(u64(it.sum[channel])) / area;
        const auto signal_to_noise = [&](eAFStatChannel channel) {
            const float mean = light.means[channel][window];
            // The variance is the mean of the squares less the square of the mean. A flat window
            // has none, and the infinity or NaN that follows is caught by the range check in
            // BestLumaWeights().
            return mean / std::sqrt(float(u64(it.sumOfSquares[channel])) / area - mean * mean);
        };
        // A colour weighs with the square of its signal-to-noise ratio.
        const auto weight = [&, red = signal_to_noise(AF_STAT_R)](eAFStatChannel channel) {
            const float ratio = signal_to_noise(channel) / red;
            return ratio * ratio;
        };
        const float blue = weight(AF_STAT_B);
        // Rows 0 to 2 are red, green and blue with the Gr pixels as green, rows 3 to 5 the same
        // with Gb. Each three add up to 1: a green weight of 4 and a blue one of 1 give 1/6, 4/6
        // and 1/6.
        auto row = light.noiseWeights.begin();
        for (const float green : {weight(AF_STAT_GR), weight(AF_STAT_GB)})
            for (const float colour : {1.0f, green, blue})
                (*row++)[window] = colour * (1 / (1 + green + blue));
    }
}

std::optional<BayerToLuma> Frame::BestLumaWeights() const {
    constexpr std::size_t colours = std::tuple_size_v<BayerToLuma>;
    float sums[2 * colours] = {}, count = 0;
    for (std::size_t window = 0; window < max_places; ++window) {
        // Comparisons with NaN are false, so a window whose noise couldn't be measured drops out
        // along with zero and infinite weights.
        const auto is_sane = [&](const auto& row) {
            return row[window] > 0 && row[window] <= 65535;
        };
        if (!windowSize[window] || !std::ranges::all_of(light.noiseWeights, is_sane)) continue;
        for (std::size_t i = 0; i < std::size(sums); ++i)
            sums[i] += light.noiseWeights[i][window];
        ++count;
    }
    if (count == 0) return {};
    BayerToLuma weights;
    for (std::size_t i = 0; i < colours; ++i) {
        // Averages the Gr and Gb rows, with 16384 for 1: shares of 1/6, 4/6 and 1/6 become 2731,
        // 10923 and 2731. Since each is rounded by itself, their total can miss 16384 slightly,
        // here by 1.
        weights[i] =
            saturate<s16>(std::round((sums[i] / count + sums[i + colours] / count) / 2 * 16384));
        // One colour without any weight voids the whole set, and the caller falls back on the
        // configured one.
        if (weights[i] < 1) return {};
    }
    return weights;
}

/// The dense tiles form a summed-area table; each tile of a grid names its four corners in it.
void Frame::GetObjAFTileScore(std::size_t grid) {
    const StatsView::Header& head = stats.header();
    const std::span table = stats.focus_tiles();
    const sAFDenseGrid dense = head.denseGrid;
    const s64 columns = quotient(s64{dense.endX} - dense.startX, s64{dense.tileWidth});
    const auto area_sums = [&](std::size_t tile) -> PerFilter<u64> {
        // The unsigned totals may wrap below 0 halfway; that cancels out once all four corners are
        // in, whatever their order.
        PerFilter<u64> total = {};
        for (std::size_t corner = 0; corner < std::size(head.afRoi.corner); ++corner) {
            const u32 column = head.afRoi.corner[corner].x[grid][tile];
            const u32 row = head.afRoi.corner[corner].y[grid][tile];
            // Corners count from 1: with 10 columns, column 3 of row 2 is cell 12. One corner
            // outside the table makes the whole tile 0, since a sum that lacks a corner would mean
            // nothing.
            if (column == 0 || column > columns || row == 0) return {};
            const u64 cell = u64{row - 1} * u64(columns) + column - 1;
            if (cell >= table.size()) return {};
            const PerFilter<u64> sums = sums_of(table[cell].filters);
            const bool adds = corner == sAFRoiMap::topLeft || corner == sAFRoiMap::bottomRight;
            for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
                total[filter] += adds ? sums[filter] : -sums[filter];
        }
        return total;
    };
    renew(detail.tiles[grid]);
    for (std::size_t tile = 0; tile < grids[grid].tiles; ++tile) {
        const sAFRoiMap::Pairs& size = head.afRoi.cellSize;
        const u64 area = u64{size.x[grid][tile]} * size.y[grid][tile] >> 2;
        const PerFilter<u64> sums = area_sums(tile);
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            detail.tiles[grid][filter][tile] = bank_score(filter, sums[filter], area);
    }
}

void Frame::GetObjBlurMTileScore(std::size_t object) {
    BlurObject& it = detail.blur[object];
    // The averages are summed up in place below, so they have to start from 0.
    renew(it);
    const std::size_t count = blurObjects[object].tiles;
    for (std::size_t tile = 0; tile < count; ++tile) {
        // A tile's record holds a score for each object, so the object is the last index here, but
        // the first in `detail`.
        const sBlurMTileScores& scores = blurOutput->tiles[tile];
        const PerMeasure<double> measures = {scores.sharpnessL1[object], scores.sharpnessL2[object],
                                             scores.blurConf[object], scores.blurExtent[object]};
        for (std::size_t measure = 0; measure < AF_BLUR_MEASURES; ++measure)
            it.average[measure] += it.tiles[measure][tile] = measures[measure];
    }
    for (double& average : it.average)
        average /= double(count);
}

} // namespace aaa::focus
