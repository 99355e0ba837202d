// Commands for a channel as a whole.

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

// Handles what concerns the channel as a whole: its reset, reprocessing, waiting for outputs, and
// modes. Most handlers check an argument and store it for later frames. ReProcessingGo and
// WaitOutputStreamChangeReady instead leave a flag in the descriptor and call FrameAwait on the
// owner.
void Reset(Descr& d, bool paramReset) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->paramReset && (CFSM::Get(pDescr->hFSM) == ALGOCTRL_IDLE)",
                      paramReset && State(d) == ALGOCTRL_IDLE);
    ParamReset(d);
    // An idle channel may have no drivers yet; its parameters are reset all the same, and there
    // are then no statistics pipes to clear.
    if (d.drivers == nullptr) return;
    for (Drivers::Statistics& stats : d.drivers->stats) {
        stats.pipe.Reset();
        stats.pipe.ResetDecimationSetting();
    }
}

// Looks through the two waiting queues, then the current buffer and the held entries, as a frame
// leaves the queue once work on it begins. An empty place, given as a null pointer, counts as no
// frame.
bool has_frame_from_memory(const Descr& d) {
    const auto is_one = [](const sEntry* entry) {
        return entry != nullptr && is_from_memory(metadata_of(*entry));
    };
    for (const Queue waiting : {INPUT_FRAME, STILL_FRAME})
        for (std::size_t i = 0; i < d.queue[waiting]->Size(); ++i)
            if (is_one(d.queue[waiting]->PeekByIndex(i))) return true;
    return is_one(d.pCurrBuff) || std::ranges::any_of(d.held, is_one);
}

/// The sender waits until the frame is through. That may still be in a queue, or on its way here.
void ReProcessingGo(Descr& d) {
    if (State(d) == ALGOCTRL_IDLE) return ALGO_REFUSE(d, "ch=%ld isn't streaming", d.channel);
    // Both flags are set before the event is raised, so that whatever the event starts already
    // finds them. goAwaitsFrame is true if the go has overtaken its frame.
    d.goGiven = true;
    d.goAwaitsFrame = !has_frame_from_memory(d);
    d.owner->FrameAwait();
    Event(d, ALGOCTRL_PROCESS_GO);
    HeldStepStart(d);
}

void WaitOutputStreamChangeReady(Descr& d) {
    // With no frame sent and outstanding there is nothing to wait for, and the sender isn't held
    // up.
    if (d.queue[SENT_FRAME]->Size() == 0) return;
    d.changeAwaited = true;
    d.owner->FrameAwait(); // the frames may wait for buffers that the host keeps
}

void CameraProcessingConfig(Descr& d, eCIspCamProcessingMode mode) {
    ALGO_REQUIRE(d, mode <= CISP_CAM_PROCESSING_MODE_ELSEWHERE);
    d.camProcMode = mode;
}

void SetMetaDataRequired(Descr& d, eCIspMetaDataUseCase useCase, u16 section, u16 enable) {
    ALGO_REQUIRE(d, useCase < CISP_META_DATA_USE_CASE_TOT);
    PELLUM_ALGO(d.owner->DbgLevelGet(), " useCase=%d, section=%d, en=%d", useCase, section, enable);
    u64& mask = d.metaDataRequired[useCase];
    // The section's bit is cleared first and then set from `enable`, so the same line serves both
    // directions. Section 5 uses bit 5. The remainder keeps the shift below 64, beyond which it
    // would be undefined; section 69 thus also uses bit 5.
    mask = (mask & ~(u64{1} << section % 64)) | u64{enable != 0} << section % 64;
}

void SlaveCameraProcessingConfig(Descr& d, u32 mode) {
    constexpr u32 SLAVE_PROCESSING_MODE_TOT = 3;
    // Modes 0, 1 and 2 are accepted.
    ALGO_REQUIRE(d, mode < SLAVE_PROCESSING_MODE_TOT);
    d.syncGroupMode = mode;
}

/// While white balance is held or stopped, nothing new comes from it.
void SuspendAWB(Descr& d, bool suspend) {
    d.bAWBSuspend = suspend;
    if (suspend) d.owner->PassDataForgo(d, PASS_DATA_AWB);
}

void BracketingTuningSet(Descr& d, const sCIspBracketingTuningInfo* tuning) {
    ALGO_REQUIRE(d, tuning->bracketCount <= tuning->maxBrackets);
    d.bracketingTuningInfo = *tuning;
}

void BracketingTuningGet(Descr& d, sCIspBracketingTuningInfo* tuning) {
    *tuning = d.bracketingTuningInfo;
}

} // namespace

// The two region commands share one handler and so act alike. The component handlers take the
// drivers and are refused until the channel has them.
constinit const Handlers general_handlers{
    row<EnableComponent>(algo_command::ComponentEnable),
    row<SetComponentRegion>(algo_command::ComponentRegionSet),
    row<SetComponentRegion>(algo_command::ComponentRegionSetAgain),
    row<ReProcessingGo>(algo_command::ReProcessingGo),
    row<CameraProcessingConfig>(algo_command::CameraProcessingConfig),
    row<SetMetaDataRequired>(algo_command::SetMetaDataRequired),
    row<WaitOutputStreamChangeReady>(algo_command::WaitOutputStreamChangeReady),
    row<Reset>(algo_command::Reset),
    row<SlaveCameraProcessingConfig>(algo_command::SlaveCameraProcessingConfig),
    row<stores<ALGO_FIELD(msSlaveDefaultRatio)>>(algo_command::AEMasterSlaveRatioSet),
    row<SuspendAWB>(algo_command::SuspendAWB),
    row<BracketingTuningSet>(algo_command::BracketingTuningSet),
    row<BracketingTuningGet>(algo_command::BracketingTuningGet),
};

} // namespace algo
