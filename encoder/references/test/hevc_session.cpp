/*
 * Plays host, hardware and decoder around the HEVC reference management. Code() lets Prepare()
 * obtain references and a slice header, has Decode() work out from the coded elements alone which
 * pictures a decoder would use, appends the slice to the stream and closes the frame with
 * Finish(). The slice, sets and picture records carry the answers from one step to the next. Two
 * maps hold the model's state: memory says which frame lies at a luma address, and decoder which
 * frame has a given order count. LookAhead() prepares and finishes a frame without coding it.
 */
#include "encoder/references/test/hevc_session.h"

#include "chip/host/encoder/reference_plan.h"
#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/references/hevc_slice_preparation.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <gtest/gtest.h>

namespace {

constexpr int unset = 0xCD; ///< in each byte of what the host leaves to the firmware

} // namespace

// Members are initialised in the order of their declaration, and the arguments for dpb read plan,
// so plan has to be declared before it.
HevcSession::HevcSession(const SessionPlan& sessionPlan)
    : plan(sessionPlan),
      dpb(64, 64, 1, 7, false, false, 8,
          plan.options.hierarchicalMode != HIERARCHY_NONE || plan.options.bDpbDrivenRps),
      lowResolutionDpb(64, 64, 1, 7, true, false, 8, false) {
    const HierarchicalMode mode = plan.options.hierarchicalMode;
    sCRCInitParams init = {};
    init.codec = 1;
    init.width = init.height = 64;
    init.rcMode = MIREL_RC_ON;
    init.bitrate = 1000000;
    init.frameRate = 30;
    // Hierarchies and B frames that serve as references get the full 30, low delay gets half of
    // it, and otherwise the rate is left open. The first condition wins if several hold.
    init.baseFrameRate = mode != HIERARCHY_NONE || plan.bFramesAreReferences ? 30
                         : plan.lowDelay                                     ? 15
                                                                             : NOT_GIVEN;
    init.softMaxQp = 51;
    init.allowFrameReordering = init.hierarchicalB = mode == HIERARCHY_B;
    init.bFrames = plan.options.GOP_M - 1;
    init.lowDelay = plan.lowDelay;
    init.lookaheadDepth = plan.lookAhead;
    // Three further references fill the first three counts with 2, 3 and 4; none leaves them at
    // zero.
    for (std::uint32_t i = 0; i < plan.furtherReferences; ++i)
        init.refPatternCounts[i] = i + 2;
    init.temporalLayerCount = plan.temporalLayers;
    init.temporalLayerMode = mode == HIERARCHY_LAYERS_B;
    EXPECT_EQ(rateControl.Init(init), MIREL_STATUS_SUCCESS);
    // Rate control derives the mode from the separate flags above, while the reference code is
    // told it directly in the options. Both must arrive at the same one.
    EXPECT_EQ(rateControl.getHierarchicalMode(), mode);

    common.ui32RCFlag = MIREL_RC_ON;
    common.currentQp[0] = common.currentQp[1] = 30;
    const MIREL_VIDEO_PARAMS buffers = HostBuffers();
    EXPECT_EQ(dpb.ProvideForSession(plan.references, &buffers, plan.lookAhead),
              MIREL_STATUS_SUCCESS);
    EXPECT_EQ(lowResolutionDpb.ProvideForSession(plan.references, &buffers, 0),
              MIREL_STATUS_SUCCESS);
    // The filler goes in first and the plan over it. Entries that the plan doesn't write, or the
    // whole table if nothing is planned, keep the filler instead of harmless-looking zeros.
    std::memset(stream->strps.rps, unset, sizeof(stream->strps.rps));
    if (plan.plansSets) PlanReferenceSets(stream->strps, plan.options.GOP_M, plan.references);
    stream->ltrps.long_term_ref_pics_present_flag = plan.options.ltPeriod != 0;
    EXPECT_TRUE(references.Init(plan.options, *stream));
    // Must come last: the SPS is written from the stream record, so the sets and the long-term
    // flag have to be in place.
    WriteParameterSets();
}

void HevcSession::WriteParameterSets() {
    auto vps = std::make_unique<HEVC_VIDEO_HEADER_PARAMS>();
    vps->vps_base_layer_internal_flag = vps->vps_base_layer_available_flag = 1;
    // temporalLayers is the highest temporal id, not a count: 0 means a single sub-layer, for
    // which the standard demands the nesting flag to be 1. The loop below therefore includes the
    // last value.
    vps->vps_max_sub_layers_minus1 = plan.temporalLayers;
    vps->vps_temporal_id_nesting_flag = plan.temporalLayers == 0;
    vps->PTL.general_profile_idc = 1;
    vps->PTL.general_profile_compatibility_flag[1] = 1;
    vps->PTL.general_level_idc = 93;
    sps.PTL = vps->PTL;
    sps.sps_max_sub_layers_minus1 = vps->vps_max_sub_layers_minus1;
    sps.sps_temporal_id_nesting_flag = vps->vps_temporal_id_nesting_flag;
    for (std::uint32_t layer = 0; layer <= plan.temporalLayers; ++layer) {
        // The coded value is one less than the buffer's size, so this leaves room for the
        // references and the current picture. The reordering below must not exceed it, hence the
        // minimum.
        sps.sps_max_dec_pic_buffering_minus1[layer] = plan.references;
        sps.sps_max_num_reorder_pics[layer] = std::min(plan.references, 3u);
        vps->vps_max_dec_pic_buffering_minus1[layer] = sps.sps_max_dec_pic_buffering_minus1[layer];
        vps->vps_max_num_reorder_pics[layer] = sps.sps_max_num_reorder_pics[layer];
    }
    sps.chroma_format_idc = 1;
    sps.pic_width_in_luma_samples = sps.pic_height_in_luma_samples = 64;
    // With a smallest coding block of 8 and a difference of 3 in the logarithm, a coding tree
    // block is 64 wide. The picture is exactly one such block.
    sps.picWidthInCtbsY = sps.picHeightInCtbsY = 1;
    // Works for powers of two from 16 up: 16 gives 4 trailing zeros and codes as 0, 256 gives 8
    // and codes as 4.
    sps.log2_max_pic_order_cnt_lsb_minus4 =
        std::uint32_t(std::countr_zero(plan.options.MaxPicOrderCntLsb)) - 4;
    sps.log2_diff_max_min_luma_coding_block_size = 3;
    sps.log2_diff_max_min_transform_block_size = 3;

    WriteBits writer(true);
    const auto take = [this](const std::uint8_t* bytes, std::uint32_t count) {
        ASSERT_GT(count, 0u);
        bitstream.insert(bitstream.end(), bytes, bytes + count);
    };
    take(vps->header_bytes, HEVC_VPS(*vps, writer).video_header_parameter_set_rbsp());
    take(sps.header_bytes, HEVC_SPS(sps, writer).seq_parameter_set_rbsp(HEVC_RPS(*stream, 0)));
    take(pps.header_bytes, HEVC_PPS(pps, writer).pic_parameter_set_rbsp());
}

void HevcSession::WriteSlice() {
    slice->first_slice_segment_in_pic_flag = 1;
    stream->slice = sets;
    // The slice's own set goes right behind those of the SPS, the index that the standard gives
    // it. With 4 sets in the SPS these are 0 to 3 and the own one is 4, so the table needs one
    // spare entry.
    stream->strps.rps[stream->strps.num_short_term_ref_pic_sets] = sets.own;
    HEVC_RPS rps(*stream, sets.strps.short_term_ref_pic_set_sps_flag
                              ? sets.strps.short_term_ref_pic_set_idx
                              : stream->strps.num_short_term_ref_pic_sets);
    // The count of usable pictures must be up to date before the header is generated from this
    // object.
    rps.updateNumPocTotalCurr();
    const std::uint32_t bits = HEVC_Slice(*slice).generateSliceHeaderInKF(sps, pps, rps);
    ASSERT_GT(bits, 0u);
    bitstream.insert(bitstream.end(), slice->header_bytes, slice->header_bytes + bits / 8);
    // Filler in place of coded blocks. It has no zero bytes that could form a start code, and the
    // last byte holds the stop bit. The header is all that matters in this stream.
    bitstream.insert(bitstream.end(), 16, 0xAA);
    bitstream.push_back(0x80);
}

void HevcSession::Code(const CodedFrame& frame, bool dropped) {
    // With a look-ahead the coding pass has buffer pass 1, because LookAhead() uses 0; without one
    // it is pass 0 itself. Rate control numbers them the other way round: 0 for coding, 1 for
    // looking ahead.
    common.dpbPassIndex = plan.lookAhead;
    common.lookAheadPassRcIndex = 0;
    Prepare(frame);
    // A dropped picture reaches neither the model nor the stream, as a decoder never hears of it.
    // After a failed Prepare() the records may be incomplete and are not used either.
    if (!dropped && !testing::Test::HasFatalFailure()) {
        Decode(frame);
        WriteSlice();
    }
    Finish(dropped);
}

void HevcSession::LookAhead(const CodedFrame& frame) {
    common.dpbPassIndex = 0;
    common.lookAheadPassRcIndex = 1;
    Prepare(frame);
    Finish(false);
}

// Both buffer managers and the reference code must hear the same verdict, once for each prepared
// frame, or their views of the stored pictures drift apart.
void HevcSession::Finish(bool dropped) {
    dpb.DPBContextBookkeeping(dropped);
    lowResolutionDpb.DPBContextBookkeeping(dropped);
    references.Bookkeeping(common, dropped);
}

// The caller has to set the pass indices first, as rate control is switched to the pass found
// there. The records of the previous frame are cleared before anything is asked.
void HevcSession::Prepare(const CodedFrame& frame) {
    rateControl.SetActivePass(common.lookAheadPassRcIndex);
    common.contexts[0].frame = {};
    common.contexts[0].frame.frameNumber = frame.number;
    common.contexts[0].frame.frameType = frame.type;
    common.contexts[0].frame.temporalId = frame.temporalId;
    common.contexts[0].frame.hierarchyLevel = frame.hierarchyLevel;
    // An order count of -1 stands for "not given", and the frame number is used instead.
    common.contexts[0].frame.PicOrderCntVal =
        frame.picOrderCnt == -1 ? std::int32_t(frame.number) : frame.picOrderCnt;
    common.contexts[0].frame.timeStamp = frame.number;
    common.contexts[0].frame.timeScale = 30;
    MIREL_PICMGMT_RC_UPDATE_DATA update = {};
    update.nonReferenceRequest = frame.nonReferenceRequest;
    *slice = {};
    sets = {};
    // After the clearing, the own set alone is filled with the pattern again, so a set that is
    // coded without having been written fully shows up in Decode().
    std::memset(&sets.own, unset, sizeof(sets.own));

    if (plan.lowResolutionSearch) SearchLowResolution(update);
    const HevcFrameReferences call = {.context = 0,
                                      .refOverrideRequest = frame.refOverrideRequest,
                                      .searchedBefore = plan.lowResolutionSearch,
                                      .pps = &pps,
                                      .slice = slice.get(),
                                      .sets = &sets,
                                      .rateControl = &rateControl,
                                      .update = &update,
                                      .picture = &picture,
                                      .currentComplexity = 0};
    // The assertion leaves just this function, which is why Code() asks for fatal failures before
    // it goes on.
    ASSERT_EQ(references.PrepareFrame(common, dpb, call), MIREL_STATUS_SUCCESS);
}

// Runs the search stage on a buffer manager of its own, but with the same context and picture
// records as the pipe. It must precede PrepareFrame(), which is told about it by searchedBefore.
void HevcSession::SearchLowResolution(MIREL_PICMGMT_RC_UPDATE_DATA& update) {
    EncodingContext& context = common.contexts[0];
    picture.sFrameInfo.frameNumber = context.frame.frameNumber;
    picture.sFrameInfo.frameType = context.frame.frameType;
    int detail = 0;
    std::int32_t firstReference = 0;
    H265ManageDPBBufferParams request = {};
    request.rateControl = &rateControl;
    request.frame = &context.frame;
    request.update = &update;
    request.result = &context.references;
    request.picture = &picture;
    request.nonReferenceDetail = &detail;
    request.firstReference = &firstReference;
    bool found[2];
    lowResolutionDpb.ManageLrmeDPBBuffer(request, found);
    const std::uint32_t type = context.frame.frameType;
    EXPECT_FALSE((type == FRAME_TYPE_I || type == FRAME_TYPE_IDR) && (found[0] || found[1]));
    // The search's header goes into a record of its own that is thrown away, so it can't leave
    // traces in the slice that is coded.
    const auto early = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
    EXPECT_EQ(PrepareHevcSliceHeaderForSearch(common, &pps, early.get(), 0,
                                              plan.options.bIntraAsTrailing),
              0);
}

/// Follows the standard from the coded elements alone.
void HevcSession::Decode(const CodedFrame& frame) {
    const bool idr = slice->nal_unit_type == 20;
    const std::int32_t range = std::int32_t(plan.options.MaxPicOrderCntLsb);
    const std::int32_t lsb = std::int32_t(slice->slice_pic_order_cnt_lsb);
    ASSERT_LT(lsb, range);
    std::int32_t poc = 0;
    // An IDR picture forgets all earlier pictures and has order count 0; -1 means that there is no
    // long-term picture.
    if (idr) {
        decoder.clear();
        decoderLongTerm = -1;
    } else {
        const std::int32_t previousLsb = decoderPreviousPoc % range;
        // Takes the high part from the previous counting picture and corrects it if the low bits
        // wrapped. With range 16, previous 30 and low bits 2 this gives 18, and the step down of
        // 12 adds 16: 34. With previous 33 and low bits 15 it gives 47, and the step up of 14
        // takes 16 off: 31.
        poc = decoderPreviousPoc - previousLsb + lsb;
        if (lsb < previousLsb && previousLsb - lsb >= range / 2) poc += range;
        if (lsb > previousLsb && lsb - previousLsb > range / 2) poc -= range;
    }

    std::vector<std::uint32_t> before, after, longTerm;
    std::map<std::int32_t, std::uint32_t> kept;
    // Carries a picture over into the next state. One that the slice doesn't name is lost, and one
    // that is named but not used stays stored without entering a list.
    const auto name = [&](std::int32_t wanted, bool used, std::vector<std::uint32_t>& list) {
        ASSERT_TRUE(decoder.contains(wanted)) << "Could not find ref with POC " << wanted;
        ASSERT_FALSE(kept.contains(wanted)) << "named twice: " << wanted;
        kept[wanted] = decoder[wanted];
        if (used) list.push_back(decoder[wanted]);
    };
    if (!idr) {
        ownSets += !sets.strps.short_term_ref_pic_set_sps_flag;
        const HEVC_SHORT_TERM_RPS& set =
            sets.strps.short_term_ref_pic_set_sps_flag
                ? stream->strps.rps[sets.strps.short_term_ref_pic_set_idx]
                : sets.own;
        // A picture that has become a long-term one can't return to the short-term sets.
        const auto nameShortTerm = [&](std::int32_t wanted, bool used, auto& list) {
            ASSERT_NE(wanted, decoderLongTerm) << "it has been a long-term picture";
            name(wanted, used, list);
        };
        std::int32_t wanted = poc;
        // The differences add up, nearest picture first: for order count 10 the coded values 0 and
        // 1 name 9 and then 7. The positive ones start again from the picture itself and name 11
        // and 13.
        for (std::uint32_t i = 0; i < set.num_negative_pics; ++i) {
            wanted -= std::int32_t(set.delta_poc_s0_minus1[i]) + 1;
            nameShortTerm(wanted, set.used_by_curr_pic_s0_flag[i], before);
        }
        wanted = poc;
        for (std::uint32_t i = 0; i < set.num_positive_pics; ++i) {
            wanted += std::int32_t(set.delta_poc_s1_minus1[i]) + 1;
            nameShortTerm(wanted, set.used_by_curr_pic_s1_flag[i], after);
        }
        for (std::uint32_t i = 0; i < sets.ltrps.num_long_term_pics; ++i) {
            std::int32_t found = -1;
            for (const auto& [candidate, number] : decoder) {
                // How many whole ranges lie between the two pictures. With range 256, picture 600
                // and candidate 300 it is 2 - 1 = 1, beside the low bits 44. If the high part
                // isn't coded, the low bits alone must single out one candidate.
                const std::int32_t cycles = poc / range - candidate / range;
                if (candidate % range != std::int32_t(sets.ltrps.poc_lsb_lt[i])) continue;
                if (sets.ltrps.delta_poc_msb_present_flag[i] &&
                    cycles != std::int32_t(sets.ltrps.delta_poc_msb_cycle_lt[i]))
                    continue;
                ASSERT_EQ(found, -1) << "ambiguous long-term reference";
                found = candidate;
            }
            name(found, sets.ltrps.used_by_curr_pic_lt_flag[i], longTerm);
            decoderLongTerm = found;
        }
        // The current picture isn't among them yet, so the limit is the references alone.
        ASSERT_LE(kept.size(), plan.references);
    }

    // What the hardware reads must be what the decoder reads.
    std::vector<std::uint32_t> l0 = before, l1 = after;
    // The standard's initial order: list 0 has earlier pictures before later ones, list 1 the
    // reverse, and long-term pictures end both.
    l0.insert(l0.end(), after.begin(), after.end());
    l1.insert(l1.end(), before.begin(), before.end());
    l0.insert(l0.end(), longTerm.begin(), longTerm.end());
    l1.insert(l1.end(), longTerm.begin(), longTerm.end());
    const auto isLongTerm = [&](std::uint32_t address) {
        return std::ranges::find(longTerm, memory[address]) != longTerm.end();
    };
    if (slice->slice_type != SLICE_TYPE_I) {
        ASSERT_FALSE(l0.empty());
        ASSERT_GE(slice->num_ref_idx_l0_active_minus1, 0);
        // If more entries are active than there are pictures, the list starts over: with two
        // pictures, entries 0 to 3 name the first, second, first, second.
        for (std::int32_t i = 0; i <= slice->num_ref_idx_l0_active_minus1; ++i) {
            ASSERT_EQ(memory[picture.l0.lumaMsb[i]], l0[std::size_t(i) % l0.size()])
                << "list 0, " << i;
            ASSERT_FALSE(isLongTerm(picture.l0.lumaMsb[i])) << "the pipe would scale its motion";
        }
        // Outside B slices the value is negative, so the loop below doesn't run.
        ASSERT_EQ(slice->num_ref_idx_l1_active_minus1 >= 0, slice->slice_type == SLICE_TYPE_B);
        for (std::int32_t i = 0; i <= slice->num_ref_idx_l1_active_minus1; ++i) {
            ASSERT_EQ(memory[picture.l1.lumaMsb[i]], l1[std::size_t(i) % l1.size()])
                << "list 1, " << i;
            ASSERT_FALSE(isLongTerm(picture.l1.lumaMsb[i])) << "the pipe would scale its motion";
        }
    } else if (slice->nal_unit_type >= 16) {
        // A picture of these NAL types is a point where decoding may start, so it must not offer
        // any picture for use.
        ASSERT_TRUE(l0.empty());
    }

    // Stored after the checks, because the slot may have belonged to an older picture that the
    // lookups would then miss.
    memory[picture.reconstructedLumaMsb] = frame.number;
    kept[poc] = frame.number;
    decoder = kept;
    const bool counts = slice->temporal_id == 0 && slice->nal_unit_type != 8 &&
                        slice->nal_unit_type != 9 && slice->nal_unit_type != 2;
    // The next order count is measured from this one. A picture of a higher temporal layer, which
    // a decoder may leave out, must not move the base.
    if (counts) decoderPreviousPoc = poc;
}
