/*
 * Decides, for each frame of one H.265 stream, which earlier pictures it refers to and where it is
 * reconstructed. The low-resolution search, the main coding and a repeated coding go through the
 * same two Manage steps and differ by a Use value. Positions in the buffer come from rate
 * control's patterns or from the host's picture order counts; TakeReferences then copies the
 * pictures at those positions into the result, before the reconstruction is assigned. All steps
 * share the current context, which DPBContextBookkeeping saves or puts back. Errors travel as
 * message pointers, null meaning success.
 */
#include "encoder/references/hevc_dpb.h"

#include "encoder/print.h"
#include "encoder/ratecontrol/rate_control.h"

#include <algorithm>

namespace {

/// None at all for a picture smaller than a macroblock: the pipe couldn't code it.
std::int32_t maximumFrames(std::uint32_t width, std::uint32_t height) {
    return width < 16 || height < 16 ? -1 : 4;
}

bool isBidirectional(std::uint32_t frameType) {
    return frameType == FRAME_TYPE_B || frameType == FRAME_TYPE_B_NON_REFERENCE;
}

/// The host's limits hold for at most 8 seconds: a longer one becomes one of 8 at the same rate.
/// None of them lets the target bitrate through.
void limitBitrate(MIREL_PICMGMT_RC_UPDATE_DATA& update, _sMIRELFrameInfo& frame) {
    constexpr float kLongest = 8;
    for (int i = 0; i < 2; ++i) {
        float& seconds = frame.limitSeconds[i];
        float& bits = frame.limitBits[i];
        // Durations come in units of 1/10000 second, sizes in bytes. A limit of 1250000 bytes with
        // a duration of 100000 is 10000000 bits in 10 seconds; it becomes 8000000 bits in 8
        // seconds, still 1000000 bits per second.
        seconds = float(update.limitDuration[i]) / 10000;
        bits = 8 * float(update.limitBytes[i]);
        // A limit without a duration or a size is stored as it is, but must neither reach the
        // division below nor pull the bitrate down to zero.
        if (seconds <= 0 || bits == 0) continue;
        if (seconds > kLongest) {
            bits = bits * kLongest / seconds;
            seconds = kLongest;
        }
        const float rate = bits / seconds;
        // The target is only lowered, so the stricter of the two limits wins, and a further call
        // with the same data changes nothing more.
        if (rate < float(update.requestedBitrate)) update.requestedBitrate = std::uint32_t(rate);
    }
}

} // namespace

// Works out the layout values that depend on the stream alone. 1920x1080 gives 120 columns and 68
// rows, as 1080 lines round up to 1088.
H265VideoEncoderDPB::H265VideoEncoderDPB(std::uint32_t width, std::uint32_t height,
                                         std::uint32_t chroma_format_idc, std::uint32_t clientId,
                                         bool alternateBuffers, bool packedLayout,
                                         std::uint32_t bitDepth, bool drivenByPocs)
    : CMIRELCommonDPB(maximumFrames(width, height), clientId, alternateBuffers),
      m_drivenByPocs(drivenByPocs) {
    // In macroblocks. The pipe rounds a picture up to blocks of 32 samples.
    const std::uint32_t columns = (width + 31) / 32 * 2, rows = (height + 31) / 32 * 2;
    if (packedLayout) {
        // The pipe's size register has 25 bits, in units of 16 bytes.
        const std::uint32_t bodyRows = 2 * rows + 1;
        // The remainder applies to the whole product. 1920x1080 at 8 bits has 137 body rows and
        // 120 * 137 * 8 = 131520 units, or 2104320 bytes, already a multiple of 512.
        const std::uint32_t units = columns * bodyRows * bitDepth % (1u << 25);
        m_lumaHeader = {roundUp(units * 16, 512), headerSize(columns, bodyRows)};
    } else {
        m_lumaHeader.begin = 256 * columns * rows;
    }
    // Indexed by chroma_format_idc, which must be 0 to 3: no chroma, 4:2:0, 4:2:2 and 4:4:4, the
    // last three counting both planes at one byte a sample.
    constexpr std::uint32_t chromaBytes[] = {0, 128, 256, 512}; // of a macroblock
    const std::uint32_t chroma = chromaBytes[chroma_format_idc] * columns * rows;
    // Beyond 8 bits a quarter more is set aside, two bits for each sample: 1044480 bytes of 4:2:0
    // chroma at 1920x1080 are joined by 261120.
    m_chromaLowBits = {chroma, bitDepth > 8 ? chroma / 4 : 0};
}

// A repeated call is for a frame that has been counted already. It also asks rate control for no
// more than the first reference of each list.
std::uint32_t H265VideoEncoderDPB::ManageDPBBuffer(const H265ManageDPBBufferParams& call,
                                                   bool repeat) {
    return Manage(call, repeat ? Use::Repeated : Use::Main);
}

// Picks the nearest earlier picture by frame number and, for a bidirectional frame, the nearest
// later one. Among candidates 4, 8 and 16, a bidirectional frame 10 gets 8 and 16, a P frame just
// 8. Other frame types find nothing.
std::uint32_t H265VideoEncoderDPB::ManageLrmeDPBBuffer(const H265ManageDPBBufferParams& call,
                                                       bool (&found)[2]) {
    const std::uint32_t type = call.picture->sFrameInfo.frameType;
    const std::uint32_t number = call.picture->sFrameInfo.frameNumber;
    std::uint32_t before = 0;
    std::uint32_t after = number + 100; // what lies further ahead says little about motion
    std::uint64_t earlier = 0;
    std::uint64_t later = 0;
    for (const DPBEntry& entry : Entries()) {
        // The search writes this frame's own picture over one that nobody refers to.
        if (entry.reference_type != Short_term) continue;
        const bool candidate =
            entry.frameType == FRAME_TYPE_P || entry.frameType == FRAME_TYPE_IDR ||
            (entry.frameType == FRAME_TYPE_B_NON_REFERENCE && type == FRAME_TYPE_B);
        if (!candidate || (type != FRAME_TYPE_P && !isBidirectional(type))) continue;
        // Inclusive at the lower end, so that frame 0 can be found while before is still 0.
        if (entry.frameNumber >= before && entry.frameNumber < number) {
            before = entry.frameNumber;
            earlier = entry.buffers.third;
        } else if (type != FRAME_TYPE_P && entry.frameNumber > number &&
                   entry.frameNumber < after) {
            after = entry.frameNumber;
            later = entry.buffers.third;
        }
    }
    // Has to come before Manage: TakeReferences leaves an address set here alone and puts the
    // frame's own reference where it is still zero.
    call.result->l0[0].buffers.third = earlier;
    call.result->l1[0].buffers.third = later;
    // Tells what the loop found; a reference that Manage fills in afterwards doesn't count.
    found[0] = earlier != 0;
    found[1] = later != 0;
    return Manage(call, Use::LowResolution);
}

// For use once a frame's fate is known. A frame that stays makes its state the new snapshot; a
// dropped one returns to the last snapshot, which undoes its changes to entries and counters.
void H265VideoEncoderDPB::DPBContextBookkeeping(bool dropped) {
    if (dropped)
        Context() = m_saved[m_pass];
    else
        m_saved[m_pass] = Context();
}

std::uint32_t H265VideoEncoderDPB::Manage(const H265ManageDPBBufferParams& call, Use use) {
    DPBContext& context = Context();
    // The first coding has advanced the count already. If it saw 5 and left 6, the repeat goes
    // back to 5 and leaves 6 again.
    if (use == Use::Repeated && context.FrameNumberFromIDR > 0) --context.FrameNumberFromIDR;

    std::uint32_t answer = NO_REFERENCE;
    // The inner step uses the frame settings without a check of its own, so a null pointer has to
    // be caught here.
    const char* const error =
        call.frame ? Manage(call, use, answer) : "DPBBuffer ERROR: CurrentFrameSettings == NULL\n";
    // Advances after an error too: a failed frame still counts.
    ++context.FrameNumberFromIDR;
    // After an error the result may be half filled, so it isn't passed on to the picture.
    if (error)
        encoderPrint("%s", error);
    else
        setRefPointers(call.picture, *call.result);
    return answer;
}

// An early return rolls nothing back: a lowered bitrate or reordered entries stay as they are.
const char* H265VideoEncoderDPB::Manage(const H265ManageDPBBufferParams& call, Use use,
                                        std::uint32_t& answer) {
    _sMIRELFrameInfo& frame = *call.frame;
    ReferenceFrameInfoData& result = *call.result;
    CRateControl& rateControl = *call.rateControl;
    DPBContext& context = Context();
    const bool allIntra = call.idrPeriod == 1;

    // Comes before rate control is given the frame, because it rewrites the limits stored there.
    limitBitrate(*call.update, frame);
    RCFrameInfo info = DescribeFrame(call);
    ReferenceChoice choice;
    Positions positions;
    rateControl.calcFPSinstantaneous(info, call.passIndex);
    if (!allIntra) {
        choice.IsThisFrameNonReference =
            rateControl.getIsThisFrameMarkedAsNonReference(&info, call.nonReferenceDetail);
        // Set before the patterns are asked for and the info is handed on, so that both carry the
        // answer.
        info.notReferenceCandidate = choice.IsThisFrameNonReference;
        if (!m_drivenByPocs)
            AskPatterns(rateControl, info, use, positions);
        else if (!IsIDR(frame.frameType))
            if (const char* error = FollowSets(call, use, positions)) return error;
    }
    rateControl.setRateControlFrameInfo(info, frame, call.passIndex);
    if (IsIntra(frame.frameType)) {
        positions = {};
        positions.l0[0] = 0;
    }

    // Otherwise an entry that this frame doesn't ask for keeps what it had.
    if (IsIDR(frame.frameType) || use == Use::LowResolution) {
        // A zero luma address marks a list entry as unused. The third address stays, since
        // ManageLrmeDPBBuffer may just have stored it.
        for (ReferencePicture& picture : std::span(result.l0).subspan(1))
            picture.buffers.luma = 0;
        for (ReferencePicture& picture : result.l1)
            picture.buffers.luma = 0;
    }

    if (!allIntra) {
        // Only the first position goes through the check. It is read back so that a change made
        // there reaches TakeReferences.
        choice.IndexReferenceFrameToBeUsedL0a = positions.l0[0];
        DPBSanityCheck(choice, frame);
        positions.l0[0] = choice.IndexReferenceFrameToBeUsedL0a;
    }
    result.nonReference = choice.IsThisFrameNonReference;
    result.longTermReference = 0;

    if (IsIDR(frame.frameType)) {
        Reset(context);
    } else {
        TakeAuxiliaryBuffers(result);
        if (const char* error = TakeReferences(call, use, positions, answer)) return error;
    }
    if (const char* error = TakeReconstruction(frame, result)) return error;
    // Reached only when references and reconstruction are settled, so a frame that failed earlier
    // isn't kept.
    if (!result.nonReference) KeepReconstruction();
    return nullptr;
}

void H265VideoEncoderDPB::AskPatterns(CRateControl& rateControl, const RCFrameInfo& info, Use use,
                                      Positions& positions) const {
    positions.l0[0] = rateControl.getFrameIndexReferenceFrameL00(&info);
    positions.l1[0] = rateControl.getFrameIndexReferenceFrameL10(&info);
    if (use == Use::Main) {
        positions.l0[1] = rateControl.getFrameIndexReferenceFrameL01(&info);
        positions.l0[2] = rateControl.getFrameIndexReferenceFrameL02(&info);
        positions.l0[3] = rateControl.getFrameIndexReferenceFrameL03(&info);
        positions.l1[1] = rateControl.getFrameIndexReferenceFrameL11(&info);
        positions.l1[2] = rateControl.getFrameIndexReferenceFrameL12(&info);
        positions.l1[3] = rateControl.getFrameIndexReferenceFrameL13(&info);
    }

    // Rate control counts frames, not references: right after an IDR frame, or behind frames that
    // nobody refers to, it asks for more than there are.
    const auto limit = [this](std::uint32_t(&list)[4]) {
        // A P or B frame can't do without a first reference, so that one falls back to the head,
        // while further ones are dropped. With references at positions 0 and 1, a first position
        // of 2 becomes 0 and a second position of 2 becomes NO_REFERENCE.
        if (list[0] != NO_REFERENCE && !HasReferenceAt(list[0])) list[0] = 0;
        for (std::uint32_t i = 1; i < 4; ++i)
            if (!HasReferenceAt(list[i])) list[i] = NO_REFERENCE;
    };
    limit(positions.l0);
    limit(positions.l1);
}

// The pointer names a place in the buffer, not a picture: once the entries are reordered it has to
// be looked up again. Null if no short-term entry has this count.
const DPBEntry* H265VideoEncoderDPB::FindReference(std::int32_t picOrderCnt) const {
    for (const DPBEntry& entry : Entries())
        if (entry.reference_type == Short_term && entry.picOrderCnt == picOrderCnt) return &entry;
    return nullptr;
}

// The host's lists alone decide what stays a reference. A picture that none of them names is given
// up for later frames too, so keptPocs must carry what is needed only then.
const char* H265VideoEncoderDPB::FollowSets(const H265ManageDPBBufferParams& call, Use use,
                                            Positions& positions) {
    DPBContext& context = Context();
    const std::uint32_t type = call.frame->frameType;
    const bool bidirectional = isBidirectional(type);

    // Collected in full first, so that an unknown picture ends the call before an entry has been
    // changed. In each list, -1 ends the search.
    bool kept[MIRELVIDEOENCODER_MaxDpbSize + 1] = {};
    for (const std::int32_t(*list)[4] : {&call.keptPocs, &call.l0Pocs, &call.l1Pocs}) {
        if (list == &call.l1Pocs && !bidirectional) continue;
        for (const std::int32_t poc : *list) {
            if (poc == -1) break;
            const DPBEntry* const entry = FindReference(poc);
            if (!entry) {
                encoderPrint("DPBFindEntryFromPOC ERROR: finding entry for poc = %d temp == NULL\n",
                             poc);
                // Not null, so the caller stops; the message has been printed already.
                return "";
            }
            kept[entry - context.entries] = true;
        }
    }

    // References stay in their order at the head; the others go to the end, the oldest last.
    for (std::uint32_t i = 0; i <= context.num_ref_frame; ++i)
        context.entries[i].reference_type = kept[i] ? Short_term : Invalid;
    DPBEntry* const end = context.entries + context.num_ref_frame + 1;
    DPBEntry* entry = context.entries;
    // After a rotation the next entry has moved into this place, so the pointer stays. Counts 8,
    // 6, 4, 2 with 8 and 2 kept become 8, 4, 2, 6 and then 8, 2, 6, 4. One step fewer than there
    // are entries is enough: the last one then stands right behind the kept ones.
    for (std::uint32_t i = 0; i < context.num_ref_frame; ++i) {
        if (entry->reference_type == Invalid)
            std::rotate(entry, entry + 1, end);
        else
            ++entry;
    }

    const auto position = [&](std::int32_t poc) {
        const DPBEntry* const found = FindReference(poc);
        // A picture that isn't found gets the position one past the last entry, which take
        // refuses.
        return std::uint32_t((found ? found : end) - context.entries);
    };
    // Other frame types need no positions, though their lists have still decided what stays.
    if (type != FRAME_TYPE_P && !bidirectional) return nullptr;
    positions.l0[0] = position(call.l0Pocs[0]);
    if (bidirectional) positions.l1[0] = position(call.l1Pocs[0]);
    for (std::uint32_t i = 1; i < 4; ++i) {
        if (use != Use::Repeated && call.l0Pocs[i] != -1)
            positions.l0[i] = position(call.l0Pocs[i]);
        if (bidirectional && call.l1Pocs[i] != -1) positions.l1[i] = position(call.l1Pocs[i]);
    }
    return nullptr;
}

const char* H265VideoEncoderDPB::TakeReferences(const H265ManageDPBBufferParams& call, Use use,
                                                const Positions& positions,
                                                std::uint32_t& answer) const {
    const DPBContext& context = Context();
    const std::uint32_t type = call.frame->frameType;
    ReferenceFrameInfoData& result = *call.result;
    // A repeated P or B frame leaves the third address as it was.
    const bool thirdPlane = use == Use::Main || type == FRAME_TYPE_I;

    const auto take = [&](std::uint32_t position, ReferencePicture& picture) {
        // Counts as success and leaves the picture untouched, so whatever it held before remains
        // unless Manage has cleared it.
        if (position == NO_REFERENCE) return true;
        // There are num_ref_frame + 1 entries in play, so num_ref_frame itself is still a valid
        // position.
        if (position > context.num_ref_frame) {
            encoderPrint("DPBGetFrameRequested ERROR: temp == NULL and i < "
                         "IndexReferenceFrameToBeUsed -> cannot be\n");
            return false;
        }
        const DPBEntry& entry = context.entries[position];
        picture.buffers.luma = entry.buffers.luma;
        picture.buffers.chroma = entry.buffers.chroma;
        // A search that has found no better picture takes the frame's own reference.
        if (thirdPlane || (use == Use::LowResolution && picture.buffers.third == 0))
            picture.buffers.third = entry.buffers.third;
        picture.identifier = entry.picOrderCnt;
        picture.ordinal = entry.ordinal;
        return true;
    };

    // The bounds check in take would also accept an entry that is no longer a reference, so a P or
    // B frame needs this stricter test.
    if (!IsIntra(type) && !HasReferenceAt(positions.l0[0]))
        return "DPBBuffer ERROR: ref == NULL 2\n";
    if (!take(positions.l0[0], result.l0[0])) return "DPBBuffer ERROR: ref == NULL 2\n";
    *call.firstReference = result.l0[0].identifier;
    if (!IsIntra(type)) answer = positions.l0[0];
    for (std::uint32_t i = 1; i < 4; ++i)
        if (!take(positions.l0[i], result.l0[i])) return "DPBBuffer ERROR: ref == NULL 2\n";
    for (std::uint32_t i = 0; i < 4; ++i)
        if (!take(positions.l1[i], result.l1[i])) return "DPBBuffer ERROR: ref == NULL 3\n";
    return nullptr;
}

// Answers the first entry that fits in buffer order, not the closest count. With poc 8, distance 1
// and second set, 8 - 1 - 1 = 6 is passed over, so entries 6, 5, 4 give 5 if the other limits
// admit it. The temporal layer is written only on success.
std::uint32_t H265VideoEncoderDPB::getValidRefPocForP(bool second, std::uint32_t poc,
                                                      std::uint32_t maxTemporalId,
                                                      std::uint32_t* temporalId,
                                                      std::uint32_t distance,
                                                      std::int32_t lowestPoc) const {
    for (const DPBEntry& entry : Entries()) {
        const std::uint32_t candidate = std::uint32_t(entry.picOrderCnt);
        const bool qualifies =
            entry.reference_type == Short_term && !isBidirectional(entry.frameType) &&
            candidate < poc && candidate >= std::uint32_t(lowestPoc) &&
            entry.temporalId <= maxTemporalId && !(second && candidate == poc - distance - 1);
        if (!qualifies) continue;
        *temporalId = entry.temporalId;
        return candidate;
    }
    return kNoPicOrderCnt;
}

// Both limits are exclusive here, unlike maxTemporalId in the search for P frames: a levelLimit of
// 2 admits levels 0 and 1. If nothing fits, level and temporalId keep their values.
std::uint32_t H265VideoEncoderDPB::getValidRefPoc(bool second, bool later, std::uint32_t poc,
                                                  std::uint32_t levelLimit, std::uint32_t* level,
                                                  std::uint32_t temporalIdLimit,
                                                  std::uint32_t* temporalId,
                                                  std::uint32_t distance) const {
    // Matters only with second set. For poc 8 and distance 3 it is 12 when looking later and 4
    // when looking earlier.
    const std::uint32_t passedOver = later ? poc + distance + 1 : poc - distance - 1;
    for (const DPBEntry& entry : Entries()) {
        const std::uint32_t candidate = std::uint32_t(entry.picOrderCnt);
        const bool qualifies =
            entry.reference_type == Short_term && (later ? candidate > poc : candidate < poc) &&
            entry.hierarchyLevel < levelLimit && entry.temporalId < temporalIdLimit &&
            !(second && candidate == passedOver);
        if (!qualifies) continue;
        *level = entry.hierarchyLevel;
        *temporalId = entry.temporalId;
        return candidate;
    }
    return kNoPicOrderCnt;
}
