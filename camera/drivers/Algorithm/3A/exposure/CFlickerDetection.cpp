/*
 * Finds out whether the lights flicker at the other mains frequency than the one assumed, 50 or 60
 * Hz, from the bands they leave across a frame. Process compares the brightness of rows with the
 * previous frame, FindBands measures the distances between changes of sign, and IsFlickering
 * judges whether their number and widths fit. DetectFlickering gathers these verdicts over frames
 * as doubt, and when little is left the mode is switched. A hint that differs, or an exposure that
 * doesn't fit the assumed mains, starts the gathering anew.
 */
#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"

#include "pellum/check.h"
#include "pellum/make.h"

#include <numeric>

using namespace aaa;
using namespace aaa::exposure;

std::optional<FlickerProfile> FlickerProfile::Of(const StatsView& stats) {
    FlickerProfile profile;
    const auto sums = stats.row_sums();
    // Each profile row averages this many sums, and sums left over at the end are ignored. If
    // there were 120 rows, 500 sums would give runs of 4 and leave out 20. With fewer sums than
    // rows there is no profile.
    const std::size_t run = sums.size() / profile.rows.size();
    if (run == 0) return {};
    for (std::size_t row = 0; row < profile.rows.size(); ++row) {
        const auto part = sums.subspan(row * run, run);
        // The sum is 64 bits wide so that adding many 32-bit values can't overflow; their mean
        // fits into 32 again.
        profile.rows[row] = u32(std::accumulate(part.begin(), part.end(), u64{0}) / run);
    }
    // The engine measures a large frame on fewer lines than the sensor reads, and light changes
    // with the sensor's.
    constexpr u32 linesOfASum = 4;
    const u64 lines = u64{run * profile.rows.size()} * linesOfASum;
    const u32 scale = stats.scale_y();
    // The scale has 16 fraction bits, so 32768 means half and turns 1920 lines into 3840. A scale
    // of zero leaves the count unscaled.
    profile.lineCount = u32(scale != 0 ? (lines << 16) / scale : lines);
    return profile;
}

CFlickerDetection::CFlickerDetection(const char* name, CObject* parent, eCAEAntiFlickeringMode mode,
                                     int consecutiveFrameThreshold)
    : CObject(name, parent), m_eAntiFlickerMode(mode),
      m_nConsecutiveFrameThreshold(consecutiveFrameThreshold) {
    Init(120);
}

int CFlickerDetection::Info() const {
    CObject::Info();
    const PellumPrinter print = Outputter();
    print("  m_eAntiFlickerMode=%d\n", m_eAntiFlickerMode);
    print("  m_nConsecutiveFrameThreshold=%d, m_nNumConsecutiveFrames=%d\n",
          m_nConsecutiveFrameThreshold, m_nNumConsecutiveFrames);
    print("  m_nToleranceValidFlickerBandCnt=%d\n", m_nToleranceValidFlickerBandCnt);
    return print("  m_bCheckFlickerDataValidForFrameCount=%d\n",
                 m_bCheckFlickerDataValidForFrameCount);
}

void CFlickerDetection::Init(int statSize) {
    PELLUM_CHECK(PRE, statSize > 0, return );
    entries_ =
        pellum::make_array<Entry>("m_puaPrevBrightness != 0", static_cast<std::size_t>(statSize));
    m_nStatSize = statSize;
    // The new array holds no earlier frame to compare with, so the gathering has to start again.
    StartAnew();
}

void CFlickerDetection::Config(u32 clock, u32 lineLength) {
    m_uClock = clock;
    m_uLineLength = lineLength;
}

bool CFlickerDetection::TuningParamsSet(const sFlickerDetectionTuningParams& params) {
    const auto [divisor, lowMargin, highMargin] = params.words;
    // TakeDifference divides by this value.
    AE_REQUIRE(divisor != 0);
    m_nDiffDivisor = divisor;
    m_nBandCntLowMargin = s32(lowMargin);
    m_nBandCntHighMargin = s32(highMargin);
    return true;
}

void CFlickerDetection::StartAnew() {
    m_nNumConsecutiveFrames = 0;
    // The next frame is just stored for comparison, because the one before it may be old or taken
    // with another exposure.
    m_bSkipFrame = true;
    doubt_ = fullDoubt;
}

u32 CFlickerDetection::Process(std::span<u32> brightness, u32 lineCount, const sAEMetaData& meta,
                               u32 hintFreq) {
    const int size = int(brightness.size());
    PELLUM_CHECK(PRE, size > 0, return Frequency());
    // The array grows but doesn't shrink; a smaller frame uses the front of it.
    if (size > m_nStatSize) Init(size);
    const auto turn = [&] { m_eAntiFlickerMode = eCAEAntiFlickeringMode(!m_eAntiFlickerMode); };
    // A hint is followed at once. The evidence so far was gathered against the old frequency, so
    // it is dropped.
    if ((hintFreq == 50 || hintFreq == 60) && hintFreq != Frequency()) {
        turn();
        StartAnew();
        return Frequency();
    }
    // Light pulses twice in a mains period, so 20000 microseconds at 50 Hz hold two pulses. An
    // exposure over whole pulses cancels the flicker of the assumed mains, and what bands remain
    // point to the other.
    const double periods = meta.integrationTimeUs * 1e-6 * (2 * Frequency());
    // In an exposure that fills its frame, at 60 a second twice as much.
    const double most_missing = periods > 1.5 ? 0.02 : 0.01;
    const double missing = std::abs(periods / std::round(periods) - 1);
    // Below half a pulse the rounding gives zero and the quotient means nothing, so that case is
    // tested by itself. At 60 Hz, 10000 microseconds are 1.2 pulses, 0.2 off, and the frame is
    // rejected.
    if (periods < 0.5 || missing > most_missing) {
        StartAnew();
        return Frequency();
    }
    TakeDifference(brightness, 2 * missing);
    // TakeDifference has run by now even for a skipped frame, so the next one finds something to
    // compare with.
    if (!std::exchange(m_bSkipFrame, false) && DetectFlickering(size, lineCount)) turn();
    return Frequency();
}

void CFlickerDetection::TakeDifference(std::span<u32> brightness, double ownSwing) {
    u64 above = 0;
    std::size_t telling = 0;
    for (std::size_t i = 0; i < brightness.size(); ++i) {
        const u64 own = brightness[i];
        // Each inner row is smoothed in place with its neighbours: 100, 200, 100 makes the middle
        // one 150. `above` keeps the unsmoothed value, as the array already holds the smoothed
        // one.
        if (i > 0 && i + 1 < brightness.size())
            brightness[i] = u32((own + (above + brightness[i + 1]) / 2) / 2);
        above = own;
        Entry& entry = entries_[i];
        const s64 difference = entry.previous - brightness[i];
        telling += double(std::abs(difference)) > ownSwing * double(own);
        entry.difference = difference / m_nDiffDivisor;
        entry.previous = brightness[i];
    }
    // More than a third of the rows must change by more than the assumed mains could cause; of 120
    // rows that takes 41. Otherwise the differences are cleared, but the stored brightness stays
    // for the next frame.
    if (3 * telling > brightness.size()) return;
    for (Entry& entry : std::span(entries_.get(), brightness.size()))
        entry.difference = 0;
}

int CFlickerDetection::FindBands(int size) {
    int bands = 0, lastCrossing = -1;
    for (int i = 0; i + 1 < size; ++i) {
        const s64 here = entries_[i].difference, next = entries_[i + 1].difference;
        // A zero can end a crossing but not begin one, so a run of plus, zero, minus counts once.
        if (!(here > 0 && next <= 0) && !(here < 0 && next >= 0)) continue;
        // The first crossing just opens a band, so there is one band fewer than crossings. The
        // widths fill the array from the front and leave the differences intact.
        if (lastCrossing >= 0) entries_[bands++].bandWidth = i - lastCrossing;
        lastCrossing = i;
    }
    return bands;
}

CFlickerDetection::Verdict CFlickerDetection::IsFlickering(int bands, int size,
                                                           u32 lineCount) const {
    // A period of the flicker has two bands.
    const u64 linesAt50 = quotient(m_uClock / 100, m_uLineLength);
    const u64 linesAt60 = quotient(m_uClock / 120, m_uLineLength);
    // The frame should hold two bands per pulse. With 1000 lines per pulse at 50 Hz, 833 at 60, a
    // frame of 3000 and margins of 2, the bounds are 4 and 10, so 5 to 9 bands are plausible.
    const s64 fewest = 2 * s64(quotient(lineCount, linesAt50)) - m_nBandCntLowMargin;
    const s64 most = 2 * s64(rounded_quotient(lineCount, linesAt60)) + m_nBandCntHighMargin;
    if (bands <= fewest || bands >= most) return Verdict::implausible;
    if (bands == 0) {
        const std::span<const Entry> rows(entries_.get(), size);
        // A frame shorter than four fifths of a pulse at 50 Hz can miss its bands, so changing
        // rows without any band prove nothing either way.
        const bool mayLackOne = 5 * u64{lineCount} < 4 * linesAt50;
        const bool changes = std::ranges::any_of(rows, &Entry::difference);
        return mayLackOne && changes ? Verdict::unknown : Verdict::steady;
    }

    const std::span<const Entry> found(entries_.get(), bands);
    const auto [narrowest, widest] = std::ranges::minmax(found, {}, &Entry::bandWidth);
    int sum = 0;
    for (const Entry& band : found)
        sum += band.bandWidth;
    // From three bands on, the narrowest and widest are left out so that one outlier doesn't shift
    // the mean: 10, 10, 11 and 30 give 10.
    const int mean =
        bands >= 3 ? (sum - narrowest.bandWidth - widest.bandWidth) / (bands - 2) : sum / bands;
    const s64 regular = std::ranges::count_if(
        found, [&](const Entry& band) { return std::abs(band.bandWidth - mean) <= 1; });
    const int tolerated = (bands > 5 ? 2 : 1) + m_nToleranceValidFlickerBandCnt;
    // Bands cover half of the frame, unless a short one has room for one only. A subject that moves
    // leaves one or two bands, too, but seldom as wide as those of the other mains.
    const bool isShort = 3 * u64{lineCount} < 4 * linesAt50;
    const bool coverEnough = regular * mean >= size / 2;
    const u64 linesAtOther = Frequency() == 60 ? linesAt50 : linesAt60;
    // The expected width in rows of a band from the other mains: for 120 rows, 3000 lines and 1000
    // lines per pulse it is 20.
    const int width = int(rounded_quotient(u64(size) * linesAtOther, 2 * u64{lineCount}));
    const bool isLikely =
        bands > 2 ? coverEnough : (coverEnough || isShort) && std::abs(mean - width) <= 1;
    return isLikely && regular >= std::max(bands - tolerated, 1) ? Verdict::flickers
                                                                 : Verdict::steady;
}

bool CFlickerDetection::DetectFlickering(int size, u32 lineCount) {
    const Verdict verdict = IsFlickering(FindBands(size), size, lineCount);
    // An unknown verdict leaves both the count and the doubt as they were.
    if (verdict == Verdict::unknown) return false;
    if (verdict == Verdict::flickers) {
        ++m_nNumConsecutiveFrames;
        // Flicker halves the doubt and a steady frame multiplies it by 7/4, up to fullDoubt. One
        // steady frame therefore nearly undoes one with flicker, and a switch needs flicker to
        // prevail.
        doubt_ /= 2;
    } else if (verdict == Verdict::steady || !m_bCheckFlickerDataValidForFrameCount) {
        m_nNumConsecutiveFrames = 0;
        doubt_ = std::min(doubt_ * 7 / 4, fullDoubt);
    }
    if (doubt_ > leastDoubt) return false;
    // After the switch the verdicts concern the other frequency, so the evidence starts from
    // nothing.
    m_nNumConsecutiveFrames = 0;
    doubt_ = fullDoubt;
    return true;
}
