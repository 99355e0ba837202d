#pragma once
// What the face detector works with, and the switches that the host's properties set.

#include "arch/tag.h"
#include "camera/filters/DCN/NeuralLink.h"
#include "camera/filters/DCN/detector_logs.h"
#include "camera/filters/DCN/faces/CFDDcnProcFiske.h"
#include "camera/filters/DCN/faces/FrameLog.h"
#include "camera/filters/DCN/modules/fd/models.h"
#include "camera/records/faces/flow.h"

#include <optional>

struct CFDDcnProcFiske::ControlBlock {
    enum InputSource : std::uint32_t { INPUT_CAMERA, INPUT_TEST = 2, INPUT_TOT };
    enum InputType : std::uint32_t { TYPE_BY_PIN, TYPE_IR, TYPE_DEPTH = 3, TYPE_TOT };

    std::uint32_t inputSource = INPUT_CAMERA, inputType = TYPE_BY_PIN;
    bool outputDisconnected = false;
    bool singleFrameMode = false;
    FwDetectorOcStorage oc = {};
    sCIspFwDetectorFdFov fov = {520, 656, 330};
    sCIspFwDetectorFdFov fovInForce = {}; ///< that one while a face is enrolled, else everywhere
    bool allowOnlineCustomization = false;
    bool disableFov = false;
    bool showLogsAtStop = false;
    bool saveIntermediate = false;
    std::uint8_t skipFd3dForMatch = 1;
    bool perfTest = false;
    bool testNetworkOutput = false; ///< frames are judged by the built-in test picture
    bool allValidFrames = false;    ///< also those that nobody has lit or asked for
    bool testRepeatedly = false;
    bool bypass = false;
    std::uint32_t testDecimation = 0;
    std::uint32_t fakeBox = 0; ///< x, y, width and height, in 256ths of the frame
    std::uint32_t flowType = KVZ_FLOW_NONE;
    std::optional<sCIspFwDetectorFaceBox> dummy;

    // Since the channel has started.
    FDStatistics statistics;
    std::uint64_t outputPathUUID = 0; ///< names the host's folder for dumps
    bool hasWarnedOfFov = false;
    std::optional<std::uint32_t> lastFrame[2]; ///< infrared, depth
};

struct CFDDcnProcFiske::Resource {
    struct Context : FrameContext {
        FrameLog::Entry* log = nullptr;
    };

    explicit Resource(CFDDcnProcFiske& filter)
        : link(arch::tag("fdir"), {NEXO_NET_Z415_FD2D}, &filter) {}

    bool isEnabled = false; ///< though the link may have gone since
    NeuralLink link;
    Context ctxs[kFDQueueSize];
    FrameLog frameLog;
    FwDetectorFdPostProc postProcessor;
    FwDetectorFdPostProcState state;
    sCIspFwDetectorFDResults results;
};
