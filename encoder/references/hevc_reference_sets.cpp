/*
 * Works out, frame by frame in coding order, which pictures an H.265 frame refers to and the
 * reference picture set that tells a decoder the same. PrepareFrame derives the picture order
 * count, picks or builds a set, passes the listed pictures to the picture buffer, and builds the
 * set again where the buffer's answer changes it. Remember then stores what the decoder holds, and
 * the next frame of the pass starts from that. Each pass has its own state, and Bookkeeping puts
 * it back when a picture is dropped. Init has to succeed first, since later steps read m_stream.
 */
#include "encoder/references/hevc_reference_sets.h"

#include "encoder/print.h"
#include "encoder/references/hevc_frame.h"
#include "encoder/references/hevc_slice_preparation.h"

#include <algorithm>

// Derived fields are written into `stream` itself and a pointer to it is kept, so the record must
// outlive the use of this object. GOP_M of 0 is refused because SetIndex divides by it.
// MaxPicOrderCntLsb has to be a power of two, as PicOrderCnt masks with it less 1.
bool HevcReferenceSets::Init(const HevcReferenceOptions& options, HEVC_RPS_PARAMS& stream) {
    if (options.GOP_M == 0 || !DeriveShortTermSets(stream.strps)) return false;
    if (stream.ltrps.num_long_term_ref_pics_sps > std::size(stream.ltrps.lt_ref_pic_poc_lsb_sps))
        return false;
    m_options = options;
    m_stream = &stream;
    return true;
}

// An error may return after refOverridePoc or ltRefPoc has changed, so the caller needs BeginFrame
// before this and RefuseFrame after a failure.
MirelStatus HevcReferenceSets::PrepareFrame(sCommonParams& common, H265VideoEncoderDPB& dpb,
                                            const HevcFrameReferences& call) {
    EncodingContext& context = common.contexts[call.context];
    Frame frame = {
        call,      common, context.frame, context.references, dpb, m_passes[common.dpbPassIndex],
        *call.sets};
    dpb.SelectPass(common.dpbPassIndex);

    MIREL_HEVC_Update_POClsb_SliceType(common, *call.slice, call.context,
                                       m_options.hierarchicalMode, m_options.MaxPicOrderCntLsb);
    if (!frame.IsIDR()) {
        const std::uint32_t idrBase = common.hevc.pass[common.dpbPassIndex].idrBase;
        // In a hierarchy the distance is the PicOrderCntVal found in the frame record, which must
        // be read here because it is overwritten below.
        frame.distance = m_options.hierarchicalMode == HIERARCHY_NONE
                             ? frame.info.frameNumber - idrBase
                             : std::uint32_t(frame.info.PicOrderCntVal);
        frame.poc = PicOrderCnt(frame, call.slice->slice_pic_order_cnt_lsb);
    }
    frame.info.PicOrderCntVal = frame.poc;

    const bool hasSets = m_options.ui32IdrPeriod != 1 && !frame.IsIDR();
    if (hasSets) {
        if (!SetRpsVars(frame)) return MIREL_STATUS_INVALID_PARAMETERS;
        calc_rps(frame);
    }
    ManageDPB(frame);
    if (hasSets) {
        // Only now it is known which pictures the frame refers to.
        if (TakesLongTerm(frame) ||
            (!BuildsFromBuffer() && (call.refOverrideRequest || frame.pass.bRefOverride))) {
            // ManageDPB may have just set bRefOverride. SetRpsVars then turns the stream's set
            // off, and calc_rps names the reference that the buffer reported in refOverridePoc.
            SetRpsVars(frame);
            calc_rps(frame);
        }
        MatchDecoder(frame);
    }
    if (MIREL_HEVC_PrepareSliceHeader(&common, call.pps, call.slice, call.context,
                                      m_options.bIntraAsTrailing, frame.pass.lastCraPoc) != 0)
        return MIREL_STATUS_INVALID_PARAMETERS;
    Remember(frame, call.slice->nal_unit_type);
    return MIREL_STATUS_SUCCESS;
}

// m_saved holds the state after the last picture that was kept, so after a drop the next frame
// counts and refers as if the dropped one had not been prepared.
void HevcReferenceSets::Bookkeeping(sCommonParams& common, bool dropped) {
    Snapshot& saved = m_saved[common.dpbPassIndex];
    if (dropped)
        Restore(common, saved);
    else
        saved = Taken(common);
}

HevcReferenceSets::Snapshot HevcReferenceSets::Taken(const sCommonParams& common) const {
    return {m_passes[common.dpbPassIndex], common.hevc.pass[common.dpbPassIndex]};
}

void HevcReferenceSets::Restore(sCommonParams& common, const Snapshot& before) {
    m_passes[common.dpbPassIndex] = before.pass;
    common.hevc.pass[common.dpbPassIndex] = before.slices;
}

/// As a decoder counts, which sees the low bits only.
std::int32_t HevcReferenceSets::PicOrderCnt(const Frame& frame, std::uint32_t lsb) const {
    // A large jump in the low bits means that they wrapped. With a range of 16, previousPoc 14 and
    // lsb 2 the step is -12, which gives 0 + 16 + 2 = 18. With previousPoc 17 and lsb 15 the step
    // is 14, which gives 16 - 16 + 15 = 15, a picture shown earlier.
    const std::int32_t range = std::int32_t(m_options.MaxPicOrderCntLsb);
    const std::int32_t previousLsb = frame.pass.previousPoc & (range - 1);
    const std::int32_t msb = frame.pass.previousPoc - previousLsb;
    const std::int32_t step = std::int32_t(lsb) - previousLsb;
    if (step <= -range / 2) return msb + range + std::int32_t(lsb);
    if (step > range / 2) return msb - range + std::int32_t(lsb);
    return msb + std::int32_t(lsb);
}

// The first frames after an IDR frame have sets of their own, and later ones share those of the
// steady pattern. With GOP_M 3, distances 3, 6 and 9 give 9, 6 and 3, and 12 gives 0; distances 1
// and 4 give 7 and 4, and from 7 on the remainder itself is the index. SetRpsVars checks the
// result against the number of sets.
std::uint32_t HevcReferenceSets::SetIndex(std::uint32_t d, std::uint32_t given) const {
    const std::uint32_t q = d / m_options.GOP_M;
    const std::uint32_t r = d % m_options.GOP_M;
    switch (m_options.GOP_M) {
    case 1:
        return m_options.firstReferenceOnly || d > 3 ? 0 : d;
    case 2:
        if (r == 0) return d <= 7 ? d : 0;
        return d <= 3 ? d + 2 : 1;
    case 3:
        if (r == 0) return q >= 1 && q <= 3 ? 3 * (4 - q) : 0;
        return q == 0 ? r + 6 : q == 1 ? r + 3 : r;
    case 4:
        if (!m_options.extendedGop) return given;
        if (r == 0) return q == 1 || q == 2 ? 12 - 4 * q : 0;
        return q == 0 ? r + 4 : r;
    case 5:
        if (!m_options.extendedGop) return given;
        return d == 0 ? 0 : (d - 1) % 5;
    default:
        return given;
    }
}

/// Chooses between the host's sets and one of the slice's own. False when the host's record claims
/// more than it can hold.
bool HevcReferenceSets::SetRpsVars(Frame& frame) const {
    HEVC_SLICE_SHORT_TERM_RPS& chosen = frame.sets.strps;
    HEVC_SLICE_LONG_TERM_RPS& longTerm = frame.sets.ltrps;
    // A stored set can be named by its index only when nothing alters it; otherwise the slice
    // carries the set that calc_rps writes to `own`.
    chosen.short_term_ref_pic_set_sps_flag =
        !(BuildsFromBuffer() || UsesLongTerm() || frame.call.refOverrideRequest ||
          frame.pass.bRefOverride);
    if (m_options.hierarchicalMode == HIERARCHY_NONE)
        chosen.short_term_ref_pic_set_idx =
            SetIndex(frame.distance, chosen.short_term_ref_pic_set_idx);
    if (chosen.short_term_ref_pic_set_idx >= m_stream->strps.num_short_term_ref_pic_sets) {
        chosen.short_term_ref_pic_set_sps_flag = 0;
        chosen.short_term_ref_pic_set_idx = 0;
    }

    if (!m_stream->ltrps.long_term_ref_pics_present_flag)
        longTerm.num_long_term_sps = longTerm.num_long_term_pics = 0;
    else if (m_options.ltPeriod)
        SetLongTerm(frame);

    constexpr std::uint32_t kCapacity = std::size(decltype(longTerm.poc_lsb_lt){});
    // Compared by subtraction, as the sum of two large counts could wrap round and pass.
    if (longTerm.num_long_term_sps > kCapacity ||
        longTerm.num_long_term_pics > kCapacity - longTerm.num_long_term_sps)
        return false;
    const std::uint32_t count = longTerm.num_long_term_sps + longTerm.num_long_term_pics;
    for (std::uint32_t i = 0; i < count; ++i) {
        const HEVC_SPS_LONG_TERM_RPS& stream = m_stream->ltrps;
        const bool fromStream = i < longTerm.num_long_term_sps;
        const std::uint32_t place = longTerm.lt_idx_sps[i];
        if (fromStream && place >= stream.num_long_term_ref_pics_sps) return false;
        longTerm.PocLsbLt[i] =
            fromStream ? stream.lt_ref_pic_poc_lsb_sps[place] : longTerm.poc_lsb_lt[i];
        longTerm.UsedByCurrPicLt[i] = fromStream ? stream.used_by_curr_pic_lt_sps_flag[place]
                                                 : longTerm.used_by_curr_pic_lt_flag[i];
        // Cycles are coded as differences within each group, so the sum starts over at the first
        // picture of either. With two pictures from the stream and two from the slice, coded
        // cycles 1, 1, 2, 1 become 1, 2, 2, 3.
        const bool counts = i != 0 && i != longTerm.num_long_term_sps;
        longTerm.DeltaPocMsbCycleLt[i] =
            longTerm.delta_poc_msb_cycle_lt[i] + (counts ? longTerm.DeltaPocMsbCycleLt[i - 1] : 0);
    }
    return true;
}

/// Decoders predict no motion from one kind of reference to the other, and the pipe knows one kind
/// only. So a picture becomes a long-term one when the encoder has no more use for it.
bool HevcReferenceSets::TakesLongTerm(Frame& frame) const {
    // Must run after ManageDPB, as RefersTo reads the references chosen there. After an IDR frame
    // ltRefPoc is -1 and nextLtRefPoc is 0, so the IDR frame is the first candidate. True tells
    // PrepareFrame to build the sets again.
    Pass& pass = frame.pass;
    const std::int32_t next = pass.nextLtRefPoc;
    // B frames shown before it still refer to it as the next frame.
    if (!UsesLongTerm() || frame.IsIntra() || next == pass.ltRefPoc || frame.poc <= next ||
        !pass.held.contains(next) || frame.RefersTo(next))
        return false;
    // The one before goes: it can't be a short-term picture again.
    auto& [poc, count] = pass.held;
    count = std::uint32_t(std::remove(poc, poc + count, pass.ltRefPoc) - poc);
    pass.ltRefPoc = next;
    return true;
}

bool HevcReferenceSets::IsLongTerm(const Frame& frame, std::int32_t poc) const {
    return UsesLongTerm() && frame.sets.ltrps.num_long_term_pics && poc == frame.pass.ltRefPoc;
}

void HevcReferenceSets::SetLongTerm(Frame& frame) const {
    HEVC_SLICE_LONG_TERM_RPS& longTerm = frame.sets.ltrps;
    const PocList& held = frame.pass.held;
    longTerm.num_long_term_sps = 0;
    // Beside the frame itself there are its neighbours: one, or two with B frames between them.
    const bool hasRoom = frame.dpb.Entries().size() > (m_options.GOP_M > 1 ? 3 : 2);
    const std::int32_t range = std::int32_t(m_options.MaxPicOrderCntLsb);
    const std::int32_t poc = frame.pass.ltRefPoc;
    longTerm.num_long_term_pics = UsesLongTerm() && hasRoom && held.contains(poc);
    if (!longTerm.num_long_term_pics) return;
    // Its low bits may be another picture's too; from half the range on one may have come and gone.
    const bool ambiguous =
        frame.poc - poc >= range / 2 || std::ranges::any_of(held, [&](std::int32_t other) {
            return other != poc && (other - poc) % range == 0;
        });
    // With a range of 16, frame 35 and ltRefPoc 8, the distance of 27 is ambiguous: the low bits
    // are 8 and the cycle is 35 / 16 - 8 / 16 = 2.
    longTerm.poc_lsb_lt[0] = std::uint32_t(poc % range);
    longTerm.used_by_curr_pic_lt_flag[0] = 1;
    longTerm.delta_poc_msb_present_flag[0] = ambiguous;
    longTerm.delta_poc_msb_cycle_lt[0] =
        ambiguous ? std::uint32_t(frame.poc / range - poc / range) : 0;
}

// The order of the cases is their priority. When the flag for a stored set stays on and no case
// applies, `own` is left alone. ListPictures runs in every case, because ManageDPB and Remember
// read the frame's lists.
void HevcReferenceSets::calc_rps(Frame& frame) {
    encoderDebug("+ CHEVCController::calc_rps\n");
    HEVC_SHORT_TERM_RPS& own = frame.sets.own;
    if (BuildsFromBuffer()) {
        own = program_sh_rps_hierarchical(frame);
    } else if (frame.call.refOverrideRequest || (!frame.IsIntra() && frame.pass.bRefOverride)) {
        NamedPictures one;
        one.Add(frame.pass.refOverridePoc, true);
        own = ShortTermSet(frame.poc, one);
    } else if (UsesLongTerm() && !frame.IsIntra() && m_stream->strps.num_short_term_ref_pic_sets) {
        program_sh_rps_for_ltref(frame);
    } else if (!frame.sets.strps.short_term_ref_pic_set_sps_flag) {
        own = {}; // nothing is planned, and the host may have left its record as it was
    }
    ListPictures(frame);
    encoderDebug("- CHEVCController::calc_rps\n");
}

void HevcReferenceSets::ManageDPB(Frame& frame) {
    encoderDebug(" + CHEVCController::ProcessManageHevcDPB thread:%ld\n", long{encoderTaskId()});
    const HevcFrameReferences& call = frame.call;
    std::int32_t leftOut = 0;
    H265ManageDPBBufferParams request = {};
    request.rateControl = call.rateControl;
    request.frame = &frame.info;
    request.update = call.update;
    request.result = &frame.references;
    request.picture = call.picture;
    request.idrPeriod = m_options.ui32IdrPeriod;
    request.passIndex = frame.common.lookAheadPassRcIndex;
    request.currentComplexity = call.currentComplexity;
    request.nonReferenceDetail = &leftOut;
    request.firstReference = &frame.pass.refOverridePoc;

    // The request's lists start out filled with -1, so a copy of fewer than four leaves the end
    // mark in place. A fifth picture is cut off.
    const auto hand = [](std::int32_t(&to)[4], const PocList& from) {
        std::copy_n(from.poc, std::min(from.count, 4u), to);
    };
    hand(request.keptPocs, frame.PocStFoll);
    hand(request.l0Pocs, frame.PocStCurrBefore);
    if (frame.IsBidirectional()) {
        hand(request.l1Pocs, frame.PocStCurrAfter);
        // Where there is nothing on one side, a decoder goes on with the other.
        if (frame.PocStCurrBefore.count == 0) hand(request.l0Pocs, frame.PocStCurrAfter);
        if (frame.PocStCurrAfter.count == 0) hand(request.l1Pocs, frame.PocStCurrBefore);
    }
    // The slice counts the entries that have an address, and the buffer fills only those it uses.
    for (std::uint32_t i = 0; i < 4; ++i)
        request.result->l0[i].buffers.luma = request.result->l1[i].buffers.luma = 0;
    frame.dpb.ManageDPBBuffer(request, call.searchedBefore);
    // The host's plans still name a P frame that was left out. B frames they leave out themselves.
    if (leftOut && frame.info.frameType == FRAME_TYPE_P) frame.pass.bRefOverride = true;
    encoderDebug(" - CHEVCController::ProcessManageDPB\n");
}

// A decoder holds the frame just coded and what that frame's set listed. A picture that is not
// listed is gone and must not be named by a later set. An IDR frame empties the decoder's buffer,
// so the pass starts afresh with picture 0 alone, which also ends bRefOverride.
void HevcReferenceSets::Remember(const Frame& frame, std::uint32_t nalUnitType) {
    Pass& pass = frame.pass;
    if (frame.IsIDR()) {
        pass = {};
        pass.held.push_back(0);
        return;
    }
    PocList held = {};
    held.push_back(frame.poc);
    for (const PocList* list : {&frame.PocStCurrBefore, &frame.PocStCurrAfter, &frame.PocStFoll,
                                &frame.PocLtCurr, &frame.PocLtFoll})
        for (const std::int32_t poc : *list)
            held.push_back(poc);
    pass.held = held;

    // Decoders don't count on from pictures that others can do without.
    const bool leading = nalUnitType >= 6 && nalUnitType <= 9;
    // Below 16, even types are sub-layer non-reference pictures: type 1 can move previousPoc, type
    // 0 can't. This must match the decoder's rule, or PicOrderCnt would derive other counts than
    // the decoder does.
    const bool subLayerNonReference = nalUnitType < 16 && nalUnitType % 2 == 0;
    if (frame.info.temporalId == 0 && !leading && !subLayerNonReference)
        pass.previousPoc = frame.poc;
    if (frame.IsIntra() && !m_options.bIntraAsTrailing) {
        pass.lastCraPoc = frame.poc;
        encoderDebug("Update last CRA POC %d\n", frame.poc);
    }
    // With ltPeriod 8, distances 8, 16 and so on become candidates in turn. A new one replaces a
    // candidate that TakesLongTerm has not taken yet.
    if (m_options.ltPeriod && frame.distance % m_options.ltPeriod == 0)
        pass.nextLtRefPoc = frame.poc;
}
