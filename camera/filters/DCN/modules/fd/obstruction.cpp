/*
 * Prepares the small picture for the obstruction network and judges what the network returns. The
 * first class only works out scaling factors. The second turns the output into probabilities,
 * takes the share of covered cells, smooths it over time unless in single frame mode, and compares
 * it with a threshold. Both need a successful start before process, and the second carries its
 * filter and timestamps from one frame to the next.
 */
#include "camera/filters/DCN/modules/fd/obstruction.h"

#include "camera/filters/DCN/modules/fd/refuse.h"

#include <algorithm>
#include <cstring>

bool FwDetectorOdPreProc::start(const FwDetectorOdPreProcConfig& config, SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    if (config.origImgWidth == 0 || config.origImgHeight == 0)
        return fwDetectorRefuse("Invalid original image width or height!\n");
    if (config.downImgWidth == 0 || config.downImgHeight == 0)
        return fwDetectorRefuse("Invalid downsized image width or height!\n");
    if (config.netInputBufferDesc.width == 0 || config.netInputBufferDesc.height == 0)
        return fwDetectorRefuse("Invalid dst image width or height!\n");
    // Copied only after all checks, so a refused start leaves the earlier settings in force. The
    // checks also keep process from dividing by 0.
    m_config = config;
    return true;
}

bool FwDetectorOdPreProc::process(FwDetectorCropResizeCfg& out) const {
    const FwDetectorNetBufferDesc& input = m_config.netInputBufferDesc;
    const float x = static_cast<float>(input.width) / static_cast<float>(m_config.downImgWidth);
    const float y = static_cast<float>(input.height) / static_cast<float>(m_config.downImgHeight);
    // The greater factor is held against the upper limit and the lesser against the lower, which
    // covers both directions. The limits themselves are allowed.
    if (std::max(x, y) > kFwDetectorMaxFactor) return fwDetectorRefuse("Scaling factor over 4!\n");
    if (std::min(x, y) < kFwDetectorMinFactor)
        return fwDetectorRefuse("Scaling factor less than 1/4!\n");
    out = {};
    out.SetFactors(x, y);
    out.dstWidth = input.width, out.dstHeight = input.height;
    // Set only in a direction where the picture grows: 216 to 128 leaves it at 0.
    out.rsModeX = x > 1, out.rsModeY = y > 1;
    return true;
}

bool FwDetectorOdPostProc::start(const FwDetectorOdPostProcConfig& config, bool singleFrameMode,
                                 SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    if (config.origImgWidth == 0 || config.origImgHeight == 0)
        return fwDetectorRefuse("Invalid original image width or height!\n");
    // The range's width becomes the scale in computeOdScore, which has to be positive.
    if (config.netOutputMax <= config.netOutputMin)
        return fwDetectorRefuse("Invalid FwDetectorOdPostProc input range!\n");
    m_config = config;
    singleFrameMode_ = singleFrameMode;
    timeSinceLast_ = 0;
    filter_.Restart();
    return true;
}

// input is a copy because its scale, offset and target are changed here. The map is a view of
// probabilities_, so each call overwrites the last one's. Its size is fixed at 32 x 32, whatever
// the settings say.
float FwDetectorOdPostProc::computeOdScore(FwDetectorBuffer input, float pixelThreshold) {
    const FwDetectorBuffer map = FwDetectorBuffer::Floats(probabilities_[0], size, size);
    if (input.pixelFormat != kFwDetectorBufferPixelFormatTypeFloat) {
        PELLUM_CHECK_TEXT(ASSERT, "Incorrect OD post processing input pixel format!",
                          input.pixelFormat == m_config.netOutputBufferDesc.pixelFormat);
        // An 8-bit value has 255 steps from lowest to highest: a range of 21.23 makes each about
        // 0.083.
        input.scale = (m_config.netOutputMax - m_config.netOutputMin) / 255;
        input.offset = 0;
        fwDetectorChwInt8ToHwcFloat(input, map, 1, size, size);
        // From here on the sigmoid works in place, while float input is read straight from the
        // caller's buffer.
        input = map;
    }
    sigmoidFloatToFloat(input, map);
    const auto covered = std::count_if(probabilities_[0], probabilities_[0] + size * size,
                                       [pixelThreshold](float it) { return it >= pixelThreshold; });
    return static_cast<float>(covered) / (size * size);
}

bool FwDetectorOdPostProc::process(const FwDetectorBuffer& networkOutput, std::uint64_t timestamp,
                                   sCIspFwDetectorOdResults& results) {
    std::memcpy(results.version, m_config.version, sizeof(results.version));
    fwDetectorCopyVersion(results.libVersion);
    // Filled before this frame changes anything, so it shows the state that the frame was met
    // with.
    results.checkpoint = {};
    results.checkpoint.hasInput = networkOutput.data != nullptr;
    results.checkpoint.pixelThreshold = m_config.pixelThreshold;
    results.checkpoint.obstructionThreshold = m_config.obstructionThreshold;
    results.checkpoint.singleFrameMode = singleFrameMode_;
    results.checkpoint.lastTimestamp = lastTimestamp_;
    results.checkpoint.timeSinceLast = timeSinceLast_;
    results.checkpoint.filter = filter_.Checkpoint();
    results.isCameraObstructed = 0;
    // No share of cells is negative, so -1 can't be taken for a score. A frame without data ends
    // here with true and leaves the filter and the timestamps as they were.
    results.score = -1;
    if (networkOutput.data == nullptr) return true;

    float score = computeOdScore(networkOutput, m_config.pixelThreshold);
    if (!singleFrameMode_) {
        // A lastTimestamp_ of 0 means that no frame came before. Timestamps should rise, since an
        // earlier one would wrap round to a huge difference.
        timeSinceLast_ = lastTimestamp_ != 0 ? timestamp - lastTimestamp_ : 0;
        if (timeSinceLast_ > fwDetectorLongestGap) {
            timeSinceLast_ = 0;
            // This comes before the new score is filtered, so that scores from before a long gap
            // don't weigh on it.
            filter_.Restart();
        }
        score = filter_.filter(score);
        lastTimestamp_ = timestamp;
    }
    results.isCameraObstructed = score >= m_config.obstructionThreshold;
    results.score = score;
    return true;
}
