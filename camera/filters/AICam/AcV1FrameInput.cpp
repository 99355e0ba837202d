#include "camera/filters/AICam/AcV1FrameInput.h"

#include "arch/saturate.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/objects/CLogger.h"

namespace {
constexpr float input_aspect = float{kAICamV1DetInputWidth} / float{kAICamV1DetInputHeight};
}

int AcV1FrameInput::Initialize(const CBuffer& lumas, const CBuffer& chromas, bool twoBytes,
                               std::uint32_t width, std::uint32_t height, int level) {
    if (width == 0 || height == 0) return -1;
    pyr = {.format = twoBytes, .numLevels = numLevels, .widths = {}, .heights = {}, .strides = {}};
    pyrInputFrameWidth = width;
    pyrInputFrameHeight = height;
    for (std::uint32_t l = 0; l < numLevels; ++l) {
        const auto plane = [](const CBuffer& from, std::size_t n) {
            if (n >= from.Planes().size()) return CBuffer::Plane{};
            return from.Planes()[n];
        };
        // A level's chroma is half as high, and so the next plane.
        const CBuffer::Plane y = plane(lumas, l), c = plane(chromas, l + 1);
        width = (width + 1) / 2;
        height = (height + 1) / 2;
        const bool hasRoom = y.stride * height <= y.size && c.stride * ((height + 1) / 2) <= c.size;
        const std::uint32_t row = width * (1 + pyr.format);
        if (y.block == nullptr || c.block == nullptr || y.stride < row || c.stride < row ||
            !hasRoom) {
            if (level >= 40)
                CLogger::Debug("MSG: ", nullptr, 0, "pyramid null input Y[%d] %p C[%d] %p", l,
                               y.block, l, c.block);
            return -1;
        }
        luma[l] = {reinterpret_cast<std::uintptr_t>(y.block), y.size};
        chroma[l] = {reinterpret_cast<std::uintptr_t>(c.block), c.size};
        pyr.widths[l] = width;
        pyr.heights[l] = height;
        pyr.strides[l][0] = static_cast<std::uint32_t>(y.stride);
        pyr.strides[l][1] = static_cast<std::uint32_t>(c.stride);
        PELLUM_MESSAGE(level, "Pyr[%d] w:%d h:%d s (%d %d)", l, width, height, pyr.strides[l][0],
                       pyr.strides[l][1]);
    }
    Complete();
    return 0;
}

bool AcV1FrameInput::IsWide() const {
    return float(pyrInputFrameWidth) / float(pyrInputFrameHeight) >= input_aspect;
}

void AcV1FrameInput::Complete() {
    const float width = float(pyrInputFrameWidth), height = float(pyrInputFrameHeight);
    detWidth = kAICamV1DetInputWidth;
    detHeight = kAICamV1DetInputHeight;
    if (IsWide())
        detHeight = arch::saturate<std::uint32_t>(height / width * float{kAICamV1DetInputWidth});
    else
        detWidth = arch::saturate<std::uint32_t>(width / height * float{kAICamV1DetInputHeight});
}

std::uint32_t AcV1FrameInput::DetectionLevel() const {
    std::uint32_t l = 0;
    while (l < numLevels && pyr.widths[l] > 2 * kAICamV1DetInputWidth)
        ++l;
    return l;
}

void AcV1FrameInput::Info(int level) const {
    if (level < 50) return;
    CLogger::Debug("MSG: ", nullptr, 0, "pyr [%d %d]", pyrInputFrameWidth, pyrInputFrameHeight);
    CLogger::Debug("MSG: ", nullptr, 0, "cvPipe [%d %d]", detWidth, detHeight);
    for (std::uint32_t l = 0; l < numLevels; ++l) {
        CLogger::Debug("MSG: ", nullptr, 0, "Y%d (%d %d s%d) %zu", l, pyr.widths[l], pyr.heights[l],
                       pyr.strides[l][0], std::size_t{luma[l].size});
        CLogger::Debug("MSG: ", nullptr, 0, "C%d (%d %d s%d) %zu", l, pyr.widths[l],
                       (pyr.heights[l] + 1) / 2, pyr.strides[l][1], std::size_t{chroma[l].size});
    }
}
