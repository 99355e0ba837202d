#pragma once
// What the detecting, tracking and describing nodes have in common. They own no pictures and no
// network's memory: a caller shows them memory, gets back crops to cut, and one result for a frame.

#include "pellum/types.h"

#include <cstddef>
#include <cstdint>
#include <span>

enum eAcV1Return : std::int32_t {
    kAcV1Return_NoError = 0,
    kAcV1Return_Unsupported = -3,
    kAcV1Return_InvalidArgument = -4,
    kAcV1Return_InvalidState = -7,
    kAcV1Return_Rejected = -8,
};

enum eBmBufferPixelFormatType : std::uint32_t {
    kBmBufferPixelFormatType_Int8 = 0,
    kBmBufferPixelFormatType_UInt8 = 1,
    kBmBufferPixelFormatType_Float = 6,
    kBmBufferPixelFormatType_Half = 7,
};

/// A view of memory, row by row. Planes stand one below the other.
struct BmBuffer {
    std::byte* data = nullptr;
    std::uint32_t height = 0, width = 0;
    std::uint32_t stride = 0; ///< bytes
    std::uint32_t pixelFormat = kBmBufferPixelFormatType_Int8;
};

struct AcV1Rect {
    float x, y, width, height;
};

inline constexpr std::uint32_t CISP_AC_V1_MAX_RESULT_OBJECTS = 10;
inline constexpr std::uint32_t kAcV1Type_Face = 0;

/// The host sees it, too. In pixels of the detection's size.
struct AcV1Object {
    std::uint32_t id, type;
    float x, y, width, height;
    std::uint32_t confidence; ///< 1 to 1000
    std::uint32_t yaw, roll;  ///< degrees
    std::uint32_t smile, blinkLeft, blinkRight;
    AcV1Rect eyeRectLeft, eyeRectRight;
    std::uint8_t hasPoseData, hasEyeData, hasBlinkData, hasSmileData;
    std::uint32_t isCarriedOver; ///< the tracker has it from an earlier frame
};
static_assert(sizeof(AcV1Object) == 88);

/// Each node adds its own entry.
struct AcV1ModelInfo {
    std::uint8_t numModels;
    char commitHash[20];
    char names[4][20];
    char versions[4][20];
    char reserved[35];
};

struct AcV1Result {
    AcV1ModelInfo modelInfo;
    std::uint32_t detFrameCounter;
    std::uint32_t numObjects;
    AcV1Object objects[CISP_AC_V1_MAX_RESULT_OBJECTS];

    std::span<const AcV1Object> Objects() const { return {objects, numObjects}; }
};
static_assert(offsetof(AcV1Result, detFrameCounter) == 216 && sizeof(AcV1Result) == 1104);

/// The picture at falling sizes.
struct AcV1InputPyramidInfo {
    std::uint32_t format; ///< 1: two bytes to a sample
    std::uint32_t numLevels;
    std::uint32_t widths[4], heights[4];
    std::uint32_t strides[4][2]; ///< luma, chroma
};
static_assert(sizeof(AcV1InputPyramidInfo) == 72);

/// A piece of the pyramid for the image pipe to cut out and scale.
struct AcV1CropResizeCfg {
    std::uint8_t isValid, pyrIndex;
    std::uint32_t srcWidth, srcHeight;
    std::uint32_t lumaOffset, chromaOffset;
    std::uint16_t dstWidth, dstHeight;
    std::uint16_t xStartY, xStartC, yStartY, yStartC; ///< eighths of a pixel
    std::uint16_t xStepY, xStepC, yStepY, yStepC;     ///< 14 fraction bits
};
static_assert(sizeof(AcV1CropResizeCfg) == 40);

/// What names this build: eight digits.
const char* AcV1CommitHash();
