#pragma once

#include "encoder/bits/hevc_reference_set.h"
#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_slice.h"

#include <cstdint>

/// Writes the NAL unit and header of one slice segment. A record that can't be coded fails the
/// writer.
class HEVC_Slice {
  public:
    explicit HEVC_Slice(HEVC_SLICE_HEADER_PARAMS& record) : record_(record) {}

    /// Gives the fields that the parameter sets leave out of the header the values that a decoder
    /// infers. The pipe codes by the record, so this comes before it.
    void inferAbsentFields(const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                           const HEVC_PICTURE_HEADER_PARAMS& pps);

    /// Returns the writer's total of bits.
    std::uint32_t slice_header(WriteBits& writer, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                               const HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS& rps,
                               std::uint32_t nal_unit_type, std::uint32_t temporalId);

    /// Puts the whole unit, from start code to alignment, into the record. Returns its length in
    /// bits, 0 when it can't be coded or doesn't fit.
    std::uint32_t generateSliceHeaderInKF(const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                          const HEVC_PICTURE_HEADER_PARAMS& pps,
                                          const HEVC_RPS& rps);

    /// Returns the number of bits.
    std::uint32_t pred_weight_table(WriteBits& writer);

  private:
    struct Sets; ///< what the header is written for

    void independent_segment(WriteBits& writer, const Sets& sets);
    void reference_sets(WriteBits& writer, const Sets& sets);
    void long_term_pictures(WriteBits& writer, const Sets& sets);
    void prediction(WriteBits& writer, const Sets& sets);
    void reference_counts(WriteBits& writer, const Sets& sets);
    void list_modification(WriteBits& writer, std::uint32_t bits);
    void quantisation_and_filters(WriteBits& writer, const Sets& sets);
    void entry_points(WriteBits& writer);
    void extension(WriteBits& writer);

    HEVC_SLICE_HEADER_PARAMS& record_;
    std::uint16_t ChromaArrayType_ = 1;
};
