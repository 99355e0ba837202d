#include "camera/filters/DCN/modules/fd/face_post_processor.h"

#include "camera/filters/DCN/modules/fd/matrices.h"
#include "camera/filters/DCN/modules/fd/refuse.h"

#include <cstring>
#include <utility>

namespace {

constexpr std::uint32_t net_width = 216, net_height = 256;
constexpr std::uint32_t recurrent_bytes = FwDetectorGru::minScratchBufferBytes(
    kFwDetectorFdRows, kFwDetectorFdColumns, kFwDetectorFdInputs, kFwDetectorFdHidden);

/// Hands out the scratch area from its start.
class Carver {
  public:
    explicit Carver(std::byte* from) : next_(from) {}
    FwDetectorBuffer Bytes(std::uint32_t size) {
        return FwDetectorBuffer::Bytes(std::exchange(next_, next_ + size), size);
    }
    /// A row for each of the grid's.
    FwDetectorBuffer Grid(std::uint32_t channels) {
        const std::uint32_t width = channels * kFwDetectorFdColumns;
        auto* const data = reinterpret_cast<float*>(next_);
        next_ += kFwDetectorFdRows * width * sizeof(float);
        return FwDetectorBuffer::Floats(data, kFwDetectorFdRows, width);
    }

  private:
    std::byte* next_;
};

} // namespace

FwDetectorFdPostProc::~FwDetectorFdPostProc() {
    PELLUM_CHECK_TEXT(ASSERT, "FwDetectorFdDecoder is not stopped!", decoder_.isStopped());
}

bool FwDetectorFdPostProc::start(const FwDetectorFdPostProcConfig& config,
                                 const FwDetectorOcStorage& oc, FwDetectorFdPostProcState& state,
                                 bool singleFrameMode, const sCIspFwDetectorFdFov& fov,
                                 SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    std::uint32_t total = 0;
    for (const std::uint32_t size : config.groupSize)
        total += size;
    if (total > kFwDetectorFdMaxTotal) return fwDetectorRefuse("Scratch buffer overrun!\n");

    std::memcpy(version_, config.version, sizeof(version_));
    disableOnlineCustomization_ = config.disableOnlineCustomization;
    netOutputPixelFormat_ = config.netOutputPixelFormat;
    netOutputMin_ = config.netOutputMin, netOutputMax_ = config.netOutputMax;
    selectScore_ = config.selectScore, detectScore_ = config.detectScore;
    total_ = total;

    state.weights = config.weights;
    std::memcpy(state.bins, config.bins, sizeof(state.bins));
    constexpr auto hidden = kFwDetectorFdHidden;
    for (int gate = 0; gate < FwDetectorGru::gate_count; ++gate)
        state.gates[gate] = {
            FwDetectorBuffer::Floats(state.weights.W[gate], kFwDetectorFdInputs, hidden),
            FwDetectorBuffer::Floats(state.weights.U[gate], hidden, hidden),
            FwDetectorBuffer::Floats(state.weights.b[gate], 1, hidden)};
    outWeights_ = state.outWeights =
        FwDetectorBuffer::Floats(state.weights.outWeights, total, hidden);
    outBias_ = state.outBias = FwDetectorBuffer::Floats(state.weights.outBias, 1, total);
    for (std::uint32_t i = 0; i < std::size(state.bins); ++i)
        state.binViews[i] =
            FwDetectorBuffer::Floats(state.bins[i], 1, config.groupSize[FD_GROUP_POSE0 + i]);
    state.scratch = FwDetectorBuffer::Bytes(state.scratchBytes, sizeof(state.scratchBytes));

    Carver scratch(state.scratchBytes);
    X_ = scratch.Grid(kFwDetectorFdInputs);
    const FwDetectorBuffer ofRecurrentStage = scratch.Bytes(recurrent_bytes);
    H_ = scratch.Grid(hidden);
    Y_ = scratch.Grid(total);
    if (!gru_.start({kFwDetectorFdColumns, kFwDetectorFdRows, 1}, state.gates, ofRecurrentStage))
        return fwDetectorRefuse("FD GRU start failed!\n");
    FwDetectorFdDecoderConfig decoder{config.imgWidth,    config.imgHeight,
                                      net_width,          net_height,
                                      config.selectScore, config.highSensitivityScore,
                                      config.detectScore, {}};
    std::memcpy(decoder.groupSize, config.groupSize, sizeof(decoder.groupSize));
    if (!decoder_.start(decoder, state.binViews,
                        scratch.Bytes(sizeof(FwDetectorFdDecoder::Scratch)), singleFrameMode, fov))
        return fwDetectorRefuse("FD decoder start failed!\n");
    setOnlineCustomization(oc);
    return true;
}

void FwDetectorFdPostProc::stop() {
    decoder_.stop();
    gru_.stop();
}

void FwDetectorFdPostProc::setOnlineCustomization(const FwDetectorOcStorage& oc) {
    // The version has 64 bits, of which these are the upper ones.
    constexpr std::uint32_t accepted = 512;
    const bool applies =
        disableOnlineCustomization_ == 0 && oc.version == 0 && oc.reserved == accepted;
    ocScale_ = applies ? oc.irDistScale : 1;
    ocOffset_ = applies ? oc.irDistOffset : 0;
}

bool FwDetectorFdPostProc::process(FwDetectorBuffer input, std::uint64_t timestamp,
                                   eCIspFwDetectorFdSensitivity sensitivity,
                                   sCIspFwDetectorFDResults& results) {
    results.selectThreshold = selectScore_;
    results.detectThreshold = detectScore_;
    results.singleFrameMode = decoder_.singleFrameMode();
    results.ocScale = ocScale_, results.ocOffset = ocOffset_;
    results.checkpoint = decoder_.checkpoint();
    std::memcpy(results.version, version_, sizeof(version_));

    if (netOutputPixelFormat_ != kFwDetectorBufferPixelFormatTypeUInt8)
        return fwDetectorRefuse("Unsupported net output pixel format (%d)!\n",
                                netOutputPixelFormat_);
    if (input.pixelFormat != kFwDetectorBufferPixelFormatTypeUInt8)
        return fwDetectorRefuse("Unexpected net output pixel format (%d)!\n", input.pixelFormat);
    input.scale = (netOutputMax_ - netOutputMin_) / 255;
    input.offset = netOutputMin_;
    fwDetectorChwUInt8ToHwcFloat(input, X_, kFwDetectorFdInputs, kFwDetectorFdRows,
                                 kFwDetectorFdColumns);
    if (!gru_.process(X_, &H_)) return fwDetectorRefuse("GRU process failed!\n");

    for (std::uint32_t row = 0; row < kFwDetectorFdRows; ++row)
        for (std::uint32_t column = 0; column < kFwDetectorFdColumns; ++column) {
            const auto cell = [&](const FwDetectorBuffer& grid, std::uint32_t channels) {
                return FwDetectorBuffer::Floats(grid.Row<float>(row) + column * channels, 1,
                                                channels);
            };
            const FwDetectorBuffer logits = cell(Y_, total_);
            fwDetectorVectorDotBatch(outWeights_, cell(H_, kFwDetectorFdHidden), logits);
            float* const to = logits.Row<float>(0);
            const float* const bias = outBias_.Row<const float>(0);
            for (std::uint32_t i = 0; i < total_; ++i)
                to[i] += bias[i];
        }
    if (!decoder_.process(Y_, timestamp, sensitivity, results, results.selectThreshold))
        return fwDetectorRefuse("FD decoder failed!\n");
    if (disableOnlineCustomization_ == 0)
        for (std::uint32_t i = 0; i < results.numResults; ++i)
            results.faces[i].distance = ocOffset_ + ocScale_ * results.faces[i].distance;
    return true;
}
