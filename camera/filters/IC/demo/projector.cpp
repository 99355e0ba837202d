// ./run camera-projector: a flood in every other frame, and then a projector that gets too hot.

#include "camera/filters/IC/demo/projector.h"

namespace {

constexpr ProjectorMode dark = {0, 0, 0, {0, 0, 1000}, {}, {}, {}, {}};

// The result lies in the frame's host buffer, so the frame must be kept while it is used.
const sCIspMetaDataSharedProjector& told(const RawCamera::Frame& frame) {
    return *frame.block().section<sCIspMetaDataSharedProjector>();
}

bool show_flood(RawCamera& camera) {
    SAY("Every other frame has a flood of 1 ms:");
    // The newest frame is the lowest bit. The first six frames are let pass, and the last six must
    // alternate; either phase will do, as the stream may begin with the flood or without.
    unsigned lit = 0; // a bit for each frame
    for (unsigned i = 0; i < 12; ++i) {
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return false;
        const auto& it = told(frame);
        lit = lit << 1 | (it.currents[2] != 0);
        if (i >= 6)
            SAY("    frame %2u: %3u mA, %4u us", frame->frameCount, it.currents[2], it.pulseWidth);
    }
    return (lit & 0x3F) == 0b010101 || (lit & 0x3F) == 0b101010;
}

/// In how many of so many frames there were dots, and how strong the last were.
struct Dots {
    unsigned frames, current;
    float celsius;
};
// An empty frame gives up with all zeros, which also ends the caller's loop.
Dots watch(RawCamera& camera, unsigned frames) {
    Dots seen = {};
    for (unsigned i = 0; i < frames; ++i) {
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return {};
        const auto& it = told(frame);
        if (it.currents[0] != 0) ++seen.frames, seen.current = it.currents[0];
        // The temperature comes in steps of 1/32 degree: 2048 is 64 C.
        seen.celsius = static_cast<float>(it.temperatures[1]) / 32;
    }
    return seen;
}

bool show_heat(RawCamera& camera) {
    // As 33 is three times 11, a window has exactly three frames with dots when one in eleven is
    // lit, wherever it starts.
    constexpr unsigned frames = 33, strong = 1529, weak = 394;
    SAY("");
    SAY("Now each frame has dots, and the device lies in the sun:");
    play(camera, {fenwa::modes[1]});
    // Drops frames that may still belong to the flood's sequence.
    watch(camera, 4);
    ask_host(raw_heat_format, 64u);
    Dots seen;
    bool wasStrong = false;
    // Watches window after window until the last dots seen in one aren't strong any more. At least
    // one window must have had strong dots in all its frames, or the weakening would prove
    // nothing.
    do {
        seen = watch(camera, frames);
        wasStrong |= seen.current == strong && seen.frames == frames;
        SAY("    %4.1f C: dots of %4u mA in %2u of %u frames", static_cast<double>(seen.celsius),
            seen.current, seen.frames, frames);
    } while (seen.current == strong);
    // The window in which the current fell may hold frames of both kinds, so the verdict rests on
    // a further one.
    seen = watch(camera, frames);
    SAY("    %4.1f C: dots of %4u mA in %2u of %u frames", static_cast<double>(seen.celsius),
        seen.current, seen.frames, frames);
    return wasStrong && seen.current == weak && seen.frames == frames / 11;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    RawCamera* const camera = lit_camera(cameras, {fenwa::modes[fenwa::flood], dark});
    if (camera == nullptr) return false;
    const bool good = show_flood(*camera) && show_heat(*camera);
    return camera->Stop() == 0 && good;
}
