#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/records/hevc_reference_sets.h"

#include <cstdint>

/// The reference picture sets of a stream as the sequence parameter set and the slice headers code
/// them.
class HEVC_RPS {
  public:
    HEVC_RPS(const HEVC_RPS_PARAMS& params, std::uint32_t currentSet)
        : params_(params), currentSet_(currentSet) {}

    /// The caller bounds the index of the set to be written: the last place, behind the stream's
    /// sets, is the slice's own. A prediction from a set that doesn't exist fails the writer.
    void short_term_ref_pic_set(std::uint32_t stRpsIdx, std::uint32_t num_short_term_ref_pic_sets,
                                std::uint32_t RefRpsIdx, WriteBits& writer) const;

    /// Counts the pictures that the current one refers to.
    void updateNumPocTotalCurr();

    const HEVC_RPS_PARAMS& params() const { return params_; }
    std::int32_t NumPicTotalCurr() const { return NumPicTotalCurr_; }

  private:
    const HEVC_RPS_PARAMS& params_;
    std::int32_t NumPicTotalCurr_ = 0;
    std::uint32_t currentSet_;
};
