/*
 * Stands between the host and the focus algorithms: it keeps settings, takes in statistics, has
 * them scored and passes each request on to search, tracking or phase-based positioning. These
 * three share core_, which holds the current frame, the history and the services. For each frame
 * the statistics must be set before scoring. Settings last until Reset, whereas the run data and
 * the frame are already renewed by Initialize, so mode configurations have to be set again after
 * it.
 */
#include "camera/drivers/Algorithm/3A/focus/CAFAFE.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

using namespace aaa::focus;

namespace {

void check_status(PDAF::Status status) {
    // Only the upper end is tested, which is enough as long as LOCKED stays the highest status.
    PELLUM_CHECK_TEXT(ASSERT, "false", status <= PDAF::Status::LOCKED);
}

} // namespace

CAFAFE::CAFAFE(const char* name, CObject* parent, aaa::Services& services)
    : CObject(name, parent), core_(services) {
    // The allocation is part of the condition, so this macro must evaluate its argument in every
    // build.
    PELLUM_CHECK_TEXT(ASSERT, "matrixAFScores != 0", core_.history.AllocatePlain());
}

void CAFAFE::Reset() {
    renew(settings_);
    Initialize();
}

void CAFAFE::Initialize() {
    renew(run_);
    // Drops the statistics too, so ScoringFor fails its check until SetStats has been called
    // again.
    renew(core_.frame);
    core_.history.scan.Clear();
    core_.history.probe.Clear();
    // Built anew over the old objects, after the data they refer to has been renewed. No
    // destructor runs, so these types must not own anything that needs releasing.
    std::construct_at(&search_, core_);
    std::construct_at(&tracking_, core_);
    std::construct_at(&positioning_, core_);
    activity_ = previousActivity_ = AF_ACTIVITY_NONE;
}

void CAFAFE::AllocateAFHistoryBuffers(u32 count) {
    core_.historyPositionCount = count;
    // The detailed history takes memory only if the host asks for positions; 0 merely records the
    // count.
    if (count == 0) return;
    PELLUM_CHECK_TEXT(ASSERT, "matrixAFScoresPerFilter.bayerY_3x3_f0 != 0",
                      core_.history.AllocateDetails());
}

bool CAFAFE::SetOneShotJitterWinWeights(const float* a, const float* b, u16 count) {
    if (count > max_places) return false;
    // Weights beyond count keep their earlier values.
    std::copy_n(a, count, settings_.jitterWinWeight[StepRule::A].begin());
    std::copy_n(b, count, settings_.jitterWinWeight[StepRule::B].begin());
    return true;
}

bool CAFAFE::SetSearchPosition(const u8* positions, u16 count) {
    if (count == 0 || count > AF_MAX_NUM_SEARCH_POSITIONS) return false;
    std::copy_n(positions, count, settings_.presetPos.begin());
    // The scan works on a copy, so the preset stays as the host gave it and is what
    // GetSearchPosition returns. One count serves both lists.
    settings_.scanPos = settings_.presetPos;
    settings_.numScanPositions = count;
    return true;
}

// The caller's buffer must have room for the whole list, up to AF_MAX_NUM_SEARCH_POSITIONS
// entries.
void CAFAFE::GetSearchPosition(u8* positions, u16* count) const {
    *count = settings_.numScanPositions;
    std::copy_n(settings_.presetPos.begin(), settings_.numScanPositions, positions);
}

void CAFAFE::EnableContinuousFocus(bool enable) {
    settings_.continuousFocusEnabled = enable;
    // Switching off also ends phase-based focusing, which would otherwise still count as in
    // process. Switching on leaves the state alone.
    if (!enable) ResetPdafState(PDAF::Status::NONE);
}

void CAFAFE::SetPeakTrackingSpeedTable(const sFocusPeakTrackingSpeedTable* pSpeedTable) {
    PELLUM_CHECK(ASSERT, pSpeedTable != 0);
    // Only the pointer is kept, so the table must outlive its use here.
    core_.speedTable = pSpeedTable;
}

void CAFAFE::MatrixModeConfigSet(const MatrixSettings& settings) {
    // Assigned through the base type, so tensor settings and the lens curve in the same objects
    // stay as they are. Writing both copies makes the change take effect at once.
    for (MatrixSettings* const it : {&run_.configured, &run_.params})
        *it = settings;
}

bool CAFAFE::TensorModeConfigSet(const TensorSettings& settings, std::span<const u8> lensCurve) {
    MatrixFocusParameters& params = run_.configured;
    // Tested before anything is written, so a curve that is too long leaves the old configuration
    // whole.
    if (lensCurve.size() > params.lensCurve.size()) return false;
    static_cast<TensorSettings&>(params) = settings;
    params.lensCurveCount = u32(lensCurve.size());
    // Cleared first, so a shorter curve leaves no remains of a longer one behind its end.
    params.lensCurve.fill(0);
    params.lensCurveSlope.fill(0);
    std::ranges::copy(lensCurve, params.lensCurve.begin());
    diff1d(params.lensCurve.data(), std::span(params.lensCurveSlope).first(lensCurve.size()));
    // The working copy is replaced only once the curve and its slopes are complete.
    run_.params = params;
    return true;
}

void CAFAFE::SetStats(const aaa::StatsView& stats) {
    PELLUM_CHECK_TEXT(PRE, "pstAFStatsHdr != 0", bool(stats));
    core_.frame.TakeStats(stats);
}

void CAFAFE::SetBlurMStats(const sBlurMOutput* pstBlurMOutput) {
    PELLUM_CHECK(PRE, pstBlurMOutput != 0);
    core_.frame.TakeBlur(*pstBlurMOutput);
}

Scoring CAFAFE::ScoringFor(Host* host, sCIspMetaDataSharedCBAFDebug* debug) const {
    PELLUM_CHECK_TEXT(ASSERT, "afStatsHdr != 0", bool(core_.frame.stats));
    return {settings_.windowWeight, settings_.slaveWindowID, host, debug};
}

void CAFAFE::ComputeWeightedAFScore(Host* host, const sMetaData&, bool,
                                    sCIspMetaDataSharedCBAFDebug*, bool, bool) {
    core_.frame.ScorePlain(ScoringFor(host, nullptr));
    LogScores();
}

/// For the host's history of the steps, and for whoever debugs.
void CAFAFE::LogScores() {
    const Frame& frame = core_.frame;
    // Recorded at any debug level, hence before the test below; steps past the end of the log are
    // left out.
    if (run_.log.index < StepLog::scored) run_.log.weighted[run_.log.index] = frame.weighted;
    if (debugLevel_ < 50) return;
    const bool traced = debugLevel_ >= 200;
    CLogger::Debug("MSG: ", traced ? "ComputeWeightedAFScore" : nullptr, traced ? __LINE__ : 0,
                   "%s: weightedSumOfAFScores=%lld, sumOfWeights=%d, averageAFScore=%lld",
                   NameGet(), static_cast<long long>(frame.weightedSum.sum),
                   int(frame.weightedSum.weights), static_cast<long long>(frame.weighted.main));
}

eAFRoiType CAFAFE::GetSingleAFRoiType() const {
    if (core_.frame.roi) return AF_ROI_FACE;
    // A single window of weight 0 is enough for the answer to be some windows, and outside matrix
    // mode it is that in any case.
    const bool all = core_.InMatrixMode() && std::ranges::count(settings_.windowWeight, 0) == 0;
    return all ? AF_ROI_ALL_WINDOWS : AF_ROI_SOME_WINDOWS;
}

void CAFAFE::ProcessSingleAF(const Modes& modes, const sMetaData& meta, u32 probeDirection) {
    if (!search_.Process(core_.Possible(modes), Optics(meta), probeDirection)) return;
    // Read after Process has advanced the search. The same index serves the position and its
    // score.
    const int index = search_.progress().index;
    PELLUM_MESSAGE(debugLevel_, "%s: search pos = %d, measurement = %lld", NameGet(),
                   settings_.scanPos[index],
                   static_cast<long long>(core_.history.scan.plain[index].scores.main));
}

void CAFAFE::UpdatePDAF(const CPDAFResult& result) {
    check_status(result.status);
    positioning_.UpdatePDAF(result);
}

void CAFAFE::ProcessPDAF(const CPDAFResult& result) {
    check_status(result.status);
    positioning_.ProcessPDAF(result);
}

bool CAFAFE::ResetPdafState(PDAF::Status status) {
    state_.pdaf = status;
    // Stability only means something from TRACKING upwards, so a lower status clears it; a higher
    // one keeps what was there.
    if (status < PDAF::Status::TRACKING) state_.afPDAFFocusStable = false;
    return true;
}

bool CAFAFE::IsPDAFInProcess() const {
    check_status(state_.pdaf);
    return drives_lens(state_.pdaf) && state_.afPDAFFocusStable;
}

bool CAFAFE::AbortFocus() {
    // Everything but the manual state returns to its default, so manual focus survives an abort.
    state_ = {.manual = state_.manual};
    run_.scanEndTime = core_.services.time_code();
    return true;
}

int CAFAFE::Info() const {
    CObject::Info();
    const PellumPrinter print = Outputter();
    // The window size comes from the statistics, so it is left out until some have been set.
    if (core_.frame.stats) print("  windowSize=%d\n", core_.frame.windowSize[0].word());
    print("  numScanPositions=%d, bestScanPos=%d, curScanPositionIndex=%d.\n",
          settings_.numScanPositions, run_.bestScanPos, search_.progress().index);
    print("  peakMeasurement = %lld, preMeasurement=%lld\n", static_cast<long long>(run_.peak.main),
          static_cast<long long>(run_.previous.main));
    for (int i = 0; i < settings_.numScanPositions; ++i)
        print("  scanPos[%d]=%d, score[%d]\n", i, settings_.scanPos[i],
              int(core_.history.scan.plain[i].scores.main));
    print("\n");
    print("  Focus States: oneShot %2d peakTracking %2d pdaf %2d manual %2d\n", int(state_.oneShot),
          int(state_.peakTracking), int(state_.pdaf), int(state_.manual));
    return print("  peakTrackingType %2d\n", int(tracking_.type()));
}
