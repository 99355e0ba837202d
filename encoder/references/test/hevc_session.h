#pragma once

#include "encoder/ratecontrol/rate_control.h"
#include "encoder/references/hevc_reference_sets.h"
#include "encoder/references/test/coded_frame.h"
#include "encoder/test/judge.h"

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

/// What the host asks of a session.
struct SessionPlan {
    HevcReferenceOptions options;
    std::uint32_t references = 4;
    std::uint32_t temporalLayers = 0;
    std::uint32_t furtherReferences = 0; ///< beyond the first, for P frames
    std::uint32_t lowDelay = 0;
    bool plansSets = true; ///< the host has a set for each place in its pattern
    bool bFramesAreReferences = false;
    bool lowResolutionSearch = false; ///< as a stage of its own, before the pipe
    bool lookAhead = false;           ///< every frame is coded twice
};

/// An H.265 session as host and controller run it, with a model of the pictures in memory and of
/// those that a decoder keeps. After every frame both sides must see the same pictures.
class HevcSession {
  public:
    explicit HevcSession(const SessionPlan& plan);

    /// Codes one frame. `dropped`: rate control takes it back afterwards.
    void Code(const CodedFrame& frame, bool dropped = false);
    /// Codes it for the first time, in a session with look-ahead.
    void LookAhead(const CodedFrame& frame);

    const HEVC_SLICE_HEADER_PARAMS& Slice() const { return *slice; }
    const HEVC_SLICE_RPS& Sets() const { return sets; }
    /// How many slices have brought a set of their own.
    std::uint32_t OwnSets() const { return ownSets; }
    const ReferenceFrameInfoData& References() const { return common.contexts[0].references; }

    /// Everything coded so far, with slice data that mean nothing.
    const judge::Bytes& Bitstream() const { return bitstream; }

  private:
    void WriteParameterSets();
    void Prepare(const CodedFrame& frame);
    void Finish(bool dropped);
    void WriteSlice();
    void SearchLowResolution(MIREL_PICMGMT_RC_UPDATE_DATA& update);
    void Decode(const CodedFrame& frame);

    SessionPlan plan;
    std::unique_ptr<HEVC_RPS_PARAMS> stream = std::make_unique<HEVC_RPS_PARAMS>();
    std::unique_ptr<HEVC_SLICE_HEADER_PARAMS> slice = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
    HEVC_SEQUENCE_HEADER_PARAMS sps = {};
    HEVC_PICTURE_HEADER_PARAMS pps = {};
    HEVC_SLICE_RPS sets = {};
    sCommonParams common = {};
    CRateControl rateControl;
    H265VideoEncoderDPB dpb;
    H265VideoEncoderDPB lowResolutionDpb;
    HevcReferenceSets references;
    MIREL_PICMGMT_PARAMS picture = {};
    std::uint32_t ownSets = 0;
    judge::Bytes bitstream;

    std::map<std::uint32_t, std::uint32_t>
        memory; ///< luma address -> number of the frame that lies there
    std::map<std::int32_t, std::uint32_t> decoder; ///< picture order count -> number
    std::int32_t decoderPreviousPoc = 0;
    std::int32_t decoderLongTerm = -1; ///< the last one's count
};
