#pragma once
// From the host's request for stills to the history's.

#include "camera/controller/channel_info.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/channel_commands.h"

namespace camera {

/// The request has no more frames than entries.
inline sTimeMachineSnapShot snapshot_of(const sCIspCmdChTimeMachineCaptureNow& record,
                                        const sDSCChannelInfo& chDescr, std::uint32_t flags) {
    sTimeMachineSnapShot request = {.stillCapture = record.retain,
                                    .numOfReqFrames = record.frames,
                                    .frameSelectionType = record.mode,
                                    .timestamp = record.timestamp,
                                    .bracketingMode = chDescr.bracketingMode,
                                    .captureFlags = flags,
                                    .multiBit = record.type,
                                    .frameIndex = {},
                                    .frameType = {}};
    for (std::size_t i = 0; i < record.frames; ++i) {
        request.frameIndex[i] = record.entries[i].index;
        request.frameType[i] = record.entries[i].frameType;
    }
    return request;
}

/// The next photograph isn't a unified burst's any more. Of two cameras in step, one may measure
/// and have had the burst's order, and the other one lead and take the photograph.
void unified_burst_forget(const auto& call) {
    const std::size_t ch = call.channel.id;
    for (const std::size_t each : {ch, call.controller.RunsInStep(ch) ? partner_of(ch) : ch})
        if (std::uint32_t& mode = call.controller.channelInfo[each].bracketingMode;
            mode >= AE_BRACKET_MODE_UNIFIED)
            mode = no_override;
}

} // namespace camera
