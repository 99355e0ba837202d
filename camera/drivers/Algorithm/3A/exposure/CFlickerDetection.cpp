#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"

#include "pellum/check.h"
#include "pellum/make.h"

#include <numbers>
#include <numeric>

using namespace aaa;
using namespace aaa::exposure;

std::optional<FlickerProfile> FlickerProfile::Of(const StatsView& stats) {
    FlickerProfile profile;
    const auto sums = stats.row_sums();
    const std::size_t run = sums.size() / profile.rows.size();
    if (run == 0) return {};
    for (std::size_t row = 0; row < profile.rows.size(); ++row) {
        const auto part = sums.subspan(row * run, run);
        profile.rows[row] = u32(std::accumulate(part.begin(), part.end(), u64{0}) / run);
    }
    // The engine measures a large frame on fewer lines than the sensor reads, and light changes
    // with the sensor's.
    constexpr u32 linesOfASum = 4;
    const u64 lines = u64{run * profile.rows.size()} * linesOfASum;
    const u32 scale = stats.scale_y();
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
    StartAnew();
}

void CFlickerDetection::Config(u32 clock, u32 lineLength) {
    m_uClock = clock;
    m_uLineLength = lineLength;
}

bool CFlickerDetection::TuningParamsSet(const sFlickerDetectionTuningParams& params) {
    const auto [divisor, lowMargin, highMargin] = params.words;
    AE_REQUIRE(divisor != 0);
    m_nDiffDivisor = divisor;
    m_nBandCntLowMargin = s32(lowMargin);
    m_nBandCntHighMargin = s32(highMargin);
    return true;
}

void CFlickerDetection::StartAnew() {
    m_nNumConsecutiveFrames = 0;
    m_bSkipFrame = true;
    doubt_ = fullDoubt;
    lampsPhase_ = {};
}

u32 CFlickerDetection::Process(std::span<u32> brightness, u32 lineCount, const sAEMetaData& meta,
                               u32 hintFreq, u32 microseconds) {
    const int size = int(brightness.size());
    PELLUM_CHECK(PRE, size > 0, return Frequency());
    if (size > m_nStatSize) Init(size);
    const auto turn = [&] { m_eAntiFlickerMode = eCAEAntiFlickeringMode(!m_eAntiFlickerMode); };
    m_bFound |= hintFreq == 50 || hintFreq == 60;
    if (!m_bFound) hintFreq = GuessFrom(microseconds);
    if ((hintFreq == 50 || hintFreq == 60) && hintFreq != Frequency()) {
        turn();
        StartAnew();
        return Frequency();
    }
    const double periods = meta.integrationTimeUs * 1e-6 * (2 * Frequency());
    // In an exposure that fills its frame, at 60 a second twice as much.
    const double most_missing = periods > 1.5 ? 0.02 : 0.01;
    const double missing = std::abs(periods / std::round(periods) - 1);
    if (periods < 0.5 || missing > most_missing) {
        StartAnew();
        return Frequency();
    }
    const double change = TakeDifference(brightness, 2 * missing, lineCount);
    if (!std::exchange(m_bSkipFrame, false) &&
        DetectFlickering(size, lineCount, IsOfLamps(change, microseconds))) {
        turn();
        m_bFound = true;
    }
    return Frequency();
}

double CFlickerDetection::TurnIn(double microseconds, u32 mains) {
    return 2 * std::numbers::pi * microseconds * 1e-6 * (2 * mains);
}

u32 CFlickerDetection::GuessFrom(u32 microseconds) const {
    constexpr u32 pause = 100'000; // between streams
    const bool stand50 = Stand(TurnIn(microseconds, 50)), stand60 = Stand(TurnIn(microseconds, 60));
    if (microseconds > pause || stand50 == stand60) return Frequency();
    return stand50 ? 50 : 60;
}

bool CFlickerDetection::IsOfLamps(double change, u32 microseconds) {
    if (microseconds == 0) return true;
    const double turn = TurnIn(microseconds, OtherFrequency());
    const std::optional<double> before = std::exchange(lampsPhase_, {});
    if (Stand(turn)) return false;
    // Between two points of a swing the change is that of the middle, or its opposite.
    const double size = std::sin(turn / 2);
    lampsPhase_ = change + turn / 2 + (size < 0 ? std::numbers::pi : 0);
    if (!before) return true;
    // What hasn't turned, as things before a camera in the hand, is further off than that.
    const double error = std::remainder(*lampsPhase_ - *before - turn, 2 * std::numbers::pi);
    return std::abs(error) <= 0.6 * std::abs(size);
}

double CFlickerDetection::TakeDifference(std::span<u32> brightness, double ownSwing,
                                         u32 lineCount) {
    // Rows count by the share that changes, however bright they are. The darkest count for less, as
    // much of theirs is noise.
    const u64 sum = std::accumulate(brightness.begin(), brightness.end(), u64{0});
    const double dim = double(sum / brightness.size() / 4 + 1);
    const u64 readout = quotient(u64{lineCount} * m_uLineLength * 1'000'000, m_uClock);
    const double perRow = TurnIn(double(readout) / double(brightness.size()), OtherFrequency());
    double alongCosine = 0, alongSine = 0, cosines = 0, sines = 0, products = 0;
    u64 above = 0;
    std::size_t telling = 0;
    for (std::size_t i = 0; i < brightness.size(); ++i) {
        const u64 own = brightness[i];
        if (i > 0 && i + 1 < brightness.size())
            brightness[i] = u32((own + (above + brightness[i + 1]) / 2) / 2);
        above = own;
        Entry& entry = entries_[i];
        const s64 difference = entry.previous - brightness[i];
        telling += double(std::abs(difference)) > ownSwing * double(own);
        entry.difference = difference / m_nDiffDivisor;
        entry.previous = brightness[i];
        const double change = double(difference) / (dim + brightness[i]);
        const double cosine = std::cos(perRow * double(i)), sine = std::sin(perRow * double(i));
        alongCosine += change * cosine;
        alongSine += change * sine;
        cosines += cosine * cosine;
        sines += sine * sine;
        products += cosine * sine;
    }
    if (3 * telling <= brightness.size())
        for (Entry& entry : std::span(entries_.get(), brightness.size()))
            entry.difference = 0;
    // By least squares, as a frame may have less than a whole band.
    return std::atan2(products * alongCosine - cosines * alongSine,
                      sines * alongCosine - products * alongSine);
}

int CFlickerDetection::FindBands(int size) {
    int bands = 0, lastCrossing = -1;
    for (int i = 0; i + 1 < size; ++i) {
        const s64 here = entries_[i].difference, next = entries_[i + 1].difference;
        if (!(here > 0 && next <= 0) && !(here < 0 && next >= 0)) continue;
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
    const s64 fewest = 2 * s64(quotient(lineCount, linesAt50)) - m_nBandCntLowMargin;
    const s64 most = 2 * s64(rounded_quotient(lineCount, linesAt60)) + m_nBandCntHighMargin;
    if (bands <= fewest || bands >= most) return Verdict::implausible;
    if (bands == 0) {
        const std::span<const Entry> rows(entries_.get(), size);
        const bool mayLackOne = 5 * u64{lineCount} < 4 * linesAt50;
        const bool changes = std::ranges::any_of(rows, &Entry::difference);
        return mayLackOne && changes ? Verdict::unknown : Verdict::steady;
    }

    const std::span<const Entry> found(entries_.get(), bands);
    const auto [narrowest, widest] = std::ranges::minmax(found, {}, &Entry::bandWidth);
    int sum = 0;
    for (const Entry& band : found)
        sum += band.bandWidth;
    const int mean =
        bands >= 3 ? (sum - narrowest.bandWidth - widest.bandWidth) / (bands - 2) : sum / bands;
    const s64 regular = std::ranges::count_if(
        found, [&](const Entry& band) { return std::abs(band.bandWidth - mean) <= 1; });
    const int tolerated = (bands > 5 ? 2 : 1) + m_nToleranceValidFlickerBandCnt;
    // Bands cover half of the frame, unless a short one has room for one only. A subject that moves
    // leaves one or two bands, too, but seldom as wide as those of the other mains.
    const bool isShort = 3 * u64{lineCount} < 4 * linesAt50;
    const bool coverEnough = regular * mean >= size / 2;
    const u64 linesAtOther = OtherFrequency() == 50 ? linesAt50 : linesAt60;
    const int width = int(rounded_quotient(u64(size) * linesAtOther, 2 * u64{lineCount}));
    const bool isLikely =
        bands > 2 ? coverEnough : (coverEnough || isShort) && std::abs(mean - width) <= 1;
    return isLikely && regular >= std::max(bands - tolerated, 1) ? Verdict::flickers
                                                                 : Verdict::steady;
}

bool CFlickerDetection::DetectFlickering(int size, u32 lineCount, bool ofLamps) {
    Verdict verdict = IsFlickering(FindBands(size), size, lineCount);
    if (verdict == Verdict::flickers && !ofLamps) verdict = Verdict::steady;
    if (verdict == Verdict::unknown) return false;
    if (verdict == Verdict::flickers) {
        ++m_nNumConsecutiveFrames;
        doubt_ /= 2;
    } else if (verdict == Verdict::steady || !m_bCheckFlickerDataValidForFrameCount) {
        m_nNumConsecutiveFrames = 0;
        doubt_ = std::min(doubt_ * 7 / 4, fullDoubt);
    }
    if (doubt_ > leastDoubt) return false;
    m_nNumConsecutiveFrames = 0;
    doubt_ = fullDoubt;
    return true;
}
