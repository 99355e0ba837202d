// Stills: of the next frame, or from the history of recent ones.

#include "camera/common/SysUtil.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/commands/snapshot.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"

namespace camera {

namespace {

int next_frame_take(BaseCall& call, const sCIspCmdChCaptureNow& record) {
    if (record.option > 1) return call.Refuse("no such option");
    const sCICCaptureNowOptions options = {record.option};
    return call.channel.hIC->CaptureNow(call.channel.id, &options);
}

int history_depth_set(BaseCall& call, const sCIspCmdChTimeMachineDepthSet& record) {
    if (call.controller.HistoryExtend(call.channel,
                                      kept_frames(record.depth, record.frameSelectionType)) != 0)
        return call.Refuse("its stream has no memory for that");
    const int rc = call.controller.hTimeMachine->DepthSet(call.channel.id, record.depth,
                                                          record.frameSelectionType);
    if (rc == 0) call.channel.timeMachineDepth = record.depth;
    call.Echo("  Time Machine Depth Set [%u %u] %s\n", record.depth, record.frameSelectionType,
              verdict(rc));
    return rc;
}

int history_take(BaseCall& call, const sCIspCmdChTimeMachineCaptureNow& record) {
    if (record.frames > std::size(record.entries)) return call.Refuse("too many frames");
    sDSCChannelInfo& chDescr = call.channel;
    const sTimeMachineSnapShot request = snapshot_of(
        record, chDescr, chDescr.bracketingMode != no_override ? CAPTURE_FLAG_BRACKET : 0u);
    chDescr.bracketingMode = no_override;
    const bool several = record.header.dest.group && call.controller.msSyncActive;
    const int rc = call.controller.hTimeMachine->SnapShot(
        several ? record.header.dest.word() : call.channel.id, request);
    call.Echo("TM retain %u Frames %u mode %u type %u %s\n", record.retain, record.frames,
              record.mode, record.type, verdict(rc));
    return rc;
}

int history_range_get(BaseCall& call, wire::Answer<sCIspTimeRange>& answer) {
    std::uint64_t oldest = 0, newest = 0;
    const int rc = call.controller.hTimeMachine->PTSRangeGet(call.channel.id, &oldest, &newest);
    answer.value = {oldest, newest};
    return rc;
}

/// The exposure settles, and is kept for after the still.
int still_prepare(BaseCall& call, const sCIspCmdChCommandCapturePrepare& record) {
    constexpr std::uint64_t lasts = 3'000 * ISP_TIME_CODES_PER_MS; // then the light may be another
    sDSCChannelInfo& chDescr = call.channel;
    int rc = 0;
    if (!chDescr.started || record.type != 1) {
        call.status = 1;
    } else {
        if (!flash_is_under_way(
                chDescr)) // else it has been, and the flash's light may come at any time
            rc = chDescr.hAE->ConvergeAndSaveAEParams(chDescr.id, false, true);
        rc |= chDescr.hIC->CapturePrepare(chDescr.id, eCICStillCapturePrepareType{0});
        chDescr.capturePreparedUntil = rc == 0 ? IspTimeCodeGet() + lasts : 0;
    }
    call.Echo("  Command Prepare [%u] %d\n", record.type, call.status);
    return rc;
}

int underexposure_enable(BaseCall& call, const wire::Value<wire::u16>& on) {
    return call.channel.hAE->PropertyWrite(call.channel.id, AE_PROPERTY_EV_MINUS_ENABLE, on.value,
                                           PELLUM_FOR_EVER);
}

// --- a four-cell sensor's full resolution --------------------------------------------------------

/// A flash must last through a frame of the slower configuration.
int full_resolution_flash_fit(const sDSCChannelInfo& chDescr, std::uint32_t flashMilliseconds) {
    constexpr eContextSwitchConfiguration full_resolution{4};
    sCICConfigurationGet config = {};
    sAEMainFlashParams flash = {};
    int rc = chDescr.hIC->ConfigurationGet(chDescr.id, chDescr.configNum, &config, full_resolution);
    rc |= chDescr.hAE->MainFlashParamsGet(chDescr.id, &flash);
    if (rc != 0) return rc;
    const std::uint32_t half = flashMilliseconds / 2, rate = quotient(half + 999, half);
    flash.uMaxVirtFrmHeightMainFlash = quotient(config.pixelClock, rate * config.lineLength) + 1;
    flash.uMaxShutterMainFlash =
        static_cast<std::uint32_t>(std::uint64_t{config.pixelClock} * 8 / 125);
    return chDescr.hAE->MainFlashParamsSet(chDescr.id, &flash, true);
}

int full_resolution_enable(BaseCall& call, const wire::Value<wire::u16>& mode) {
    sDSCChannelInfo& chDescr = call.channel;
    if (mode.value > 2) return call.Refuse("no such mode");
    const auto before = std::exchange(chDescr.quadraMode, mode.value);
    const int rc =
        chDescr.hIC->QudraFullResCaptureEnable(chDescr.id, eCICQudraFullCaptureMode{mode.value});
    if (before == 1 && mode.value != 1) call.controller.MainFlashLimit(chDescr);
    if (mode.value != 1) return rc;
    chDescr.hAE->ContextSwitchConfig(chDescr.id, eContextSwitchMode{0}, true);
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    return hw.strobePresent ? full_resolution_flash_fit(chDescr, hw.strobeDuration) : 0;
}

constexpr HostHandler<BaseCall> still_handlers[] = {
    on<CISP_CMD_CH_CAPTURE_MODE_SET, accept>,
    on<CISP_CMD_CH_COMMAND_CAPTURE_PREPARE, still_prepare>,
    on<CISP_CMD_CH_AE_EV_MINUS_ENABLE, underexposure_enable>,
    on<CISP_CMD_CH_QUDRA_FULL_RES_CAPTURE_ENABLE, full_resolution_enable>,
    on<CISP_CMD_CH_QUADRA_FULL_RES_CAPTURE_CONFIG, passed<&CICBase::QuadraFullResCaptureConfig>>,
    on<CISP_CMD_CH_CAPTURE_NOW, next_frame_take>,
    on<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET, history_depth_set>,
    on<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW, history_take>,
    on<CISP_CMD_CH_TIMEMACHINE_ATTACH_OLD_FRAME,
       echoed<"  Time Machine Attach Raw/Meta  [%u] %s\n",
              written<&CTimeMachine::PropertyWrite, ISP_PROPERTY_TM_ATTACH_OLD_FRAME>>>,
    on<CISP_CMD_CH_TIMEMACHINE_SUSPEND_QUEUE,
       echoed<"  Time Machine Suspend Queue [%u] %s\n", passed<&CTimeMachine::SuspendQueue>>>,
    on<CISP_CMD_CH_TIMEMACHINE_PTS_RANGE_GET, history_range_get>,
};

} // namespace

HostHandlers<BaseCall> still_commands() { return still_handlers; }

} // namespace camera
