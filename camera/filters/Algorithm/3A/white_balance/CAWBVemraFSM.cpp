// What becomes of a frame: an ordinary run, a measurement under a pre-flash, the white balance of
// a flash still, or nothing while a bracket lasts. An event without a row leaves the frame alone.

#include "camera/filters/Algorithm/3A/white_balance/AWBChannel.h"
#include "pellum/objects/machine_rows.h"

using fsm::on, fsm::state;

namespace {

/// A flash whose colour the core knows.
constexpr bool is_flash(eFlashLEDType type) { return type <= 11 && (0xECE >> type & 1) != 0; }

} // namespace

// clang-format off
const sCFSMElem AWBChannel::m_staAWBFSMDefinition[] = {
    sCFSMElem::Header("AWBVEMRA"),
    state<STATE_AWB_IDLE>,
        on<EV_AWB_START,            STATE_AWB_NORMAL,     &AWBChannel::FSMStart>,
        on<EV_AWB_STOP,             STATE_AWB_IDLE>,
    state<STATE_AWB_NORMAL>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::FSMProcess>,
        on<EV_AWB_PREFLASH1,        STATE_AWB_PREFLASH1,  &AWBChannel::FSMInitForPreflash1>,
        on<EV_AWB_BRACKETING_START, STATE_AWB_BRACKETING>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH,  &AWBChannel::FSMCalcParamsMainFlash>,
        on<EV_AWB_STOP,             STATE_AWB_IDLE>,
    // A stop from here on leads to NORMAL, so that the next start doesn't reset the core.
    state<STATE_AWB_BRACKETING>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_BRACKETING, &AWBChannel::FSMBracketingProcess>,
        on<EV_AWB_PREFLASH1,        STATE_AWB_PREFLASH1,  &AWBChannel::FSMInitForPreflash1>,
        on<EV_AWB_BRACKETING_STOP,  STATE_AWB_NORMAL>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    state<STATE_AWB_PREFLASH1, &AWBChannel::FSMCheckAWBDone1>,
        on<EV_AWB_PREFLASH1,        STATE_AWB_PREFLASH1,  &AWBChannel::ProcessPreflash>,
        on<EV_AWB_SUSPEND1,         STATE_AWB_SUSPEND1>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH,  &AWBChannel::FSMCalcParamsMainFlash>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::Restore>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    state<STATE_AWB_SUSPEND1>,
        on<EV_AWB_SUSPEND1,         STATE_AWB_SUSPEND1,   &AWBChannel::FSMFlashInTransition>,
        on<EV_AWB_PREFLASH2,        STATE_AWB_PREFLASH2,  &AWBChannel::FSMInitForPreflash2>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH,  &AWBChannel::FSMCalcParamsMainFlash>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::Restore>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    state<STATE_AWB_PREFLASH2, &AWBChannel::FSMCheckAWBDone2>,
        on<EV_AWB_PREFLASH2,        STATE_AWB_PREFLASH2,  &AWBChannel::ProcessPreflash>,
        on<EV_AWB_SUSPEND2,         STATE_AWB_SUSPEND2>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH,  &AWBChannel::FSMCalcParamsMainFlash>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::Restore>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    state<STATE_AWB_SUSPEND2>,
        on<EV_AWB_SUSPEND2,         STATE_AWB_SUSPEND2,   &AWBChannel::FSMFlashInTransition>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH,  &AWBChannel::FSMCalcParamsMainFlash>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::Restore>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    state<STATE_AWB_MAINFLASH>,
        on<EV_AWB_MAINFLASH,        STATE_AWB_MAINFLASH>,
        on<EV_AWB_FLASHOFF,         STATE_AWB_NORMAL,     &AWBChannel::Restore>,
        on<EV_AWB_STOP,             STATE_AWB_NORMAL>,
    sCFSMElem::End(),
};
// clang-format on

void AWBChannel::FSMStart() {
    PELLUM_MESSAGE(owner.resetLogLevel,
                   "AWB RESET: ch=%d CAWBVemra::FSMStart calling CAWBAFEx::MinimalReset", int(ch));
    // Reached only from IDLE, the one state with a row for the start event. A start that finds the
    // machine in NORMAL leaves the core as it is.
    core.MinimalReset();
}

void AWBChannel::FSMProcess() {
    const sMetaData& meta = frame->meta;
    sAWBMetaData& result = frame->result;
    Process();
    result.flashUpdate = 0;
    const bool held = updateSuspended || meta.ae.bracketingCapture || meta.ae.preBracket;
    // A lock or either kind of bracket frame forces the hold to 1; otherwise the frame's own
    // bUseRefFrame decides.
    HoldSet(held ? 1 : meta.tm.bUseRefFrame);
    // A pre-flash already shines while exposure measures it.
    if (!frame->IsLitByPreflash()) {
        if (!result.bReprocess) { // nor is the host's own picture the preview
            // Entry 2 is skipped because Suspend hands the core three gains, not four. They are
            // taken after Process has filled the result.
            previewGains = {result.wbGains[0], result.wbGains[1], result.wbGains[3]};
            previewRawWhite = core.GetRawWhitePoint();
        }
        previewWhite = core.GetWhitePoint();
        if (!updateSuspended) {
            // A suspended frame doesn't get here, so Restore goes back to the last result that was
            // free to move. The host's block is copied by value, and a frame without one leaves
            // the earlier copy in place.
            lastPosted = frame->output;
            if (frame->host != nullptr) pAWBMetaDataHostPreflash = *frame->host;
        }
    }
    if (meta.ae.bracketingCapture) {
        result.bGenerateReflowAWB = meta.tm.bGenerateReflowAWB;
        result.bUsingAWBSingle = meta.tm.bApplyReflowAWB;
        PELLUM_TRACE(owner.DbgLevelGet(), " bGenerateReflowAWB %u, bUsingAWBSingle %u\n",
                     result.bGenerateReflowAWB, result.bUsingAWBSingle);
    }
    Output(CAWB_OUTPUT_0, frame->output);
    // The second output gets the same buffer, and only when a reflow result is asked for. That has
    // to be a bracketing capture, since the two reflow fields are filled in only for one.
    if (!meta.tm.bGenerateReflowAWB) return;
    PELLUM_CHECK_TEXT(ASSERT, "pMetaData->ae.bracketingCapture", meta.ae.bracketingCapture);
    Output(CAWB_OUTPUT_1, frame->output);
}

bool AWBChannel::CmdBracketingParamsSet(const sAWBBracketingParams& params) {
    // A count of 0 has to be refused here: FSMBracketingProcess subtracts before it compares, so 0
    // would wrap to 4294967295 frames.
    if (State() != STATE_AWB_NORMAL || params.count == 0) {
        PELLUM_MESSAGE(owner.DbgLevelGet(), "%s: BracketingParamsSet ignored.", owner.NameGet());
        return false;
    }
    bracketingFramesLeft = params.count;
    Post(EV_AWB_BRACKETING_START);
    return true;
}

void AWBChannel::FSMBracketingProcess() {
    // With a count of 3 the frames leave 2, 1 and 0, and the third one posts the stop. None of
    // them is processed or sent out from here. A pre-flash ends the bracket sooner, whatever is
    // left of the count.
    if (--bracketingFramesLeft == 0) Post(EV_AWB_BRACKETING_STOP);
}

void AWBChannel::FSMInitForPreflash1() {
    // The frame that brings the pre-flash is already the first run, so the budget must be set
    // before it is processed.
    preflashRunsLeft = preflashRunCount[0];
    ProcessPreflash();
}

void AWBChannel::FSMInitForPreflash2() {
    // The second stage has a budget of its own; runs left over from the first don't carry over.
    preflashRunsLeft = preflashRunCount[1];
    ProcessPreflash();
}

void AWBChannel::ProcessPreflash() {
    Process();
    HoldSet(0);
    // The test keeps 0 from wrapping to 255. A budget of 0 therefore acts like 1: the first run is
    // also the last.
    if (preflashRunsLeft != 0) --preflashRunsLeft;
    // The measurement is done when the core is stable or the budget is used up. With a budget of 3
    // and a core that never settles, the runs leave 2, 1 and 0, and the third sets the flag.
    frame->result.flashUpdate = core.GetStability() || preflashRunsLeft == 0;
    Output(CAWB_OUTPUT_0, frame->output);
}

void AWBChannel::CheckAWBDone(int stage, eAWBEvents done) {
    // Reads the flag that ProcessPreflash has set on this same frame. While it is 0 the machine
    // stays in its pre-flash state and the next lit frame is measured too.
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
    // The statistics must be set for a lit frame before the core runs on them. The projection
    // comes after that run and before GetResult, so that the result already contains the projected
    // white.
    SetStats(true);
    core.SetFrameRateForHistAWB(meta.frameRate);
    core.Process(meta);
    // The types that pass are the bits set in 0xECE: 1 to 3, 6, 7 and 9 to 11. For type 6 the
    // shift gives 0x3B, whose lowest bit is 1; for type 5 it gives 0x76, whose lowest bit is 0,
    // and the projection is skipped.
    if (is_flash(meta.flash.ledType)) ProjectFlashWP();
    GetResult(frame->host, "CAWBVemraFSM");
    // A slave that takes the lead amid the flash goes on from the room's white.
    if (const auto* const room = lastPosted.as<sAWBMetaData>())
        for (std::size_t i = 0; i < std::size(result.slaves); ++i) {
            // These overwrite what GetResult has just written, so the loop has to follow it. With
            // no preview result in hand, the slaves keep the values from the flash.
            result.slaves[i].rgLogRatio = room->slaves[i].rgLogRatio;
            result.slaves[i].bgLogRatio = room->slaves[i].bgLogRatio;
            result.slaves[i].daylightScore = room->slaves[i].daylightScore;
        }
    HoldSet(0);
    // Set without asking for stability: further main-flash frames have a row but no action, so
    // this one run has to be final.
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
    // The host's block is put back even when there is no earlier result to post, as it is a
    // separate copy from lastPosted.
    if (frame->host != nullptr) *frame->host = pAWBMetaDataHostPreflash;
    if (!lastPosted) return;
    core.SetWhitePoint(previewWhite); // in case nothing grey is in view
    // Posts the kept preview buffer and not this frame's own, which was never processed. The next
    // frame without a flash goes through FSMProcess again.
    Output(CAWB_OUTPUT_0, lastPosted);
}
