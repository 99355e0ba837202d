#pragma once
// Measures the frames of a lit camera, and reads the maps.

#include "camera/filters/IC/demo/projector.h"
#include "camera/filters/PDE/demo/depth_maps.h"

enum Dots : std::uint32_t { sparse = 1, dense = 2, weak = 3 };

/// The next frame with such dots.
inline bool measure_next(DepthMaps& maps, RawCamera& camera, Dots dots = sparse) {
    ask_host(depth_detail_format, 1u);
    while (camera.Next(0)) { // those that wait are too coarse for dots
    }
    camera.Next(); // and so may be the one that was under way
    RawCamera::Frame frame = camera.Next();
    while (frame && frame->projector.evaluation != dots)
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
