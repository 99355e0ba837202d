#pragma once
// How pixels lie in the front end and in memory.

#include <cstdint>

enum eFEPixelFormat : std::uint32_t {
    FE_PIXEL_FORMAT_RAW8 = 0,
    FE_PIXEL_FORMAT_RAW10 = 1,
    FE_PIXEL_FORMAT_RAW12 = 2,
    FE_PIXEL_FORMAT_RAW14 = 3,
    FE_PIXEL_FORMAT_RAW16 = 15,
};

enum eFEPixelPackType : std::uint32_t {
    FE_PIXEL_PACKED = 0,
    FE_PIXEL_UNPACKED = 1, ///< each in whole bytes
};

/// The colour of an image's first pixel.
enum eFEFirstPixelType : std::uint32_t {
    FE_FIRST_PIXEL_GR = 0,
    FE_FIRST_PIXEL_R = 1,
    FE_FIRST_PIXEL_B = 2,
    FE_FIRST_PIXEL_GB = 3,
};

enum eColorChannel : std::uint32_t {
    COLOR_CHANNEL_GR = 0,
    COLOR_CHANNEL_R = 1,
    COLOR_CHANNEL_B = 2,
    COLOR_CHANNEL_GB = 3,
    COLOR_CHANNEL_ALL = 4, ///< where a block takes it
};

enum eDMAPixelFormat : std::uint32_t {
    DMA_PIXEL_FORMAT_RAW8 = 0,
    DMA_PIXEL_FORMAT_RAW10 = 1,
    DMA_PIXEL_FORMAT_RAW12 = 2,
    DMA_PIXEL_FORMAT_RAW14 = 3,
    DMA_PIXEL_FORMAT_RAW16 = 4,
    DMA_PIXEL_FORMAT_ARGB565 = 8,
    DMA_PIXEL_FORMAT_ARGB8888 = 9,
    DMA_PIXEL_FORMAT_ARGB16 = 10,
    DMA_PIXEL_FORMAT_YCC4228_1PLANE = 16,
    DMA_PIXEL_FORMAT_YCC42210_1PLANE = 17,
    DMA_PIXEL_FORMAT_YCC4228_2PLANE = 18,
    DMA_PIXEL_FORMAT_YCC42210_2PLANE = 19,
    DMA_PIXEL_FORMAT_YCC4208_2PLANE = 20,
    DMA_PIXEL_FORMAT_YCC42010_2PLANE = 21,
    DMA_PIXEL_FORMAT_COMPONENT8 = 22, ///< one plane of a pyramid
    DMA_PIXEL_FORMAT_COMPONENT10 = 23,
    DMA_PIXEL_FORMAT_STATS_RGB = 32,
    DMA_PIXEL_FORMAT_STATS_SRGB_LINEAR = 33,
    DMA_PIXEL_FORMAT_STATS_SRGB = 34,
    DMA_PIXEL_FORMAT_STATS_YCC = 35,
    DMA_PIXEL_FORMAT_STATS_CAM_YCC = 36,
    DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF0 = 37,
    DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF1 = 38,
    DMA_PIXEL_FORMAT_STATS_AF_CAM_YF0 = 39,
    DMA_PIXEL_FORMAT_STATS_AF_CAM_YF1 = 40,
};

enum eDMACompandExpandType : std::uint32_t {
    DMA_COMPAND_NONE = 0,
    DMA_COMPAND_BY_FORMAT = 1, ///< the second curve for RAW10, else the first
    DMA_COMPAND_FIRST_CURVE = 2,
};

/// A value for each colour of the mosaic, such as white-balance gains.
struct sBTRGGB16 {
    std::uint16_t r, gr, gb, b;
};
