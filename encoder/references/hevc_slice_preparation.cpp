/*
 * Fills the slice record of an H.265 frame: its types, QP delta, reference counts and ids, and the
 * factors that scale motion vectors between references. `MIREL_HEVC_PrepareSliceHeader` gathers
 * the frame's fields and hands them to `prepareHevcSliceHeaderForFW`, which branches by frame
 * type. Each pass keeps a table of 16 pictures in `common.hevc`, where a prepared frame leaves its
 * POC and references. Later frames look up their co-located picture there, so frames have to be
 * prepared in coding order.
 */
#include "encoder/references/hevc_slice_preparation.h"

#include "encoder/print.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

namespace {

enum NalUnitType : std::uint32_t {
    NAL_TRAIL_R = 1,
    NAL_TSA_N = 2,
    NAL_TSA_R = 3,
    NAL_RASL_N = 8,
    NAL_RASL_R = 9,
    NAL_IDR_N_LP = 20,
    NAL_CRA = 21,
};

using Picture = HevcSliceState::Picture;
using Reference = HevcSliceState::Reference;

/// The hardware's factors have 13 bits.
std::int16_t packedScale(std::int32_t tb, std::int32_t td) {
    // The range of -4096 to 4095 just fits; a negative factor stays in two's complement: -256
    // becomes 7936.
    return std::int16_t(MotionVectorScale(tb, td) & 0x1FFF);
}

// Entries count by their luma address wherever they stand, but callers then read the first ones up
// to the count: used entries have to come first, without gaps.
std::uint32_t countPictures(const ReferencePicture (&list)[4]) {
    return std::uint32_t(
        std::ranges::count_if(list, [](const auto& p) { return p.buffers.luma != 0; }));
}

// POCs that are 16 apart share an entry, so a reader has to compare `poc` before it uses one. The
// unsigned cast keeps a negative POC in range: -1 goes to entry 15.
Picture& place(sCommonParams& common, std::int32_t poc) {
    return common.hevc.pass[common.dpbPassIndex].pictures[std::uint32_t(poc) % 16];
}

std::int32_t sliceQpDelta(const HEVC_PICTURE_HEADER_PARAMS& pps, std::uint32_t qp) {
    return std::int32_t(qp) - 26 - pps.init_qp_minus26;
}

void setupIntraFrame(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS& pps,
                     HEVC_SLICE_HEADER_PARAMS& slice, const SlicePerFrameFields& s,
                     std::int32_t poc) {
    slice.slice_type = SLICE_TYPE_I;
    slice.temporal_id = 0;
    slice.num_ref_idx_l0_active_minus1 = -1;
    slice.num_ref_idx_l1_active_minus1 = -1;
    slice.slice_qp_delta = sliceQpDelta(pps, s.qp);
    common.hevc.sliceKind = 0;
    // A later frame may have this one as its co-located picture, so it needs an entry though it
    // refers to nothing.
    place(common, poc) = {.poc = poc};
}

struct References {
    Reference all[8];
    std::uint32_t count = 0;

    void Add(const Reference& reference) { all[count++] = reference; }
    const Reference* begin() const { return all; }
    const Reference* end() const { return all + count; }
};

References both(const Picture& picture) {
    References references;
    for (std::uint32_t i = 0; i < picture.l0Count; ++i)
        references.Add(picture.l0[i]);
    for (std::uint32_t i = 0; i < picture.l1Count; ++i)
        references.Add(picture.l1[i]);
    return references;
}

/// Motion vectors are taken over from the co-located picture: its references' distances count
/// there.
void scaleCoLocated(const sCommonParams& common, HEVC_SLICE_HEADER_PARAMS& slice, std::int32_t poc,
                    const References& current, const ReferencePicture& coLocated) {
    // Once POC 19 has displaced POC 3 from entry 3, what POC 3 referred to is lost, so temporal
    // prediction is switched off for the slice.
    const Picture& picture =
        common.hevc.pass[common.dpbPassIndex].pictures[std::uint32_t(coLocated.identifier) % 16];
    if (picture.poc != coLocated.identifier) { // another one has taken its place
        slice.slice_temporal_mvp_enabled_flag = 0;
        return;
    }

    // Two bits per reference: list 0 in bits 0 to 7, list 1 from bit 8 on. `mb_ref_id_map` has the
    // same layout.
    slice.collocated_ref_id_map = 0;
    for (std::uint32_t i = 0; i < picture.l0Count; ++i)
        slice.collocated_ref_id_map |= picture.l0[i].id << 2 * i;
    for (std::uint32_t i = 0; i < picture.l1Count; ++i)
        slice.collocated_ref_id_map |= picture.l1[i].id << (8 + 2 * i);

    // Rows stand for the co-located picture's references, columns for the current ones. If the
    // co-located picture at POC 8 and the frame at POC 6 both refer to POC 4, the distances are 4
    // and 2 and the factor is 128, half of the 256 that stands for 1.
    for (const Reference& from : both(picture)) {
        const std::int32_t td = picture.poc - from.poc;
        for (const Reference& to : current)
            if (poc - to.poc != td) // equal distances need no factor
                slice.collocated_distance_scale[4 * from.id + to.id] =
                    packedScale(poc - to.poc, td);
    }
}

// A B frame that is shown before the last CRA picture becomes a RASL picture, which a decoder that
// starts at that CRA picture skips. Otherwise the lowest layers give trailing pictures, and
// `nonReference` matters only above them.
std::uint32_t interNalUnitType(const sCommonParams& common, const SlicePerFrameFields& s,
                               std::int32_t poc, bool bidirectional, std::int32_t lastCraPoc) {
    if (bidirectional && poc < lastCraPoc) return s.nonReference ? NAL_RASL_N : NAL_RASL_R;
    const std::uint32_t trailingLayers = !bidirectional && common.hevc.plainFirstLayer ? 2 : 1;
    if (s.temporalId < trailingLayers) return NAL_TRAIL_R;
    return s.nonReference ? NAL_TSA_N : NAL_TSA_R;
}

// Answers 1 when the references can't be numbered below 4. The slice is then partly written, but
// the picture table is untouched.
int setupInterFrame(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS& pps,
                    HEVC_SLICE_HEADER_PARAMS& slice, const SlicePerFrameFields& s,
                    const EncodingContext& context, bool bidirectional, std::int32_t lastCraPoc) {
    const ReferenceFrameInfoData& references = context.references;
    const std::int32_t poc = context.frame.PicOrderCntVal;
    slice.nal_unit_type = interNalUnitType(common, s, poc, bidirectional, lastCraPoc);
    slice.slice_type = bidirectional ? SLICE_TYPE_B : SLICE_TYPE_P;
    slice.temporal_id = s.temporalId;
    slice.slice_qp_delta = sliceQpDelta(pps, s.qp);
    common.hevc.sliceKind = bidirectional ? 2 : 1;

    // A frame of these kinds has at least one reference, or its header couldn't be read.
    const std::uint32_t l0Count = std::max(countPictures(references.l0), 1u);
    const std::uint32_t l1Count = bidirectional ? std::max(countPictures(references.l1), 1u) : 0;
    slice.num_ref_idx_l0_active_minus1 = std::int32_t(l0Count) - 1;
    slice.num_ref_idx_l1_active_minus1 = std::int32_t(l1Count) - 1;

    std::uint32_t l0[4], l1[4];
    for (std::uint32_t i = 0; i < 4; ++i) {
        l0[i] = references.l0[i].ordinal;
        l1[i] = references.l1[i].ordinal;
    }
    if (!constrain_mb_ref_id_map_bitdepth_bslice(l0, l0Count, l1, l1Count)) return 1;

    // This is written before the co-located picture is looked up. If that one is exactly 16 away,
    // it shared this entry and is gone, so the check in `scaleCoLocated` switches temporal motion
    // off.
    Picture& picture = place(common, poc);
    picture = {.poc = poc, .l0Count = l0Count, .l1Count = l1Count};
    slice.mb_ref_id_map = 0;
    for (std::uint32_t i = 0; i < l0Count; ++i) {
        picture.l0[i] = {references.l0[i].identifier, l0[i]};
        slice.mb_ref_id_map |= l0[i] << 2 * i;
    }
    for (std::uint32_t i = 0; i < l1Count; ++i) {
        picture.l1[i] = {references.l1[i].identifier, l1[i]};
        slice.mb_ref_id_map |= l1[i] << (8 + 2 * i);
    }

    const References current = both(picture);
    // The factor stretches a vector that points to `from` so that it reaches `to`. Ids below 4
    // keep the index within 0 to 15, which is why the renumbering has to come first.
    for (const Reference& from : current)
        for (const Reference& to : current)
            slice.distance_scale[4 * from.id + to.id] = packedScale(poc - to.poc, poc - from.poc);
    if (!bidirectional) slice.collocated_from_l0_flag = 1;
    slice.collocated_ref_idx = 0;
    if (slice.slice_temporal_mvp_enabled_flag)
        scaleCoLocated(common, slice, poc, current,
                       slice.collocated_from_l0_flag ? references.l0[0] : references.l1[0]);
    return 0;
}

} // namespace

// 256 stands for a factor of 1. For `tb` 1 and `td` 2, `tx` is 8192 and (8192 + 32) >> 6 gives
// 128. A `td` of 0 ends in 0 instead of a division by zero.
std::int32_t MotionVectorScale(std::int32_t tb, std::int32_t td) {
    tb = std::clamp(tb, -128, 127);
    td = std::clamp(td, -128, 127);
    const std::int32_t tx = td ? (16384 + std::abs(td) / 2) / td : 0;
    return std::clamp((tb * tx + 32) >> 6, -4096, 4095);
}

// Works in place on both lists as one. With {0, 5} and {5, 2}, numbers 0 and 2 are taken, so 5
// becomes 1 in both: {0, 1} and {1, 2}. On false, some entries may already have changed.
bool constrain_mb_ref_id_map_bitdepth_bslice(std::uint32_t (&l0)[4], std::uint32_t l0Count,
                                             std::uint32_t (&l1)[4], std::uint32_t l1Count) {
    std::uint32_t* all[8];
    std::uint32_t count = 0;
    std::uint32_t used = 0;
    for (std::uint32_t i = 0; i < l0Count; ++i)
        all[count++] = &l0[i];
    for (std::uint32_t i = 0; i < l1Count; ++i)
        all[count++] = &l1[i];
    // The low numbers are noted before one is given out, or a wide one could get a number that a
    // later entry holds.
    for (std::uint32_t i = 0; i < count; ++i)
        if (*all[i] < 4) used |= 1u << *all[i];

    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t wide = *all[i];
        if (wide < 4) continue;
        const std::uint32_t next = std::uint32_t(std::countr_one(used));
        if (next > 3) return false;
        used |= 1u << next;
        // Entries with the same number are the same picture, so they have to change together.
        for (std::uint32_t j = i; j < count; ++j)
            if (*all[j] == wide) *all[j] = next;
    }
    return true;
}

void MIREL_HEVC_Update_POClsb_SliceType(const sCommonParams& common,
                                        HEVC_SLICE_HEADER_PARAMS& slice, std::uint32_t context,
                                        HierarchicalMode hierarchicalMode,
                                        std::uint32_t maxPocLsb) {
    const _sMIRELFrameInfo& frame = common.contexts[context].frame;
    const std::uint32_t idrBase = common.hevc.pass[common.dpbPassIndex].idrBase;
    const std::uint32_t poc = hierarchicalMode == HIERARCHY_NONE
                                  ? frame.frameNumber - idrBase
                                  : std::uint32_t(frame.PicOrderCntVal);
    // An IDR frame needs its own case, because `idrBase` holds the previous one's number until the
    // new frame is prepared. The mask requires `maxPocLsb` to be a power of two: frame 37 with
    // base 10 and a maximum of 16 gives 27 & 15 = 11.
    slice.slice_pic_order_cnt_lsb = frame.frameType == FRAME_TYPE_IDR ? 0 : poc & (maxPocLsb - 1);
    switch (frame.frameType) {
    case FRAME_TYPE_I:
    case FRAME_TYPE_IDR:
        slice.slice_type = SLICE_TYPE_I;
        break;
    case FRAME_TYPE_P:
        slice.slice_type = SLICE_TYPE_P;
        break;
    case FRAME_TYPE_B:
    case FRAME_TYPE_B_NON_REFERENCE:
        slice.slice_type = SLICE_TYPE_B;
        break;
    default:
        encoderPrint("MIREL ERROR: MIREL_HEVC_Update_POClsb_SliceType frametype not recognized\n");
    }
}

// Also answers 1 when the frame has too many references to number. Without `pps` or `slice` a
// message is printed and the answer is still 0.
int MIREL_HEVC_PrepareSliceHeader(sCommonParams* common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                  HEVC_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                  bool bIntraAsTrailing, std::int32_t lastCraPoc) {
    if (!common) {
        encoderPrint("MIREL ERROR: MIREL_HEVC_PrepareSliceHeader pEncParams == NULL\n");
        return 1;
    }
    const EncodingContext& from = common->contexts[context];
    SlicePerFrameFields fields = {};
    fields.frameType = from.frame.frameType;
    fields.temporalId = from.frame.temporalId;
    fields.frameNumber = std::int32_t(from.frame.frameNumber);
    fields.nonReference = from.references.nonReference;
    if (common->ui32RCFlag) {
        fields.qp = common->currentQp[common->lookAheadPassRcIndex];
    } else {
        switch (fields.frameType) {
        case FRAME_TYPE_I:
        case FRAME_TYPE_IDR:
            fields.qp = std::uint8_t(common->ui32InitialQpI);
            break;
        case FRAME_TYPE_P:
            fields.qp = std::uint8_t(common->ui32InitialQpP);
            break;
        case FRAME_TYPE_B:
        case FRAME_TYPE_B_NON_REFERENCE:
            fields.qp = std::uint8_t(common->ui32InitialQpB);
            break;
        }
    }
    const int result = prepareHevcSliceHeaderForFW(*common, pps, slice, &fields, context,
                                                   bIntraAsTrailing, lastCraPoc);
    if (slice) slice->bFWCreatesHeader = 1;
    return result;
}

int PrepareHevcSliceHeaderForSearch(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                    HEVC_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                    bool bIntraAsTrailing) {
    // The call below may change the IDR base, the picture table, `sliceKind` and `nonReference`,
    // so the whole state is copied and put back, after a failure too.
    const HevcSliceState remembered = common.hevc;
    // The pipe may have other references, and writes only the factors that it needs: the search
    // must leave none.
    const std::uint8_t takesMotion =
        slice ? std::exchange(slice->slice_temporal_mvp_enabled_flag, 0) : 0;
    const int result =
        MIREL_HEVC_PrepareSliceHeader(&common, pps, slice, context, bIntraAsTrailing, 0);
    common.hevc = remembered;
    if (slice) slice->slice_temporal_mvp_enabled_flag = takesMotion;
    return result;
}

int prepareHevcSliceHeaderForFW(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                HEVC_SLICE_HEADER_PARAMS* slice, const SlicePerFrameFields* s,
                                std::uint32_t context, bool bIntraAsTrailing,
                                std::int32_t lastCraPoc) {
    if (!pps) {
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW with pps = NULL \n");
        return 0;
    }
    if (!slice) {
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW with slice_header = NULL \n");
        return 0;
    }
    if (!s) {
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW with s = NULL \n");
        return 0;
    }

    HevcSliceState::Pass& pass = common.hevc.pass[common.dpbPassIndex];
    const EncodingContext& from = common.contexts[context];
    bool bidirectional = false;
    switch (s->frameType) {
    case FRAME_TYPE_IDR:
        pass.idrBase = std::uint32_t(s->frameNumber);
        // POCs start again from 0 here, so an entry from before could pass for a new picture. This
        // has to precede `setupIntraFrame`, which enters the IDR frame itself.
        for (Picture& picture : pass.pictures)
            picture = {};
        slice->nal_unit_type = NAL_IDR_N_LP;
        slice->slice_pic_order_cnt_lsb = 0;
        setupIntraFrame(common, *pps, *slice, *s, 0);
        break;
    case FRAME_TYPE_I:
        slice->nal_unit_type = bIntraAsTrailing ? NAL_TRAIL_R : NAL_CRA;
        setupIntraFrame(common, *pps, *slice, *s, from.frame.PicOrderCntVal);
        break;
    case FRAME_TYPE_B:
    case FRAME_TYPE_B_NON_REFERENCE:
        bidirectional = true;
        [[fallthrough]];
    case FRAME_TYPE_P:
        if (setupInterFrame(common, *pps, *slice, *s, from, bidirectional, lastCraPoc)) return 1;
        break;
    default:
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW frametype not recognized\n");
        return 0;
    }

    const auto differs = [](std::int32_t count, std::uint32_t standard) {
        return count != std::int32_t(standard);
    };
    slice->num_ref_idx_active_override_flag =
        differs(slice->num_ref_idx_l0_active_minus1, pps->num_ref_idx_l0_default_active_minus1) ||
        (bidirectional &&
         differs(slice->num_ref_idx_l1_active_minus1, pps->num_ref_idx_l1_default_active_minus1));
    common.hevc.nonReference = s->nonReference;
    return 0;
}
