#pragma once

#include "encoder/records/h264_slice.h"
#include "encoder/references/common_dpb.h"

#include <utility>

/// The decoded picture buffer of one H.264 stream: which pictures a frame refers to, where it is
/// reconstructed, and what its slice header says so that a decoder keeps the same pictures.
class H264VideoEncoderDPB : public CMIRELCommonDPB {
  public:
    H264VideoEncoderDPB(std::uint32_t width, std::uint32_t height, std::uint32_t profile,
                        std::uint32_t level, std::uint32_t chroma_format_idc,
                        std::uint32_t clientId, bool alternateBuffers, bool packedLayout,
                        std::uint32_t bitDepth);

    /// Once for each frame, in coding order. Answers the entry used as first reference, or
    /// NO_REFERENCE for an intra frame and after an error.
    std::uint32_t ManageDPBBuffer(const ManageDPBBufferParams& call);

    /// Has the slice header tell a decoder the order of the references and how to keep the picture.
    static void CompleteSliceRecord(const ReferenceFrameInfoData& references,
                                    H264_SLICE_HEADER_PARAMS& slice);

  private:
    struct Request {
        ReferenceChoice choice;
        std::uint32_t secondL0 = NO_REFERENCE;
        std::uint32_t firstL1 = NO_REFERENCE;
    };

    Request AskRateControl(const ManageDPBBufferParams& call) const;
    const char* Manage(const ManageDPBBufferParams& call, Request& request);
    const char* ChooseReferences(const _sMIRELFrameInfo& frame, Request& request,
                                 ReferenceFrameInfoData& result) const;
    std::pair<std::uint32_t, std::uint32_t> FirstOfDecodersLists(std::uint32_t frameNumber) const;
    std::uint32_t DistanceTo(const DPBEntry& entry) const {
        return Context().frameNum - entry.frameNum;
    }
};
