// What concerns the camera as a whole, and this layer's commands.

#include "camera/controller/Cresk/CDSControllerCresk.h"

#include "camera/bases/CICBase.h"
#include "camera/controller/base/back_end_input.h"
#include "camera/controller/commands/tables.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/FESTAT/CFEStatFiske.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"
#include "pellum/objects/CFSM.h"

using camera::must;

CDSControllerCresk::~CDSControllerCresk() {
    delete hFlow;
    CFSM::Instance()->Delete(hFSM);
}

/// Filters exist only while their channel is set up; the others have nothing to forget.
void CDSControllerCresk::Reset() {
    for (Channel& chDescr : Channels()) {
        const std::size_t ch = chDescr.id;
        HostFramesEnd(chDescr);
        must(FDEnd(chDescr));
        chDescr.hIC->WaitDeviceReady(ch, CIC_DEVICE_SENSOR);
        if (hAlgoControl != nullptr) hFlow->FEStatGet(ch)->Reset(true);
        hFlow->Reset(ch);
        chDescr.aeSuspended = false; // as the exposure filter has it now
        MasterChannelReset(ch);
        ChannelCommonInit(ch);
        if (!chDescr.IsSetUp()) continue;
        PairReset(chDescr);
        StreamEndTell(chDescr);
        // Its session goes on. Exposure and capture have forgotten what only a set-up tells them;
        // algorithm control has not, but for what is off again here.
        DefaultSetupAE(ch);
        must(chDescr.hIC->MultiCamFOVDeltaSet(ch, chDescr.fovDeltaX, chDescr.fovDeltaY));
        must(hAlgoControl->AuxSclCascadeEnable(ch, chDescr.bPerOutputZoom));
    }
    if (hAlgoControl != nullptr) must(MasterSlaveControlSet(0, 0));
    pSysConfigurator->SysConfigGet()->syncChannelMask = 0;
    groups.bMultiCamSession = msSyncActive = groups.bMirrokPair = false;
}

void CDSControllerCresk::Resume() {
    for (Channel& chDescr : Channels()) {
        chDescr.bResumed = true;
        if (chDescr.IsSetUp()) camera::back_end_input_set(chDescr.id);
    }
}

int CDSControllerCresk::Start() {
    must(hFlow->Start());
    return 0;
}

int CDSControllerCresk::Stop() {
    for (const Channel& chDescr : Channels())
        if (chDescr.rawReprocessEnable == camera::FrameSource::reprocessing)
            RawReprocessEnable(chDescr.id, false);
    must(hFlow->Stop());
    CFSM::Reset(hFSM);
    return 0;
}

void CDSControllerCresk::DMAInfo() const {
    const PellumPrinter print = Outputter();
    print("Sys DMA info:\n");
    print("- SIF & STAT\n");
    for (const Channel& chDescr : Channels()) {
        print(" Ch: %zu\n", chDescr.id);
        if (chDescr.IsSetUp()) {
            chDescr.hIC->DMAInfo(chDescr.id);
            channelInfoCresk[chDescr.id].hFEStat->DMAInfo();
        }
        print("\n");
    }
    print("- RAW/RGB/YCC/BES\n");
    print("- FD\n");
    print("=============\n");
}

int CDSControllerCresk::ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                                       std::uint32_t* status, bool) {
    const auto* const handler = camera::find_handler<camera::CreskCall>(
        {
            camera::block_commands(),
            camera::knob_commands(),
            camera::manual_commands(),
            camera::mode_commands(),
            camera::focus_window_commands(),
            camera::bracket_commands(),
            camera::metering_commands(),
            camera::projector_commands(),
            camera::retired_commands(),
            camera::scaler_commands(),
            camera::shading_commands(),
            camera::tone_commands(),
            camera::statistics_commands(),
            camera::ycc_output_commands(),
            camera::zoom_commands(),
        },
        cmd->hdr.id);
    if (handler == nullptr || !camera::is_valid_for(camera::wire::find(cmd->hdr.id),
                                                    channelInfo[cmd->chHdr.dest.channel]))
        return CDSControllerBase::ChannelCommand(cmd, insize, outsize, status, false);
    *status = 0;
    camera::CreskCall call{*this,  channelInfo[cmd->chHdr.dest.channel], *cmd, insize, *outsize,
                           *status};
    return handler->run(call, *cmd);
}
