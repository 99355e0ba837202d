#include "encoder/hevc/cropping.h"

#include <algorithm>

#include "encoder/print.h"

namespace {

struct ChromaFormat {
    uint32_t unitX, unitY; // luma samples of one chroma sample, the window's unit
};
constexpr ChromaFormat kChromaFormats[] = {{0, 0}, {2, 2}, {2, 1}, {1, 1}}; // by chroma_format_idc

// A window that is larger than the picture leaves nothing of it.
uint32_t crop(uint32_t size, uint32_t unit, uint32_t offset) {
    return uint32_t(size - std::min<uint64_t>(size, uint64_t(unit) * offset));
}

} // namespace

ValidArea GetPicCropInfoFlag(const HEVC_SEQUENCE_HEADER_PARAMS& sps, uint32_t picWidthInMb,
                             uint32_t picHeightInMb) {
    const HEVC_CONF_WINDOW_PARAMS& window = sps.ConfWindowParams;
    const uint32_t right = window.conf_win_right_offset, bottom = window.conf_win_bottom_offset;
    uint32_t width = sps.pic_width_in_luma_samples, height = sps.pic_height_in_luma_samples;
    ValidArea area{};
    area.widthIn8Pixels = width >> 3;
    area.heightIn8Pixels = height >> 3;

    if (window.conformance_window_flag && sps.chroma_format_idc >= 1 &&
        sps.chroma_format_idc <= 3 && sps.separate_colour_plane_flag != 1) {
        const auto [unitX, unitY] = kChromaFormats[sps.chroma_format_idc];
        width = crop(width, unitX, right);
        height = crop(height, unitY, bottom);
        area.widthIn8Pixels = (width + 7) >> 3;
        area.heightIn8Pixels = (height + 7) >> 3;
        area.cropped = 1;
        area.partialMacroblocks =
            uint32_t(unitX * right % 16 != 0) | uint32_t(unitY * bottom % 16 != 0) << 1;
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
