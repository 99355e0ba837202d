#pragma once
// Views of memory that the detectors work on. They own nothing.

#include "pellum/check.h"

#include <cstddef>
#include <cstdint>

enum FwDetectorBufferPixelFormatType : std::uint32_t {
    kFwDetectorBufferPixelFormatTypeInt8 = 0,
    kFwDetectorBufferPixelFormatTypeUInt8 = 1,
    kFwDetectorBufferPixelFormatTypeUInt14 = 4, ///< in 16 bits
    kFwDetectorBufferPixelFormatTypeUInt16 = 5,
    kFwDetectorBufferPixelFormatTypeFloat = 6,
};

struct FwDetectorBuffer {
    void* data = nullptr;
    std::uint32_t height = 0, width = 0;
    std::uint32_t rowBytes = 0; ///< from one row to the next
    std::uint32_t pixelFormat = kFwDetectorBufferPixelFormatTypeInt8;
    float scale = 1, offset = 0; ///< an element q stands for scale q + offset

    /// Rows of floats without gaps.
    static FwDetectorBuffer Floats(float* data, std::uint32_t height, std::uint32_t width) {
        return {data, height, width, width * std::uint32_t{sizeof(float)},
                kFwDetectorBufferPixelFormatTypeFloat};
    }
    static FwDetectorBuffer Bytes(void* data, std::uint32_t size) {
        return {data, 1, size, size, kFwDetectorBufferPixelFormatTypeUInt8};
    }

    template <class Element>
    Element* Row(std::uint32_t y) const {
        PELLUM_CHECK_TEXT(ASSERT, "Out of bounds!", y < height);
        return reinterpret_cast<Element*>(static_cast<std::byte*>(data) +
                                          std::size_t{y} * rowBytes);
    }
    template <class Element>
    Element& At(std::uint32_t x, std::uint32_t y) const {
        PELLUM_CHECK_TEXT(ASSERT, "Out of bounds!", x < width);
        return Row<Element>(y)[x];
    }
    std::size_t Size() const { return std::size_t{height} * rowBytes; }
};

/// What a network has written. No data: it didn't run.
struct FwDetectorMetaBuffer {
    void* data = nullptr;
    std::uint32_t size = 0;
    std::uint32_t offsets[2] = {}; ///< of its outputs
    std::uint32_t numOffsets = 0;
};

/// One input or output of a network.
struct FwDetectorNetBufferDesc {
    std::uint32_t height, width, channels, pixelFormat;
    float scale, offset;
};

const char* fwDetectorVersion();
void fwDetectorCopyVersion(char (&to)[8]);

/// False when an output has no size or doesn't lie in the area.
bool fwDetectorBuffersFromMetaBuffer(const FwDetectorMetaBuffer& meta,
                                     const FwDetectorNetBufferDesc* desc, std::uint32_t count,
                                     FwDetectorBuffer (&out)[2]);

// Planes that stand below each other become one picture whose elements have `c` values each.
void fwDetectorChwUInt8ToHwcFloat(const FwDetectorBuffer& input, const FwDetectorBuffer& output,
                                  std::uint32_t c, std::uint32_t h, std::uint32_t w);
void fwDetectorChwInt8ToHwcFloat(const FwDetectorBuffer& input, const FwDetectorBuffer& output,
                                 std::uint32_t c, std::uint32_t h, std::uint32_t w);

/// Source and destination may be the same.
void sigmoidFloatToFloat(const FwDetectorBuffer& src, const FwDetectorBuffer& dst);
