/*
 * Works out how many bytes pictures take in memory, both for the outputs that the host gets and
 * for raw rows from the sensor interface. For an output, the format is looked up in a fixed table,
 * whose plane entries then drive the checks and sizes in output_layout. For raw pictures,
 * raw_row_bytes gives the bare length of a row and raw_stride rounds it up to the required
 * distance. No state is kept between calls.
 */
#include "camera/controller/base/layouts.h"

#include "arch/round_up.h"
#include "camera/common/SysUtil.h"
#include "pellum/lending/wire.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>

namespace camera {

namespace {

constexpr eBESProcOutputPackType packed = BES_PROC_OUTPUT_PACKED;
constexpr eBESProcOutputPackType unpacked = BES_PROC_OUTPUT_UNPACKED;

// clang-format off
constexpr OutputFormat output_formats[] = {
    {CISP_OUTPUT_FORMAT_YUV420,           {{0,  8, false}, {1,  8, true}},  BES_PROC_OUTPUT_YCC420,        unpacked},
    {CISP_OUTPUT_FORMAT_YUV420_10,        {{0, 16, false}, {1, 16, true}},  BES_PROC_OUTPUT_YCC420_10,     unpacked},
    {CISP_OUTPUT_FORMAT_YUV420_10_PACKED, {{0, 10, false}, {1, 10, true}},  BES_PROC_OUTPUT_YCC420_10,     packed},
    {CISP_OUTPUT_FORMAT_YUV422,           {{0, 16, false}, {}},             BES_PROC_OUTPUT_YCC422,        unpacked},
    {CISP_OUTPUT_FORMAT_YUV422_10,        {{0, 32, false}, {}},             BES_PROC_OUTPUT_YCC422_10,     unpacked},
    {CISP_OUTPUT_FORMAT_YUV422_10_PACKED, {{0, 20, false}, {}},             BES_PROC_OUTPUT_YCC422_10,     packed},
    {CISP_OUTPUT_FORMAT_YUV422_2PLANE,    {{1,  8, false}, {2,  8, false}}, BES_PROC_OUTPUT_YCC422_2PLANE, unpacked},
    {CISP_OUTPUT_FORMAT_Y_ONLY,           {{0, 16, false}, {}},             BES_PROC_OUTPUT_Y,             unpacked},
};
// clang-format on

/// Where a scaler has one plane, the colour block's own output has two.
constexpr OutputFormat::Plane unscaled_yuv422_10[2] = {{0, 16, false}, {1, 16, false}};

} // namespace

const OutputFormat* find_output_format(std::uint32_t id) {
    const OutputFormat* const format = std::ranges::find(output_formats, id, &OutputFormat::id);
    return format != std::end(output_formats) ? format : nullptr;
}

std::optional<PlaneLayout> output_layout(const sOutputConfig& config, bool ofColourBlock) {
    constexpr std::uint32_t largest_side = 0xFFFF, widest_stride = 0xFFFF, stride_divider = 64;
    const OutputFormat* const format = find_output_format(config.format);
    // Limiting the sides to 16 bits and refusing a buffer lower than the picture come first, so
    // the subtraction and products below can't wrap.
    if (format == nullptr || config.width == 0 || config.height == 0 ||
        config.bufferHeight < config.height ||
        std::max({config.width, config.bufferHeight, config.paddingRows}) > largest_side)
        return std::nullopt;

    // The picture lies in the middle of a higher buffer.
    const std::uint64_t above = (config.bufferHeight - config.height) / 2;
    // A picture of 1080 rows in a buffer of 1088 without padding has 4 rows above it, so a full
    // plane counts 1084 rows and a half-height one 540 + 2 = 542. The rows below the picture
    // aren't counted.
    const std::uint64_t rows = config.height + config.paddingRows;
    const bool isSplit = ofColourBlock && format->id == CISP_OUTPUT_FORMAT_YUV422_10;
    PlaneLayout layout;
    for (const OutputFormat::Plane& plane : isSplit ? unscaled_yuv422_10 : format->planes) {
        // Planes are filled from the front, so the first empty one ends the list.
        if (plane.bitsPerPixel == 0) break;
        const std::uint64_t stride = config.stride[plane.stride];
        const std::uint64_t size =
            stride * (plane.halfHeight ? rows / 2 + above / 2 : rows + above);
        // Rows are compared in bits, because packed formats don't fill whole bytes per pixel. At
        // 10 bits, 1920 pixels need 2400 bytes, and the next stride that 64 divides is 2432. One
        // plane that fails refuses the whole layout.
        if (stride * 8 < std::uint64_t{config.width} * plane.bitsPerPixel ||
            size > pellumInterProcBuffDescr::payload || stride > widest_stride ||
            stride % stride_divider != 0)
            return std::nullopt;
        layout.size[layout.count] = size;
        layout.stride[layout.count++] = stride;
    }
    return layout;
}

std::size_t raw_row_bytes(const sDSCChannelInfo& chDescr, std::uint32_t width) {
    if (chDescr.sifDmaCompress) return (width * RawPixelCountGet(chDescr.rawFormat) + 7) / 8;
    // Sixteen packed pixels take 20 bytes, and a group that has begun counts in full: 1000 pixels
    // make 63 groups, or 1260 bytes. With a distance of 64, raw_stride makes 1280 of that.
    if (chDescr.rawFormat == FE_PIXEL_FORMAT_RAW10 && chDescr.rawPackType == FE_PIXEL_PACKED)
        return (width + 15) / 16 * 20;
    return chDescr.rawFormat == FE_PIXEL_FORMAT_RAW8 ? width : 2 * width;
}

std::size_t raw_stride(const sDSCChannelInfo& chDescr, std::uint32_t width) {
    return arch::round_up(raw_row_bytes(chDescr, width), chDescr.sifDmaCompress ? 128 : 64);
}

bool replays_without_interface(const sDSCChannelInfo& chDescr) {
    constexpr std::size_t switches = 16;
    constexpr std::uint32_t no_interface = 1 << 2;
    std::uint32_t word = 0;
    // A boot argument that can't be read counts as not set, so the replay then goes through the
    // interface.
    return chDescr.rawReprocessEnable == FrameSource::replay &&
           CEnvironment::instance->BootArg(switches, &word) == 0 && (word & no_interface) != 0;
}

} // namespace camera
