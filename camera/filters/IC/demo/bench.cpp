// ./bench capture. It runs where an instruction takes a nanosecond, and so counts them by the
// clock.

#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/script.h"
#include "pellum/memory/heap.h"

namespace {

bool within(const char* what, std::size_t value, std::size_t limit) {
    SAY("%-62s %9zu %9zu", what, value, limit);
    return value <= limit;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    // Two cameras share the task, so each has half of the shortest blanking, that of mode 3.
    constexpr std::uint32_t video_mode = 6;
    constexpr std::size_t half_a_blanking = 419'000, frames = 10;
    auto& camera = *new (std::nothrow) RawCamera(cameras, 0, 0, video_mode);
    camera.filter.ManualExposureGainSet(0, 1000, 0x100, 0x100, 0x100, 0, 0, true);
    camera.Start();
    camera.Next();

    const std::size_t heap = heap_space_allocated();
    std::size_t lost = 0, growth = 0;
    const auto longest = [&](bool exposing) {
        std::uint64_t ticks = 0;
        for (std::uint16_t i = 0; i < frames; ++i) {
            if (exposing)
                camera.filter.ManualExposureGainSet(0, 1000 + 10 * i, 0x100 + 4 * i, 0x100, 0x100,
                                                    0, 0, true);
            lost += !camera.Next();
            growth = std::max(growth, heap_space_allocated() - heap);
            ticks = std::max(ticks, camera.filter.SpecialFn(0, 3, 0, 0));
        }
        return ticks * 1000 / 6;
    };
    SAY("%82s", "at most");
    bool good = within("instructions from a frame's end to the arming of the next", longest(false),
                       half_a_blanking);
    good &= within("the same with a new exposure for every frame", longest(true), half_a_blanking);
    good &= within("bytes of heap that a frame takes", growth, 0);
    good &= within("frames lost", lost, 0);
    return camera.Stop() == 0 && good;
}
