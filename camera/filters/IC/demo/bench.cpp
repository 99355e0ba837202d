// ./bench capture: streams the mode with the shortest blanking. Its host does the counting.

#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/script.h"
#include "pellum/memory/heap.h"

namespace {

// Both verdicts are taken before they are joined, so the second line of the table is printed even
// when the first has failed.
bool none(const char* what, std::size_t value) {
    SAY("%-62s %9zu %9d", what, value, 0);
    return value == 0;
}

} // namespace

// Streams 60 frames with a fixed exposure and 60 with a new one each time. The gaps and the heap
// are judged here, while the instructions are judged by the host, between the two lines logged
// around each run.
bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr std::uint32_t fastest_mode = 3;
    // Two cameras share the task, so each has half of the shortest blanking, at one a nanosecond.
    constexpr unsigned half_a_blanking = 419'000;
    constexpr std::uint16_t frames = 60;
    auto& camera = *new (std::nothrow) RawCamera(cameras, 0, 0, fastest_mode);
    camera.filter.ManualExposureGainSet(0, 1000, 0x100, 0x100, 0x100, 0, 0, true);
    camera.Start();
    std::uint32_t last = camera.Next().info.frameCount;

    // Taken once the first frame has been asked for, so that what the start allocates doesn't
    // count as growth.
    const std::size_t heap = heap_space_allocated();
    std::size_t lost = 0, growth = 0;
    const auto stream = [&](const char* what, bool exposing) {
        CLogger::Print("%s", raw_count_begins);
        for (std::uint16_t i = 0; i < frames; ++i) {
            if (exposing)
                camera.filter.ManualExposureGainSet(0, 1000 + 10 * i, 0x100 + 4 * i, 0x100, 0x100,
                                                    0, 0, true);
            const std::uint32_t number = camera.Next().info.frameCount;
            // After frame 7 must come 8: a 9 adds one, however many were missed between them.
            lost += number != std::exchange(last, number) + 1;
            growth = std::max(growth, heap_space_allocated() - heap);
        }
        // The host reads the limit right behind the mark, and takes the rest of the line as the
        // run's name.
        CLogger::Print("%s%u %s", raw_count_mark, half_a_blanking, what);
    };
    SAY("%82s", "at most");
    stream("from a frame's end to the arming of the next", false);
    stream("the same with a new exposure for every frame", true);
    const bool frugal = none("bytes of heap that a frame takes", growth);
    const bool whole = none("gaps among 120 frames at 240 a second", lost);
    return camera.Stop() == 0 && frugal && whole;
}
