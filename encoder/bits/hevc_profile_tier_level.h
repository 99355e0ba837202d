/*
 * Declares the shared writer for the profile and level fields of parameter sets, which reads a
 * record it doesn't own.
 */
#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_parameter_sets.h"

#include <cstdint>

/// Writes profile_tier_level() for the video and the sequence parameter set.
class HEVC_PTL {
  public:
    explicit HEVC_PTL(const HEVC_PROFILE_TIER_LEVEL& record) : record_(record) {}

    void ptl_parameters(WriteBits& writer, bool profilePresentFlag,
                        std::uint32_t maxNumSubLayersMinus1) const;

  private:
    void sub_layer(WriteBits& writer, std::uint32_t layer) const;

    // Held by reference, so the record must outlive this object.
    const HEVC_PROFILE_TIER_LEVEL& record_;
};
