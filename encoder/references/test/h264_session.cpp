/*
 * Drives rate control, the picture buffer manager and slice header preparation frame by frame, and
 * writes the outcome as a tiny hand-coded H.264 stream. Code() asks for the references, looks up
 * which colour lies at the addresses it was given and hands header and colours to WriteSlice().
 * The memory map stands for picture memory, so a wrong address shows as a wrong colour. Expected()
 * codes the same colours without prediction in a second session, whose decoded hashes the first
 * stream must match. The constructor writes the parameter sets, so they precede the first slice.
 */
#include "encoder/references/test/h264_session.h"

#include "encoder/avc/slice_preparation.h"
#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/bits/h264_slice_header.h"

#include <gtest/gtest.h>

// The size 48 by 16 goes to both managers, to rate control and, counted in macroblocks, to the
// SPS, where 77 and 30 return as profile and level. They must change together.
H264Session::H264Session(const H264Plan& sessionPlan)
    : plan(sessionPlan), dpb(48, 16, 77, 30, 1, 7, false, false, 8),
      lowResolutionDpb(48, 16, 77, 30, 1, 7, false, false, 8) {
    sCRCInitParams init = {};
    init.width = 48;
    init.height = 16;
    init.rcMode = MIREL_RC_ON;
    init.bitrate = 1000000;
    init.frameRate = 30;
    init.baseFrameRate = plan.baseFrameRate;
    init.lowDelay = plan.lowDelay;
    init.softMaxQp = 51;
    init.refPatternCounts[0] = plan.twoReferences ? 2 : 0;
    EXPECT_EQ(rateControl.Init(init), MIREL_STATUS_SUCCESS);
    common.ui32RCFlag = MIREL_RC_ON;
    common.currentQp[0] = 26;
    const MIREL_VIDEO_PARAMS buffers = HostBuffers();
    for (H264VideoEncoderDPB* manager : {&dpb, &lowResolutionDpb})
        EXPECT_EQ(manager->ProvideForSession(plan.references, &buffers, 0), MIREL_STATUS_SUCCESS);
    WriteParameterSets();
}

void H264Session::Take(const std::uint8_t* bytes, std::size_t count) {
    ASSERT_GT(count, 0u);
    bitstream.insert(bitstream.end(), bytes, bytes + count);
}

void H264Session::WriteParameterSets() {
    sps.profile_idc = 77;
    sps.level_idc = 30;
    sps.chroma_format_idc = 1;
    // The plan's value must be at least 4. The default 4 codes as 0 and lets frame numbers wrap at
    // 16; 16 codes as 12 and wraps at 65536.
    sps.log2_max_frame_num_minus4 = plan.log2MaxFrameNum - 4;
    sps.log2_max_pic_order_cnt_lsb_minus4 = 4;
    sps.max_num_ref_frames = plan.references;
    sps.pic_width_in_mbs_minus1 = 2;
    sps.frame_mbs_only_flag = 1;
    sps.direct_8x8_inference_flag = 1;
    sps.VUI.vui_parameters_present_flag = 1;
    sps.VUI.bitstream_restriction_flag = 1;
    sps.VUI.motion_vectors_over_pic_boundaries_flag = 1;
    sps.VUI.log2_max_mv_length_horizontal = sps.VUI.log2_max_mv_length_vertical = 10;
    // One picture of delay is enough while just the P frame behind a run of B frames is coded
    // ahead of its turn; without B frames a decoder needs no delay.
    sps.VUI.max_num_reorder_frames = plan.GOP_M > 1;
    sps.VUI.max_dec_frame_buffering = plan.references;
    pps.deblocking_filter_control_present_flag = 1;
    WriteBits writer(true);
    SPS sequence(sps, writer);
    Take(sps.header_bytes, sequence.seq_parameter_set_rbsp());
    Take(pps.header_bytes, PPS(pps, writer).pic_parameter_set_rbsp(sequence));
    parameterSets = bitstream;
}

void H264Session::Code(const CodedFrame& frame) {
    _sMIRELFrameInfo& info = common.contexts[0].frame;
    info = {};
    info.frameNumber = frame.number;
    info.frameType = frame.type;
    info.timeStamp = frame.number;
    info.timeScale = 30;
    MIREL_PICMGMT_RC_UPDATE_DATA update = {};
    update.nonReferenceRequest = frame.nonReferenceRequest;

    RCFrameInfo arrival = {};
    arrival.frameNumber = frame.number;
    arrival.pts = frame.number;
    arrival.timescale = 30;
    rateControl.updatePTS(arrival);
    const auto prepare = [&](H264VideoEncoderDPB& manager, H264_SLICE_HEADER_PARAMS& slice,
                             bool forSearch) {
        manager.ManageDPBBuffer({.rateControl = &rateControl,
                                 .frame = &info,
                                 .update = &update,
                                 .result = &common.contexts[0].references,
                                 .picture = &picture,
                                 .idrPeriod = 0,
                                 .passIndex = 0,
                                 .currentComplexity = 0});
        EXPECT_EQ(MIREL_H264_PrepareSliceHeader(&common, &pps, &slice, 0, forSearch), 0);
    };
    H264_SLICE_HEADER_PARAMS slice = {};
    // Both calls write to the same references record and picture. The pipe's call must come last,
    // so that its answer is the one coded, and the slice is cleared between them so that nothing
    // of the search's header survives.
    if (plan.lowResolutionSearch) prepare(lowResolutionDpb, slice, true);
    slice = {};
    prepare(dpb, slice, false);
    H264VideoEncoderDPB::CompleteSliceRecord(common.contexts[0].references, slice);

    // What the hardware would copy.
    const bool inter = slice.slice_type != SLICE_TYPE_I;
    const bool bidirectional = slice.slice_type == SLICE_TYPE_B;
    const bool two = slice.num_ref_idx_l0_active_minus1 > 0;
    const std::uint32_t first = picture.l0.lumaMsb[0];
    // A P slice with one reference uses it for both copied macroblocks; a B slice takes the second
    // from list 1.
    const std::uint32_t second = bidirectional ? picture.l1.lumaMsb[0]
                                 : two         ? picture.l0.lumaMsb[1]
                                               : first;
    const std::uint32_t own = frame.number % 200;
    const Colours colours =
        inter ? Colours{own, memory.at(first), memory.at(second)} : Colours{own, own, own};
    // This must follow the lookups above: the slot may still hold an older picture's colour, which
    // is lost from here on.
    memory[picture.reconstructedLumaMsb] = own;
    shown[frame.number] = colours;
    WriteSlice(slice, colours);
}

// The samples are 256 luma and 128 chroma bytes and must start on a byte boundary. Colours run
// from 0 to 199, so the added 1 keeps zero bytes, and with them anything like a start code, out of
// the samples.
void H264Session::WriteColour(WriteBits& writer, std::uint32_t colour) {
    writer.align();
    for (int i = 0; i < 256 + 128; ++i)
        writer.write_u(colour + 1, 8);
}

void H264Session::WriteSlice(H264_SLICE_HEADER_PARAMS& slice, const Colours& colours) {
    WriteBits writer(true);
    // Deblocking would alter the flat macroblocks at their edges, and the hashes would no longer
    // equal those of the raw pictures.
    slice.disable_deblocking_filter_idc = 1;
    writer.startUnit();
    writer.nal_header(slice.nal_ref_idc, slice.nal_unit_type);
    Slice(slice).slice_header(writer, sps, pps, false);

    // Macroblock types: raw samples, then 16 x 16 from list 0, for B slices also from list 1.
    constexpr std::uint32_t kRaw[] = {30, 48, 25}; // by slice type
    const bool intra = slice.slice_type == SLICE_TYPE_I;
    const auto type = [&](std::uint32_t value) {
        if (!intra) writer.write_ue(0); // no macroblock is skipped
        writer.write_ue(value);
    };
    type(kRaw[slice.slice_type]);
    WriteColour(writer, std::get<0>(colours));
    if (intra) {
        type(kRaw[slice.slice_type]);
        WriteColour(writer, std::get<1>(colours));
        type(kRaw[slice.slice_type]);
        WriteColour(writer, std::get<2>(colours));
    } else {
        const bool bidirectional = slice.slice_type == SLICE_TYPE_B;
        const auto reference = [&](bool second) {
            // With exactly two entries in the list the index is a single inverted bit, so 1 means
            // the first. A longer list would need another code.
            if (slice.num_ref_idx_l0_active_minus1 > 0) writer.write_u(!second, 1);
        };
        // One macroblock to the left, in quarter samples; the next vector is predicted from it.
        type(bidirectional);
        reference(false);
        writer.write_se(-64);
        writer.write_se(0);
        writer.write_ue(0); // no residual
        type(bidirectional ? 2 : 0);
        if (!bidirectional) reference(true);
        // The third macroblock must reach 32 samples left, -128 in quarter samples. In a P slice
        // the left neighbour predicts -64, so -64 remains; in a B slice that neighbour has no list
        // 1 vector, the prediction is 0 and the whole -128 is coded.
        writer.write_se(bidirectional ? -128 : -64);
        writer.write_se(0);
        writer.write_ue(0);
    }
    std::uint8_t bytes[4096];
    const std::uint32_t count = writer.RbspTrailingBits(bytes);
    Take(bytes, count);
}

std::vector<std::string> H264Session::Expected() const {
    // The same pictures, each for itself, in raw samples.
    std::map<Colours, std::size_t> distinct;
    H264Session raw({});
    // The index is the map's size before the insertion, which is also the place of the picture's
    // hash. Triples A, B, A get 0, 1, 0, and two raw pictures serve three frames.
    for (const auto& [number, colours] : shown)
        if (distinct.try_emplace(colours, distinct.size()).second) {
            H264_SLICE_HEADER_PARAMS slice = {};
            slice.nal_ref_idc = 1;
            slice.nal_unit_type = 5;
            slice.IdrPicFlag = 1;
            slice.slice_type = SLICE_TYPE_I;
            // Two IDR pictures in a row must differ in this number, so it alternates 1, 0, 1.
            slice.idr_pic_id = distinct.size() % 2;
            raw.WriteSlice(slice, colours);
        }
    const std::vector<std::string> hashes = judge::pictures(judge::Codec::H264, raw.Bitstream());
    EXPECT_EQ(hashes.size(), distinct.size());
    std::vector<std::string> expected;
    for (const auto& [number, colours] : shown)
        expected.push_back(hashes.at(distinct.at(colours)));
    return expected;
}
