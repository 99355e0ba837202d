#pragma once
// In how many passes, and of which kind, algorithm control is to process a still.

#include "camera/filters/TimeMachine/ChTimeMachineDescr.h"

sMultiPassProcessing MultiPassOf(const ChTimeMachineState& channel, const sMetaData& meta);

/// Applies the host's tuning for this frame of a bracket. The bracket's last frame uses it up.
void SetMultiPassPerBracket(sCIspBracketingTuningInfo& tuning, const sMetaData& meta,
                            sMultiPassProcessing& passes);

/// Whether a flash frame goes out a second time, to have red eyes removed.
inline bool HasSecondFlashOutput(const sMetaData& meta) {
    return meta.flash.redEyeMode == 1 || (meta.flash.redEyeMode == 2 && meta.tm.bEnqueueFrame);
}
