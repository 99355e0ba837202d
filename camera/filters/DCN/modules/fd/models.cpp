/*
 * Holds the constant settings that the detectors' start functions take, and no code. Picture sizes
 * and the 128 x 128 input are named once and shared, so that the stages agree on them. constinit
 * has them ready before any dynamic initialisation, and the header's extern declarations make them
 * visible to other sources, which const alone would not.
 */
#include "camera/filters/DCN/modules/fd/models.h"

namespace {

// Both sizes have nearly the same shape: the height shrinks 5.125 times, the width 5.11 times.
constexpr std::uint32_t image_height = 1312, image_width = 1104;
constexpr std::uint32_t small_height = 256, small_width = 216;

constexpr FwDetectorNetBufferDesc crop = {128, 128, 1, kFwDetectorBufferPixelFormatTypeUInt8, 1, 0};
constexpr float degree = 0.0174533f;

} // namespace

// The 16 x 16 x 8 of loOutputs must agree with kFwDetectorLoSize and kFwDetectorLoChannels in
// landmarks.h.
constinit const FwDetectorMtPreProcConfig fwDetectorAttentionInputModel = {
    .version = "15.5",
    .allowAspectRatioChange = 1,
    .rotateToUpright = 1,
    .origImgHeight = image_height,
    .origImgWidth = image_width,
    .downImgHeight = small_height,
    .downImgWidth = small_width,
    .dstImgHeight = crop.height,
    .dstImgWidth = crop.width,
    .netInputMinValue = -2.5f,
    .netInputMaxValue = 5,
    .unused = {degree, degree, degree, 0.001f, 656, 656, 656, 656, 1, 1, 1, 1, 1, 1},
    .params = {.numBuffers = 1,
               .inputNames = {"inferenceFeed/q"},
               .inputs = {crop},
               .numAttnOutputs = 1,
               .attnOutputNames = {"eyeclosedLoss/logits/MatMul/q"},
               .attnOutputs = {{1, 1, 2, kFwDetectorBufferPixelFormatTypeInt8, 0.249118f, 0}},
               .loInputName = "images/q",
               .loInput = crop,
               .numLoOutputs = 1,
               .loOutputNames = {"final_map/Conv2D/q"},
               .loOutputs = {{16, 16, 8, kFwDetectorBufferPixelFormatTypeInt8, 0.103867f, 0}}}};

// loMin and loMax span 26.4861, which over 255 steps is the 0.103867 in loOutputs above, so these
// change together.
constinit const FwDetectorMtPostProcConfig fwDetectorAttentionModel = {
    .version = "15.5",
    .imgHeight = image_height,
    .imgWidth = image_width,
    .fdScoreThreshold = 0.58191f,
    .unused = {0, 0.1f},
    .inputMin = -127,
    .inputMax = 128,
    .unused2 = {0, -127, 128},
    .eyesClosedThreshold = 0.162622f,
    .attnRange = {-127, 128},
    .occlusionThreshold = 0.76482f,
    .loMin = -13.1911f,
    .loMax = 13.295f,
    .loPixelFormat = kFwDetectorBufferPixelFormatTypeInt8,
    .loRegressBox = 1};

// The small picture is squeezed to a square, by 128 / 216 = 0.593 across and 0.5 down, within the
// limits that FwDetectorOdPreProc::process sets.
constinit const FwDetectorOdPreProcConfig fwDetectorObstructionInputModel = {
    .version = "3.0",
    .origImgHeight = image_height,
    .origImgWidth = image_width,
    .downImgHeight = small_height,
    .downImgWidth = small_width,
    .inputName = "input_1/q",
    .netInputBufferDesc = crop};

// Of 32 x 32 cells, 256 must reach pixelThreshold for an unfiltered score of 0.25 to pass
// obstructionThreshold, as 255 give 0.249.
constinit const FwDetectorOdPostProcConfig fwDetectorObstructionModel = {
    .version = "3.0",
    .origImgHeight = image_height,
    .origImgWidth = image_width,
    .outputName = "conv2d_15/convolution/q",
    .netOutputBufferDesc = {32, 32, 1, kFwDetectorBufferPixelFormatTypeInt8, 1, 0},
    .pixelThreshold = 0.1875f,
    .obstructionThreshold = 0.249581f,
    .netOutputMin = -10.574781f,
    .netOutputMax = 10.658048f};

constinit const FwDetectorUxFeedbackProcConfig fwDetectorUserFeedbackModel = {
    .imgHeight = image_height,
    .imgWidth = image_width,
    .minDepth = 150,
    .maxDepth = 800,
    .minValidFraction = 0.35f};
