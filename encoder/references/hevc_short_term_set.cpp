/*
 * Converts between picture order counts, the coded gaps of H.265 short-term reference picture
 * sets, and distances from the current picture. DeriveShortTermSets takes the stream's sets in
 * order, as a predicted set is read from the derived fields of the one before it. ShortTermSet
 * goes from named pictures to coded gaps and then runs the same derivation, so both forms of its
 * result follow one rule. WithoutLongTermPictures filters a derived set and rebuilds it that way.
 */
#include "encoder/references/hevc_short_term_set.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr std::uint32_t kCapacity = NamedPictures::kCapacity;

/// One side of a set, away from the current picture.
struct Side {
    std::int32_t (&delta)[kCapacity];
    std::uint8_t (&used)[kCapacity];
    std::uint32_t& count;

    bool Add(std::int32_t value, bool isUsed) {
        if (count == kCapacity) return false;
        delta[count] = value;
        used[count++] = isUsed;
        return true;
    }
};

Side negative(HEVC_SHORT_TERM_RPS& set) {
    return {set.DeltaPocS0, set.UsedByCurrPicS0, set.NumNegativePics};
}
Side positive(HEVC_SHORT_TERM_RPS& set) {
    return {set.DeltaPocS1, set.UsedByCurrPicS1, set.NumPositivePics};
}

// Each gap is stored less 1 and counted from the entry before it: stored gaps 1 and 0 on the
// negative side give -2 and -3. Entries are appended, so the derived counts must be 0 on entry.
// False means too many entries or a distance beyond 16 bits.
bool deriveCoded(HEVC_SHORT_TERM_RPS& set) {
    if (set.num_negative_pics > kCapacity || set.num_positive_pics > kCapacity) return false;
    // In 64 bits: the host's gaps may be anything.
    std::int64_t delta = 0;
    for (std::uint32_t i = 0; i < set.num_negative_pics; ++i) {
        delta -= std::int64_t(set.delta_poc_s0_minus1[i]) + 1;
        if (delta < INT16_MIN) return false;
        negative(set).Add(std::int32_t(delta), set.used_by_curr_pic_s0_flag[i]);
    }
    delta = 0;
    for (std::uint32_t i = 0; i < set.num_positive_pics; ++i) {
        delta += std::int64_t(set.delta_poc_s1_minus1[i]) + 1;
        if (delta > INT16_MAX) return false;
        positive(set).Add(std::int32_t(delta), set.used_by_curr_pic_s1_flag[i]);
    }
    return true;
}

/// The set is another one, moved by some pictures, with some of its entries left out.
bool derivePredicted(HEVC_SHORT_TERM_RPS& set, const HEVC_SHORT_TERM_RPS& from) {
    // The flags have one place more than the other set has pictures: for that set's own picture.
    if (from.NumDeltaPocs >= kCapacity || set.abs_delta_rps_minus1 > INT16_MAX) return false;
    // With earlier distances -1 and -3, a later one of 2, a move of -1 and all flags set, the
    // negative side becomes -1, -2, -4 and the positive side 1. The -1 is the other set's own
    // picture, whose flag comes last. A distance of 0 would be the current picture and is taken by
    // neither side. The loops run in opposite directions so that each side is filled from the
    // nearest picture outwards.
    const std::int32_t distance = std::int32_t(set.abs_delta_rps_minus1) + 1;
    const std::int32_t move = set.delta_rps_sign ? -distance : distance;

    bool fits = true;
    const auto take = [&](std::uint32_t flag, std::int32_t delta, bool before) {
        const bool used = set.used_by_curr_pic_flag[flag];
        if (!used && !set.use_delta_flag[flag]) return;
        if (before && delta < 0) fits &= negative(set).Add(delta, used);
        if (!before && delta > 0) fits &= positive(set).Add(delta, used);
    };
    const std::uint32_t negatives = from.NumNegativePics;
    const std::uint32_t positives = from.NumPositivePics;
    for (std::uint32_t i = positives; i-- > 0;)
        take(negatives + i, from.DeltaPocS1[i] + move, true);
    take(from.NumDeltaPocs, move, true);
    for (std::uint32_t i = 0; i < negatives; ++i)
        take(i, from.DeltaPocS0[i] + move, true);

    for (std::uint32_t i = negatives; i-- > 0;)
        take(i, from.DeltaPocS0[i] + move, false);
    take(from.NumDeltaPocs, move, false);
    for (std::uint32_t i = 0; i < positives; ++i)
        take(negatives + i, from.DeltaPocS1[i] + move, false);
    return fits;
}

} // namespace

// For frame 8 and pictures 4, 6 and 12 the stored gaps are 1 and 1 before it and 3 after it,
// giving distances -2, -4 and 4. The pictures must differ from each other and from `poc`, as a gap
// of 0 has no form less 1.
HEVC_SHORT_TERM_RPS ShortTermSet(std::int32_t poc, const NamedPictures& pictures) {
    NamedPictures::Picture sorted[kCapacity];
    auto* const end = std::copy(pictures.begin(), pictures.end(), sorted);
    std::sort(sorted, end, [](const auto& a, const auto& b) { return a.poc < b.poc; });
    auto* const middle = std::find_if(sorted, end, [&](const auto& p) { return p.poc > poc; });

    HEVC_SHORT_TERM_RPS set = {};
    std::int32_t neighbour = poc;
    for (auto* picture = middle; picture != sorted;) {
        --picture;
        const std::uint32_t i = set.num_negative_pics++;
        set.delta_poc_s0_minus1[i] = std::uint32_t(neighbour - picture->poc - 1);
        set.used_by_curr_pic_s0_flag[i] = picture->used;
        neighbour = picture->poc;
    }
    neighbour = poc;
    for (auto* picture = middle; picture != end; ++picture) {
        const std::uint32_t i = set.num_positive_pics++;
        set.delta_poc_s1_minus1[i] = std::uint32_t(picture->poc - neighbour - 1);
        set.used_by_curr_pic_s1_flag[i] = picture->used;
        neighbour = picture->poc;
    }
    deriveCoded(set);
    set.NumDeltaPocs = set.NumNegativePics + set.NumPositivePics;
    return set;
}

// With period 8 and longTermPoc 8, frame 11 naming 10, 9 and 8 loses 8, which the long-term
// picture covers. Frame 13 naming 12, 11 and 10 has none covered and loses 10, the last one.
// Positive entries go first so that the farthest earlier picture is the last to be judged.
HEVC_SHORT_TERM_RPS WithoutLongTermPictures(const HEVC_SHORT_TERM_RPS& set, std::int32_t poc,
                                            std::uint32_t period, std::int32_t longTermPoc) {
    NamedPictures kept;
    bool anyLeftOut = false;
    const auto keep = [&](std::int32_t delta, bool used, bool last) {
        const std::int32_t named = poc + delta;
        // The 64-bit cast keeps the division signed; with an unsigned period a negative count
        // would turn into a large positive one. The period must not be 0.
        const bool covered = named % std::int64_t(period) == 0 && named <= longTermPoc;
        // Beside a long-term picture, with none left out, there would be one more than the decoder
        // has room for.
        if (covered || (last && !anyLeftOut && longTermPoc >= 0))
            anyLeftOut = true;
        else
            kept.Add(named, used);
    };
    const std::uint32_t negatives = set.NumNegativePics;
    const std::uint32_t positives = set.NumPositivePics;
    for (std::uint32_t i = 0; i < positives; ++i)
        keep(set.DeltaPocS1[i], set.UsedByCurrPicS1[i], negatives == 0 && i + 1 == positives);
    for (std::uint32_t i = 0; i < negatives; ++i)
        keep(set.DeltaPocS0[i], set.UsedByCurrPicS0[i], i + 1 == negatives);
    return ShortTermSet(poc, kept);
}

bool DeriveShortTermSets(HEVC_SPS_SHORT_TERM_RPS& sets) {
    if (sets.num_short_term_ref_pic_sets > HEVC_SPS_SHORT_TERM_RPS::kMaxSets) return false;
    for (std::uint32_t i = 0; i < sets.num_short_term_ref_pic_sets; ++i) {
        HEVC_SHORT_TERM_RPS& set = sets.rps[i];
        set.NumNegativePics = set.NumPositivePics = set.NumDeltaPocs = 0;
        const bool predicted = i > 0 && set.inter_ref_pic_set_prediction_flag;
        if (!(predicted ? derivePredicted(set, sets.rps[i - 1]) : deriveCoded(set))) return false;
        set.NumDeltaPocs = set.NumNegativePics + set.NumPositivePics;
        // Either side may fill the capacity by itself, so the sum needs a check of its own.
        if (set.NumDeltaPocs > kCapacity) return false;
    }
    return true;
}
