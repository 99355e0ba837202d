#include "camera/filters/DCN/modules/fd/buffers.h"

#include "arch/round_up.h"
#include "camera/filters/AICam/nodes/views.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/numerics/exponential.h"

#include <cstring>

const char* fwDetectorVersion() { return "1.0.0-p"; }

void fwDetectorCopyVersion(char (&to)[8]) { std::memcpy(to, fwDetectorVersion(), sizeof(to)); }

namespace {

bool output_view(const FwDetectorMetaBuffer& meta, const FwDetectorNetBufferDesc& desc,
                 std::uint32_t offset, FwDetectorBuffer& out) {
    if (desc.width == 0 || desc.height == 0) return fwDetectorRefuse("Buffer has 0 size!\n");
    const std::size_t row = arch::round_up(std::size_t{BytesOf(desc.pixelFormat)} * desc.width, 64);
    if (row > UINT32_MAX)
        return fwDetectorRefuse("Detected overflow in row bytes for attention network output!\n");
    const std::uint64_t rows = std::uint64_t{desc.channels} * desc.height;
    if (offset > meta.size || rows > (meta.size - offset) / row)
        return fwDetectorRefuse("Detected overflow of attention network output!\n");
    out = {static_cast<std::byte*>(meta.data) + offset,
           static_cast<std::uint32_t>(rows),
           desc.width,
           static_cast<std::uint32_t>(row),
           desc.pixelFormat,
           desc.scale,
           desc.offset};
    return true;
}

template <class Element>
void interleave(const FwDetectorBuffer& input, const FwDetectorBuffer& output, std::uint32_t c,
                std::uint32_t h, std::uint32_t w) {
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect output buffer pixel format!",
                      output.pixelFormat == kFwDetectorBufferPixelFormatTypeFloat);
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect input height!", input.height == h * c);
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect output width!", output.width == c * w);
    PELLUM_CHECK_TEXT(ASSERT, "Out of bounds!", w <= input.width);
    for (std::uint32_t y = 0; y < h; ++y) {
        float* const to = output.Row<float>(y);
        for (std::uint32_t k = 0; k < c; ++k) {
            const Element* const from = input.Row<const Element>(k * h + y);
            for (std::uint32_t x = 0; x < w; ++x)
                to[x * c + k] = input.scale * static_cast<float>(from[x]) + input.offset;
        }
    }
}

} // namespace

bool fwDetectorBuffersFromMetaBuffer(const FwDetectorMetaBuffer& meta,
                                     const FwDetectorNetBufferDesc* desc, std::uint32_t count,
                                     FwDetectorBuffer (&out)[2]) {
    out[0] = out[1] = {};
    for (std::uint32_t i = 0; i < count && i < 2; ++i)
        if (!output_view(meta, desc[i], meta.offsets[i], out[i])) return false;
    return true;
}

void fwDetectorChwUInt8ToHwcFloat(const FwDetectorBuffer& input, const FwDetectorBuffer& output,
                                  std::uint32_t c, std::uint32_t h, std::uint32_t w) {
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect input buffer pixel format!",
                      input.pixelFormat == kFwDetectorBufferPixelFormatTypeUInt8);
    interleave<std::uint8_t>(input, output, c, h, w);
}

void fwDetectorChwInt8ToHwcFloat(const FwDetectorBuffer& input, const FwDetectorBuffer& output,
                                 std::uint32_t c, std::uint32_t h, std::uint32_t w) {
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect input buffer pixel format!",
                      input.pixelFormat == kFwDetectorBufferPixelFormatTypeInt8);
    interleave<std::int8_t>(input, output, c, h, w);
}

void sigmoidFloatToFloat(const FwDetectorBuffer& src, const FwDetectorBuffer& dst) {
    PELLUM_CHECK_TEXT(ASSERT, "Buffer sizes mismatch!", src.height == dst.height);
    PELLUM_CHECK_TEXT(ASSERT, "Buffer sizes mismatch!", src.width == dst.width);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid source buffer pixel format!",
                      src.pixelFormat == kFwDetectorBufferPixelFormatTypeFloat);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid destination buffer pixel format!",
                      dst.pixelFormat == kFwDetectorBufferPixelFormatTypeFloat);
    for (std::uint32_t y = 0; y < src.height; ++y)
        numerics::by_fours(src.width, dst.Row<float>(y), numerics::logistic,
                           src.Row<const float>(y));
}
