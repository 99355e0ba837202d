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

} // namespace camera
