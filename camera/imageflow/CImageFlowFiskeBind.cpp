// Which tables of wires.h are carried out when, and the bindings between two channels.

#include "camera/common/services/CROIService.h"
#include "camera/filters/AICam/wire.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"
#include "camera/imageflow/wires.h"
#include "pellum/filters/CPipe.h"

using namespace imageflow;

// Carries out the tables that each stream needs. Vio, scene detection and the second statistics
// stream are left out and have methods of their own. The results of the single steps aren't looked
// at, so the answer is 0 in any case.
int CImageFlowFiske::Bind(std::size_t ch) {
    Bind3AControlLoop(ch);
    BindFE(ch);
    BindToneCurve(ch);
    BindLTM(ch);
    BindDpc(ch);
    BindVision(ch);
    BindBlurM(ch);
    BindSink(ch);
    // Setup() has bound it once, but Unbind() takes it.
    graph_.Bind(ch, lens_motion_input,
                CommonGet().motionCaptureOutuPipe[CMOTIONCAPTURE_OUTPUT_LC0 + ch]);
    return 0;
}

/// Pictures of the host's may still be on their way, and the engine answers through a pipe. A start
/// that was refused leaves these filters started, too.
int CImageFlowFiske::Unbind(std::size_t ch) {
    if (backEnd_.mpAlgoControl->IsChannelStarted(ch))
        StopAll(ch, {FILTER_TIMEMACHINE, FILTER_ALGOCONTROL, FILTER_VIDEOFLOW, FILTER_STILLFLOW});
    // The flag has to follow the bindings, which Disconnect() takes. A later UnbindAiCam() then
    // returns at once.
    Channel(ch).aiCamBound = false;
    graph_.Disconnect(ch);
    return 0;
}

int CImageFlowFiske::Bind3AControlLoop(std::size_t ch) {
    // The general loop of the base class comes first; the table then adds this generation's part,
    // depending on the channel's features.
    CImageFlow::Bind3AControlLoop(ch);
    graph_.Bind(ch, fiske_control_loop, FeaturesGet(ch));
    return 0;
}

int CImageFlowFiske::BindFE(std::size_t ch) {
    // The primary statistics are bound as part of the frame path, which is why Bind() has no step
    // for them.
    BindFEStatPrimary(ch);
    return graph_.Bind(ch, frame_path);
}

// Each of these carries out one table. Tone curve, local tone mapping and defect pixels are undone
// by naming the filter, but sink and vio by the table they were bound with, so a pin added to
// either of those two tables is also unbound.
int CImageFlowFiske::BindToneCurve(std::size_t ch) { return graph_.Bind(ch, tone_curve); }
int CImageFlowFiske::UnbindToneCurve(std::size_t ch) { return graph_.Unbind(ch, FILTER_TONECURVE); }
int CImageFlowFiske::BindLTM(std::size_t ch) { return graph_.Bind(ch, local_tone_mapping); }
int CImageFlowFiske::UnbindLTM(std::size_t ch) { return graph_.Unbind(ch, FILTER_LTM); }
int CImageFlowFiske::BindDpc(std::size_t ch) { return graph_.Bind(ch, defect_pixels); }
int CImageFlowFiske::UnbindDpc(std::size_t ch) { return graph_.Unbind(ch, FILTER_DPC); }
int CImageFlowFiske::BindVision(std::size_t ch) { return graph_.Bind(ch, vision); }
int CImageFlowFiske::BindBlurM(std::size_t ch) { return graph_.Bind(ch, blur); }
int CImageFlowFiske::BindSink(std::size_t ch) { return graph_.Bind(ch, sink); }
int CImageFlowFiske::UnbindSink(std::size_t ch) { return graph_.Unbind(ch, sink); }
int CImageFlowFiske::BindVio(std::size_t ch) { return graph_.Bind(ch, vio); }
int CImageFlowFiske::UnbindVio(std::size_t ch) { return graph_.Unbind(ch, vio); }

int CImageFlowFiske::BindVFlowOutputVio(std::size_t ch) {
    PELLUM_CHECK(PRE, ch < chTot_);
    // A channel without vio has nothing to bind, and that counts as success.
    return backEnd_.hVioProc->GetEnable(ch) != 0 ? graph_.Bind(ch, vio_source) : 0;
}

int CImageFlowFiske::UnbindVFlowOutputVio(std::size_t ch) {
    PELLUM_CHECK(PRE, ch < chTot_);
    // Asks for the switch again, so vio must still be enabled when its output is unbound. If it
    // were switched off first, the bindings would stay.
    return backEnd_.hVioProc->GetEnable(ch) != 0 ? graph_.Unbind(ch, vio_source) : 0;
}

int CImageFlowFiske::BindICMotionCapture(std::size_t ch) {
    PELLUM_CHECK(PRE, ch < chTot_);
    graph_.Bind(ch, capture_motion_input,
                CommonGet().motionCaptureOutuPipe[CMOTIONCAPTURE_OUTPUT_0 + ch]);
    return 0;
}

int CImageFlowFiske::BindInput(std::size_t ch, eCImageFlowInput input, CPipe* pipe) {
    // Indexed by eCImageFlowInput, so the order has to follow that enum: the value 3 leads to
    // input 1 of the time machine. An empty pin stands for an input that is accepted and ignored.
    // The namespace is spelled out because the parameter hides the function of the same name.
    constexpr Pin pins[] = {capture_reprocess_input,
                            {},
                            imageflow::input(FILTER_USERAGENT, 0),
                            imageflow::input(FILTER_TIMEMACHINE, 1),
                            imageflow::input(FILTER_USERAGENT, 1),
                            {}};
    PELLUM_CHECK(PRE, ch < chTot_);
    PELLUM_CHECK_TEXT(ASSERT, "false", input < std::size(pins));
    if (pins[input]) graph_.Bind(ch, pins[input], pipe);
    return 0;
}

// --- statistics ----------------------------------------------------------------------------------

int CImageFlowFiske::BindFEStatPrimary(std::size_t ch) {
    return graph_.Bind(ch, primary_statistics);
}

// With dual set, the partner's statistics filter works on this channel's second stream: called for
// the wide camera, it feeds the tele camera's filter. With dual false, the channel goes back to
// its primary statistics alone.
int CImageFlowFiske::BindFEStatSecondary(std::size_t ch, bool dual, bool secondary) {
    constexpr Pin second_stream = pipe("ICStatOut1");
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    // Has to look at the old flag, before the next line overwrites it. Only a change from dual to
    // single has second statistics to take away.
    if (fiske.bUseDualStatPipe && !dual) graph_.Unbind(ch, second_statistics);
    fiske.bUseDualStatPipe = dual;
    fiske.bSecondaryStatPipe = secondary;
    if (!dual) {
        graph_.Unbind(ch, second_stream);
        return 0;
    }
    const std::size_t partner = Partner(ch);
    // The partner has to give up these bindings first, because its statistics input now takes this
    // channel's stream.
    graph_.Unbind(partner, lent_statistics);
    graph_.Bind(partner, statistics_input, ch, second_stream);
    // The channel's output pin gets the same pipe that the partner's input has just been bound to,
    // so that the two ends meet.
    graph_.Bind(ch, second_stream, ch, second_stream);
    graph_.Bind(ch, secondary_statistics_pixels, partner, primary_statistics_pixels);
    return 0;
}

int CImageFlowFiske::DualStatBindingReset(std::size_t ch) {
    PELLUM_CHECK(PRE, ch < chTot_);
    // Changes the bindings of the partner and not those of ch. The flags in both descriptors stay
    // as they are.
    return graph_.Unbind(Partner(ch), second_statistics);
}

// The type decides what is exchanged with the partner, and the two flags decide where the
// statistics come from. RestoreDefautFlowConnection() undoes only the part that depends on the
// type.
int CImageFlowFiske::MakeFlowConnection(std::size_t ch, eImageFlowConnectionType type,
                                        bool sif2memory, bool m2m) {
    constexpr Pin second_stream = pipe("ICStatOut1");
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    PELLUM_TRACE(debugLevel_, " type=%d, sif2memory=%d", type, sif2memory);
    PELLUM_CHECK_TEXT(ASSERT, "0", type <= IMAGEFLOW_CONNECTION_SINGLE_HITH);
    const std::size_t partner = Partner(ch);

    if (type == IMAGEFLOW_CONNECTION_PARTNER_HDR) {
        // The outputs move to the partner's filter, which has to work for this channel already. So
        // BindFEStatSecondary() with dual set must come first.
        PELLUM_CHECK_TEXT(ASSERT, "chEntryVemra->bUseDualStatPipe", fiske.bUseDualStatPipe);
        for (const Pin pin : hdr_statistics_outputs) {
            // The channel's own pin lets go, and the partner's pin of the same name is bound to
            // this channel's pipe. The partner's results then arrive where the channel's own would
            // have.
            graph_.Unbind(ch, pin);
            graph_.Bind(partner, pin, ch, pin);
        }
    } else if (type == IMAGEFLOW_CONNECTION_PARTNER_AWB) {
        // The partner stops reading its own statistics for white balance, and this channel reads
        // them from the partner's pipe instead.
        graph_.Unbind(partner, awb_own_input);
        graph_.Bind(ch, awb_partner_input, partner, pipe("Stat2AWB"));
    }

    // Either flag is enough to take the statistics from memory. The second stream is bound or
    // unbound only on the other path, where it follows bUseDualStatPipe.
    if (sif2memory || m2m) {
        graph_.Bind(ch, statistics_from_memory);
    } else {
        graph_.Bind(ch, statistics_on_the_fly);
        if (fiske.bUseDualStatPipe) {
            graph_.Bind(ch, second_stream, ch, second_stream);
            graph_.Bind(partner, statistics_input, ch, second_stream);
        } else {
            graph_.Unbind(ch, second_stream);
        }
    }
    // Only m2m counts here: with sif2memory alone, face detection still reads from the time
    // machine.
    graph_.Bind(ch, input(FILTER_FDDCN, 0), ch,
                m2m ? pipe("Algo2FDDCN") : pipe("TimeMachine2FDDcn"));
    graph_.Bind(ch, every_connection);
    fiske.connectionType = type;
    return 0;
}

// Has to get the type that MakeFlowConnection() got, since that selects what is put back. For
// types other than these two there is nothing to undo between the channels.
int CImageFlowFiske::RestoreDefautFlowConnection(std::size_t ch, eImageFlowConnectionType type) {
    PELLUM_CHECK(PRE, ch < chTot_);
    PELLUM_CHECK_TEXT(ASSERT, "0", type <= IMAGEFLOW_CONNECTION_SINGLE_HITH);
    const std::size_t partner = Partner(ch);
    if (type == IMAGEFLOW_CONNECTION_PARTNER_HDR) {
        for (const Pin pin : hdr_statistics_outputs) {
            graph_.Unbind(partner, pin);
            graph_.Bind(ch, pin, ch, pin);
        }
    } else if (type == IMAGEFLOW_CONNECTION_PARTNER_AWB) {
        graph_.Unbind(ch, awb_partner_input);
        for (const std::size_t each : {partner, ch})
            graph_.Bind(each, awb_own_input, each, pipe("Stat2AWB"));
    }
    return 0;
}

// --- detection -----------------------------------------------------------------------------------

int CImageFlowFiske::BindAiCam(std::size_t ch) {
    Channel(ch).aiCamBound = true;
    return graph_.Bind(ch, scene_detection);
}

int CImageFlowFiske::UnbindAiCam(std::size_t ch) {
    // Reads and clears the flag in one step, so a second call finds it false and leaves the
    // bindings and the regions alone.
    if (!std::exchange(Channel(ch).aiCamBound, false)) return 0;
    const int rc = graph_.Unbind(ch, scene_detection);
    // Exposure, focus and white balance would keep to the last faces, as would those of the partner
    // that is told of them.
    const std::size_t partner = ch ^ 1;
    if (CROIService* const regions = CROIService::instance) {
        regions->ResetROIByChannel(static_cast<std::uint32_t>(ch));
        // Only channels up to TELE_CAM_CH look after a partner. If the partner has detection bound
        // itself, its regions come from its own faces and have to stay.
        if (ch <= TELE_CAM_CH && !Channel(partner).aiCamBound)
            regions->ResetROIByChannel(static_cast<std::uint32_t>(partner));
    }
    return rc;
}

// The filter is stopped while its bindings change and started again afterwards; neither call names
// a channel, so this isn't limited to ch. Only 0 sets useQHFD, which FDEnable() requires before it
// turns on the hardware detection. A value other than 0 and 1 clears useQHFD and changes no
// binding.
int CImageFlowFiske::ConfigKesto(int enable, std::size_t ch) {
    CLogger::Print("Config FD %d (AiCam %zu)\n", enable, ch);
    sImageFlowChDescr& channel = Channel(ch);
    backEnd_.hAICamProc->Stop();
    channel.useQHFD = enable == 0;
    if (enable == 1) BindAiCam(ch);
    if (enable == 0) UnbindAiCam(ch);
    backEnd_.hAICamProc->Start();
    return 0;
}

std::size_t CImageFlowFiske::FDBufferOutputSize(std::size_t ch) const {
    // The host may ask before the camera's first start.
    const CAICamProcKesto1* const faces = backEnd_.hAICamProc;
    return faces != nullptr ? faces->MetaDataSize(ch) : sizeof(sCIspKestoResults);
}

int CImageFlowFiske::FDEnable(std::size_t ch, std::uint32_t fdOption) {
    constexpr std::uint32_t faces_use_depth = 0x1808, attention_uses_depth = 0x1908;
    sImageFlowChDescr& channel = Channel(ch);
    PELLUM_TRACE(debugLevel_, " ch %d fdOption 0x%x QHFDEnabled %d useQHFD %d fdCnt %d",
                 static_cast<int>(ch), fdOption, channel.QHFDEnabled, channel.useQHFD, fdActiveCnt);
    // QHFDEnabled keeps a channel from being counted twice. A channel that is enabled already, or
    // whose useQHFD is false, skips this block, and the call still succeeds.
    if ((fdOption & FD_OPTION_HARDWARE) != 0 && !channel.QHFDEnabled && channel.useQHFD) {
        // The memory comes first, so that a refusal leaves count and flag untouched and the call
        // can be repeated. The first channel takes the count from 0 to 1 and allocates; a second
        // one takes it to 2 and uses the same maps.
        if (fdActiveCnt == 0 && AllocateFDMapPool() != 0) return -1;
        ++fdActiveCnt;
        channel.QHFDEnabled = true;
        backEnd_.mpAlgoControl->FDEnable(ch, true);
    }
    if ((fdOption & FD_OPTION_DEPTH) != 0) {
        backEnd_.hFDDcnProc->PropertyWrite(ch, faces_use_depth, 1);
        backEnd_.hADDcnProc->PropertyWrite(ch, attention_uses_depth, 1);
        graph_.Bind(ch, depth_for_networks);
    }
    PELLUM_TRACE(debugLevel_, " FDEnable completed");
    return 0;
}

int CImageFlowFiske::FDDisable(std::size_t ch, std::uint32_t fdOption) {
    sImageFlowChDescr& channel = Channel(ch);
    if ((fdOption & FD_OPTION_HARDWARE) != 0 && channel.QHFDEnabled) {
        channel.QHFDEnabled = false;
        // The engine is told before the maps can be freed below, so the memory goes last.
        backEnd_.mpAlgoControl->FDEnable(ch, false);
        if (--fdActiveCnt == 0) FreeFDMapPool();
    }
    if ((fdOption & FD_OPTION_DEPTH) != 0) graph_.Unbind(ch, depth_for_networks);
    return 0;
}

// There is nothing to do for each start or stop, because FDEnable() and FDDisable() do the work.
// Only the channel number is checked.
int CImageFlowFiske::FDStart(std::size_t ch, std::uint32_t) {
    PELLUM_CHECK(PRE, ch < chTot_);
    return 0;
}

int CImageFlowFiske::FDStop(std::size_t ch, std::uint32_t) {
    PELLUM_CHECK(PRE, ch < chTot_);
    return 0;
}
