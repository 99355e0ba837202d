#pragma once
// Measures the frames of a lit camera, and reads the maps.

#include "camera/filters/IC/demo/projector.h"
#include "camera/filters/PDE/demo/depth_maps.h"

enum Dots : std::uint16_t { sparse = 1, dense = 2, weak = 3 };

/// What the lasers have given. The frame's record says what was wanted, also of a projector that is
/// spared.
inline bool shows(const RawCamera::Frame& frame, Dots dots) {
    const auto* const pulse = frame.block().section<sCIspMetaDataSharedProjector>();
    return pulse != nullptr && pulse->pattern == dots;
}

/// The next frame with such dots.
inline bool measure_next(DepthMaps& maps, RawCamera& camera, Dots dots = sparse) {
    ask_host(depth_detail_format, 1u);
    while (camera.Next(0)) { // those that wait are too coarse for dots
    }
    camera.Next(); // and so may be the one that was under way
    RawCamera::Frame frame = camera.Next();
    while (frame && !shows(frame, dots))
        frame = camera.Next();
    ask_host(depth_detail_format, 0u);
    return frame && maps.measure(frame.raw.get(), frame.metadata.get(), frame.info);
}

/// The first frames have no pulse, and temperatures show late.
inline bool settle(RawCamera& camera) {
    for (int i = 0; i < 6; ++i)
        if (!camera.Next()) return false;
    return true;
}
