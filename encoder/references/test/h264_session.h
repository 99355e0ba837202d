#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/ratecontrol/rate_control.h"
#include "encoder/records/common_params.h"
#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/h264_slice.h"
#include "encoder/references/h264_dpb.h"
#include "encoder/references/test/coded_frame.h"
#include "encoder/test/judge.h"

#include <cstdint>
#include <map>
#include <tuple>
#include <vector>

struct H264Plan {
    std::uint32_t GOP_M = 1;
    std::uint32_t references = 2;
    bool twoReferences = false;
    std::uint32_t baseFrameRate = NOT_GIVEN; ///< of 30: the frames between may be dropped
    std::uint32_t log2MaxFrameNum = 4;
    bool lowDelay = false;            ///< B frames that only look back
    bool lowResolutionSearch = false; ///< as a stage of its own, before the pipe
};

/// An H.264 session as host and controller run it. A picture has three macroblocks: the first shows
/// the frame's own colour, the others are copied from the first one of its two references. So a
/// decoder shows which pictures it took.
class H264Session {
  public:
    explicit H264Session(const H264Plan& plan);

    void Code(const CodedFrame& frame);

    const judge::Bytes& Bitstream() const { return bitstream; }
    /// The hashes of what a decoder should show, in output order.
    std::vector<std::string> Expected() const;
    const ReferenceFrameInfoData& References() const { return common.contexts[0].references; }

  private:
    using Colours = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;

    void WriteParameterSets();
    void WriteSlice(H264_SLICE_HEADER_PARAMS& slice, const Colours& colours);
    static void WriteColour(WriteBits& writer, std::uint32_t colour);
    void Take(const std::uint8_t* bytes, std::size_t count);

    H264Plan plan;
    H264_SEQUENCE_HEADER_PARAMS sps = {};
    H264_PICTURE_HEADER_PARAMS pps = {};
    sCommonParams common = {};
    CRateControl rateControl;
    H264VideoEncoderDPB dpb;
    H264VideoEncoderDPB lowResolutionDpb;
    MIREL_PICMGMT_PARAMS picture = {};
    judge::Bytes parameterSets;
    judge::Bytes bitstream;

    std::map<std::uint32_t, std::uint32_t>
        memory;                             ///< luma address -> colour of the frame that lies there
    std::map<std::uint32_t, Colours> shown; ///< by frame number
};
