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
};
