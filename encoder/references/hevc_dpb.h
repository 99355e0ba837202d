#pragma once

#include "encoder/references/common_dpb.h"

#include <span>

struct H265ManageDPBBufferParams : ManageDPBBufferParams {
    int* nonReferenceDetail;      ///< set when nobody will refer to the frame
    std::int32_t* firstReference; ///< picture order count of the first reference

    /// Where the controller's reference sets decide: picture order counts, -1 ends a list.
    std::int32_t l0Pocs[4] = {-1, -1, -1, -1};
    std::int32_t l1Pocs[4] = {-1, -1, -1, -1};
    std::int32_t keptPocs[4] = {-1, -1, -1, -1}; ///< for later frames
};

/// The decoded picture buffer of one H.265 stream. References come from the rate control's
/// patterns, or, in hierarchical streams, from the controller's reference sets.
class H265VideoEncoderDPB : public CMIRELCommonDPB {
  public:
    static constexpr std::uint32_t kNoPicOrderCnt = 0xFFFFFFFF;

    H265VideoEncoderDPB(std::uint32_t width, std::uint32_t height, std::uint32_t chroma_format_idc,
                        std::uint32_t clientId, bool alternateBuffers, bool packedLayout,
                        std::uint32_t bitDepth, bool drivenByPocs);

    /// Once for each frame, in coding order. Answers the entry used as first reference, or
    /// NO_REFERENCE. `repeat`: the low-resolution search has already asked for this frame.
    std::uint32_t ManageDPBBuffer(const H265ManageDPBBufferParams& call, bool repeat);

    /// The same for the low-resolution search. Tells whether it has an earlier and a later picture.
    std::uint32_t ManageLrmeDPBBuffer(const H265ManageDPBBufferParams& call, bool (&found)[2]);

    /// After a picture was coded: keeps what it changed, or undoes it when the picture was dropped.
    void DPBContextBookkeeping(bool dropped);

    /// The newest reference that a picture may have in its set, as its picture order count, or
    /// kNoPicOrderCnt. With `second` the picture found first is passed over: `distance` from it to
    /// the current one, less 1.
    std::uint32_t getValidRefPocForP(bool second, std::uint32_t poc, std::uint32_t maxTemporalId,
                                     std::uint32_t* temporalId, std::uint32_t distance,
                                     std::int32_t lowestPoc) const;
    std::uint32_t getValidRefPoc(bool second, bool later, std::uint32_t poc,
                                 std::uint32_t levelLimit, std::uint32_t* level,
                                 std::uint32_t temporalIdLimit, std::uint32_t* temporalId,
                                 std::uint32_t distance) const;

    const DPBEntry* FindReference(std::int32_t picOrderCnt) const;
    std::span<const DPBEntry> Entries() const {
        return {Context().entries, Context().num_ref_frame + 1};
    }

  private:
    enum class Use { Main, Repeated, LowResolution };
    /// Places in the list of entries, counted from its head.
    struct Positions {
        std::uint32_t l0[4] = {NO_REFERENCE, NO_REFERENCE, NO_REFERENCE, NO_REFERENCE};
        std::uint32_t l1[4] = {NO_REFERENCE, NO_REFERENCE, NO_REFERENCE, NO_REFERENCE};
    };

    std::uint32_t Manage(const H265ManageDPBBufferParams& call, Use use);
    const char* Manage(const H265ManageDPBBufferParams& call, Use use, std::uint32_t& answer);
    void AskPatterns(CRateControl& rateControl, const RCFrameInfo& info, Use use,
                     Positions& positions) const;
    const char* FollowSets(const H265ManageDPBBufferParams& call, Use use, Positions& positions);
    const char* TakeReferences(const H265ManageDPBBufferParams& call, Use use,
                               const Positions& positions, std::uint32_t& answer) const;

    const bool m_drivenByPocs;
    DPBContext m_saved[MIRELVIDEOENCODER_LOOKAHEAD_MAX_PASSES] = {};
};
