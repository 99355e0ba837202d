#pragma once
// How pictures lie in buffers.

#include "arch/round_up.h"
#include "camera/controller/channel_info.h"

#include <optional>

namespace camera {

/// What an output's format means for the host's buffer and for the back-end scaler.
struct OutputFormat {
    struct Plane {
        std::uint8_t stride;       ///< which of the configuration's
        std::uint8_t bitsPerPixel; ///< of a row; 0: there is no such plane
        bool halfHeight;
    };
    eCIspOutputFormat id;
    Plane planes[2];
    eBESProcOutputFormat scalerFormat;
    eBESProcOutputPackType packType;
};
/// Null for one that the back end can't write.
const OutputFormat* find_output_format(std::uint32_t id);

struct PlaneLayout {
    std::size_t count = 0;
    std::size_t size[2] = {}, stride[2] = {};
};
/// Nothing when the picture doesn't fit its strides, or its buffers.
std::optional<PlaneLayout> output_layout(const sOutputConfig& config, bool ofColourBlock = false);

/// Bytes of a row as the channel's sensor interface writes it.
std::size_t raw_row_bytes(const sDSCChannelInfo& chDescr, std::uint32_t width);
/// The same, as far apart as rows have to be.
std::size_t raw_stride(const sDSCChannelInfo& chDescr, std::uint32_t width);
/// For 16 bits a pixel, which holds any format.
constexpr std::uint32_t wide_stride(std::uint32_t width, std::uint32_t bytesPerPixel = 2) {
    return arch::round_up(width * bytesPerPixel, 64);
}

/// A replay that goes past the sensor interface, which a boot argument asks for: frames keep the
/// format and the size of their file.
bool replays_without_interface(const sDSCChannelInfo& chDescr);

} // namespace camera
