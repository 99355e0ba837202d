/*
 * Decides for each H.264 frame which pictures it refers to and whether it becomes a reference
 * itself, in step with a decoder's sliding window. ManageDPBBuffer leads: it has Manage ask rate
 * control, correct the answers against what the list really holds, fill the result and update the
 * list, and then hands the addresses to the pipe. CompleteSliceRecord turns the same result into
 * slice header fields, so it needs the result that Manage has filled. Inside, errors travel as
 * message texts, with null for success.
 */
#include "encoder/references/h264_dpb.h"

#include "encoder/print.h"
#include "encoder/ratecontrol/rate_control.h"

#include <algorithm>
#include <span>

namespace {

/// Macroblocks that the decoder of a level keeps (table A-1 of the standard).
std::uint32_t decoderMacroblocks(std::uint32_t level) {
    // Levels are written as ten times their number, so 41 is level 4.1.
    static constexpr struct {
        std::uint32_t level, macroblocks;
    } kLimits[] = {{10, 396},   {11, 900},    {12, 2376},   {13, 2376},  {20, 2376},  {21, 4752},
                   {22, 8100},  {30, 8100},   {31, 18000},  {32, 20480}, {40, 32768}, {41, 32768},
                   {42, 34816}, {50, 110400}, {51, 184320}, {52, 184320}};
    // A level that isn't listed answers 0, which maximumFrames turns into a limit of two frames.
    const auto* limit = std::ranges::find(kLimits, level, [](const auto& l) { return l.level; });
    return limit == std::end(kLimits) ? 0 : limit->macroblocks;
}

std::int32_t maximumFrames(std::uint32_t width, std::uint32_t height, std::uint32_t level) {
    const std::uint64_t macroblocks = std::uint64_t(width / 16) * (height / 16);
    // A picture under 16 samples in either direction has no whole macroblock. It would divide by
    // zero below, and the -1 makes ProvideReferenceFrames refuse every count.
    if (macroblocks == 0) return -1;
    const std::uint32_t limit = decoderMacroblocks(level);
    if (limit == 0) return 2;
    // At 1920x1088 a frame has 120 * 68 = 8160 macroblocks, so level 41 allows 32768 / 8160 = 4
    // frames. A picture larger than the level's limit gets 0 and can only be coded without
    // references.
    return std::int32_t(std::min<std::uint64_t>(MIRELVIDEOENCODER_MaxDpbSize, limit / macroblocks));
}

} // namespace

H264VideoEncoderDPB::H264VideoEncoderDPB(std::uint32_t width, std::uint32_t height,
                                         std::uint32_t profile, std::uint32_t level, std::uint32_t,
                                         std::uint32_t clientId, bool alternateBuffers,
                                         bool packedLayout, std::uint32_t bitDepth)
    : CMIRELCommonDPB(maximumFrames(width, height, level), clientId, alternateBuffers) {
    m_profile = profile;
    m_level = level;
    // Partly covered macroblocks count in full, since the planes have to hold them.
    const std::uint32_t columns = (width + 15) / 16, rows = (height + 15) / 16;
    if (packedLayout) {
        // In rows of 8 lines. The pipe's size register has 25 bits, in units of 16 bytes.
        const std::uint32_t bodyRows = std::max(height / 8 + 1, 2 * rows);
        // A column of 16 samples by 8 lines takes bitDepth units of 16 bytes. At 1920x1088 and 8
        // bits there are 120 columns and 137 rows, which makes 131520 units. The header then
        // begins at byte 2104320 and takes 69120 bytes.
        const std::uint32_t units = columns * bodyRows * bitDepth % (1u << 25);
        m_lumaHeader = {roundUp(units * 16, 512), headerSize(columns, bodyRows)};
        m_chromaLowBits.begin = m_lumaHeader.size;
    } else {
        // Each macroblock takes 256 bytes, one for each luma sample. Both sizes stay 0 in this
        // layout, so KeepWithinBuffers leaves the offsets alone.
        m_lumaHeader.begin = roundUp(columns * rows * 256, 512);
        m_chromaLowBits.begin = roundUp(rows * roundUp(64 * columns, 128), 256);
    }
}

std::uint32_t H264VideoEncoderDPB::ManageDPBBuffer(const ManageDPBBufferParams& call) {
    Request request;
    const char* const error =
        call.frame ? Manage(call, request) : "DPBBuffer ERROR: CurrentFrameSettings == NULL\n";
    // This follows Manage because an IDR frame sets the count to 0 there; the IDR frame then
    // counts as the first. It rises after an error too, and RefuseFrame takes that back.
    ++Context().FrameNumberFromIDR;
    if (error) {
        encoderPrint("%s", error);
        return NO_REFERENCE;
    }
    // The result holds the references as Manage corrected them, and the index answered below is
    // the corrected one as well. NO_REFERENCE answers both an intra frame and a failure.
    setRefPointers(call.picture, *call.result);
    return IsIntra(call.frame->frameType) ? NO_REFERENCE
                                          : request.choice.IndexReferenceFrameToBeUsedL0a;
}

void H264VideoEncoderDPB::CompleteSliceRecord(const ReferenceFrameInfoData& references,
                                              H264_SLICE_HEADER_PARAMS& slice) {
    constexpr std::uint32_t kSubtract = 0; // modification_of_pic_nums_idc
    constexpr std::uint32_t kEnd = 3;
    slice.ref_pic_list_modification_l0 = {};
    slice.ref_pic_list_modification_l1 = {};
    H264_REF_PIC_LIST_MODIFICATION& changes = slice.ref_pic_list_modification_l0;
    std::uint32_t count = 0;
    // The entries are filled from the front, so the first that isn't short-term ends the list.
    // Without any, the flag stays 0 and the decoder keeps its default order.
    for (const ReferenceModification& modification : references.l0Modification) {
        if (modification.type != Short_term) break;
        changes.ref_pic_list_modification_flag = 1;
        changes.modification_of_pic_nums_idc[count] = kSubtract;
        changes.abs_diff_pic_num_minus1[count++] = modification.abs_diff_pic_num_minus1;
    }
    // The end mark goes behind the last change, so the array needs one place more than there are
    // changes.
    changes.modification_of_pic_nums_idc[count] = kEnd;

    slice.dec_ref_pic_marking = {};
    slice.dec_ref_pic_marking.long_term_reference_flag = std::uint8_t(references.longTermReference);
    slice.dec_ref_pic_marking.adaptive_ref_pic_marking_mode_flag =
        std::uint8_t(references.adaptiveMarking);
}

H264VideoEncoderDPB::Request
H264VideoEncoderDPB::AskRateControl(const ManageDPBBufferParams& call) const {
    CRateControl& rateControl = *call.rateControl;
    RCFrameInfo info = DescribeFrame(call);
    std::int32_t detail = 0;
    Request request;
    rateControl.calcFPSinstantaneous(info, call.passIndex);
    request.choice.IsThisFrameNonReference =
        rateControl.getIsThisFrameMarkedAsNonReference(&info, &detail);
    // The answer goes into info before the questions about references and before info is stored,
    // so these calls get to see it.
    info.notReferenceCandidate = request.choice.IsThisFrameNonReference;
    request.choice.IndexReferenceFrameToBeUsedL0a =
        rateControl.getFrameIndexReferenceFrameL00(&info);
    request.secondL0 = rateControl.getFrameIndexReferenceFrameL01(&info);
    request.firstL1 = rateControl.getFrameIndexReferenceFrameL10(&info);
    rateControl.setRateControlFrameInfo(info, *call.frame, call.passIndex);
    // Rate control is asked about intra frames as well, and its reference answers are dropped only
    // afterwards.
    if (IsIntra(call.frame->frameType)) {
        request.choice.IndexReferenceFrameToBeUsedL0a = 0;
        request.secondL0 = request.firstL1 = NO_REFERENCE;
    }
    return request;
}

const char* H264VideoEncoderDPB::Manage(const ManageDPBBufferParams& call, Request& request) {
    const _sMIRELFrameInfo& frame = *call.frame;
    ReferenceFrameInfoData& result = *call.result;
    DPBContext& context = Context();

    request = AskRateControl(call);
    // In a session of intra frames only, the wishes stay as they are, so even an IDR frame can
    // remain non-reference. Elsewhere the check makes every IDR frame a reference.
    if (call.idrPeriod != 1) DPBSanityCheck(request.choice, frame);
    const bool nonReference = request.choice.IsThisFrameNonReference;

    // A slot left from an earlier frame would be handed to the pipe as a reference, and a leftover
    // modification would end up in the slice header.
    for (ReferencePicture& picture : result.l0)
        picture = {};
    for (ReferencePicture& picture : result.l1)
        picture = {};
    for (ReferenceModification& modification : result.l0Modification)
        modification = {};
    result.nonReference = nonReference;
    result.longTermReference = 0;
    result.adaptiveMarking = 0; // the decoder's sliding window drops the same picture

    if (IsIDR(frame.frameType)) {
        Reset(context);
        context.frameNum = 0;
    } else {
        // As the slice header counts: a frame that nobody refers to hands its number on.
        if (!context.previousNonReference) ++context.frameNum;
        // An IDR frame doesn't come here, so it leaves the turn of the auxiliary sets unchanged.
        TakeAuxiliaryBuffers(result);
        if (const char* error = ChooseReferences(frame, request, result)) return error;
    }
    // Stored only after frameNum has used the old value. Behind an IDR frame with 0, a P frame
    // gets 1, a non-reference B frame 2, and the next P frame 2 again.
    context.previousNonReference = nonReference;

    if (const char* error = TakeReconstruction(frame, result)) return error;
    if (nonReference) return nullptr;
    // The number has to be set while the picture is still the last entry; KeepReconstruction moves
    // it to the head.
    context.entries[context.num_ref_frame].frameNum = context.frameNum;
    // After an IDR frame, entry 0 is that frame itself and entry 1 a free buffer, so the pipe
    // isn't given the picture it is writing as its reference.
    KeepReconstruction();
    // Nothing refers to it, but the pipe is handed a picture all the same.
    if (IsIDR(frame.frameType) && context.num_ref_frame > 0)
        result.l0[0].buffers = context.entries[1].buffers;
    return nullptr;
}

/// A decoder lists the references of a B frame by their distance in output order: list 0 has the
/// earlier pictures first, list 1 the later ones. Where both come out the same, list 1 starts with
/// the second.
std::pair<std::uint32_t, std::uint32_t>
H264VideoEncoderDPB::FirstOfDecodersLists(std::uint32_t frameNumber) const {
    std::uint32_t l0[MIRELVIDEOENCODER_MaxDpbSize + 1] = {};
    std::uint32_t count = 0;
    // References stand before free entries, so the first miss ends the count.
    for (; HasReferenceAt(count); ++count)
        l0[count] = count;
    const auto placeInList0 = [&](std::uint32_t position) {
        const std::uint32_t number = Context().entries[position].frameNumber;
        const bool later = number > frameNumber;
        // False sorts before true, so earlier pictures come first, and within each group the
        // nearest leads. Subtracting the smaller number from the larger keeps the distance from
        // wrapping.
        return std::pair(later, later ? number - frameNumber : frameNumber - number);
    };
    const std::span list(l0, count);
    std::ranges::sort(list, {}, placeInList0);
    const auto firstLater = std::ranges::find_if(
        list, [&](std::uint32_t position) { return placeInList0(position).first; });
    // For frame 2 with references 4 and 0 at positions 0 and 1, the sorted list is 1, 0 and the
    // answer {1, 0}. With references 5 and 4 for frame 6, all are earlier, so list 1 starts with
    // position 1. A single reference serves both lists.
    const bool oneSided = firstLater == list.begin() || firstLater == list.end();
    return {l0[0], oneSided ? l0[count > 1] : *firstLater};
}

const char* H264VideoEncoderDPB::ChooseReferences(const _sMIRELFrameInfo& frame, Request& request,
                                                  ReferenceFrameInfoData& result) const {
    const DPBContext& context = Context();
    // This refers into the request, so each correction below reaches ManageDPBBuffer's answer.
    std::uint32_t& first = request.choice.IndexReferenceFrameToBeUsedL0a;
    const bool bidirectional =
        frame.frameType == FRAME_TYPE_B || frame.frameType == FRAME_TYPE_B_NON_REFERENCE;

    // Rate control counts frames, not references: right after an IDR frame, or behind frames that
    // nobody refers to, it asks for more than there are.
    if (!HasReferenceAt(first)) first = 0;
    if (!HasReferenceAt(request.secondL0) || request.secondL0 == first)
        request.secondL0 = NO_REFERENCE;
    // An intra frame may go on with an empty list. It then takes entry 0, whatever that holds, so
    // that its first slot is filled.
    if (!HasReferenceAt(0) && !IsIntra(frame.frameType)) return "DPBBuffer ERROR: ref == NULL 2\n";

    // A second reference is kept only beside the newest one, so first is 0 wherever secondL0 is
    // still set.
    if (first != 0 && request.secondL0 != NO_REFERENCE) {
        encoderPrint("DPBBuffer ERROR: IndexReferenceFrameToBeUsed %d && "
                     "IndexReferenceFrameToBeUsedL1 %d -> not yet supported...\n",
                     first, request.secondL0);
        request.secondL0 = NO_REFERENCE;
    }

    // Nothing in the header orders these for a B frame, so they have to be a decoder's. The
    // pattern's places are off where an I frame has come between, or B frames have pushed out the P
    // frame before them.
    if (bidirectional) {
        const auto [l0, l1] = FirstOfDecodersLists(frame.frameNumber);
        // With a second reference present, first stays at the newest picture. List 1 follows the
        // decoder's order in either case.
        if (request.secondL0 == NO_REFERENCE) first = l0;
        request.firstL1 = l1;
    }

    const auto take = [&](ReferencePicture& picture, std::uint32_t position) {
        const DPBEntry& entry = context.entries[position];
        // The values are copied because KeepReconstruction shifts the entries before
        // setRefPointers reads the result.
        picture = {entry.buffers, std::int32_t(entry.frameNumber), entry.ordinal};
    };
    take(result.l0[0], first);
    if (request.secondL0 != NO_REFERENCE) take(result.l0[1], request.secondL0);
    if (request.firstL1 != NO_REFERENCE) take(result.l1[0], request.firstL1);

    // A decoder's list of a P frame starts with the newest reference.
    const DPBEntry& firstEntry = context.entries[first];
    if (request.secondL0 != NO_REFERENCE) {
        const DPBEntry& secondEntry = context.entries[request.secondL0];
        result.l0Modification[0] = {Short_term, DistanceTo(firstEntry) - 1};
        // The second change counts from the picture that the first one named, not from the current
        // frame: with frame numbers 7 and 5 it is 7 - 5 - 1 = 1. The second reference is older, so
        // the difference is at least 1 and doesn't wrap.
        result.l0Modification[1] = {Short_term, firstEntry.frameNum - secondEntry.frameNum - 1};
    } else if (first != 0 && !bidirectional) {
        // A P frame that refers to the newest picture alone needs no change, as that one already
        // leads the decoder's list.
        result.l0Modification[0] = {Short_term, DistanceTo(firstEntry) - 1};
    }
    return nullptr;
}
