#pragma once
// Mends the projector's calibration while it is at work: it drifts as the module warms, and a knock
// turns the projector. A frame whose matches are looked for further off than usual goes to the
// host, who finds a calibration that suits them. A projector that has turned so far that nothing
// matches is looked for in small steps, as long as there is a face before the camera.

#include "camera/filters/PDE/DepthFrame.h"
#include "camera/filters/PDE/LastFace.h"
#include "camera/records/depth/calibration.h"
#include "camera/wire/projector_calibration.h"
#include "camera/wire/rpc.h"
#include "pellum/port/port.h"

#include <optional>

class CPDEProc;
struct _sRPCUserRequestCmd;
struct sCIspMetaDataSharedDepth;
struct sCIspMetaDataSharedDepthPair;

enum eGMCState : std::uint32_t {
    GMC_NEED_TO_RUN = 0, ///< with the next frame that allows it
    GMC_PASSED = 1,
    GMC_FAILED = 2,
    GMC_SCANMODE = 3, ///< tries small turns of the projector, one after the other
    GMC_RGB_IR_NEED_TO_RUN = 4,
    GMC_RUNNING = 100,
};

constexpr const char* name_of(eGMCState state) {
    constexpr const char* names[] = {"NEED_TO_RUN", "PASSED", "FAILED", "SCANMODE",
                                     "RGB_IR_NEED_TO_RUN"};
    return state <= GMC_RGB_IR_NEED_TO_RUN ? names[state] : "RUNNING";
}

class CalibrationLoop {
  public:
    static constexpr float no_temperature = 99999;

    /// `done` is signalled when the host has answered.
    CalibrationLoop(CPDEProc& filter, SEMA done) : filter_(filter), semaGMCDone_(done) {}
    ~CalibrationLoop();

    eGMCState gmcState = GMC_NEED_TO_RUN;
    /// Whether the colour camera's calibration comes next: 1 if so, 2 if it needn't.
    std::uint32_t rgbIrMiState = 0;
    float gmcTemperature = no_temperature; ///< of the projector, at the last call
    sCPDEFace lastFace;
    bool hasPicture = false; ///< the one that a search's steps measure again

    bool IsDue() const { return gmcState == GMC_NEED_TO_RUN || gmcState == GMC_SCANMODE; }
    /// Its frames need registers of their own.
    bool NeedsPreset() const { return IsDue() && gmcTemperature == no_temperature; }
    /// The host has a call, and with it what the engine writes for one.
    bool IsOut() const { return gmcRunning_; }
    /// A frame waits for its result.
    bool HoldsFrame() const { return gmcRunning_ && !dropped_; }
    /// Whether the engine's registers are such that the matches tell of the calibration.
    bool TarsaGMCRunPossible() const;

    void Demand(eGMCState state) {
        gmcState = state;
        rgbIrMiState = 0;
    }
    /// Sends the matches of an infrared frame, whose pass has just ended. `prepared`: the engine
    /// had somewhere to write them.
    void TarsaGMCRun(const DepthFrame& in, const DepthOutputs& out, bool prepared = true);
    /// False: nobody waits for this answer any more.
    bool TarsaGMCProcessResults();
    /// Another call is due when the projector has become warmer or colder.
    void TarsaGMCCheckReRun(const sMetaData& meta);
    /// A projector that has to be looked for waits for a face, this many frames at most.
    void WaitForFace(const sMetaData& meta);
    /// True: the colour camera's lens has moved, and its focal length with it.
    bool TarsaGMCColorRun(const sMetaData& meta);

    void Report(sCIspMetaDataSharedDepth& report) const;
    /// The same of the colour camera's.
    void Report(sCIspMetaDataSharedDepthPair& report) const;

    /// No search goes on: the calibration is as it was before.
    void End(eGMCState state);
    /// The same, and the answer to a call won't count.
    void Drop();
    /// The same, and nothing is known of former calls.
    void Reset();
    /// The host has loaded another calibration, which owes nothing to a call or a search.
    void Forget();
    /// Before the filter goes. False: the host still works on the memory of its call.
    bool WaitForHost() const;

  private:
    struct Turn {
        double rotX, rotZ; ///< radians
    };
    static const Turn scan_steps[15];

    static void TarsaGMCRPCDone(_sRPCUserRequestCmd* request, rpc::Status status);

    std::uint32_t PreparePoints(const DepthOutputs& out, std::uint32_t points) const;
    void PrepareMaps(const DepthOutputs& out) const;
    void PrepareRecords(const sMetaData& meta) const;

    bool TakeAnswer(sGMCResults& results);
    void Adopt(const char* kind, std::uint32_t debug);
    void CallFailed();
    void ProcessResultsIrProjector();
    void ProcessResultsIrColor();
    void ScanStep();
    void EndScan();
    void TellExposure() const;
    template <typename Record>
    void ReportResults(Record& report, eGMCState state, const sGMCResults& results) const;

    CPDEProc& filter_;
    const SEMA semaGMCDone_;

    // The call.
    bool gmcRunning_ = false;
    bool dropped_ = false; ///< its answer won't count
    sGMCParams::Kind kind_ = sGMCParams::IR_PROJECTOR;
    std::uint64_t gmcStartTime_ = 0;
    rpc::Status gmcRpcStatus_ = EXE_STATUS_OK;
    std::uint32_t gmcRetry_ = 0; ///< calls that have failed
    std::size_t channel_ = 0;

    // Its answer, out of the host's reach.
    sCIspCmdChTarsaCalibration answer_;
    sGMCResults gmcIrProjectorResults_, gmcIrColorResults_;
    eGMCState gmcLastIrProjectorState_ = GMC_NEED_TO_RUN, gmcLastIrColorState_ = GMC_NEED_TO_RUN;

    // The search for a projector that has turned far.
    bool gmcScanActive_ = false;
    std::uint32_t gmcScanModeIdx_ = 0; ///< the next step
    std::uint32_t gmcScanWaitFrames_ = 0;
    std::optional<std::array<double, 9>> gmcSavedRotation_; ///< as it was before

    // Calls outlive filters: an answer counts only for the last call, and while its caller is
    // there.
    static inline CalibrationLoop* caller_ = nullptr;
    static inline std::uint64_t calls_ = 0;
};
