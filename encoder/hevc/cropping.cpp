/*
 * Works out which part of a coded picture is visible, in macroblocks and in units of 8 samples.
 * The window's offsets count chroma samples, so a table gives their size in luma samples before
 * crop() subtracts them. The coded size stands when no usable window is present.
 */
#include "encoder/hevc/cropping.h"

#include "encoder/print.h"

#include <algorithm>

namespace {

struct ChromaFormat {
    std::uint32_t unitX, unitY; ///< luma samples of one chroma sample, the window's unit
};
constexpr ChromaFormat kChromaFormats[] = {
    {0, 0}, {2, 2}, {2, 1}, {1, 1}}; ///< by chroma_format_idc

/// A window that is larger than the picture leaves nothing of it.
std::uint32_t crop(std::uint32_t size, std::uint32_t unit, std::uint32_t offset) {
    // The product is taken in 64 bits and capped at the size, so a huge offset gives 0 instead of
    // wrapping.
    return std::uint32_t(size - std::min<std::uint64_t>(size, std::uint64_t(unit) * offset));
}

} // namespace

ValidArea GetPicCropInfoFlag(const HEVC_SEQUENCE_HEADER_PARAMS& sps, std::uint32_t picWidthInMb,
                             std::uint32_t picHeightInMb) {
    const HEVC_CONF_WINDOW_PARAMS& window = sps.ConfWindowParams;
    const std::uint32_t right = window.conf_win_right_offset,
                        bottom = window.conf_win_bottom_offset;
    std::uint32_t width = sps.pic_width_in_luma_samples, height = sps.pic_height_in_luma_samples;
    ValidArea area{};
    area.widthIn8Pixels = width >> 3;
    area.heightIn8Pixels = height >> 3;

    if (window.conformance_window_flag && sps.chroma_format_idc >= 1 &&
        sps.chroma_format_idc <= 3 && sps.separate_colour_plane_flag != 1) {
        const auto [unitX, unitY] = kChromaFormats[sps.chroma_format_idc];
        width = crop(width, unitX, right);
        height = crop(height, unitY, bottom);
        // For 4:2:0 and 1920x1088 with a bottom offset of 4, the height becomes 1088 - 2 * 4 =
        // 1080, which is 135 units here but only 67 whole macroblocks, and partialMacroblocks is
        // 2.
        area.widthIn8Pixels = (width + 7) >> 3;
        area.heightIn8Pixels = (height + 7) >> 3;
        area.cropped = 1;
        area.partialMacroblocks =
            std::uint32_t(unitX * right % 16 != 0) | std::uint32_t(unitY * bottom % 16 != 0) << 1;
    }
    area.widthInMb = width >> 4;
    area.heightInMb = height >> 4;
    area.macroblocks = area.widthInMb * area.heightInMb;
    encoderDebug("clipCropDebug: spsWidthHeight %d,%d spsCropRightBottom %d,%d "
                 "validMBWidthHeight %d,%d originalMBWidthHeight %d,%d\n",
                 sps.pic_width_in_luma_samples, sps.pic_height_in_luma_samples, right, bottom,
                 area.widthInMb, area.heightInMb, picWidthInMb, picHeightInMb);
    return area;
}
