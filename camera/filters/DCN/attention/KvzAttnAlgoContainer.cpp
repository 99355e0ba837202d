/*
 * Holds the processing around the networks, and checks it against built-in samples. initialize()
 * comes first, as setNetInputs() copies the size that it computes. For a check, SampleCrop()
 * supplies a known picture, verifyNetInput() and verifyNetOutput() compare what goes into the
 * networks and what comes out, and verifyResults() runs the sample outputs through fresh detectors
 * and compares the outcome.
 */
#include "camera/filters/DCN/attention/KvzAttnAlgoContainer.h"

#include "camera/common/BufferDiff.h"
#include "camera/common/CDebugUtility.h"
#include "camera/filters/AICam/nodes/views.h"
#include "camera/filters/DCN/CKvzDebugUtils.h"
#include "camera/filters/DCN/detector_logs.h"
#include "camera/filters/DCN/network_samples.h"
#include "pellum/make.h"

#include <cstring>

void KvzAttnAlgoContainer::initialize(SysPlatformId id, bool singleFrameMode) {
    FwDetectorAdPreProcParams params;
    // adPre starts first, because adPost needs its parameters, and netInputSize_ comes from them
    // too. The starts stand inside the checks, so these must evaluate their argument in every
    // build.
    PELLUM_CHECK_TEXT(ASSERT, "Attention: pre-processing initialization failed",
                      adPre.start(fwDetectorAttentionInputModel, id) && adPre.getParams(params));
    PELLUM_CHECK_TEXT(ASSERT, "Attention: post-processing initialization failed",
                      adPost.start(fwDetectorAttentionModel, params, state_, id));
    PELLUM_CHECK_TEXT(ASSERT, "Error: Ux feedback processing initialization failed",
                      uxFeedback.start(fwDetectorUserFeedbackModel, singleFrameMode, id));
    PELLUM_CHECK_TEXT(ASSERT, "Error: OD pre-processing initialization failed!\n",
                      odPre.start(fwDetectorObstructionInputModel, id));
    PELLUM_CHECK_TEXT(ASSERT, "Error: OD post-processing initialization failed!\n",
                      odPost.start(fwDetectorObstructionModel, singleFrameMode, id));
    // One channel of 128 rows at 128 bytes makes 16384.
    const FwDetectorNetBufferDesc& input = params.inputs[0];
    netInputSize_ = std::size_t{input.channels} * input.height *
                    RowBytes(BytesOf(input.pixelFormat) * input.width);
}

void KvzAttnAlgoContainer::setNetInputs(void* input, const void* picture) {
    // Relies on initialize() for the size, and on a picture whose rows are as long as RowBytes()
    // makes them.
    std::memcpy(input, picture, netInputSize_);
}

std::uint64_t KvzAttnAlgoContainer::memCount() const {
    using namespace network_samples;
    std::uint64_t total = 0;
    // Counted are the sizes of objects, models and samples; the networks' buffers aren't among
    // them.
    kvzMemCount(total, "AD Proc", sizeof(adPre) + sizeof(adPost));
    kvzMemCount(total, "AD Cfg",
                sizeof(fwDetectorAttentionInputModel) + sizeof(fwDetectorAttentionModel));
    kvzMemCount(total, "AD testVector",
                attention_input().size() + attention_output().size() + landmarks_output().size());
    kvzMemCount(total, "OD Config.",
                sizeof(fwDetectorObstructionInputModel) + sizeof(fwDetectorObstructionModel));
    kvzMemCount(total, "OD testVector", obstruction_input().size() + obstruction_output().size());
    return total;
}

void KvzAttnAlgoContainer::SampleCrop(const FwDetectorBuffer& crop) {
    constexpr int unseen = 2; // bits, by the statistics
    const auto* from = network_samples::attention_input().data();
    // A sample byte of 255 becomes 1020 in the crop. The sample's rows follow each other without
    // gaps, and it has to hold at least as many pixels as the crop.
    for (std::uint32_t y = 0; y < crop.height; ++y)
        for (std::uint32_t x = 0; x < crop.width; ++x)
            crop.At<std::uint16_t>(x, y) = static_cast<std::uint16_t>(*from++) << unseen;
}

bool KvzAttnAlgoContainer::verifyNetInput(const void* picture) {
    constexpr int level = 255;
    constexpr std::size_t side = 128;
    sBufferDiffStat stat;
    BufferDiff(picture, network_samples::attention_input().data(), side, side, side, stat, level);
    // A differing byte adds 1 to the count and at least 1 to the sum, so both agree while no byte
    // is off by more than 1. Three bytes off by 1 give 3 and 3; one off by 2 gives 2 and 1, which
    // fails.
    return stat.sumAbsDiff == stat.numDiff;
}

bool KvzAttnAlgoContainer::verifyNetOutput(const void* attention, const void* landmarks) {
    constexpr int level = 255;
    constexpr std::size_t rows = 128, row = 16, stride = 64;
    // Zeroed, since first isn't filled when attention is null and must then count as no
    // difference.
    sBufferDiffStat first = {}, second = {};
    CLogger::Debug("MSG: ", nullptr, 0, "\033[34m\"AD Net output Verification\"\033[39m");
    if (attention != nullptr)
        BufferDiff(attention, network_samples::attention_output().data(), attention_bytes, 1,
                   attention_bytes, first, level);
    CLogger::Debug("MSG: ", nullptr, 0, "\033[34m\"LO Net output Verification\"\033[39m");
    // Of each 64 bytes the first 16 are compared, in 128 rows; the other 48 may differ.
    BufferDiff(landmarks, network_samples::landmarks_output().data(), row, rows, stride, second,
               level);
    return first.numDiff + second.numDiff == 0;
}

namespace {

struct Reference {
    // Separate detectors, so that a check doesn't disturb the state of those in use.
    KvzAttnAlgoContainer detectors;
    sCIspFwDetectorADResults attention = {};
    sCIspFwDetectorOdResults obstruction = {};
};
/// The detectors only read.
void* data_of(std::span<const std::byte> sample) { return const_cast<std::byte*>(sample.data()); }

} // namespace

bool KvzAttnAlgoContainer::verifyResults(const sCIspFwDetectorADResults& results,
                                         sCIspFwDetectorFace face, std::uint32_t faceIndex,
                                         bool withAttention, SysPlatformId id) {
    const auto it = pellum::try_make<Reference>();
    if (!it) return false;
    it->detectors.initialize(id, true);
    // withAttention has to say whether the results under test had this network's output, since the
    // reference gets null otherwise.
    void* const eyes = withAttention ? data_of(network_samples::attention_output()) : nullptr;
    return it->detectors.adPost.process(attention(eyes),
                                        landmarks(data_of(network_samples::landmarks_output())), 0,
                                        faceIndex, face, it->attention) &&
           compareADResult(results, it->attention) == 0;
}

bool KvzAttnAlgoContainer::verifyResults(const sCIspFwDetectorOdResults& results,
                                         SysPlatformId id) {
    const auto it = pellum::try_make<Reference>();
    if (!it) return false;
    // The single-frame switch goes on to odPost, which sees just one frame here.
    it->detectors.initialize(id, true);
    return it->detectors.odPost.process(obstruction(data_of(network_samples::obstruction_output())),
                                        0, it->obstruction) &&
           compareODResult(results, it->obstruction) == 0;
}

void KvzAttnAlgoContainer::saveNetIO(const void* attention, const void* landmarks,
                                     const void* input, std::uint64_t uuid, std::uint32_t frame) {
    const auto save = [&](const char* format, const void* from, std::size_t size) {
        // A null leaves its file out, so a caller can save what it has.
        if (from != nullptr)
            CDebugUtility::saveDebugFile(from, size, format, static_cast<unsigned long long>(uuid),
                                         static_cast<int>(frame));
    };
    // For uuid 7 and frame 12 this is FD-7/lo-netout-012.raw; the uuid picks the directory, and
    // the frame keeps the files apart.
    save("FD-%llu/lo-netout-%03d.raw", landmarks, landmark_bytes);
    save("FD-%llu/ad-netin-%03d.raw", input, input_bytes);
    save("FD-%llu/ad-netout-%03d.raw", attention, attention_bytes);
}
