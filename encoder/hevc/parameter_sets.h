#pragma once

#include "encoder/bits/session_headers.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_reference_sets.h"

#include <array>
#include <cstdint>

/// The parameter sets of an H.265 session: written here when the records ask for it, otherwise the
/// host's own.
class HevcParameterSets {
  public:
    static constexpr std::uint32_t kMaxPps = 9;

    /// Writes one picture parameter set for each of the first identifiers. All but the first bring
    /// the encoder's own scaling lists, so a frame chooses its quantisation by choosing its set.
    /// Each has chroma QP offsets of its own unless they share the first one's.
    MirelStatus prepare(HEVC_VIDEO_HEADER_PARAMS& vps, HEVC_SEQUENCE_HEADER_PARAMS& sps,
                        HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps,
                        const std::uint32_t (&pps_ids)[kMaxPps], std::uint32_t num_pps,
                        bool sharesOffsets);

    /// Valid as long as this object and the records stay.
    const SessionHeaders& headers() const { return headers_; }

  private:
    MirelStatus write(HEVC_VIDEO_HEADER_PARAMS& vps, HEVC_SEQUENCE_HEADER_PARAMS& sps,
                      HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps,
                      const std::uint32_t (&pps_ids)[kMaxPps], std::uint32_t num_pps,
                      bool sharesOffsets);

    /// Nine sets with scaling lists take 3.4 KB, more than the host's record has room for.
    std::array<std::uint8_t, 4096> ppsBytes_;
    SessionHeaders headers_;
};
