#pragma once

#include "encoder/references/hevc_short_term_set.h"

/// The sets of an H.265 stream with B frames between every GOP_M-th frame, 1 to 5, at the places
/// where the firmware looks for them.
void PlanReferenceSets(HEVC_SPS_SHORT_TERM_RPS& sets, std::uint32_t GOP_M,
                       std::uint32_t references);
