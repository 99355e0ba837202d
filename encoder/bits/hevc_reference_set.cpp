/*
 * Codes short-term reference picture sets and counts the pictures the current one refers to.
 * short_term_ref_pic_set writes a set either as changes to an earlier set or as two lists of
 * picture distances. updateNumPocTotalCurr reads the derived fields of the current set and the
 * slice's long-term pictures; the slice header uses its result to decide whether list entries are
 * coded and with how many bits.
 */
#include "encoder/bits/hevc_reference_set.h"

#include <algorithm>

namespace {

constexpr std::uint32_t kMaxPictures = 16; ///< places in a set's arrays

void writePictures(WriteBits& writer, std::uint32_t count,
                   const std::uint32_t (&deltas)[kMaxPictures],
                   const std::uint8_t (&used)[kMaxPictures]) {
    for (std::uint32_t i = 0; i < count; ++i) {
        writer.write_ue(deltas[i]);
        writer.write_flag(used[i]);
    }
}

std::int32_t countUsed(std::span<const std::uint8_t, kMaxPictures> used, std::uint32_t count) {
    // Any value but 0 counts as used: {1, 0, 2} with a count of 3 gives 3 - 1 = 2.
    const auto places = used.first(std::min(count, kMaxPictures));
    return std::int32_t(places.size() - std::size_t(std::ranges::count(places, 0)));
}

} // namespace

void HEVC_RPS::short_term_ref_pic_set(std::uint32_t stRpsIdx,
                                      std::uint32_t num_short_term_ref_pic_sets,
                                      std::uint32_t RefRpsIdx, WriteBits& writer) const {
    const HEVC_SHORT_TERM_RPS& set = params_.strps.rps[stRpsIdx];
    // The first set has none before it to be predicted from, so its flag isn't coded.
    if (stRpsIdx != 0) writer.write_flag(set.inter_ref_pic_set_prediction_flag);
    if (stRpsIdx != 0 && set.inter_ref_pic_set_prediction_flag) {
        if (stRpsIdx == num_short_term_ref_pic_sets) writer.write_ue(set.delta_idx_minus1);
        writer.write_flag(set.delta_rps_sign);
        writer.write_ue(set.abs_delta_rps_minus1);
        // An index that has wrapped below zero is huge here and fails as well.
        if (!writer.within(RefRpsIdx, stRpsIdx - 1)) return;
        const std::uint32_t last = params_.strps.rps[RefRpsIdx].NumDeltaPocs;
        if (!writer.within(last, kMaxPictures - 1)) return;
        // One entry for each picture of the reference set and one more for that set's own picture,
        // so 15 is the highest index.
        for (std::uint32_t i = 0; i <= last; ++i) {
            writer.write_flag(set.used_by_curr_pic_flag[i]);
            if (!set.used_by_curr_pic_flag[i]) writer.write_flag(set.use_delta_flag[i]);
        }
        return;
    }
    writer.write_ue(set.num_negative_pics);
    writer.write_ue(set.num_positive_pics);
    if (!writer.within(set.num_negative_pics, kMaxPictures) ||
        !writer.within(set.num_positive_pics, kMaxPictures))
        return;
    writePictures(writer, set.num_negative_pics, set.delta_poc_s0_minus1,
                  set.used_by_curr_pic_s0_flag);
    writePictures(writer, set.num_positive_pics, set.delta_poc_s1_minus1,
                  set.used_by_curr_pic_s1_flag);
}

void HEVC_RPS::updateNumPocTotalCurr() {
    const HEVC_SHORT_TERM_RPS& set =
        params_.strps.rps[std::min(currentSet_, HEVC_SPS_SHORT_TERM_RPS::kMaxSets)];
    const HEVC_SLICE_LONG_TERM_RPS& longTerm = params_.slice.ltrps;
    NumPicTotalCurr_ = countUsed(set.UsedByCurrPicS0, set.NumNegativePics) +
                       countUsed(set.UsedByCurrPicS1, set.NumPositivePics);
    // Summed in 64 bits, so that two large counts can't wrap to a small one.
    const std::uint64_t entries =
        std::uint64_t(longTerm.num_long_term_sps) + longTerm.num_long_term_pics;
    for (std::uint32_t i = 0; i < std::min<std::uint64_t>(entries, kMaxPictures); ++i)
        NumPicTotalCurr_ += longTerm.UsedByCurrPicLt[i] != 0;
}
