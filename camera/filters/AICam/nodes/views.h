#pragma once
// Views of memory that a network or the image pipe fills.

#include "arch/round_up.h"
#include "camera/filters/AICam/nodes/results.h"
#include "pellum/check.h"

/// The bytes of an element; nodes lay nothing out in other formats.
inline std::uint32_t BytesOf(std::uint32_t format) {
    PELLUM_CHECK_TEXT(ASSERT, "Unknown pixel format!", format <= 7 && format != 2);
    return format <= kBmBufferPixelFormatType_UInt8   ? 1
           : format == kBmBufferPixelFormatType_Float ? 4
                                                      : 2;
}

constexpr std::uint32_t RowBytes(std::uint32_t bytes) {
    return static_cast<std::uint32_t>(arch::round_up(bytes, 64));
}

/// Planes below each other, in rows of a multiple of 64 bytes.
inline BmBuffer LaidOut(std::byte* data, std::uint32_t width, std::uint32_t height,
                        std::uint32_t format) {
    return {data, height, width, RowBytes(BytesOf(format) * width), format};
}
constexpr std::uint32_t SizeOf(const BmBuffer& view) { return view.height * view.stride; }

template <class Element>
Element* Row(const BmBuffer& view, std::uint32_t y) {
    PELLUM_CHECK_TEXT(ASSERT, "Out of bounds!", y < view.height);
    return reinterpret_cast<Element*>(view.data + std::size_t{y} * view.stride);
}

// Each needs views of the same size, and floats for the output.
void bmBufferConvertInt8ToFloat(const BmBuffer& input, const BmBuffer& output, float scale,
                                float offset);
void bmBufferConvertUInt8ToFloat(const BmBuffer& input, const BmBuffer& output, float scale,
                                 float offset);
void bmBufferConvertHalfToFloat(const BmBuffer& input, const BmBuffer& output);

struct BmRange {
    std::uint32_t first, end;
};
/// Scales planes of floats up, corner to corner, by bicubic interpolation. Only this part of each
/// is computed; the rest is 0.
void bmBufferPartialResizeCHW(const BmBuffer& source, std::uint32_t planes, BmRange rows,
                              BmRange columns, const BmBuffer& destination);

/// What the image pipe has to do to cut `rect` out and scale it. False when the pyramid has no
/// level for it: it would be enlarged more than fourfold, or begins outside.
bool acCropResizeGenerateConfig(std::uint32_t imageWidth, std::uint32_t imageHeight,
                                const AcV1InputPyramidInfo& pyramid, std::uint32_t dstWidth,
                                std::uint32_t dstHeight, const AcV1Rect& rect,
                                AcV1CropResizeCfg* config);

/// Appends a node to those that made the result. False when there is no room.
bool AppendModel(AcV1ModelInfo& info, const char* name, const char* version);

/// Names the procedures of a network that has one for each number of objects, from 1 on.
void NameProcedures(char (&names)[CISP_AC_V1_MAX_RESULT_OBJECTS + 1][32], std::uint32_t objects);
