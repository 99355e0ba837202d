#pragma once

#include "encoder/bits/hevc_profile_tier_level.h"
#include "encoder/bits/hevc_reference_set.h"
#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_parameter_sets.h"

#include <cstdint>
#include <span>

// Writers of the sequence and the picture parameter set. Each writes a whole NAL unit with start
// code and returns the number of its bytes, or 0 when the record can't be coded or doesn't fit;
// WriteBits::status tells which.

class HEVC_SPS {
  public:
    HEVC_SPS(HEVC_SEQUENCE_HEADER_PARAMS& params, WriteBits& writer)
        : ptl_(params.PTL), params_(params), writer_(writer) {}

    /// The reference picture sets come from the given block, not from the sequence record.
    std::uint32_t seq_parameter_set_rbsp(const HEVC_RPS& rps);

  private:
    void pictureFormat();
    void coding_tools();
    void reference_sets(const HEVC_RPS& rps);
    void vui_parameters();

    HEVC_PTL ptl_;
    HEVC_SEQUENCE_HEADER_PARAMS& params_;
    WriteBits& writer_;
};

class HEVC_PPS {
  public:
    /// The units go one behind the other into the area; the record's header_len says how far it is
    /// full.
    HEVC_PPS(HEVC_PICTURE_HEADER_PARAMS& params, WriteBits& writer, std::span<std::uint8_t> area)
        : params_(params), writer_(writer), area_(area) {}
    HEVC_PPS(HEVC_PICTURE_HEADER_PARAMS& params, WriteBits& writer)
        : HEVC_PPS(params, writer, params.header_bytes) {}

    /// With the chroma QP offsets of that entry in the record's table.
    std::uint32_t pic_parameter_set_rbsp(std::uint32_t offsets = 0);

  private:
    void tiles();
    void deblocking();
    void extension();

    HEVC_PICTURE_HEADER_PARAMS& params_;
    WriteBits& writer_;
    std::span<std::uint8_t> area_;
};

/// Three monochrome pictures in place of one in colour.
inline bool hasSeparatePlanes(const HEVC_SEQUENCE_HEADER_PARAMS& sps) {
    return sps.chroma_format_idc == 3 && sps.separate_colour_plane_flag;
}

/// The range extension's fields count only where both flags announce it.
inline bool hasRangeExtension(const HEVC_PICTURE_HEADER_PARAMS& pps) {
    return pps.pps_extension_flag && pps.pps_range_extension_flag;
}
