#pragma once
// The messages that a flow takes and gives: which buffer stands where, and what goes with them.

#include "camera/records/pipeline/multi_pass.h"
#include "pellum/buffers/CBuffer.h"

/// A frame on its way into a flow, with an sFrameExtraInfo. Any buffer may be missing.
enum eFlowInputSlot : std::size_t {
    FLOW_IN_FRAME,
    FLOW_IN_METADATA,
    FLOW_IN_HOST_METADATA,
    FLOW_IN_REPROCESS_OUTPUT, ///< where a frame that the host has sent is to go
    FLOW_IN_HUE_MAP_INPUT,
    FLOW_IN_HUE_MAP_OUTPUT,
    FLOW_IN_TOT,
};

/// A finished frame on its way to the sink, with an sFrameExtraInfo.
enum eFlowFrameSlot : std::size_t {
    FLOW_FRAME_STREAM0,
    FLOW_FRAME_HOST_METADATA,
    FLOW_FRAME_STREAM1,
    FLOW_FRAME_CLRPROC,
    FLOW_FRAME_RAW,
    FLOW_FRAME_BAYER_RAW,
    FLOW_FRAME_PRE_SCALE,
    FLOW_FRAME_FPC_OR_KEPT_RAW,
    FLOW_FRAME_TOT,
};

enum eFlowBundleSlot : std::size_t {
    FLOW_BUNDLE_HITH, ///< thumbnail and histograms
    FLOW_BUNDLE_AFE0,
    FLOW_BUNDLE_DPC_STAT0,
    FLOW_BUNDLE_FPC0, ///< empty when it goes to the host with the frame
    FLOW_BUNDLE_AFE1,
    FLOW_BUNDLE_DPC_STAT1,
    FLOW_BUNDLE_FPC1,
    FLOW_BUNDLE_STATS0,
    FLOW_BUNDLE_STATS1,
    FLOW_BUNDLE_FD_MAP,
    FLOW_BUNDLE_DPM,
    FLOW_BUNDLE_PDE_RAW_RES,
    FLOW_BUNDLE_UNUSED,
    FLOW_BUNDLE_KEY_POINTS,
    FLOW_BUNDLE_HUE_MAP,
    FLOW_BUNDLE_TOT,
};

/// A job's side outputs: the data of the one buffer in a flow's message to algorithm control. The
/// bundle holds a reference on each and gives them up with its own last release, so its receiver
/// releases only the bundle, and retains what it wants to keep.
struct sFlowBundle {
    CBuffer* slot[FLOW_BUNDLE_TOT];

    /// An empty one for null: a dropped job's message may come without a buffer.
    static const sFlowBundle& of(const CBuffer* buffer) {
        static constexpr sFlowBundle empty = {};
        return buffer != nullptr ? *static_cast<const sFlowBundle*>(buffer->DataPointer()) : empty;
    }
};
static_assert(sizeof(sFlowBundle) == 120);

/// Goes with a bundle. A running flow answers every job that it has admitted with exactly one.
struct sFlowExtraInfo {
    std::uint32_t channel;
    std::uint32_t frameNum;
    std::uint32_t ispConfigId;
    std::uint8_t dropped; ///< the job hasn't run, and its bundle is empty
    eMultiPassMode mpMode;
    eMultiStepMode msMode;
    std::uint8_t passId, stepId;
    std::uint32_t hithThumbOffset, hithLhistOffset; ///< as the job's algorithm data had them
};
static_assert(sizeof(sFlowExtraInfo) == 36);
