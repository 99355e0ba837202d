// A channel's state machine: a frame is prepared when it is its turn and the engine has a request
// for it, once for each of its passes and steps.

#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/FlowRequest.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/tuning.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/objects/machine_rows.h"

using namespace algo;
using fsm::on, fsm::state;

// Holds the machine's actions and the table that orders them. A job goes from READY to PREPARE and
// back: the transition fetches an engine request, FSMChProcess prepares the frame and posts the
// event that leaves PREPARE, and FSMChOutput sends the job and posts the event for the next step
// or pass, if it may start already.
struct CAlgoControl::Machine {
    static void FSMChStart(CAlgoControl& h, Descr& d) {
        CSystemConfigurator* const system = CSystemConfigurator::Instance();
        // One bit for each channel: a mask of 6 names channels 1 and 2. Without a configurator the
        // mask is 0, and only pdeEnable can ask for the order.
        const u32 paired = system != nullptr ? system->SysConfigGet()->syncChannelMask : 0;
        // A stop has ended the order for the partner, too.
        for (Descr& each : h.shared_->chDescr)
            if (in_one_pair(each, d))
                each.orderSync = (each.channel >= RGB_CAM_CH && paired >> each.channel & 1) ||
                                 each.pdeEnable[ALGOCTRL_FLOW_VIDEO];
        h.ChannelInit(d);
    }

    static void FSMChGetResource(CAlgoControl& h, Descr& d) {
        // A request still held here would be overwritten and never sent or returned. GetResource
        // may leave the pointer null, which FSMChProcess handles.
        PELLUM_CHECK_TEXT(ASSERT, "pDescr->pCurrHWRegConfig == 0", d.pCurrHWRegConfig == nullptr);
        h.GetResource(d);
    }

    /// Previews may have run since the last pass.
    static void FSMChStartOfPass(CAlgoControl& h, Descr& d) {
        // Passes resume the held still frame, whatever kind ran last. Steps, in contrast, resume
        // the slot of the current kind.
        sEntry* const pEntry = d.held[true];
        PELLUM_CHECK(ASSERT, pEntry);
        const Frame frame(*pEntry);
        h.FrameFlagsSet(d, frame);
        h.TopicLevelsSet(d);
        FSMChGetResource(h, d);
        TuningParamsUpdate(d, frame.meta, h.debugLevel_);
    }

    static void FSMChStartOfStep(CAlgoControl& h, Descr& d) {
        const sEntry* const pEntry = d.held[d.bStillCap];
        PELLUM_CHECK(ASSERT, pEntry);
        PELLUM_CHECK_TEXT(ASSERT, "pMetaData->multiStep.mode != MULTI_STEP_MODE_NONE",
                          metadata_of(*pEntry).proc.msMode != MULTI_STEP_MODE_NONE);
        // Makes FSMChProcess take the held frame again instead of the next one from the queue.
        // FSMChOutput clears it when the steps end.
        d.bMultiStepPrep = true;
        h.TopicLevelsSet(d);
        FSMChGetResource(h, d);
        PELLUM_ALGO(h.shared_->dbgTopicLevel[TOPIC_MULTI_PASS],
                    " ch=%ld,frame=%d,p=%d,s=%d,msMode=%d,HWReg=%p bStillCap %d", d.channel,
                    d.currMultiStepInfo.frameCount, d.currMultiPassInfo.passId,
                    d.currMultiStepInfo.stepId, d.currMultiStepInfo.msMode,
                    static_cast<void*>(d.pCurrHWRegConfig), d.bStillCap);
    }

    static void FSMChProcess(CAlgoControl& h, Descr& d) {
        const int level = h.shared_->dbgTopicLevel[TOPIC_FRAME];
        // Tested before anything is taken from a queue, so the frame keeps its place.
        // RESOURCE_READY fetches a request and runs this action again from the top.
        if (d.pCurrHWRegConfig == nullptr) {
            PELLUM_ALGO(level, " ch=%ld, No HW Reg source", d.channel);
            return Event(d, ALGOCTRL_WAIT_RESOURCE);
        }
        PELLUM_CHECK_TEXT(ASSERT, "pDescr->pCurrBuff == 0", d.pCurrBuff == nullptr);
        // True at this point only if a pass or step of an earlier frame is being continued. For a
        // frame fresh from the queue, StepsBegin decides below whether it needs several jobs.
        bool several = d.bMultiPassPrep || d.bMultiStepPrep;
        sEntry*& held = d.held[d.bStillCap];
        d.pCurrBuff = several && held != nullptr
                          ? held
                          : d.queue[d.bStillCap ? STILL_FRAME : INPUT_FRAME]->GetBuffRef();
        const Frame frame(*d.pCurrBuff);
        if (!several) several = StepsBegin(d, frame.meta);
        // Keeps the one reference taken from the queue for the later passes and steps. Complete
        // clears the slot and frees that reference.
        if (several) held = d.pCurrBuff;

        d.bM2MInput = frame.from_memory();
        PELLUM_ALGO(level, " ch=%ld,frame=%d,mpMode=%d,msMode=%d", d.channel, frame.meta.frameCount,
                    pass_mode_of(frame.meta), frame.meta.proc.msMode);
        h.ChannelProcessInit(d, frame);
        if (several) h.ChannelMultiPassProcessInit(d, frame);
        // Only the last job of a frame from memory waits for the go; its earlier passes and steps
        // run without one. The return comes before ChannelProcess because FSMChGo makes that call
        // itself, with the outputs valid at that time. A go that is already there skips the wait.
        if (d.bM2MInput && !d.goGiven && d.last_pass() && d.last_step())
            return Event(d, ALGOCTRL_WAIT_GO);
        h.ChannelProcess(d, frame);
        Event(d, ALGOCTRL_PREP_DONE);
    }

    /// The host may have changed its outputs since it sent the frame. The blocks and the flow must
    /// have the same ones.
    static void FSMChGo(CAlgoControl& h, Descr& d) {
        // The buffer and the engine request are both still held from PREPARE, so the job goes out
        // without fetching either again.
        PELLUM_CHECK_TEXT(ASSERT, "pDescr->pCurrBuff", d.pCurrBuff != nullptr);
        h.ChannelProcess(d, Frame(*d.pCurrBuff));
        FSMChOutput(h, d);
    }

    static void FSMChOutput(CAlgoControl& h, Descr& d) {
        PELLUM_CHECK_TEXT(ASSERT, "pDescr->pCurrBuff", d.pCurrBuff != nullptr);
        const Frame frame(*d.pCurrBuff);
        // Taken before the step and pass information changes further down, because the choices
        // after that change still concern the job just sent.
        const bool last_step = d.last_step(), complete = last_step && d.last_pass();
        // A frame that keeps its pedestal has its hue map made first; then its passes run whole.
        const bool steps_end =
            last_step || (d.in_pass(MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE, 1) &&
                          d.currMultiStepInfo.msMode == MULTI_STEP_MODE_HUEMAP);
        PELLUM_ALGO(
            h.shared_->dbgTopicLevel[TOPIC_FRAME],
            " ch=%ld,frame=%d,p=%d,s=%d,mpMode=%d,msMode=%d,lastPass=%d,LastStep=%d,MsMBNR=%d",
            d.channel, frame.meta.frameCount, d.currMultiPassInfo.passId,
            d.currMultiStepInfo.stepId, d.currMultiPassInfo.mpMode, d.currMultiStepInfo.msMode,
            complete, last_step, d.bCurrFrameMsMBNREnabled);

        // One go serves one frame: it is used up here, and endAwaited records whether there was
        // one.
        if (complete && d.bM2MInput) d.endAwaited = std::exchange(d.goGiven, false);
        h.SendReqToFlow(d, frame);
        sEntry* const output = h.OutputEntryMake(d, frame);
        // The next preparation checks that both pointers are null. They are cleared only after the
        // request and the output entry have been made from them; the local frame still refers to
        // the entry for the rest of this method.
        d.pCurrBuff = nullptr;
        d.pCurrHWRegConfig = nullptr;
        d.currHWConfigId = ~0u;
        d.bPrevStillCap = d.bStillCap;
        // The temporal filter begins anew behind it, and its average with it.
        if (d.bStillCap) d.paramNoiClr.tnrAverageCount = 0;
        // A preview's job that ends earlier, or makes a hue map, leaves the picture's blocks as
        // they are.
        const bool sets_blocks = d.destMask[d.flow_type()] & DEST_BAYER;
        // Stays set until a video job from the sensor without bracket tuning reaches DEST_BAYER.
        // After a still, a preview without that destination leaves it true, and the next preview
        // with it makes it false.
        d.bPrevTuned =
            !frame.video() || d.bM2MInput || d.bBracketTuning || (d.bPrevTuned && !sets_blocks);
        if (complete)
            h.OutputInOrder(d, output);
        else
            h.OutputBufferToFlow(output);

        if (!steps_end) {
            ++d.currMultiStepInfo.stepId;
        } else if (std::exchange(d.bMultiStepPrep, false)) {
            // The mode in the frame's own metadata is cleared too, since the same entry is read
            // again for later passes, which must not begin the steps anew.
            d.currMultiStepInfo = {};
            frame.meta.proc.msMode = MULTI_STEP_MODE_NONE;
        }
        // If the steps ended early for the hue map, neither branch runs. The pass number stays as
        // it is, and the same pass is prepared again, now without steps.
        if (complete)
            Complete(h, d, frame);
        else if (last_step)
            NextPassSet(h, d, frame);

        // Nobody can allow a step while a command waits for the frame's end.
        if (!steps_end && (d.goGiven || d.stepBudget != 0u)) {
            // An empty budget sets no limit, and value_or keeps it from being decremented. A
            // budget of 2 allows two more steps, going to 1 and then 0; after that only a go lets
            // steps continue, and the budget stays at 0.
            if (d.stepBudget.value_or(0) != 0) --*d.stepBudget;
            Event(d, ALGOCTRL_PROCESS_NEXT_STEP);
        } else if (steps_end && !complete &&
                   d.currMultiPassInfo.dataExp == d.currMultiPassInfo.dataAct) {
            // A pass that expects no data has both values at 0 and starts at once. Otherwise the
            // frame stays held in READY until its results have arrived.
            Event(d, ALGOCTRL_PROCESS_NEXT_PASS);
        } else if (d.queue[INPUT_FRAME]->Size() != 0) {
            pellum::port::signal(h.signal_);
        }
    }

    static void NextPassSet(CAlgoControl& h, Descr& d, const Frame& frame) {
        MultiPassInfo& info = d.currMultiPassInfo;
        // No tables come of a pass that has measured no tones, nor of a frame without shading.
        const bool tonesCome =
            d.dmaEnable[DMA_THUMBNAIL] && frame.buffer(CIC_BUFFER_LSC) != nullptr;
        // Done before the dependencies are read below; otherwise the next pass could wait for
        // tables that never arrive.
        if (info.passId == 1 && !tonesCome) h.PassDataForgo(d, PASS_DATA_LTM);
        // Without a curve from its histograms the flash needs no pass for them.
        const bool skips = d.in_pass(MULTI_PASS_MODE_FLASH_CAPTURE, 1) &&
                           !(info.dependency[3] & PASS_DATA_TONE_CURVE);
        // Normally pass 1 is followed by pass 2. A flash capture whose pass 3 does not depend on
        // the tone curve goes from 1 to 1 + 1 + 1 = 3.
        info.passId = static_cast<u16>(info.passId + 1 + skips);
        info.dataExp = info.dependency[info.passId];
        // Must be cleared before the white balance is handed in again, or that result would be
        // lost from the count.
        info.dataAct = 0;
        // White balance may have come while the pass before still waited for the engine.
        h.WhiteBalanceArrived(d, d.awbData);
    }

    static void Complete(CAlgoControl& h, Descr& d, const Frame& frame) {
        Shared& shared = *h.shared_;
        const sSyncTag& sync = frame.meta.syncTag;
        if (d.bStillCap && d.bInSync && sync.chInSync > 2) {
            // Collects the channels that have finished a still shared by more than two. With a
            // mask of 7, channels 0 and 2 give 5; channel 1 completes it, and both the mask and
            // the last channel are reset for the next still.
            shared.processedChMaskStill |= 1u << d.channel;
            if (shared.processedChMaskStill == shared.syncStillMask) {
                shared.processedChMaskStill = 0;
                shared.lastProcessedCh[true] = Shared::no_channel;
            }
        } else if (d.bStillCap && d.bInSync && sync.chInSync == 2 && frame.meta.masterCamPreview) {
            // The master of a pair leaves its tag and exposure product for the partner, with its
            // tone mapping buffer if it is measured first. The buffer is moved out here because
            // the reset of the pass information below would drop it.
            shared.stillPair = {sync.tag, false,
                                d.is_measured_first() ? std::move(d.currMultiPassInfo.ltmBuf)
                                                      : HeldBuffer(),
                                d.paramNoiClr.ltm.msExposureProduct[true]};
        } else if (d.bStillCap && sync.chInSync == 2 && shared.stillPair.tag == sync.tag) {
            // Each of its passes has needed the master's results.
            shared.stillPair.followed = true;
        }
        if (d.bMultiPassPrep) d.currMultiPassInfo = {};
        // The slot is cleared before the reference is freed, so it cannot point to an entry that
        // is gone. A frame done in one job never entered the slot. The caller must not use the
        // frame after this method.
        if (d.held[d.bStillCap] == &frame.entry) d.held[d.bStillCap] = nullptr;
        h.BuffRefFree(&frame.entry);
    }

    // Reached from READY and both waiting states. PREPARE has no row for a stop, but each path
    // through FSMChProcess posts an event that leads out of it.
    static void FSMChStop(CAlgoControl& h, Descr& d) {
        StopFlow(d, ALGOCTRL_FLOW_VIDEO);
        StopFlow(d, ALGOCTRL_FLOW_STILL);
        h.DiscardAll(d);
        h.StreamStopParamReset(d);
    }

    // Adapts an action to the table's callback form. The machine hands back the descriptor given
    // to it in MachineCreate, and its owner supplies the other argument.
    template <void (*action)(CAlgoControl&, Descr&)>
    static void Run(Descr& d) {
        action(*d.owner, d);
    }

    // clang-format off
    static constexpr sCFSMElem table[] = {
        sCFSMElem::Header("ALGOCTRLCh"),
        state<ALGOCTRL_IDLE>,
            on<ALGOCTRL_START,             ALGOCTRL_READY,   Run<FSMChStart>>,
        state<ALGOCTRL_READY>,
            on<ALGOCTRL_START,             ALGOCTRL_READY,   Run<FSMChStart>>,
            on<ALGOCTRL_BUFFER,            ALGOCTRL_PREPARE, Run<FSMChGetResource>>,
            on<ALGOCTRL_PROCESS_NEXT_PASS, ALGOCTRL_PREPARE, Run<FSMChStartOfPass>>,
            on<ALGOCTRL_PROCESS_NEXT_STEP, ALGOCTRL_PREPARE, Run<FSMChStartOfStep>>,
            on<ALGOCTRL_STOP,              ALGOCTRL_IDLE,    Run<FSMChStop>>,
        state<ALGOCTRL_PREPARE, Run<FSMChProcess>>,
            on<ALGOCTRL_PREP_DONE,         ALGOCTRL_READY,   Run<FSMChOutput>>,
            on<ALGOCTRL_WAIT_RESOURCE,     ALGOCTRL_RESOURCE_WAITING>,
            on<ALGOCTRL_WAIT_GO,           ALGOCTRL_GO_WAITING>,
        state<ALGOCTRL_RESOURCE_WAITING>,
            on<ALGOCTRL_RESOURCE_READY,    ALGOCTRL_PREPARE, Run<FSMChGetResource>>,
            on<ALGOCTRL_STOP,              ALGOCTRL_IDLE,    Run<FSMChStop>>,
        state<ALGOCTRL_GO_WAITING>,
            on<ALGOCTRL_PROCESS_GO,        ALGOCTRL_READY,   Run<FSMChGo>>,
            on<ALGOCTRL_STOP,              ALGOCTRL_IDLE,    Run<FSMChStop>>,
        sCFSMElem::End(),
    };
    // clang-format on
};

void* CAlgoControl::MachineCreate(Descr& d) {
    char name[nameSize];
    return CFSM::Instance()->Create(Machine::table,
                                    d.owner->NameAppend(name, "FSMCh", int(d.channel)), &d,
                                    ALGOCTRL_IDLE, 5, 128, 10);
}

// Actions call this too, to choose the transition that follows them.
void algo::Event(sAlgoControlChDescr& d, eAlgoControlEvent event) {
    CFSM::PostCallback(d.hFSM, event, nullptr);
}
eAlgoControlState algo::State(const sAlgoControlChDescr& d) {
    return eAlgoControlState{CFSM::Get(d.hFSM)};
}
