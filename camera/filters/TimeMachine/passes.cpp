#include "camera/filters/TimeMachine/passes.h"

#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/records/exposure/plans.h"
#include "pellum/check.h"
#include "pellum/objects/machine_rows.h"

namespace {

bool is_infrared(const sMetaData& meta) {
    return meta.projector.kind == 1 || meta.projector.kind == 2;
}

} // namespace

sMultiPassProcessing MultiPassOf(const ChTimeMachineState& channel, const sMetaData& meta) {
    const bool always = channel.currCaptureMode == TIMEMACHINE_CAPTURE_MULTI_PASS;
    const std::uint8_t bracketing = meta.ae.bracketMode;
    sMultiPassProcessing passes = {};
    passes.passCount = 1;
    passes.multiPassCapture = always;
    if (meta.tm.bFlashCapture && meta.tm.bEnqueueFrame) {
        if (channel.bFlashMultiPass) passes.multiPassMode = MULTI_PASS_MODE_FLASH_CAPTURE;
        // Where only previews get statistics, a white balance of the still's own would never come.
        passes.secondBracketForm =
            channel.bFlashMultiPass && meta.format.path == STREAMING_MODE_SIF_DMA;
    } else if ((bracketing == 6 || bracketing == 1) && meta.ae.bracketEV < 0 &&
               !is_infrared(meta)) {
        passes.multiPassMode = MULTI_PASS_MODE_HDR_CAPTURE;
    } else if (meta.ae.bracketTag == 2 && (bracketing == 3 || bracketing == 8)) {
        passes.multiPassMode = MULTI_PASS_MODE_FLASH_CAPTURE;
        passes.secondBracketForm = 1;
    } else if (always) {
        passes.multiPassMode = MULTI_PASS_MODE_CAPTURE;
    }
    return passes;
}

void SetMultiPassPerBracket(sCIspBracketingTuningInfo& tuning, const sMetaData& meta,
                            sMultiPassProcessing& passes) {
    const std::uint32_t number = meta.tm.uBracketingCount;
    if (is_infrared(meta) || !is_unified_bracket(meta.ae.bracketMode) ||
        number >= tuning.bracketCount)
        return;
    const sCIspBracketingTuningInfo::Bracket& bracket = tuning.brackets[number];
    if (meta.ae.bracketEV < 0 && bracket.negativeEVMultiPass != 0)
        passes.multiPassMode = MULTI_PASS_MODE_HDR_CAPTURE;
    if (bracket.multiPassOverride != 0)
        passes.multiPassMode = bracket.preservePedestal != 0
                                   ? MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE
                                   : MULTI_PASS_MODE_HDR_CAPTURE;
    if (number == tuning.bracketCount - 1) tuning.bracketCount = 0;
}

// --- a still whose passes are sent one by one ----------------------------------------------------

using fsm::on, fsm::state;

// clang-format off
const sCFSMElem CTimeMachine::multiPassChFSMDefinition[] = {
    sCFSMElem::Header("TMMultiPass"),
    state<TM_MULTIPASS_IDLE, FSMChMultiPassInit>,
        on<TM_MULTIPASS_REQ,  TM_MULTIPASS_OUTPUT>,
    state<TM_MULTIPASS_IN_PROGRESS>,
        on<TM_MULTIPASS_RUN,  TM_MULTIPASS_OUTPUT>,
    state<TM_MULTIPASS_OUTPUT, FSMChMultiPassOutput>,
        on<TM_MULTIPASS_RUN,  TM_MULTIPASS_OUTPUT>,
        on<TM_MULTIPASS_NEXT, TM_MULTIPASS_IN_PROGRESS>,
        on<TM_MULTIPASS_DONE, TM_MULTIPASS_IDLE>,
    sCFSMElem::End(),
};
// clang-format on

void CTimeMachine::FSMChMultiPassInit(Descr& descr) {
    descr.UpdateCaptureMode();
    descr.passId = 0;
    descr.bFlushPasses = false;
    descr.multiPassFrame = {};
}

int CTimeMachine::FSMChMultiPassOutput(Descr& descr) {
    PELLUM_CHECK_TEXT(ASSERT, "0", descr.currCaptureMode == TIMEMACHINE_CAPTURE_MULTI_PASS);
    sMultiPassProcessing passes = {};
    passes.passCount = descr.passCount & 15u;
    passes.passId = descr.passId & 15u;
    passes.firstPass = descr.passId == 0;
    passes.multiPassMode = MULTI_PASS_MODE_CAPTURE;
    descr.owner->Output(descr, descr.multiPassFrame, passes, CISP_CAPTURE_FRAME_MAIN);
    const bool paced = descr.bPassPacing && !descr.bFlushPasses &&
                       !IsBracketFrame(descr.multiPassFrame.metadata());
    const eTMMultiPassEvent next = ++descr.passId == descr.passCount ? TM_MULTIPASS_DONE
                                   : paced                           ? TM_MULTIPASS_NEXT
                                                                     : TM_MULTIPASS_RUN;
    return CFSM::PostCallback(descr.hMultiPassFSM, next, nullptr);
}
