#include "encoder/references/hevc_frame.h"

#include <algorithm>

// What a decoder makes of the coded sets, and what to do when that isn't what the encoder refers
// to.

bool PocList::contains(std::int32_t value) const {
    return std::find(begin(), end(), value) != end();
}

/// Sorts what the coded sets name as a decoder does.
void HevcReferenceSets::ListPictures(Frame& frame) const {
    const HEVC_SLICE_SHORT_TERM_RPS& chosen = frame.sets.strps;
    const HEVC_SHORT_TERM_RPS& set = chosen.short_term_ref_pic_set_sps_flag
                                         ? m_stream->strps.rps[chosen.short_term_ref_pic_set_idx]
                                         : frame.sets.own;
    frame.PocStCurrBefore = frame.PocStCurrAfter = frame.PocStFoll = {};
    frame.PocLtCurr = frame.PocLtFoll = {};
    for (std::uint32_t i = 0; i < set.NumNegativePics; ++i)
        (set.UsedByCurrPicS0[i] ? frame.PocStCurrBefore : frame.PocStFoll)
            .push_back(frame.poc + set.DeltaPocS0[i]);
    for (std::uint32_t i = 0; i < set.NumPositivePics; ++i)
        (set.UsedByCurrPicS1[i] ? frame.PocStCurrAfter : frame.PocStFoll)
            .push_back(frame.poc + set.DeltaPocS1[i]);

    const HEVC_SLICE_LONG_TERM_RPS& longTerm = frame.sets.ltrps;
    const std::int32_t range = std::int32_t(m_options.MaxPicOrderCntLsb);
    for (std::uint32_t i = 0; i < longTerm.num_long_term_sps + longTerm.num_long_term_pics; ++i) {
        std::int32_t poc = std::int32_t(longTerm.PocLsbLt[i]);
        if (longTerm.delta_poc_msb_present_flag[i]) {
            // Unsigned: the host's cycles may be anything.
            poc = std::int32_t(longTerm.PocLsbLt[i] + std::uint32_t(frame.poc - frame.poc % range) -
                               std::uint32_t(range) * longTerm.DeltaPocMsbCycleLt[i]);
        } else {
            for (const std::int32_t held : frame.pass.held)
                if (held % range == poc) {
                    poc = held;
                    break;
                }
        }
        (longTerm.UsedByCurrPicLt[i] ? frame.PocLtCurr : frame.PocLtFoll).push_back(poc);
    }
}

/// Makes sure that a decoder's reference lists are the encoder's.
void HevcReferenceSets::MatchDecoder(Frame& frame) const {
    ReferencePicture(&l0)[4] = frame.references.l0;
    ReferencePicture(&l1)[4] = frame.references.l1;
    const auto shorten = [](ReferencePicture(&list)[4], std::uint32_t count) {
        for (std::uint32_t i = count; i < 4; ++i)
            list[i].buffers.luma = 0;
    };

    if (!frame.IsIntra()) {
        const ReferenceFrameInfoData chosen = frame.references;
        AdmitReferences(frame, l0);
        if (l0[0].buffers.luma == 0) {
            // Better a stream that can't be entered at the last intra frame than one that breaks.
            frame.looksPastEntry = true;
            frame.references = chosen;
            AdmitReferences(frame, l0);
        }
        if (frame.IsBidirectional()) AdmitReferences(frame, l1);

        // A frame that only looks back has the same list twice.
        const auto isLater = [&](const ReferencePicture& p) {
            return p.buffers.luma != 0 && p.identifier > frame.poc;
        };
        if (frame.IsBidirectional() && std::ranges::none_of(l0, isLater) &&
            std::ranges::none_of(l1, isLater))
            std::ranges::copy(l0, l1);
        if (const std::uint32_t count = frame.NumPocTotalCurr()) {
            shorten(l0, count);
            shorten(l1, count);
        }
    }

    // Step by step with fewer references, down to one picture: its place is beyond doubt.
    for (std::uint32_t attempt = 0; !DecoderAgrees(frame) && attempt < 3; ++attempt) {
        if (attempt == 1) {
            shorten(l0, 1);
            shorten(l1, 1);
        } else if (attempt == 2 && frame.IsBidirectional()) {
            l1[0] = l0[0];
        }
        NameHeldPictures(frame);
        ListPictures(frame);
    }
    frame.dpb.setRefPointers(frame.call.picture, frame.references);
}

/// Leaves out what a set may not name. An empty list takes the newest picture that it may.
void HevcReferenceSets::AdmitReferences(const Frame& frame, ReferencePicture (&list)[4]) const {
    const auto mayRefer = [&](std::int32_t poc) {
        return MayName(frame, poc) && !IsLongTerm(frame, poc);
    };
    std::uint32_t count = 0;
    for (const ReferencePicture& picture : list)
        if (picture.buffers.luma != 0 && mayRefer(picture.identifier)) list[count++] = picture;
    for (std::uint32_t i = count; i < 4; ++i)
        list[i].buffers.luma = 0;
    if (count != 0) return;
    for (const DPBEntry& entry : frame.dpb.Entries())
        if (entry.reference_type == Short_term && mayRefer(entry.picOrderCnt)) {
            list[0] = {entry.buffers, entry.picOrderCnt, entry.ordinal};
            return;
        }
}

/// Whether a set may name a picture: a decoder must have it, and one that starts at an intra frame
/// has nothing from before.
bool HevcReferenceSets::MayName(const Frame& frame, std::int32_t poc) const {
    const std::int32_t entry = frame.pass.lastCraPoc;
    return frame.pass.held.contains(poc) &&
           (poc >= entry || frame.poc < entry || frame.looksPastEntry);
}

bool HevcReferenceSets::DecoderAgrees(const Frame& frame) const {
    PocList l0 = {}; // in a decoder's order
    PocList l1 = {};
    for (const PocList* list : {&frame.PocStCurrBefore, &frame.PocStCurrAfter, &frame.PocLtCurr})
        for (const std::int32_t poc : *list)
            l0.push_back(poc);
    for (const PocList* list : {&frame.PocStCurrAfter, &frame.PocStCurrBefore, &frame.PocLtCurr})
        for (const std::int32_t poc : *list)
            l1.push_back(poc);

    const auto mayName = [&](std::int32_t poc) { return MayName(frame, poc); };
    if (!std::ranges::all_of(l0, mayName) || !std::ranges::all_of(frame.PocStFoll, mayName) ||
        !std::ranges::all_of(frame.PocLtFoll, mayName))
        return false;
    // No picture is short-term and long-term at once.
    const auto isShortTerm = [&](std::int32_t poc) {
        return frame.PocStCurrBefore.contains(poc) || frame.PocStCurrAfter.contains(poc) ||
               frame.PocStFoll.contains(poc);
    };
    if (std::ranges::any_of(frame.PocLtCurr, isShortTerm) ||
        std::ranges::any_of(frame.PocLtFoll, isShortTerm))
        return false;
    // The host knows how much room it planned for; a set of the slice's own keeps to ours.
    const std::size_t named = l0.count + frame.PocStFoll.count + frame.PocLtFoll.count;
    if (!frame.sets.strps.short_term_ref_pic_set_sps_flag && named >= frame.dpb.Entries().size())
        return false;
    // Where a decoder may start nothing is used.
    if (frame.IsIntra()) return m_options.bIntraAsTrailing || l0.count == 0;

    const auto equal = [](const ReferencePicture(&ours)[4], const PocList& theirs) {
        for (std::uint32_t i = 0; i < 4; ++i)
            if (ours[i].buffers.luma != 0 &&
                (i >= theirs.count || ours[i].identifier != theirs.poc[i]))
                return false;
        return true;
    };
    return equal(frame.references.l0, l0) &&
           (!frame.IsBidirectional() || equal(frame.references.l1, l1));
}

/// Gives the slice a set of its own: what both sides still have, used where the frame refers to it.
void HevcReferenceSets::NameHeldPictures(Frame& frame) const {
    HEVC_SLICE_LONG_TERM_RPS& longTerm = frame.sets.ltrps;
    const bool hasLongTerm = UsesLongTerm() && longTerm.num_long_term_pics;
    const auto mayName = [&](std::int32_t poc) {
        return MayName(frame, poc) && !IsLongTerm(frame, poc);
    };
    NamedPictures pictures;
    for (const std::int32_t poc : frame.pass.held)
        if (mayName(poc) && frame.RefersTo(poc)) pictures.Add(poc, true);
    // A decoder has room for as many as we have, the newest count most.
    const std::size_t room = frame.dpb.Entries().size() - 1 - hasLongTerm;
    for (const DPBEntry& entry : frame.dpb.Entries())
        if (pictures.size() < room && entry.reference_type == Short_term &&
            mayName(entry.picOrderCnt) && !frame.RefersTo(entry.picOrderCnt))
            pictures.Add(entry.picOrderCnt, false);
    if (hasLongTerm) longTerm.used_by_curr_pic_lt_flag[0] = longTerm.UsedByCurrPicLt[0] = 0;
    frame.sets.own = ShortTermSet(frame.poc, pictures);
    frame.sets.strps.short_term_ref_pic_set_sps_flag = 0;
}
