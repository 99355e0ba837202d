// Stills: of the next frame, or from the history of recent ones.

#include "camera/bases/CICBase.h"
#include "camera/common/controller/commands/tables.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"

namespace camera {

namespace {

int next_frame_take(BaseCall& call, const sCIspCmdChCaptureNow& record) {
    if (record.option > 1) return call.Refuse("no such option");
    const sCICCaptureNowOptions options = {record.option};
    return call.channel.hIC->CaptureNow(call.channel.id, &options);
}

int history_depth_set(BaseCall& call, const sCIspCmdChTimeMachineDepthSet& record) {
    const int rc = call.controller.hTimeMachine->DepthSet(call.channel.id, record.depth,
                                                          record.frameSelectionType);
    if (rc == 0) call.channel.timeMachineDepth = record.depth;
    call.Echo("  Time Machine Depth Set [%u %u] %s\n", record.depth, record.frameSelectionType,
              verdict(rc));
    return rc;
}

int history_take(BaseCall& call, const sCIspCmdChTimeMachineCaptureNow& record) {
    if (record.frames > std::size(record.entries)) return call.Refuse("too many frames");
    sTimeMachineSnapShot request = {.stillCapture = record.retain,
                                    .numOfReqFrames = record.frames,
                                    .frameSelectionType = record.mode,
                                    .timestamp = record.timestamp,
                                    .bracketingMode = sTimeMachineSnapShot::noBracketing,
                                    .captureFlags = 0,
                                    .multiBit = record.type,
                                    .frameIndex = {},
                                    .frameType = {}};
    for (std::size_t i = 0; i < record.frames; ++i) {
        request.frameIndex[i] = record.entries[i].index;
        request.frameType[i] = record.entries[i].frameType;
    }
    const int rc = call.controller.hTimeMachine->SnapShot(call.channel.id, request);
    call.Echo("TM retain %u Frames %u mode %u type %u %s\n", record.retain, record.frames,
              record.mode, record.type, verdict(rc));
    return rc;
}

constexpr HostHandler<BaseCall> still_handlers[] = {
    on<CISP_CMD_CH_CAPTURE_NOW, next_frame_take>,
    on<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET, history_depth_set>,
    on<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW, history_take>,
};

} // namespace

HostHandlers<BaseCall> still_commands() { return still_handlers; }

} // namespace camera
