/*
 * Turns luma histograms into weights and offsets for the references of a slice.
 * derive_async_wp_params stores histogram, mean and mean absolute deviation in a ring of slots,
 * and computeWeights reads the slots of the picture and its references, so both must have been
 * stored before. For each reference Suggest proposes a weight and an offset, and IsFarther
 * discards them if the plain reference matches better. finalizeWeightsSEs runs last and turns the
 * finished table into the differences that the slice header codes.
 */
#include "encoder/lowres/weighted_prediction.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

// Anything above the low 20 bits is masked off before the counts are summed.
constexpr std::uint32_t countBits = 0xFFFFF; ///< of a bin, as the hardware delivers it
constexpr std::int32_t maxWeight = 127;      ///< that the table holds
constexpr std::int32_t maxReferences = 16;

/// One list's half of the table.
struct List {
    std::uint8_t* lumaFlag;
    std::uint8_t* chromaFlag;
    std::int8_t* lumaWeight;
    std::int8_t* lumaOffset;
    std::int8_t (*chromaWeight)[2];
    std::int16_t (*chromaOffset)[2];
    std::int8_t* deltaLumaWeight;
    std::int8_t (*deltaChromaWeight)[2];
    std::int16_t (*deltaChromaOffset)[2];
    std::int32_t count;
};

// -1 gives 0 and 100 gives 16, so a wild number from the caller can't drive the loops past sixteen
// entries.
std::int32_t Count(std::int32_t numRefMinus1) {
    return std::clamp(numRefMinus1, -1, maxReferences - 1) + 1;
}

// The order must follow the members of List. Several of them share a type, so a swapped pair would
// still compile.
List L0(MIREL_PRED_WEIGHT_TABLE& t, std::int32_t numRefMinus1) {
    return {t.luma_weight_l0_flag,  t.chroma_weight_l0_flag,  t.LumaWeightL0,
            t.luma_offset_l0,       t.ChromaWeightL0,         t.ChromaOffsetL0,
            t.delta_luma_weight_l0, t.delta_chroma_weight_l0, t.delta_chroma_offset_l0,
            Count(numRefMinus1)};
}

List L1(MIREL_PRED_WEIGHT_TABLE& t, std::int32_t numRefMinus1) {
    return {t.luma_weight_l1_flag,  t.chroma_weight_l1_flag,  t.LumaWeightL1,
            t.luma_offset_l1,       t.ChromaWeightL1,         t.ChromaOffsetL1,
            t.delta_luma_weight_l1, t.delta_chroma_weight_l1, t.delta_chroma_offset_l1,
            Count(numRefMinus1)};
}

/// The standard ends at 7, but tables may come from the host.
std::int32_t Log2(std::uint8_t denominator) { return std::min<std::int32_t>(denominator, 7); }

} // namespace

void WeightedPrediction::derive_async_wp_params(
    std::span<const std::uint32_t, bins> lowResHistogram, std::uint32_t slot,
    std::uint32_t bitDepth) {
    Luma& luma = pictures[slot % slots];
    // Cleared first: if the histogram turns out empty, the slot reads as unknown instead of
    // keeping the picture that used it before.
    luma = {};
    const std::uint32_t valuesOfBin = bitDepth == 10 ? 4 : 1;
    std::uint64_t samples = 0, sum = 0;
    for (std::uint32_t bin = 0; bin < bins; ++bin) {
        luma.histogram[bin] = lowResHistogram[bin] & countBits;
        // At 10 bits a bin's count is credited to each of its four values. Samples are then
        // counted four times, which cancels out in the mean: bin 200 covers 800 to 803 and has a
        // mean of 801.5.
        for (std::uint32_t value = bin * valuesOfBin; value < (bin + 1) * valuesOfBin; ++value) {
            samples += luma.histogram[bin];
            sum += static_cast<std::uint64_t>(luma.histogram[bin]) * value;
        }
    }
    // Avoids dividing by zero and leaves valuesOfBin at 0, which Suggest takes as a reason to
    // change nothing.
    if (samples == 0) return;

    luma.valuesOfBin = valuesOfBin;
    luma.mean = static_cast<double>(sum) / static_cast<double>(samples);
    double deviations = 0;
    // Needs a second pass, because the deviations are taken from the finished mean.
    for (std::uint32_t value = 0; value < bins * valuesOfBin; ++value)
        deviations += std::abs(value - luma.mean) * luma.histogram[value / valuesOfBin];
    luma.meanAbsDev = deviations / static_cast<double>(samples);
}

void WeightedPrediction::initWeights(MIREL_PRED_WEIGHT_TABLE& table, std::int32_t numRefL0Minus1,
                                     std::int32_t numRefL1Minus1) {
    // Only active entries are reset, and the delta fields are left alone.
    for (const List& list : {L0(table, numRefL0Minus1), L1(table, numRefL1Minus1)})
        for (std::int32_t i = 0; i < list.count; ++i) {
            list.lumaFlag[i] = list.chromaFlag[i] = 0;
            list.lumaWeight[i] = neutralWeight(table.luma_log2_weight_denom);
            list.lumaOffset[i] = 0;
            std::ranges::fill(list.chromaWeight[i], neutralWeight(table.chroma_log2_weight_denom));
            std::ranges::fill(list.chromaOffset[i], 0);
        }
}

void WeightedPrediction::computeWeights(std::uint32_t bitDepth, bool keepOffsetScale,
                                        ReferenceSlots refHistSlot, std::uint32_t curHistSlot,
                                        MIREL_PRED_WEIGHT_TABLE& table, std::int32_t numRefL0Minus1,
                                        std::int32_t numRefL1Minus1, SliceType sliceType) const {
    const Luma& picture = pictures[curHistSlot % slots];
    const std::int32_t log2Denominator = Log2(table.luma_log2_weight_denom);
    const std::int32_t denominator = 1 << log2Denominator;
    // A coded offset step is four values of a 10-bit picture.
    const std::int32_t scaleBits = bitDepth == 10 && !keepOffsetScale ? 2 : 0;

    const auto weigh = [&](const List& list, std::int32_t i, const Luma& reference) {
        Weight best = Suggest(picture, reference, log2Denominator);
        const std::int32_t coded = std::clamp(best.offset >> scaleBits, -128, 127);
        // Back on the picture's scale, but with the precision lost in coding, so that IsFarther
        // judges the offset that will really apply. At 10 bits 42 is coded as 10 and compared as
        // 40.
        best.offset = coded << scaleBits;
        const bool changes = best.weight != denominator || best.offset != 0;
        if (changes && IsFarther(best, picture, reference, denominator)) best = {denominator, 0};
        list.lumaOffset[i] = static_cast<std::int8_t>(best.offset >> scaleBits);
        list.lumaWeight[i] = static_cast<std::int8_t>(std::min(best.weight, maxWeight));
        // Goes by the weight before it is cut to 127. With a denominator of 128 the neutral weight
        // doesn't fit the table, yet it must not raise the flag.
        list.lumaFlag[i] = best.weight != denominator || best.offset != 0;
        list.chromaFlag[i] = 0;
    };
    // Beyond the second reference of list 0 nothing is known.
    constexpr Luma unknown = {};
    const List l0 = L0(table, numRefL0Minus1);
    // The test on i also keeps list 0 from reading refHistSlot[2], which belongs to list 1. An
    // unknown reference gets the neutral weight.
    for (std::int32_t i = 0; i < l0.count; ++i)
        weigh(l0, i, i < 2 ? pictures[refHistSlot[i] % slots] : unknown);
    // List 1 of other slices stays as the caller left it.
    if (sliceType != SLICE_TYPE_B) return;
    const List l1 = L1(table, numRefL1Minus1);
    // One slot is given for list 1, so all its entries are weighed against the same picture.
    for (std::int32_t i = 0; i < l1.count; ++i)
        weigh(l1, i, pictures[refHistSlot[2] % slots]);
}

/// Contrast gives the weight, what then remains of the brightness the offset.
WeightedPrediction::Weight WeightedPrediction::Suggest(const Luma& picture, const Luma& reference,
                                                       std::uint32_t log2Denominator) {
    const std::int32_t denominator = 1 << log2Denominator;
    if (!picture.valuesOfBin || !reference.valuesOfBin) return {denominator, 0};
    std::int32_t weight = denominator;
    // A reference without any deviation keeps the neutral weight and leaves the whole difference
    // to the offset. Below a deviation of 1 the ratio isn't used either, as a tiny divisor would
    // blow it up.
    if (reference.meanAbsDev > 0) {
        if (reference.meanAbsDev >= 1)
            weight = static_cast<std::int32_t>(
                std::min(picture.meanAbsDev * denominator / reference.meanAbsDev + 0.5,
                         static_cast<double>(maxWeight)));
        weight = std::min(weight, maxWeight);
        // The hardware divides by the weight: its inverse has to fit.
        const std::int32_t smallest = 1 << log2Denominator >> 4;
        // The floor is a sixteenth of the denominator: 2, 4 or 8 for 32, 64 or 128. Weight 0 stays
        // 0, which predicts a flat picture from the offset alone.
        if (log2Denominator >= 5 && weight > 0) weight = std::max(weight, smallest);
    }
    // Uses the weight after rounding and limiting, so the offset also makes up for what the weight
    // couldn't reach.
    const double offset = picture.mean - reference.mean * weight / denominator;
    return {weight, static_cast<std::int32_t>(offset + 0.5)};
}

/// Whether the weighted reference's histogram is farther from the picture's than the reference's
/// own.
bool WeightedPrediction::IsFarther(const Weight& weight, const Luma& picture, const Luma& reference,
                                   std::int32_t denominator) {
    // Taken from the reference for both pictures, which therefore have to share a bit depth.
    const std::int32_t values = static_cast<std::int32_t>(reference.valuesOfBin);
    const std::int32_t highest = static_cast<std::int32_t>(bins) * values - 1;
    std::uint32_t predicted[bins] = {};
    for (std::int32_t value = 0; value <= highest; ++value) {
        // The weighting formula with rounding: with weight 32 of 64 and no offset, 201 becomes (32
        // + 6432) / 64 = 101. Results beyond the range pile up in the first or last bin.
        const std::int32_t weighted =
            (denominator / 2 + value * weight.weight) / denominator + weight.offset;
        predicted[std::clamp(weighted, 0, highest) / values] += reference.histogram[value / values];
    }

    std::int64_t weightedDistance = 0, plainDistance = 0;
    for (std::uint32_t bin = 0; bin < bins; ++bin) {
        // predicted gathers a bin's count once for each of its values, so the other two histograms
        // are multiplied to match.
        const std::int64_t wanted = static_cast<std::int64_t>(picture.histogram[bin]) * values;
        weightedDistance += std::abs(wanted - predicted[bin]);
        plainDistance +=
            std::abs(wanted - static_cast<std::int64_t>(reference.histogram[bin]) * values);
    }
    // On a tie the weights stay. This matters for flat pictures: moving 70 to 197 when 200 is
    // wanted hits no common bin either, but is still kept.
    return plainDistance < weightedDistance;
}

void WeightedPrediction::finalizeWeightsSEs(HEVC_SLICE_HEADER_PARAMS& slice) {
    MIREL_PRED_WEIGHT_TABLE& table = slice.wp;
    const std::int32_t lumaLog2 = Log2(table.luma_log2_weight_denom);
    const std::int32_t chromaLog2 = Log2(table.chroma_log2_weight_denom);
    // Chroma's denominator is coded relative to luma's: 5 after 6 gives -1.
    table.delta_chroma_log2_weight_denom = static_cast<std::int8_t>(chromaLog2 - lumaLog2);

    const auto finalize = [&](const List& list) {
        for (std::int32_t i = 0; i < list.count; ++i) {
            // Entries without a flag keep whatever their deltas held before.
            if (list.lumaFlag[i])
                list.deltaLumaWeight[i] =
                    static_cast<std::int8_t>(list.lumaWeight[i] - (1 << lumaLog2));
            if (!list.chromaFlag[i]) continue;
            for (std::int32_t j = 0; j < 2; ++j) {
                // A decoder adds back what the weight does to mid-grey.
                const std::int32_t weight = list.chromaWeight[i][j];
                const std::int32_t grey = (128 * weight) >> chromaLog2;
                // The offset is coded relative to the shift of mid-grey, in the range of a signed
                // 10-bit number.
                const std::int32_t delta =
                    std::clamp(list.chromaOffset[i][j] + grey - 128, -512, 511);
                list.deltaChromaWeight[i][j] = static_cast<std::int8_t>(weight - (1 << chromaLog2));
                list.deltaChromaOffset[i][j] = static_cast<std::int16_t>(delta);
                // Worked back from the limited delta, so the table agrees with what a decoder
                // derives. Unless a limit was hit, this returns the same offset.
                list.chromaOffset[i][j] =
                    static_cast<std::int16_t>(std::clamp(128 - grey + delta, -128, 127));
            }
        }
    };
    finalize(L0(table, slice.num_ref_idx_l0_active_minus1));
    if (slice.slice_type == SLICE_TYPE_B) finalize(L1(table, slice.num_ref_idx_l1_active_minus1));
}
