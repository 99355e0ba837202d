#pragma once

#include "encoder/bits/hevc_profile_tier_level.h"
#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_parameter_sets.h"

#include <cstdint>

/// Writes the video parameter set, a whole NAL unit, into its record's header bytes. Returns the
/// number of bytes, or 0 when the record can't be coded or doesn't fit.
class HEVC_VPS {
  public:
    HEVC_VPS(HEVC_VIDEO_HEADER_PARAMS& params, WriteBits& writer)
        : ptl_(params.PTL), params_(params), writer_(writer) {}

    std::uint32_t video_header_parameter_set_rbsp();

  private:
    /// The extension's arrays hold two layers, two layer sets and two output layer sets.
    static constexpr std::uint32_t kMaxSets = 2;

    void layer_sets();
    void timing();
    void vps_extension();
    void dimensions();
    std::uint32_t
        vps_encode_independent_layer_parameters(std::uint32_t (&numLayersInIdList)[kMaxSets]);
    void output_layer_sets(std::uint32_t numLayerSets, std::uint32_t numOutputLayerSets,
                           const std::uint32_t (&numLayersInIdList)[kMaxSets]);

    HEVC_PTL ptl_;
    HEVC_VIDEO_HEADER_PARAMS& params_;
    WriteBits& writer_;
};
