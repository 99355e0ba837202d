#pragma once

#include <utility>

#include "encoder/records/h264_slice.h"
#include "encoder/references/common_dpb.h"

// The decoded picture buffer of one H.264 stream: which pictures a frame refers to, where it is
// reconstructed, and what its slice header says so that a decoder keeps the same pictures.
class H264VideoEncoderDPB : public CMIRELCommonDPB {
  public:
    H264VideoEncoderDPB(uint32_t width, uint32_t height, uint32_t profile, uint32_t level,
                        uint32_t chroma_format_idc, uint32_t clientId, bool alternateBuffers,
                        bool packedLayout, uint32_t bitDepth);

    // Once for each frame, in coding order. Answers the entry used as first reference, or
    // NO_REFERENCE for an intra frame and after an error.
    uint32_t ManageDPBBuffer(const ManageDPBBufferParams& call);

    // Has the slice header tell a decoder the order of the references and how to keep the picture.
    static void CompleteSliceRecord(const ReferenceFrameInfoData& references,
                                    H264_SLICE_HEADER_PARAMS& slice);

  private:
    struct Request {
        ReferenceChoice choice;
        uint32_t secondL0 = NO_REFERENCE;
        uint32_t firstL1 = NO_REFERENCE;
    };

    Request AskRateControl(const ManageDPBBufferParams& call) const;
    const char* Manage(const ManageDPBBufferParams& call, Request& request);
    const char* ChooseReferences(const _sMIRELFrameInfo& frame, Request& request,
                                 ReferenceFrameInfoData& result) const;
    std::pair<uint32_t, uint32_t> FirstOfDecodersLists(uint32_t frameNumber) const;
    uint32_t DistanceTo(const DPBEntry& entry) const { return Context().frameNum - entry.frameNum; }
};
