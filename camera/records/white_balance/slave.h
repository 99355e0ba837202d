#pragma once
// How a slave camera's frame gets the colours that its master has worked out for it.

#include <iterator>

#include "camera/records/metadata.h"
#include "camera/records/white_balance/gains.h"

/// If the camera becomes the master, its white balance goes on from the white point in `match`. A
/// lock holds these colours, but not those of a flash.
inline void apply_slave_match(sMetaData& frame, const sSlaveCameraAWBParam& match, bool ofFlash) {
    using std::uint16_t;
    const sSlaveCameraColors& colors = match.colors;
    sAWBMetaData& awb = frame.awb;
    for (std::size_t i = 0; const std::size_t colour : {0, 1, 1, 2}) {
        awb.wbGains[i] = static_cast<uint16_t>(colors.awbGain[colour]);
        awb.gains[i++] = static_cast<uint16_t>(colors.combo[colour]);
    }
    normalise_gains(awb);
    std::ranges::copy(frame.hr.on ? awb.normGains : awb.gains, frame.wbGains);

    std::ranges::transform(colors.ccm, awb.ccm,
                           [](std::int32_t entry) { return static_cast<std::int16_t>(entry); });
    std::ranges::copy(colors.ccGain, awb.colorCalGain);
    awb.cct = colors.cct;
    awb.carriedWB.x = match.rgLogRatio;
    awb.carriedWB.y = match.bgLogRatio;
    awb.carriedWB.daylightScore = match.daylightScore;
    awb.carriedWB.isMatchedSlave = !ofFlash;
}

/// False: the master's result has nothing for the frame's camera, which keeps its colours.
inline bool match_to_master(sMetaData& frame, const sAWBMetaData& master) {
    const bool found =
        frame.channel < std::size(master.slaves) && master.slaves[frame.channel].valid;
    frame.awb.carriedWB.isMatchedSlave = 0;
    if (found) apply_slave_match(frame, master.slaves[frame.channel], master.flashUpdate);
    return found;
}

/// For a result that was made for this very frame, perhaps from another camera's statistics.
inline void take_white_balance(sMetaData& frame, const sAWBMetaData& result) {
    if (frame.masterCam)
        frame.awb = result;
    else
        match_to_master(frame, result);
    frame.awb.frameCount = result.frameCount;
}
