#pragma once

#include "encoder/records/hevc_parameter_sets.h"

/// Fills the picture parameter set's scaling lists with the encoder's own matrices.
void GenerateScalingListDataPPS(HEVC_PICTURE_HEADER_PARAMS& pps);
