#pragma once
// Which knobs and gains count for a frame.

#include "camera/filters/AlgoControl/descriptor.h"

namespace algo {

/// The host's knobs for a frame of a bracket; null for other frames, and where it has given none.
const sCIspBracketingTuningInfo::Bracket* BracketOf(const sAlgoControlChDescr& d,
                                                    const sMetaData& meta);
constexpr UseCase use_case_of(bool still) { return still ? USE_CASE_STILL : USE_CASE_VIDEO; }

u32 total_gain(const sAEMetaData& ae);
void TuningParamsUpdate(sAlgoControlChDescr& d, sMetaData& meta, int debugLevel);
/// Highlight recovery applies a part of the white balance itself.
void AdjustAWBForHR(sMetaData& meta);
/// Gives a frame another's gains and matrix.
void ReplaceAWBwithOneFrame(sMetaData& meta, const sAWBMetaData& reference, int debugLevel);

} // namespace algo
