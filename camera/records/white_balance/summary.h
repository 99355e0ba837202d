/*
 * Translates a white-balance result into the layout that the host reads, one field after another.
 * It keeps no state and reads nothing back from `host`, so the same result can be written into the
 * sections of several frames.
 */
#pragma once

#include "camera/records/frame/white_balance.h"
#include "camera/records/host/sections_3a.h"

/// The rows of the host's section that a result holds. A frame on which white balance doesn't run
/// gets them from the last result.
inline void summarise(const sAWBMetaData& result, sCIspMetaDataSharedAWB& host) {
    using std::ranges::copy;
    host.useTileHistogram = result.useTileHistogram;
    host.stable = result.stable;
    host.lockWP = result.lockWP;
    host.wpValid = result.valid;
    host.cct = result.cct;
    // The four gains stand as red, green, green, blue. The host takes three, so the second green
    // at index 2 is left out.
    copy(std::array{result.wbGains[0], result.wbGains[1], result.wbGains[3]}, host.wbGain);
    // 4096 is one with 12 fraction bits, a neutral gain.
    std::ranges::fill(host.secondGain, 4096);
    copy(result.ccm, host.ccm);
    copy(result.colorCalGain, host.colorCalGain);
    host.zero = 0;

    host.sceneLux = result.sceneLux[0];
    host.sceneLuxLow = result.sceneLux[1];
    host.sceneLuxHigh = result.sceneLux[2];
    host.ambientLux = result.ambientLux[0];
    host.ambientLuxLow = result.ambientLux[1];
    host.ambientLuxHigh = result.ambientLux[2];
    copy(result.rawHistMean, host.rawHistMean);
    copy(result.grayWorldGain, host.grayWorldGain);
    copy(result.illuminantRGB, host.illuminantRGB);
    host.pixelFilterBlendQ8 = result.pixelFilterBlendQ8;
    host.ccmDesatQ8 = result.ccmDesatQ8;

    host.fdAssistState = result.fdAssistState;
    host.fdMixWeightQ8 = result.fdMixWeightQ8;
    copy(result.fdFace, host.fdFace);
}
