/*
 * Models the decoder's picture buffer for each coding pass as a list of entries that share a fixed
 * set of host buffers. Set-up checks the host's addresses, copies them into the pass's context and
 * empties the list. For each frame a codec's manager then takes the last entry for the
 * reconstruction and, if later frames may refer to it, rotates it to the head, which frees the
 * oldest once the list is full. Frame-level calls work on the context that m_pass selects, so the
 * pass has to be chosen before them.
 */
#include "encoder/references/common_dpb.h"

#include "encoder/print.h"

#include <algorithm>
#include <span>

std::uint32_t CMIRELCommonDPB::ProvideReferenceFrames(std::uint32_t num_ref_frame,
                                                      const MIREL_VIDEO_PARAMS* params,
                                                      std::uint32_t pass) {
    if (!params) {
        encoderPrint("H264 DPB ERROR: pInVideoParams == NULL.\n");
        return kRefused;
    }
    // The limit is signed and can be -1. Widening the count keeps the comparison signed, so -1
    // refuses even a count of 0; compared as unsigned, -1 would let everything through.
    if (std::int64_t(num_ref_frame) > m_MaxDpbSizeForThisProfileAndLevel) {
        encoderPrint("H264 DPB ERROR (%d): num_ref_frame (%d) > "
                     "m_MaxDpbSizeForThisProfileAndLevel (%d).(P %d L %d) fail.\n",
                     m_clientId, num_ref_frame, m_MaxDpbSizeForThisProfileAndLevel, m_profile,
                     m_level);
        return kRefused;
    }
    // The context's arrays hold 17 entries and the loops below touch num_ref_frame + 1 of them, so
    // 16 is the largest count that fits.
    if (num_ref_frame > MIRELVIDEOENCODER_MaxDpbSize) {
        encoderPrint("H264 DPB ERROR: num_ref_frame (%d )> MIRELVIDEOENCODER_MaxDpbSize (%d)\n",
                     num_ref_frame, MIRELVIDEOENCODER_MaxDpbSize);
        return kRefused;
    }
    // This has to come before the pass indexes the host's arrays and m_contexts, which have two
    // elements each.
    if (pass >= MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES) {
        encoderPrint("H264 DPB ERROR: lookAheadPassIndex (%d )> "
                     "MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES (%d)\n",
                     pass, MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES);
        return kRefused;
    }

    // Nothing can refer to a picture that has no place. Only IDR frames alone need none.
    const std::span pictures = std::span(params->p_apsReconPictures[pass]).first(num_ref_frame + 1);
    if (params->rc.ui32IdrPeriod != 1 &&
        std::ranges::any_of(pictures, [](const auto& picture) { return picture[0] == 0; }))
        return kRefused;

    // By now every check has passed, so a refused call leaves the pass's earlier context as it
    // was.
    DPBContext& context = m_contexts[pass];
    context = {};
    context.num_ref_frame = num_ref_frame;
    for (std::uint32_t i = 0; i <= num_ref_frame; ++i) {
        const std::uint32_t(&picture)[2] = params->p_apsReconPictures[pass][i];
        context.buffers[i] = {picture[0], picture[1], params->lowResolutionPictures[pass][i]};
        context.coLocatedBuffers[i] = params->coLocatedBuffers[pass][i];
    }
    // The offsets it adjusts belong to the manager, not to the pass. They can only shrink, so what
    // one pass needs still holds after the other has been provided.
    KeepWithinBuffers(context);
    // A session that doesn't take turns has one set.
    for (std::uint32_t set = 0; set <= std::uint32_t(m_alternateBuffers); ++set)
        std::ranges::copy(params->auxiliaryBuffers[set], context.auxiliary[set]);
    // Reset deals out context.buffers over num_ref_frame + 1 entries, so both must be filled in
    // first.
    Reset(context);
    return 0;
}

/// Nobody tells how large the host's buffers are. In one that is too small for both parts of a
/// plane they overlap, and spare what the host has lent behind it.
void CMIRELCommonDPB::KeepWithinBuffers(const DPBContext& context) {
    const std::span pictures = std::span(context.buffers).first(context.num_ref_frame + 1);
    // Moves a second part down until it ends where the next buffer begins. With the next buffer
    // 0x8000 behind the plane, a part at 0x7800 of size 0x1000 would end at 0x8800, so it moves to
    // 0x7000. If the gap is smaller than the part, it begins at 0. Addresses at or below the
    // plane, its own and zero among them, are passed over.
    const auto keep = [&](SecondPart& part, std::uint64_t plane, std::uint64_t next) {
        if (part.size == 0 || next <= plane || next - plane >= part.begin + part.size) return;
        part.begin = std::uint32_t(std::max<std::uint64_t>(next - plane, part.size)) - part.size;
    };
    // One offset serves all pictures, so each plane is measured against every buffer and the
    // tightest gap decides.
    for (const PictureBuffers& picture : pictures)
        for (std::size_t i = 0; i < pictures.size(); ++i)
            for (const std::uint64_t next : {pictures[i].luma, pictures[i].chroma,
                                             pictures[i].third, context.coLocatedBuffers[i]}) {
                keep(m_lumaHeader, picture.luma, next);
                keep(m_chromaLowBits, picture.chroma, next);
            }
}

MirelStatus CMIRELCommonDPB::ProvideForSession(std::uint32_t num_ref_frame,
                                               const MIREL_VIDEO_PARAMS* params,
                                               std::uint32_t lookaheadDepth) {
    // Any look-ahead depth above zero means exactly one extra pass, however deep it is.
    const std::uint32_t passes = lookaheadDepth > 0 ? 2 : 1;
    for (std::uint32_t pass = 0; pass < passes; ++pass)
        if (ProvideReferenceFrames(num_ref_frame, params, pass) != 0)
            return MIREL_STATUS_INVALID_PARAMETERS;
    return MIREL_STATUS_SUCCESS;
}

void CMIRELCommonDPB::DPBSanityCheck(ReferenceChoice& choice, const _sMIRELFrameInfo& frame) const {
#define WARN(text, ...)                                                                            \
    encoderPrint("DPBBuffer (%d) ####### WARNING (frame %d) #######: " text, m_clientId,           \
                 frame.frameNumber __VA_OPT__(, ) __VA_ARGS__)

    const DPBContext& context = Context();
    // Only frame types 3 and 9 count here. Other intra frames may stay non-reference.
    const bool intra = IsIDR(frame.frameType);
    std::uint32_t& replaced = choice.IndexLongTermReferenceFrameToBeReplaced;

    // This comes first because it clears the long-term wishes, which the later checks then no
    // longer see. An IDR frame loses them too before it is turned back into a reference.
    if (choice.IsThisFrameNonReference) {
        if (replaced != NO_REFERENCE) {
            WARN("selected IsThisFrameNonReference -> default "
                 "IndexLongTermReferenceFrameToBeReplaced (was %d) to invalid\n\n",
                 replaced);
            replaced = NO_REFERENCE;
        }
        if (choice.IsALongTermFrame) {
            WARN("selected IsThisFrameNonReference -> default IsALongTermFrame (was true) to "
                 "false\n\n");
            choice.IsALongTermFrame = false;
        }
        if (intra) {
            WARN(
                "selected IsThisFrameNonReference but current frame is intra frame. will not honor "
                "it\n\n");
            choice.IsThisFrameNonReference = false;
        }
    }

    std::uint32_t& used = choice.IndexReferenceFrameToBeUsedL0a;
    const std::uint32_t handled = context.FrameNumberFromIDR;
    // Index 0 always passes. After three handled frames, indices up to 2 are accepted. The test
    // for handled > 0 keeps handled - 1 from wrapping around, which would accept any index by that
    // measure.
    if (used != 0 && (used >= context.num_ref_frame || (handled > 0 && used > handled - 1))) {
        WARN("frame index out of bound (IndexReferenceFrameToBeUsedL0a %d FrameNumberFromIDR %d "
             "num_ref_frame %d) -> default to 0.\n\n",
             used, handled, context.num_ref_frame);
        used = 0;
    }

    // A valid replacement returns at once: it swaps one long-term picture for another, so the
    // space check below doesn't apply. In all other cases the replacement is dropped, while the
    // wish to be long-term goes on to that check.
    if (replaced != NO_REFERENCE) {
        if (!choice.IsALongTermFrame)
            WARN("selected long term (%d) to be replaced but the frame passed is not long term -> "
                 "default to short term\n\n",
                 replaced);
        else if (replaced >= context.num_ref_frame)
            WARN("IndexLongTermReferenceFrameToBeReplaced >= m_num_ref_frame (%d >= %d) -> out of "
                 "bound -> default to no replacement\n\n",
                 replaced, context.num_ref_frame);
        else if (context.entries[replaced].reference_type == Long_term)
            return;
        else
            WARN(
                "IndexLongTermReferenceFrameToBeReplaced selected (%d) is not long term -> default "
                "to no replacement\n\n",
                replaced);
        replaced = NO_REFERENCE;
    }

    // At least one place must remain for short-term references. With four references and two
    // long-term ones a third is accepted; with three already there, 4 <= 3 + 1 turns the frame
    // into a short-term one.
    if (choice.IsALongTermFrame && !intra && context.num_ref_frame <= context.longTermCount + 1) {
        WARN(
            "no more space for long term frames (m_ctx->num_ref_frame %d long %d); default this to "
            "short term\n\n",
            context.num_ref_frame, context.longTermCount);
        choice.IsALongTermFrame = false;
    }
#undef WARN
}

std::uint32_t CMIRELCommonDPB::MotionDataOf(const PictureBuffers& picture) const {
    const DPBContext& context = Context();
    // The entries rotate while coLocatedBuffers stays in the host's order, so the luma address is
    // what links a picture to its motion data.
    for (std::uint32_t i = 0; i <= context.num_ref_frame; ++i)
        if (context.buffers[i].luma == picture.luma)
            return std::uint32_t(context.coLocatedBuffers[i]);
    return 0;
}

void CMIRELCommonDPB::setRefPointers(MIREL_PICMGMT_PARAMS* picture,
                                     const ReferenceFrameInfoData& references) const {
    const PictureBuffers& reconstruction = references.reconstruction;
    picture->reconstructedLumaMsb = std::uint32_t(reconstruction.luma);
    // The offset comes from the codec's set-up and may have been lowered by KeepWithinBuffers, so
    // the host's buffers must be provided before any frame is handed over.
    picture->reconstructedLumaLsb = std::uint32_t(reconstruction.luma + m_lumaHeader.begin);
    picture->reconstructedChromaMsb = std::uint32_t(reconstruction.chroma);
    picture->reconstructedChromaLsb = std::uint32_t(reconstruction.chroma + m_chromaLowBits.begin);
    picture->reconstructedLowResolution = std::uint32_t(reconstruction.third);
    picture->coLocatedBuffer = MotionDataOf(reconstruction);

    const auto hand = [this](PICMGMT_REFERENCE_LIST& list, std::uint32_t i,
                             const PictureBuffers& from) {
        // A luma address of 0 marks an unused slot. Adding the offsets to it would give the pipe
        // an address that looks real. The low-resolution address needs no test because nothing is
        // added to it.
        const bool present = from.luma != 0;
        list.lumaMsb[i] = present ? std::uint32_t(from.luma) : 0;
        list.lumaLsb[i] = present ? std::uint32_t(from.luma + m_lumaHeader.begin) : 0;
        list.chromaMsb[i] = present ? std::uint32_t(from.chroma) : 0;
        list.chromaLsb[i] = present ? std::uint32_t(from.chroma + m_chromaLowBits.begin) : 0;
        list.lowResolution[i] = std::uint32_t(from.third);
    };
    for (std::uint32_t i = 0; i < 4; ++i) {
        hand(picture->l0, i, references.l0[i].buffers);
        hand(picture->l1, i, references.l1[i].buffers);
    }
}

RCFrameInfo CMIRELCommonDPB::DescribeFrame(const ManageDPBBufferParams& call) {
    const _sMIRELFrameInfo& frame = *call.frame;
    // A period of 0 would divide by zero, so the frame number then stands for itself. With a
    // period of 30, frame 31 has place 1 and follows an intra frame; with a period of 1, no frame
    // does.
    const std::uint32_t place =
        call.idrPeriod ? frame.frameNumber % call.idrPeriod : frame.frameNumber;
    RCFrameInfo info = describeFrame(frame, *call.update);
    info.passIndex = call.passIndex;
    info.followsIntraFrame = place == 1;
    info.intraCount = call.currentComplexity;
    info.temporalId = frame.temporalId;
    return info;
}

void CMIRELCommonDPB::Reset(DPBContext& context) {
    // The first buffer goes last: it takes the IDR frame.
    const std::uint32_t last = context.num_ref_frame;
    // With two references, entries 0, 1 and 2 get buffers 1, 2 and 0.
    for (std::uint32_t i = 0; i <= last; ++i) {
        const std::uint32_t buffer = i == last ? 0 : i + 1;
        DPBEntry& entry = context.entries[i];
        // Clearing also makes the entry Invalid, which TakeReconstruction demands of the last one.
        entry = {};
        entry.frameType = DPBEntry::kNoPicture;
        entry.picOrderCnt = -1;
        entry.buffers = context.buffers[buffer];
    }
    context.FrameNumberFromIDR = 0;
    context.shortTermCount = 0;
    context.longTermCount = 0;
}

bool CMIRELCommonDPB::HasReferenceAt(std::uint32_t position) const {
    // The position is tested before it is used as an index, so callers may pass one that is out of
    // range. Long-term entries answer false.
    return position <= Context().num_ref_frame &&
           Context().entries[position].reference_type == Short_term;
}

void CMIRELCommonDPB::TakeAuxiliaryBuffers(ReferenceFrameInfoData& result) {
    DPBContext& context = Context();
    std::ranges::copy(context.auxiliary[context.auxiliarySet], result.auxiliary);
    // The turn is kept in the context, so each pass alternates on its own and RefuseFrame takes
    // the turn back.
    if (m_alternateBuffers) context.auxiliarySet ^= 1;
}

const char* CMIRELCommonDPB::TakeReconstruction(const _sMIRELFrameInfo& frame,
                                                ReferenceFrameInfoData& result) {
    // The entry stays Invalid here. Unless KeepReconstruction follows, the next frame takes the
    // same entry and overwrites its buffer.
    DPBEntry& entry = Context().entries[Context().num_ref_frame];
    if (entry.reference_type != Invalid)
        return "DPBBuffer ERROR: m_rec->reference_type != Invalid\n";
    entry.frameNumber = frame.frameNumber;
    entry.frameType = frame.frameType;
    entry.picOrderCnt = frame.PicOrderCntVal;
    entry.temporalId = frame.temporalId;
    entry.hierarchyLevel = frame.hierarchyLevel;
    result.reconstruction = entry.buffers;
    return nullptr;
}

void CMIRELCommonDPB::KeepReconstruction() {
    DPBContext& context = Context();
    // The pointer names a place, not a picture: after the rotation it points at whatever has moved
    // to the end. With two references, B, A and the new C become C, B, A, and A is freed.
    DPBEntry* const last = context.entries + context.num_ref_frame;
    last->reference_type = Short_term;
    // The count restarts at an IDR frame, so that frame gets ordinal 0.
    last->ordinal = context.shortTermCount++;
    std::rotate(context.entries, last, last + 1);
    // While the list isn't full, a free entry has moved to the end and nothing has to give way.
    // With no references at all, the new picture itself is still there and is freed at once.
    if (last->reference_type == Invalid) return;
    last->reference_type = Invalid;
    last->frameType = DPBEntry::kNoPicture;
    last->picOrderCnt = -1;
}
