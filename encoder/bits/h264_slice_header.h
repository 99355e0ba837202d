#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/h264_slice.h"

#include <cstdint>

/// Writes H.264 slice headers. Every operation returns the number of bits; a record that can't be
/// coded fails the writer.
class Slice {
  public:
    explicit Slice(H264_SLICE_HEADER_PARAMS& record) : record_(&record) {}

    std::uint32_t slice_header(WriteBits& writer, const H264_SEQUENCE_HEADER_PARAMS& sps,
                               const H264_PICTURE_HEADER_PARAMS& pps, bool omitFirstMb);

    /// Fills the record's header template, which the hardware completes for each slice: it begins
    /// behind first_mb_in_slice and has no emulation prevention. 0 when the record can't be coded.
    std::uint32_t generateSliceHeaderInKF(const H264_SEQUENCE_HEADER_PARAMS& sps,
                                          const H264_PICTURE_HEADER_PARAMS& pps);

    std::uint32_t ref_pic_list_modification(WriteBits& writer);
    std::uint32_t pred_weight_table(WriteBits& writer);
    std::uint32_t dec_ref_pic_marking(WriteBits& writer);

  private:
    void picture_order_count(WriteBits& writer, const H264_SEQUENCE_HEADER_PARAMS& sps,
                             const H264_PICTURE_HEADER_PARAMS& pps);
    void reference_counts(WriteBits& writer, const H264_PICTURE_HEADER_PARAMS& pps);

    H264_SLICE_HEADER_PARAMS* record_;
    std::uint16_t ChromaArrayType_ = 1;
};
