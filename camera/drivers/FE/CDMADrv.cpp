#include "camera/drivers/FE/CDMADrv.h"

#include <algorithm>
#include <iterator>

namespace {

struct DmaFormat {
    eDMAPixelFormat format;
    std::uint32_t bits;
    const char* name;
};

constexpr DmaFormat dma_formats[] = {
    {DMA_PIXEL_FORMAT_RAW8, 8, "RAW8"},
    {DMA_PIXEL_FORMAT_RAW10, 10, "RAW10"},
    {DMA_PIXEL_FORMAT_RAW12, 12, "RAW12"},
    {DMA_PIXEL_FORMAT_RAW14, 14, "RAW14"},
    {DMA_PIXEL_FORMAT_RAW16, 16, "RAW16"},
    {DMA_PIXEL_FORMAT_ARGB565, 16, "ARGB565"},
    {DMA_PIXEL_FORMAT_ARGB8888, 32, "ARGB8888"},
    {DMA_PIXEL_FORMAT_ARGB16, 64, "ARGB16"},
    {DMA_PIXEL_FORMAT_YCC4228_1PLANE, 16, "YCC4228_1Plane"},
    {DMA_PIXEL_FORMAT_YCC42210_1PLANE, 32, "YCC42210_1Plane"},
    {DMA_PIXEL_FORMAT_YCC4228_2PLANE, 16, "YCC4228_2Plane"},
    {DMA_PIXEL_FORMAT_YCC42210_2PLANE, 32, "YCC42210_2Plane"},
    {DMA_PIXEL_FORMAT_YCC4208_2PLANE, 12, "YCC4208_2Plane"},
    {DMA_PIXEL_FORMAT_YCC42010_2PLANE, 24, "YCC42010_2Plane"},
    {DMA_PIXEL_FORMAT_STATS_RGB, 32, "Stats_RGB"},
    {DMA_PIXEL_FORMAT_STATS_SRGB_LINEAR, 32, "Stats_sRGBlinear"},
    {DMA_PIXEL_FORMAT_STATS_SRGB, 32, "Stats_sRGB"},
    {DMA_PIXEL_FORMAT_STATS_YCC, 32, "Stats_YCC"},
    {DMA_PIXEL_FORMAT_STATS_CAM_YCC, 32, "Stats_camYCC"},
    {DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF0, 8, "Stats_AFBayerYF0"},
    {DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF1, 8, "Stats_AFBayerYF1"},
    {DMA_PIXEL_FORMAT_STATS_AF_CAM_YF0, 8, "Stats_AFCamYF0"},
    {DMA_PIXEL_FORMAT_STATS_AF_CAM_YF1, 8, "Stats_AFCamYF1"},
};

DmaFormat dma_format(eDMAPixelFormat format) {
    const DmaFormat* const row = std::ranges::find(dma_formats, format, &DmaFormat::format);
    return row != std::end(dma_formats) ? *row : DmaFormat{format, 0, "UNKNOWN"};
}

} // namespace

const char* CDMADrv::GetDMAPixelFormatString(eDMAPixelFormat format) {
    return dma_format(format).name;
}

std::uint32_t CDMADrv::GetBitsPerPixel(eDMAPixelFormat format) { return dma_format(format).bits; }
