#pragma once
// What the filter works with: its networks' link and buffers, the nodes of each channel, and the
// one frame that is under way.

#include "camera/common/CProfileUtility.h"
#include "camera/filters/AICam/CAICamMetaKesto1.h"
#include "camera/filters/AICam/CAICamProcKesto1.h"
#include "camera/filters/AICam/CutPipe.h"
#include "camera/filters/AICam/FaceNetworks.h"
#include "camera/filters/AICam/procedures.h"

#include <optional>

/// The marks of the filter's profiler.
enum eAICamProfile : std::uint32_t {
    PROFILE_DET_PRE = 0,
    PROFILE_MALLOC = 2,
    PROFILE_NET_INIT,
    PROFILE_CV_PIPE,
    PROFILE_DET_NET = 6,
    PROFILE_DET_POST,
    PROFILE_TRK_PRE,
    PROFILE_TRK_CROP,
    PROFILE_TRK_NET,
    PROFILE_TRK_POST,
    PROFILE_ATTR_NET,
    PROFILE_ATTR_PRE,
    PROFILE_ATTR_CROP,
    PROFILE_ATTR_POST,
    PROFILE_FILES,
    PROFILE_META,
};

struct CAICamProcKesto1::Resource {
    /// All channels share these; a tracker's own are with its channel.
    struct Buffers {
        std::uint64_t detInput, detOutput;
        std::uint64_t intermediate; ///< of whichever network runs
        std::uint64_t instanceCrops;
        std::uint64_t attrInput, attrOutput;
        std::uint32_t attrOutputSize;
        /// The templates of all slots are made anew together, also of those whose exemplar is old.
        std::uint64_t exemplarCrops[kAICamV1MaxChl];
        std::uint64_t templates[kAICamV1MaxChl], netOutputs[kAICamV1MaxChl];
    };

    FaceNetworks link;
    CutPipe cutPipe;
    Buffers buffers = {};
    std::optional<AcV1AlgorithmContainer> pCtn[kAICamV1MaxChl];

    HeldBuffer refs[AICAM_BUF_TOT];
    AcV1FrameInput input;
    CAICamMetaKesto1 meta;
    AcV1Result result = {};
    AcDetV1Control detControl = {};
    AcTrkV1Control trkControl = {};
    AcAttrV1Control attrControl = {};
    AcTrkV1NetInputCropControls trkCrops = {};
    AcAttrV1NetInputCropControls attrCrops = {};

    std::byte* replayFile = nullptr; ///< a recorded buffer of the host's
    std::uint32_t framesSeen = 0, cropsDumped = 0;
    CProfileUtility profile;

    void Cut(const AcV1CropResizeCfg& piece, std::uint64_t to, const char* name) {
        profile.startNode(PROFILE_CV_PIPE, name);
        cutPipe.Cut(input, piece, to);
        profile.stopNode(PROFILE_CV_PIPE);
    }
};

/// Events for the host's traces.
enum eAICamTrace : std::uint32_t {
    AICAM_TRACE_INIT,
    AICAM_TRACE_INIT_DONE,
    AICAM_TRACE_NET_INIT,
    AICAM_TRACE_NET_INIT_DONE,
    AICAM_TRACE_FRAME,
    AICAM_TRACE_RELEASED,
    AICAM_TRACE_DET_PRE,
    AICAM_TRACE_DET_PRE_DONE,
    AICAM_TRACE_DET_NET,
    AICAM_TRACE_DET_NET_DONE,
    AICAM_TRACE_DET_POST,
    AICAM_TRACE_DET_POST_DONE,
    AICAM_TRACE_TRK_PRE,
    AICAM_TRACE_TRK_CROPS,
    AICAM_TRACE_TRK_NET,
    AICAM_TRACE_TRK_NET_DONE,
    AICAM_TRACE_TRK_POST,
    AICAM_TRACE_TRK_POST_DONE,
    AICAM_TRACE_ATTR_PRE,
    AICAM_TRACE_ATTR_CROPS,
    AICAM_TRACE_ATTR_NET,
    AICAM_TRACE_ATTR_NET_DONE,
    AICAM_TRACE_ATTR_POST,
    AICAM_TRACE_ATTR_POST_DONE,
};
