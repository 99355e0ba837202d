#pragma once
// What the front end has collected of a frame's focus pixels, by its metadata and the planes that
// have come with it.

#include "camera/filters/Algorithm/PDAF/FrameInfo.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"
#include "camera/records/metadata.h"

namespace PDAF {

struct Collected {
    enum State : std::uint8_t {
        NOTHING,
        INCOMPLETE, ///< planes are missing
        READY
    };

    State state = NOTHING;
    PixelEngine::InputMode mode = PixelEngine::FPC_AFE;
    std::size_t firstPlane = 0; ///< among the message's buffers
    FrameInfo::AFE afe = {};
    FrameInfo::FPC fpc = {};
    FrameInfo::ShiftMap shiftMap = {};
};

/// The planes of one or both raw scalers: pixel values and measures.
Collected planes_of(const sMetaData& meta, bool hasFirst, bool hasSecond);
/// Measures alone, of the first scaler.
Collected cells_of(const sMetaData& meta, bool hasPlane);
Collected shift_map_of(const sMetaData& meta, bool hasMap);

} // namespace PDAF
