/*
 * Reduces the curves of a scan to one lens position, and tells when enough of the weight is past
 * its peak. The tensor and blur selectors for several places go one way: clear the debug record,
 * judge the series of a place, rank the verdicts by quality, then take a percentile of the peaks
 * from the front of that ranking. Matrix focus walks a list sorted by peak instead, adding up
 * weights. The methods are const, yet write through the references that a Selector holds: the
 * selection, its debug record and the fallback.
 */
#include "camera/drivers/Algorithm/3A/focus/Selector.h"

#include "pellum/objects/CLogger.h"

#include <functional>
#include <numeric>

namespace aaa::focus {

namespace {

/// The places that a selector looks at. The history counts windows by their rank among those in
/// use; weights and callers know them by their number.
struct Places {
    // Only the first `count` entries of `number` mean anything after windows(). With windows 2 and
    // 5 in use they are {2, 5}: rank 1 picks the second curve of the history, but weights[5].
    std::size_t count = 0;
    PerPlace<u8> number = {};

    static Places windows(const Frame& frame) {
        Places it;
        for (u8 window = 0; window < max_places; ++window)
            if (frame.windowUsed[window]) it.number[it.count++] = window;
        return it;
    }
    static Places tiles(std::size_t count) {
        Places it = {count};
        // Filled to the end of the array, so that a tile's rank is also its number.
        std::iota(it.number.begin(), it.number.end(), 0);
        return it;
    }
};

/// What a place's best curve says.
template <typename Quality>
struct Verdict {
    Quality quality = 0;
    u16 peak = 0;
    u8 place = 0, series = 0;
};

/// The filters from which a place may choose.
struct Choice {
    // Both ends belong to the choice. A series outside it is still rated for the debug record, but
    // it cannot win.
    std::size_t first, last;

    static Choice of_video(bool adaptive) {
        return {adaptive ? bayerY_3x3_f0 : bayerY_15x3_bpf_f0, bayerY_15x3_bpf_f1};
    }
    static Choice of(const Selector& it) {
        return it.params.tensorProfile ? of_video(it.adaptive) : Choice{0, AF_FILTERS - 1};
    }
};

template <typename T>
T quality_of(Curve<T> curve, Positions positions, bool reject_ends) {
    const T quality = focusCurveQualityCheck(focusCurveSmooth(curve));
    // The negated test also turns a NaN into 0, so that the comparisons and the sort further on
    // get ordered numbers.
    if (!(quality > 0)) return 0;
    if (!reject_ends) return quality;
    // A flipped blur curve touches 0, and has no fit when it does so next to its peak.
    const u16 peak = PeakPredictGauss(curve, positions);
    // A peak at the first or last position may lie beyond the scan, so it counts as no quality at
    // all.
    return peak == 0 || peak == positions.front() || peak == positions.back() ? 0 : quality;
}

/// Rates each series of a place into a column of `qualities`, and notes the best of the choice.
template <typename T, std::size_t rows>
Verdict<T> judge(const Selector& it, std::size_t place, std::size_t series_count, Choice choice,
                 bool reject_ends, std::array<PerPlace<T>, rows>& qualities, auto curve_of) {
    // If no series qualifies, this start value is returned: quality 0, but with a peak predicted
    // from the first series of the choice.
    Verdict<T> best = {.place = u8(place), .series = u8(choice.first)};
    bool best_fits = false;
    for (std::size_t series = 0; series < rows; ++series) {
        const T quality = qualities[series][place] =
            series < series_count ? quality_of(curve_of(series), it.scan.positions, reject_ends)
                                  : 0;
        if (series < choice.first || series > choice.last || !(quality > 0)) continue;
        // Saves a fit: once a fitting series leads, one of no higher quality cannot replace it.
        if (best_fits && !(quality > best.quality)) continue;
        // A filter that reads 0 beside its peak has the best quality, but no Gaussian fits it.
        const bool fits = reject_ends || PeakPredictGauss(curve_of(series), it.scan.positions) != 0;
        // Pairs compare the fit first and the quality second. A series of quality 3000 that fits
        // beats one of 9000 that doesn't, in whichever order they come.
        if (std::pair(fits, quality) <= std::pair(best_fits, best.quality)) continue;
        best_fits = fits;
        best.quality = quality;
        best.series = u8(series);
    }
    best.peak = PeakPredictGauss(curve_of(best.series), it.scan.positions);

    MatrixFocusDebug& debug = it.selection.debug;
    const u64 contrast = it.params.minContrastPercent;
    // The limit is the square of the percentage: 20 gives 400, where qualities reach 10,000.
    debug.windowValid[place] = best.quality > T(contrast * contrast);
    debug.windowFilter[place] = best.series;
    return best;
}

// Has to run before show_scores, which relies on `numPositionsOut` to stay inside the 20 columns
// of the record. The windowID of -1 remains if the default position is taken.
void begin_selection(const Selector& it, std::size_t places) {
    it.selection.windowID = -1;
    MatrixFocusDebug& debug = it.selection.debug;
    debug.selectorKind = MatrixFocusDebug::manyWindows;
    debug.numWindowsOut = u16(places);
    debug.numPositionsOut = u16(std::min(it.scan.positions.size(), debug.positions));
    debug.scanPosOut = {};
    std::copy_n(it.scan.positions.begin(), debug.numPositionsOut, debug.scanPosOut.begin());
    debug.windowPeakPos = debug.windowFilter = {};
    debug.windowWeightOut = debug.windowIndexOut = debug.windowValid = {};
    renew(debug.windowScores);
    renew(debug.windowQualityPerFilter);
}

// Copies windowID as it stands, so the deciding window must be set before this call.
u16 end_selection(const Selector& it, u16 position) {
    it.selection.debug.selectedWindow = it.selection.windowID;
    return it.selection.debug.finalPosition = position;
}

u16 default_position(const Selector& it) { return end_selection(it, it.DefaultPosition()); }

// The row is the place's rank, not the window's number.
void show_scores(const Selector& it, std::size_t place, Curve<u64> curve) {
    MatrixFocusDebug& debug = it.selection.debug;
    for (std::size_t i = 0; i < debug.numPositionsOut; ++i)
        debug.windowScores[place][i] = curve[i];
}

/// Shows the places in their own order, then sorts them by quality: the best decides the window.
template <typename T>
void rank(const Selector& it, const Places& places, std::span<Verdict<T>> verdicts) {
    MatrixFocusDebug& debug = it.selection.debug;
    for (std::size_t place = 0; place < max_places; ++place)
        debug.windowIndexOut[place] = place < places.count ? places.number[place] : u8(place);
    for (const Verdict<T>& verdict : verdicts) {
        debug.windowPeakPos[verdict.place] = verdict.peak;
        debug.windowWeightOut[verdict.place] = it.weights[places.number[verdict.place]];
    }
    // The inner loop starts at the front each time, and with this comparison that sorts in
    // descending order: 1, 3, 2 becomes 3, 1, 2 and then 3, 2, 1. Starting it after `one` would
    // need the opposite comparison.
    for (Verdict<T>& one : verdicts)
        for (Verdict<T>& other : verdicts)
            if (one.quality > other.quality) std::swap(one, other);
    // Needs at least one verdict; the callers have returned before this when there are no places.
    it.selection.windowID = places.number[verdicts.front().place];
}

/// Peaks that were found, for a percentile.
template <typename T, std::size_t capacity>
class Peaks {
  public:
    /// From a blur measure, a peak at 1 doesn't count either.
    void add(u16 peak) {
        if (peak >= (std::is_integral_v<T> ? 1 : 2)) peaks_[count_++] = peak;
    }
    u16 percentile(u16 percent) {
        if (count_ == 0) return 0;
        // Largest first, the same order in which tensor_position hands its qualities to
        // computePercentile. The peaks are sorted in place, so the order of adding is lost.
        std::sort(peaks_, peaks_ + count_, std::greater());
        return saturate<u16>(std::round(computePercentile(Curve(peaks_, count_), percent)));
    }
    /// The sample's standard deviation.
    float spread() const {
        // Fewer than two peaks cannot disagree, so they pass any limit on the spread.
        if (count_ < 2) return 0;
        float sum = 0, squares = 0;
        for (const T peak : std::span(peaks_, count_))
            sum += float(peak);
        for (const T peak : std::span(peaks_, count_))
            squares += (float(peak) - sum / count_) * (float(peak) - sum / count_);
        // Peaks at 100 and 200 have the mean 150 and squares of 5000 in all, which gives about
        // 70.7.
        return std::sqrt(squares / (count_ - 1));
    }

  private:
    T peaks_[capacity];
    std::size_t count_ = 0;
};

/// The percentile of these places' peaks; they are the ones that took part.
template <typename T>
u16 poll(const Selector& it, const Places& places, std::span<Verdict<T>> verdicts, u16 percent) {
    Peaks<T, max_places> peaks;
    // Cleared first, since fewer places may take part than last time. A place without a peak is
    // listed too, though its 0 stays out of the percentile.
    it.selection.windowList = {};
    auto listed = it.selection.windowList.begin();
    for (const Verdict<T>& verdict : verdicts) {
        peaks.add(verdict.peak);
        *listed++ = places.number[verdict.place];
    }
    return peaks.percentile(percent);
}

/// Windows and tiles alike. `curve_of` takes a filter and a place.
u16 tensor_position(const Selector& it, const Places& which, std::size_t filters, auto curve_of) {
    const std::size_t places = which.count;
    begin_selection(it, places);
    if (places == 0) return default_position(it);
    PerPlace<Verdict<u64>> all;
    for (std::size_t place = 0; place < places; ++place) {
        all[place] = judge(it, place, filters, Choice::of(it), it.adaptive,
                           it.selection.debug.windowQualityPerFilter,
                           [&](std::size_t filter) { return curve_of(filter, place); });
        // Shows this one filter for all places, whichever filter the verdict has chosen.
        show_scores(it, place, curve_of(bayerY_15x3_bpf_f0, place));
    }
    const std::span verdicts(all.data(), places);
    rank(it, which, verdicts);

    const MatrixFocusParameters& params = it.params;
    // A view of the quality members inside the verdicts, with the size of a verdict as its stride.
    // It reads them in their sorted order, so rank has to come first.
    const Curve qualities(&all[0].quality, places, sizeof(all[0]));
    const float threshold =
        std::max(computePercentile(qualities, params.qualityPercentile), params.qualityFloor);
    std::size_t good = 0;
    // Counting from the front works only because the verdicts are sorted. With a threshold of
    // 1000, the qualities 5000, 3000 and 800 give 2 good places, and the third has no say in the
    // position.
    while (good < places && float(qualities[good]) >= threshold)
        ++good;

    // When all places are good, as when none is, no subject stands out.
    it.fallback.used = good == 0 || good == places;
    // The weak places are polled here as well. A lone place always comes this way, as `good` can
    // then only be 0 or 1.
    if (it.fallback.used) return end_selection(it, poll(it, which, verdicts, params.selectPercent));
    const eAFTensorBestPosSelectMode mode = params.bestPosSelectMode;
    // Any other mode lets the best place decide alone.
    if (mode != AF_SELECT_PERCENTILE && mode != AF_SELECT_MEDIAN) good = 1;
    return end_selection(it, poll(it, which, verdicts.first(good),
                                  mode == AF_SELECT_MEDIAN ? 50 : params.selectPercent));
}

u16 single_window_position(const Selector& it, MatrixFocusDebug::Kind kind, Choice choice) {
    constexpr u16 poor_light = 3;
    it.selection.windowID = -1;
    MatrixFocusDebug& debug = it.selection.debug;
    debug.selectorKind = kind;
    const Verdict verdict =
        judge(it, 0, AF_FILTERS, choice, it.adaptive, debug.windowQualityPerFilter,
              [&](std::size_t filter) { return it.scan.filter(filter); });
    const MatrixFocusParameters& params = it.params;
    // The region's floor replaces the general one only without a flash, and only if the limit is
    // set to 3 or less.
    const bool own_floor = (params.roiQualityFloorEnable || it.frame.roi) &&
                           params.roiFloorLimit <= poor_light && !it.flash;
    // A quality under the floor doesn't discard the peak. It is still returned, and only this flag
    // tells the caller that nothing backs it.
    it.fallback.used =
        (own_floor ? params.roiQualityFloor : params.qualityFloor) > float(verdict.quality);
    return debug.finalPosition = verdict.peak;
}

bool has_contrast(Curve<u64> curve, u16 percent) {
    if (curve.size() < 2) return false;
    u64 lowest = curve[0], highest = lowest;
    for (std::size_t i = 1; i < curve.size(); ++i) {
        lowest = std::min(lowest, curve[i]);
        highest = std::max(highest, curve[i]);
    }
    // Multiplied out to avoid a division, so a curve of zeros simply fails. At 20 percent, a curve
    // from 100 down to 80 fails as well (2000 > 2000), while one down to 79 passes.
    return (highest - lowest) * 100 > highest * percent;
}

struct EarlyOut {
    bool passed;
    u8 drops;   ///< of the last place
    u64 target; ///< a hundred times the weight that must have passed
};

EarlyOut early_out(const Selector& it, const Places& places, auto curve_of) {
    u64 total = 0, passed = 0;
    // Lives outside the loop because the count of the last place is reported.
    std::size_t drops = 0;
    for (std::size_t place = 0; place < places.count; ++place) {
        const auto curve = curve_of(place);
        decltype(curve[0]) highest = 0;
        drops = 0;
#pragma GCC unroll 8
        for (std::size_t i = 0, size = curve.size(); i < size; ++i) {
            const auto score = curve[i];
            // An equal score counts as a new peak and restarts the count. A later score that
            // recovers without reaching the peak doesn't. With a ratio of 56, a peak of 640 makes
            // 559 a drop, but not 560.
            if (score >= highest) {
                highest = score;
                drops = 0;
            } else if (highest * it.params.dropRatio64 > score * 64) {
                ++drops;
            }
        }
        const u8 weight = it.weights[places.number[place]];
        total += weight;
        if (drops >= it.params.minDropsAfterPeak) passed += weight;
    }
    // Kept a hundred times too large, to stay in integers. For a total weight of 8 and 75 percent
    // it is 600, so a weight of 6 must have passed.
    const u64 target = total * it.params.selectPercent;
    return {passed * 100 >= target, u8(drops), target};
}

} // namespace

u16 Selector::DefaultPosition() const {
    // Asking for the default marks the result as a fallback, even when no selector has run.
    fallback.used = true;
    return limited_position(fallback.position >= 0 ? fallback.position : params.defaultPosition);
}

u16 Selector::matrixFocusLensPosition() const {
    // The order of the members is the order of the sort: by peak, then by weight, then by window.
    struct Entry {
        u16 peak;
        u8 weight, window;
        auto operator<=>(const Entry&) const = default;
    };
    const Places windows = Places::windows(frame);
    begin_selection(*this, windows.count);
    PerPlace<Entry> entries;
    std::size_t count = 0;
    u32 total = 0;
    for (std::size_t rank = 0; rank < windows.count; ++rank) {
        const u8 window = windows.number[rank];
        const Curve curve = scan.window(rank);
        show_scores(*this, rank, curve);
        // A flat window leaves the total as well, so the percentage refers to the windows with
        // contrast.
        if (!has_contrast(curve, params.minContrastPercent)) continue;
        entries[count++] = {PeakPredict(curve, scan.positions), weights[window], window};
        total += weights[window];
    }
    // Also keeps the code below from reading entries[0] when no window was added.
    if (total == 0) return default_position(*this);

    std::sort(entries.begin(), entries.begin() + count);
    MatrixFocusDebug& debug = selection.debug;
    // These rows follow the sorted entries, while `windowScores` keeps its rows by rank. Row i of
    // the two need not be the same window.
    for (std::size_t i = 0; i < count; ++i) {
        debug.windowPeakPos[i] = entries[i].peak;
        debug.windowWeightOut[i] = entries[i].weight;
        debug.windowIndexOut[i] = entries[i].window;
        debug.windowValid[i] = 1;
    }
    std::size_t chosen = 0;
    // Walks up the peaks until their weights reach the share. Weights of 1, 2 and 1 at 75 percent
    // need 300: the first gives 100, the second makes it 300, and so its peak is taken. The bound
    // on `chosen` ends the walk at the last entry.
    for (u32 sum = entries[0].weight;
         chosen + 1 < count && sum * 100 < total * params.selectPercent;)
        sum += entries[++chosen].weight;
    fallback.used = false;
    selection.windowID = entries[chosen].window;
    return end_selection(*this, entries[chosen].peak);
}

u16 Selector::tensorFocusLensPosition() const {
    return tensor_position(
        *this, Places::windows(frame), AF_FILTERS,
        [&](std::size_t filter, std::size_t rank) { return scan.window(filter, rank); });
}

/// Tiles have no use for the filters on raw colours.
u16 Selector::tensorFocusLensPositionAFTiles(std::size_t grid) const {
    // The enumerator serves as a count, so only the filters numbered below it are read. For the
    // others judge writes a quality of 0.
    return tensor_position(
        *this, Places::tiles(frame.grids[grid].tiles), rawGr_7x1_hfir,
        [&](std::size_t filter, std::size_t tile) { return scan.tile(grid, filter, tile); });
}

u16 Selector::tensorFocusLensPositionBlurM(std::size_t object) const {
    constexpr std::size_t series_count = 3;
    constexpr float widest_spread = 50;
    const std::size_t tiles = frame.blurObjects[object].tiles;
    begin_selection(*this, tiles);
    if (tiles == 0) return default_position(*this);

    // A face under a flash has few tiles: all their curves must agree.
    const bool checks_spread =
        !params.tensorProfile && flash && object == BLURM_FD && !params.blurSpreadCheckOff;
    // Room for one peak from each series of each tile.
    Peaks<double, series_count * max_places> every_peak;
    PerPlace<Verdict<double>> all;
    selection.debug.blurQuality = {};
    for (std::size_t tile = 0; tile < tiles; ++tile) {
        const Curve extent = scan.blur(object, blurExtent, tile);
        const Curve confidence = scan.blur(object, blurConf, tile);
        double crispness[AF_MAX_NUM_SEARCH_POSITIONS];
        for (std::size_t i = 0; i < extent.size(); ++i)
            crispness[i] = extent[i] - confidence[i];
        // The extent less the confidence is least where the scene is sharp. Flipping turns that
        // dip into a peak, so that it can be judged like the two sharpness curves. The array is
        // reused for the next tile, so judge has to finish with it first.
        blurCurveFlipDBL({crispness, extent.size()});
        const Curve<double> curves[series_count] = {scan.blur(object, sharpness_L1, tile),
                                                    scan.blur(object, sharpness_L2, tile),
                                                    {crispness, extent.size()}};
        all[tile] =
            judge(*this, tile, series_count, {0, series_count - 1}, true,
                  selection.debug.blurQuality, [&](std::size_t series) { return curves[series]; });
        if (!checks_spread) continue;
        for (const Curve<double>& curve : curves)
            every_peak.add(PeakPredictGauss(curve, scan.positions));
    }
    const std::span verdicts(all.data(), tiles);
    const Places places = Places::tiles(tiles);
    rank(*this, places, verdicts);
    // Set whatever the qualities are, so IsBacked never accepts a position from this selector.
    fallback.used = true;
    // Runs even when the spread decides below, since it also fills the window list.
    const u16 position = poll(*this, places, verdicts, params.selectPercent);
    if (!checks_spread) return end_selection(*this, position);
    // Peaks at 100 and 160 spread by about 42 and agree; at 100 and 200 it is about 71, and the
    // answer is 0, for no peak.
    const bool agree = every_peak.spread() <= widest_spread;
    return end_selection(*this, agree ? every_peak.percentile(params.selectPercent) : 0);
}

u16 Selector::tensorSingleWinFocusLensPos() const {
    return single_window_position(*this, MatrixFocusDebug::singleWindow, Choice::of(*this));
}

u16 Selector::tensorSingleWinFocusLensPosPeakTracking() const {
    // Takes the video filters even when the tensor profile is off.
    return single_window_position(*this, MatrixFocusDebug::singleWindowOfTracking,
                                  Choice::of_video(adaptive));
}

u16 Selector::plintorFocusLensPosition() const {
    constexpr std::size_t windowCount = 15;
    const Positions positions = scan.positions;
    CLogger::Print("plintorrFocusLensPosition running!\n");
    CLogger::Print("lensPositionCount = %zu, windowCount = %zu\n", positions.size(),
                   frame.numValidWindows);
    if (frame.numValidWindows != windowCount) return 0;

    u64 means[AF_MAX_NUM_SEARCH_POSITIONS];
    for (std::size_t i = 0; i < positions.size(); ++i) {
        unsigned long long sum = 0;
        u32 highest = 0;
        int highest_window = 0;
        for (std::size_t window = 0; window < windowCount; ++window) {
            const u32 value = scan.counter(0, window)[i];
            sum += value;
            // On a tie the first window is kept, and if all counts are 0 it is window 0.
            if (value <= highest) continue;
            highest = value;
            highest_window = int(window);
        }
        // The window to leave out is found anew at each position. Fourteen windows with 10 and one
        // with 500 add up to 640; without the 500 the mean is 140 / 14 = 10.
        sum -= highest;
        const unsigned long long mean = means[i] = sum / (windowCount - 1);
        CLogger::Print("lens position[%d] = %d, max_win_id = %d, max_maxval=%d, avg_maxval=%llu, "
                       "sum_maxval= %llu\n",
                       int(i), positions[i], highest_window, int(highest), mean, sum);
    }
    const u16 position = PeakPredictGauss(Curve(means, positions.size()), positions);
    CLogger::Print("final lens position = %d\n", position);
    return position;
}

bool Selector::matrixFocusEarlyOut() const {
    return early_out(*this, Places::windows(frame),
                     [&](std::size_t rank) { return scan.window(rank); })
        .passed;
}

bool Selector::tensorFocusEarlyOut() const {
    MatrixFocusDebug& debug = selection.debug;
    const Places windows = Places::windows(frame);
    // All filters are worked out for the debug record, but only one or two of them decide below.
    for (std::size_t filter = 0; filter < AF_FILTERS; ++filter) {
        const EarlyOut result =
            early_out(*this, windows, [&](std::size_t rank) { return scan.window(filter, rank); });
        debug.earlyOutFlagPerFilter[filter] = result.passed;
        debug.earlyOutDropCountPerFilter[filter] = result.drops;
        debug.earlyOutThresholdPerFilter[filter] = result.target;
    }
    return debug.earlyOutFlagPerFilter[bayerY_15x3_bpf_f0] ||
           (adaptive && debug.earlyOutFlagPerFilter[bayerY_15x3_bpf_f1]);
}

bool Selector::tensorBlurMSharpnessEarlyOut(std::size_t object) const {
    MatrixFocusDebug& debug = selection.debug;
    // No short cut after the first measure, so that the record has both. The target depends on the
    // weights alone and is the same for the two.
    for (const eAFBlurMeasure measure : {sharpness_L1, sharpness_L2}) {
        const EarlyOut result =
            early_out(*this, Places::tiles(frame.blurObjects[object].tiles),
                      [&](std::size_t tile) { return scan.blur(object, measure, tile); });
        debug.blurEarlyOut[measure] = result.passed;
        debug.blurDropCountOut[measure] = result.drops;
        debug.blurEarlyOutTarget = double(result.target);
    }
    return debug.blurEarlyOut[sharpness_L1] || debug.blurEarlyOut[sharpness_L2];
}

bool Selector::SeesChange(u16 percent) const {
    // One band-pass filter that varies enough is sufficient.
    return std::ranges::any_of(
        band_pass, [&](eAFFilter it) { return has_contrast(scan.filter(it), percent); });
}

} // namespace aaa::focus
