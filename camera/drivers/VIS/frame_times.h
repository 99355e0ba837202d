#pragma once
// A frame's times and rows as the stabiliser counts them.

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/VIS/CVisCtrlDrv.h"
#include "camera/records/metadata.h"

#include <algorithm>

constexpr std::uint16_t frames_a_second(unsigned rate) {
    return static_cast<std::uint16_t>(rate << 8);
}

/// Whole lines make a frame at 120 a second a little shorter.
constexpr bool is_above_120(std::uint16_t frameRate) { return frameRate >= frames_a_second(121); }

inline double seconds_of(std::uint64_t timestamp) {
    return static_cast<double>(timestamp) / IspTimestampFrequency();
}

/// What of the sensor's rows the stabiliser gets. None, if it isn't known how many are read out.
struct VisCrop {
    std::uint16_t y, rows;
    std::uint32_t readoutTime; ///< of these rows alone, in µs
};
inline VisCrop crop_of(const sMetaData& meta) {
    using u16 = std::uint16_t;
    const sZoomMeta& zoom = meta.zoom;
    const u16 rows = u16(zoom.windows.fes.rect.height),
              all = u16(zoom.sensorReadOutCropRect.height);
    if (all == 0) return {};
    // A frame begins with the sensor's first row, though the interface may leave that out.
    const int above =
        zoom.sensorReadOutCropRect.y + zoom.rawDMASrcCropRect.y + zoom.windows.fes.rect.y;
    return {u16(above), rows, arch::saturate<std::uint32_t>(1.0 * meta.readoutTime * rows / all)};
}

/// What the warp magnifies by. It leaves room at the edges.
inline constexpr double warp_room = 1.1;
inline double zoom_of(const CVisCtrlDrv::_sVisProcessFrameInfo& job) {
    return std::max(1.0 * job.outW / job.cropW, 1.0 * job.outH / job.cropH) * warp_room;
}
/// The same once the input has the shape of the output.
inline double stretched_zoom_of(const CVisCtrlDrv::_sVisProcessFrameInfo& job) {
    return 1.0 * job.outH / job.cropH * warp_room;
}
