#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_parameter_sets.h"

/// scaling_list_data() of a sequence or picture parameter set. The record holds it as coded: each
/// coefficient is the difference to the one before.
void write_scaling_list_data(WriteBits& writer, const HEVC_SCALING_LIST_PARAMS& lists);
