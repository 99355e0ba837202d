#pragma once
// What the attention filter works with, and the switches that the host's properties set.

#include "arch/tag.h"
#include "camera/common/CProfileUtility.h"
#include "camera/filters/DCN/NeuralLink.h"
#include "camera/filters/DCN/attention/CDcnAttnFiske.h"
#include "camera/filters/DCN/attention/CDcnKVZMetaManager.h"
#include "camera/filters/DCN/attention/CropPipe.h"
#include "camera/filters/DCN/attention/KvzAttnAlgoContainer.h"

#include <optional>

/// In the order in which the filter loads them. Of a context's buffers the first two have one each;
/// the third has the first one's.
enum eAttentionNet : std::uint32_t { ATTENTION_NET, LANDMARKS_NET, OBSTRUCTION_NET };

struct CDcnAttnFiske::Context : FrameContext {
    sCIspFwDetectorFace face = {};
    std::uint32_t faceIndex = 0;
    bool hasFace = false;
    bool isBio = false;          ///< one of a bracket's
    bool skipsAttention = false; ///< only the landmarks count
    std::uint64_t status = 0;    ///< of sCIspMetaDataSharedAttention
    sCIspFwDetectorADResults attention = {};
    sCIspFwDetectorOdResults obstruction = {};
};

struct CDcnAttnFiske::ControlBlock {
    std::uint32_t inputSource = 0;
    bool skipAdNet = false;
    bool isForwardingOff = true;
    bool perfTest = false;
    bool testAttention = false, testObstruction = false; ///< by the built-in samples
    bool forceObstruction = false;
    bool cachesDepth = true;
    bool fakeAttention = false;
    bool skipsAfterEngagement = true;
    bool saveIntermediate = false;
    bool singleFrameMode = false;
    bool forceUsability = false;
    bool isPdpOff = false;
    bool bypass = false;
    std::uint32_t flowType = 0, retryType = 0;
    std::unique_ptr<sCIspFwDetectorADResults> dummy;

    bool hasEngaged = false; ///< somebody, since the channel or the flow has started
    std::uint32_t framesReceived = 0, framesJudged = 0;
    std::uint64_t preparationTime = 0, judgementTime = 0, networkTime = 0; ///< time codes
};

struct CDcnAttnFiske::Resource {
    /// The last frame of depths, whose distances hold for the next frames.
    struct CachedDepth {
        static constexpr std::uint32_t none = ~0u;
        std::uint64_t time = 0; ///< time code; 0: there is none
        std::uint32_t frame = none;
        FwDetectorFpdStatus fpdStatus = kFwDetectorFpdStatusUnknown;
        std::uint16_t picture[DcnFrame::height][DcnFrame::stride / 2];
        static_assert(sizeof(picture) == 114688);

        void Clear() { time = 0, frame = none, fpdStatus = kFwDetectorFpdStatusUnknown; }
        FwDetectorBuffer View() {
            if (time == 0) return {};
            return {picture, DcnFrame::height, DcnFrame::width, DcnFrame::stride,
                    kFwDetectorBufferPixelFormatTypeUInt16};
        }
    };

    explicit Resource(CDcnAttnFiske& filter)
        : link(arch::tag("tmda"), {NEXO_NET_Z415_AD, NEXO_NET_Z415_LO, NEXO_NET_Z415_OD}, &filter) {
    }

    bool isEnabled = false; ///< though the link may have gone since
    NeuralLink link;
    Context ctxs[kQueueSize];
    CropPipe cropPipe;
    std::uint16_t upright[CropPipe::size][CropPipe::size]; ///< the crop, turned
    std::optional<KvzAttnAlgoContainer> detectors;
    CachedDepth depth;
    CProfileUtility profile;

    // Belong to the frame that is being finished.
    sCIspFwDetectorFace face;
    sCIspFwDetectorADResults attention;
    _sROIInfoNode region;
};

/// The marks of the filter's profiler.
enum eAttentionProfile : std::uint32_t {
    PROFILE_AD_PRE = 0,
    PROFILE_AD_CROP = 1,
    PROFILE_OD_PRE = 6,
    PROFILE_OD_CROP = 7,
    PROFILE_OD_POST = 9,
    PROFILE_OD_SHIFT = 10,
};

/// Events for the host's traces.
enum eAttentionTrace : std::uint32_t {
    ATTENTION_TRACE_CONTEXT = 21,
    ATTENTION_TRACE_PREPARED,
    ATTENTION_TRACE_SUBMITTED,
    ATTENTION_TRACE_JUDGING,
    ATTENTION_TRACE_JUDGING_2,
    ATTENTION_TRACE_JUDGED,
};
void attention_trace(std::uint32_t type, std::uint32_t event, std::uint32_t frame = 0);
