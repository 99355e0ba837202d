#pragma once

#include "arch/round_up.h"
#include "encoder/records/frame.h"
#include "encoder/records/picture_management.h"
#include "encoder/records/rate_control.h"
#include "encoder/records/status.h"
#include "encoder/records/video_params.h"

#include <cstdint>

class CRateControl;

constexpr std::uint32_t MIRELVIDEOENCODER_MaxDpbSize = 16;
constexpr std::uint32_t MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES = 2;

enum ReferenceType : std::uint32_t { Invalid = 0, Short_term = 1, Long_term = 2 };

/// One picture buffer and what it holds.
struct DPBEntry {
    static constexpr std::uint32_t kNoPicture = 13; ///< frame type of an entry that was freed

    ReferenceType reference_type;
    std::uint32_t frameType; ///< FrameType
    std::uint32_t frameNumber;
    std::uint32_t frameNum; ///< H.264's frame_num, counted on without a modulus
    std::uint32_t ordinal;  ///< how many references were marked before it
    std::int32_t picOrderCnt;
    std::uint16_t temporalId;
    std::uint16_t hierarchyLevel;
    PictureBuffers buffers;
};

/// One pass's picture buffers. Plain data: it is saved and restored as a whole.
struct DPBContext {
    /// As the host handed them over.
    PictureBuffers buffers[MIRELVIDEOENCODER_MaxDpbSize + 1];
    std::uint64_t coLocatedBuffers[MIRELVIDEOENCODER_MaxDpbSize + 1];
    std::uint64_t auxiliary[2][8];
    std::uint32_t num_ref_frame;

    /// num_ref_frame + 1 entries: references, newest first, then free ones. The last entry takes
    /// the next reconstruction.
    DPBEntry entries[MIRELVIDEOENCODER_MaxDpbSize + 1];
    std::uint32_t FrameNumberFromIDR; ///< frames handled since the last IDR
    std::uint32_t shortTermCount;     ///< references marked since then
    std::uint32_t longTermCount;
    std::uint32_t auxiliarySet;

    /// H.264 only.
    std::uint32_t frameNum;
    bool previousNonReference;
};

/// What both codecs' managers need to know of a frame.
struct ManageDPBBufferParams {
    CRateControl* rateControl;
    _sMIRELFrameInfo* frame;
    MIREL_PICMGMT_RC_UPDATE_DATA* update;
    ReferenceFrameInfoData* result;
    MIREL_PICMGMT_PARAMS* picture;
    std::uint32_t idrPeriod;         ///< frames; 1: intra frames only
    std::uint32_t passIndex;         ///< rate control's pass
    std::uint32_t currentComplexity; ///< intra-coded blocks of that pass's previous frame
};

/// How a frame wants to be kept and which entry it refers to first, counted from the list's head.
struct ReferenceChoice {
    bool IsThisFrameNonReference = false;
    bool IsALongTermFrame = false;
    std::uint32_t IndexReferenceFrameToBeUsedL0a = 0;
    std::uint32_t IndexLongTermReferenceFrameToBeReplaced = NO_REFERENCE;

    bool operator==(const ReferenceChoice&) const = default;
};

/// The encoder's model of the decoder's picture buffer: what both codecs share.
class CMIRELCommonDPB {
  public:
    static constexpr std::uint32_t kRefused = 0xE00002BC;

    /// Takes over the host's buffers for one pass: one more than references, for the frame being
    /// coded. Answers 0 or kRefused.
    std::uint32_t ProvideReferenceFrames(std::uint32_t num_ref_frame,
                                         const MIREL_VIDEO_PARAMS* params, std::uint32_t pass);

    /// The same for each pass of a session, as the host is answered.
    MirelStatus ProvideForSession(std::uint32_t num_ref_frame, const MIREL_VIDEO_PARAMS* params,
                                  std::uint32_t lookaheadDepth);

    /// Corrects what a frame asks for, so that it stays encodable.
    void DPBSanityCheck(ReferenceChoice& choice, const _sMIRELFrameInfo& frame) const;

    /// Hands the chosen buffers to the pipe.
    void setRefPointers(MIREL_PICMGMT_PARAMS* picture,
                        const ReferenceFrameInfoData& references) const;

    /// Where a picture's motion data lie; 0 for a session without them.
    std::uint32_t MotionDataOf(const PictureBuffers& picture) const;

    void SelectPass(std::uint32_t pass) { m_pass = pass; }

    /// A frame that is refused after its references were chosen must leave no trace in its pass.
    void BeginFrame(std::uint32_t pass) {
        SelectPass(pass);
        m_beforeFrame = Context();
    }
    void RefuseFrame() { Context() = m_beforeFrame; }

  protected:
    CMIRELCommonDPB(std::int32_t maximumFrames, std::uint32_t clientId, bool alternateBuffers)
        : m_MaxDpbSizeForThisProfileAndLevel(maximumFrames), m_clientId(clientId),
          m_alternateBuffers(alternateBuffers) {}

    static bool IsIDR(std::uint32_t frameType) { return frameType == 3 || frameType == 9; }
    static bool IsIntra(std::uint32_t frameType) {
        return IsIDR(frameType) || frameType == 0 || frameType == 8;
    }

    static RCFrameInfo DescribeFrame(const ManageDPBBufferParams& call);

    DPBContext& Context() { return m_contexts[m_pass]; }
    const DPBContext& Context() const { return m_contexts[m_pass]; }

    void KeepWithinBuffers(const DPBContext& context);
    /// Forgets every picture.
    static void Reset(DPBContext& context);
    bool HasReferenceAt(std::uint32_t position) const;
    void TakeAuxiliaryBuffers(ReferenceFrameInfoData& result);
    /// Takes the last entry for the frame being coded. Answers the text of what forbids it, or
    /// null.
    const char* TakeReconstruction(const _sMIRELFrameInfo& frame, ReferenceFrameInfoData& result);
    /// Makes the last entry the newest reference; the oldest gives way when all are in use.
    void KeepReconstruction();

    const std::int32_t m_MaxDpbSizeForThisProfileAndLevel; ///< -1: not even an intra frame fits
    const std::uint32_t m_clientId;
    const bool m_alternateBuffers;
    std::uint32_t m_profile = 0;
    std::uint32_t m_level = 0;
    /// A plane's second part: the header of compressed luma, or the low bits of deep chroma.
    struct SecondPart {
        std::uint32_t begin = 0; ///< bytes behind the plane's own begin
        std::uint32_t size = 0;  ///< 0: there is none
    };
    SecondPart m_lumaHeader, m_chromaLowBits;
    std::uint32_t m_pass = 0;
    DPBContext m_contexts[MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES] = {};
    DPBContext m_beforeFrame = {};
};

constexpr std::uint32_t roundUp(std::uint32_t value, std::uint32_t step) {
    return arch::round_up(value, step);
}

/// Bytes of a compressed plane's header, for columns of 16 samples and rows of 8 lines.
constexpr std::uint32_t headerSize(std::uint32_t columns, std::uint32_t rows) {
    return roundUp((rows + 7) / 8 * roundUp(32 * columns, 128), 512);
}
