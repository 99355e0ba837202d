// What becomes of a frame: an ordinary run, a measurement under a pre-flash, the white balance of
// a flash still, or nothing while a bracket lasts. An event without a row leaves the frame alone.

#include "camera/filters/Algorithm/3A/white_balance/AWBChannel.h"

namespace {

template <auto method, typename Context, typename... Repeat>
int awb_action(void* context, Repeat...) {
    (static_cast<Context*>(context)->*method)();
    return 0;
}

/// A flash whose colour the core knows.
constexpr bool is_flash(eFlashLEDType type) { return type <= 11 && (0xECE >> type & 1) != 0; }

} // namespace

#define STATE(state, ...)                                                                          \
    sCFSMElem::State(                                                                              \
        STATE_AWB_##state,                                                                         \
        "STATE_AWB_" #state __VA_OPT__(, awb_action<&AWBChannel::__VA_ARGS__, AWBChannel, int>))
#define ON(event, next, ...)                                                                       \
    sCFSMElem::Transition(                                                                         \
        EV_AWB_##event, "EV_AWB_" #event, STATE_AWB_##next,                                        \
        "STATE_AWB_" #next __VA_OPT__(, awb_action<&AWBChannel::__VA_ARGS__, AWBChannel>))

// clang-format off
const sCFSMElem AWBChannel::m_staAWBFSMDefinition[] = {
    sCFSMElem::Header("AWBVEMRA"),
    STATE(IDLE),
        ON(START,            NORMAL,     FSMStart),
        ON(STOP,             IDLE),
    STATE(NORMAL),
        ON(FLASHOFF,         NORMAL,     FSMProcess),
        ON(PREFLASH1,        PREFLASH1,  FSMInitForPreflash1),
        ON(BRACKETING_START, BRACKETING),
        ON(MAINFLASH,        MAINFLASH,  FSMCalcParamsMainFlash),
        ON(STOP,             IDLE),
    // A stop from here on leads to NORMAL, so that the next start doesn't reset the core.
    STATE(BRACKETING),
        ON(FLASHOFF,         BRACKETING, FSMBracketingProcess),
        ON(BRACKETING_STOP,  NORMAL),
        ON(STOP,             NORMAL),
    STATE(PREFLASH1, FSMCheckAWBDone1),
        ON(PREFLASH1,        PREFLASH1,  ProcessPreflash),
        ON(SUSPEND1,         SUSPEND1),
        ON(MAINFLASH,        MAINFLASH,  FSMCalcParamsMainFlash),
        ON(FLASHOFF,         NORMAL,     Restore),
        ON(STOP,             NORMAL),
    STATE(SUSPEND1),
        ON(SUSPEND1,         SUSPEND1,   FSMFlashInTransition),
        ON(PREFLASH2,        PREFLASH2,  FSMInitForPreflash2),
        ON(MAINFLASH,        MAINFLASH,  FSMCalcParamsMainFlash),
        ON(FLASHOFF,         NORMAL,     Restore),
        ON(STOP,             NORMAL),
    STATE(PREFLASH2, FSMCheckAWBDone2),
        ON(PREFLASH2,        PREFLASH2,  ProcessPreflash),
        ON(SUSPEND2,         SUSPEND2),
        ON(MAINFLASH,        MAINFLASH,  FSMCalcParamsMainFlash),
        ON(FLASHOFF,         NORMAL,     Restore),
        ON(STOP,             NORMAL),
    STATE(SUSPEND2),
        ON(SUSPEND2,         SUSPEND2,   FSMFlashInTransition),
        ON(MAINFLASH,        MAINFLASH,  FSMCalcParamsMainFlash),
        ON(FLASHOFF,         NORMAL,     Restore),
        ON(STOP,             NORMAL),
    STATE(MAINFLASH),
        ON(MAINFLASH,        MAINFLASH),
        ON(FLASHOFF,         NORMAL,     Restore),
        ON(STOP,             NORMAL),
    sCFSMElem::End(),
};
// clang-format on

#undef STATE
#undef ON

void AWBChannel::FSMStart() {
    PELLUM_MESSAGE(owner.resetLogLevel,
                   "AWB RESET: ch=%d CAWBVemra::FSMStart calling CAWBAFEx::MinimalReset", int(ch));
    core.MinimalReset();
}

void AWBChannel::FSMProcess() {
    const sMetaData& meta = frame->meta;
    sAWBMetaData& result = frame->result;
    Process();
    result.flashUpdate = 0;
    const bool held = updateSuspended || meta.ae.bracketingCapture || meta.ae.preBracket;
    HoldSet(held ? 1 : meta.tm.bUseRefFrame);
    lastPosted = frame->output;
    previewGains = {result.wbGains[0], result.wbGains[1], result.wbGains[3]};
    if (frame->host != nullptr) pAWBMetaDataHostPreflash = *frame->host;
    if (meta.ae.bracketingCapture) {
        result.bGenerateReflowAWB = meta.tm.bGenerateReflowAWB;
        result.bUsingAWBSingle = meta.tm.bApplyReflowAWB;
        PELLUM_TRACE(owner.DbgLevelGet(), " bGenerateReflowAWB %u, bUsingAWBSingle %u\n",
                     result.bGenerateReflowAWB, result.bUsingAWBSingle);
    }
    Output(CAWB_OUTPUT_0, frame->output);
    if (!meta.tm.bGenerateReflowAWB) return;
    PELLUM_CHECK_TEXT(ASSERT, "pMetaData->ae.bracketingCapture", meta.ae.bracketingCapture);
    Output(CAWB_OUTPUT_1, frame->output);
}

bool AWBChannel::CmdBracketingParamsSet(const sAWBBracketingParams& params) {
    if (State() != STATE_AWB_NORMAL || params.count == 0) {
        PELLUM_MESSAGE(owner.DbgLevelGet(), "%s: BracketingParamsSet ignored.", owner.NameGet());
        return false;
    }
    bracketingFramesLeft = params.count;
    Post(EV_AWB_BRACKETING_START);
    return true;
}

void AWBChannel::FSMBracketingProcess() {
    if (--bracketingFramesLeft == 0) Post(EV_AWB_BRACKETING_STOP);
}

void AWBChannel::FSMInitForPreflash1() {
    preflashRunsLeft = preflashRunCount[0];
    ProcessPreflash();
}

void AWBChannel::FSMInitForPreflash2() {
    preflashRunsLeft = preflashRunCount[1];
    ProcessPreflash();
}

void AWBChannel::ProcessPreflash() {
    Process();
    HoldSet(0);
    if (preflashRunsLeft != 0) --preflashRunsLeft;
    frame->result.flashUpdate = core.GetStability() || preflashRunsLeft == 0;
    Output(CAWB_OUTPUT_0, frame->output);
}

void AWBChannel::CheckAWBDone(int stage, eAWBEvents done) {
    if (!frame->result.flashUpdate) return;
    Post(done);
    PELLUM_MESSAGE(owner.DbgLevelGet(), "%s[%zu]: AWB%d finished!", owner.NameGet(), ch, stage);
}

/// The still waits for this result in algorithm control.
void AWBChannel::FSMCalcParamsMainFlash() {
    const sMetaData& meta = frame->meta;
    sAWBMetaData& result = frame->result;
    const auto [without, with] = meta.flash.mainFlashValues;
    PELLUM_MESSAGE(owner.DbgLevelGet(), "%s[%zu]: Yn_str %d, Ynl_str %d, Yoff %d", owner.NameGet(),
                   ch, with, without, with - without);
    lastHadNews = true;
    SetStats(true);
    core.SetFrameRateForHistAWB(meta.frameRate);
    core.Process(meta);
    if (is_flash(meta.flash.ledType)) ProjectFlashWP();
    GetResult(frame->host, "CAWBVemraFSM");
    HoldSet(0);
    result.flashUpdate = 1;
    result.suspended = 0;
    const std::uint16_t* const gain = result.gains;
    PELLUM_MESSAGE(
        owner.DbgLevelGet(),
        "%s[%zu]: Gains for main flash\n            1st RGGB: %#X, %#X, %#X, %#X, Req: %#X",
        owner.NameGet(), ch, gain[0], gain[1], gain[2], gain[3], result.version);
    Output(CAWB_OUTPUT_0, frame->output);
    Output(CAWB_OUTPUT_1, frame->output);
}

/// The next frame's white counts at once, also when no still has come of the flash.
void AWBChannel::Restore() {
    core.SetFlashStateForHistAWB(true, 0, 0, 0);
    if (frame->host != nullptr) *frame->host = pAWBMetaDataHostPreflash;
    if (lastPosted) Output(CAWB_OUTPUT_0, lastPosted);
}
