// ./bench pairs: both rear cameras in the mode with the shortest blanking. Its host does the
// counting.

#include "camera/filters/IC/CImageCaptureFiskePair.h"
#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/script.h"

// Brings both cameras into step, then takes their frames two by two and compares the tags. The
// host measures from the wide camera's frame end to the later of the two armings, so the limit is
// the whole blanking and not a camera's half.
bool raw_script(CImageCaptureWrapper& cameras) {
    using Pair = CImageCaptureFiskePair;
    constexpr std::uint32_t fastest_mode = 3;
    constexpr unsigned blanking = 839'000; // at one instruction a nanosecond
    constexpr std::uint16_t frames = 60;
    auto& wide = *new (std::nothrow) RawCamera(cameras, 0, 0, fastest_mode);
    auto& tele = *new (std::nothrow) RawCamera(cameras, 1, 1, fastest_mode);
    wide.filter.PropertyWrite(0, Pair::SYNC_CONTROL, Pair::SYNC_START);
    tele.filter.PropertyWrite(1, Pair::FRAME_PERIOD, 1);
    wide.filter.ManualExposureGainSet(0, 1000, 0x100, 0x100, 0x100, 0, 0, true);
    tele.Start();
    wide.Start();
    // Frames from before the two were in step are dropped, first the wide camera's and then the
    // tele's, so that the pairs below begin with synchronised ones.
    while (wide.Next()->syncTag.chInSync != 2) {
    }
    while (tele.Next()->syncTag.chInSync != 2) {
    }

    std::size_t unpaired = 0;
    const auto stream = [&](const char* what, bool exposing) {
        CLogger::Print("%s", raw_count_begins);
        for (std::uint16_t i = 0; i < frames; ++i) {
            if (exposing)
                wide.filter.ManualExposureGainSet(0, 1000 + 10 * i, 0x100 + 4 * i, 0x100, 0x100, 0,
                                                  0, true);
            const auto first = wide.Next(), second = tele.Next();
            // A round counts once, whether a frame is missing or the tags differ. Emptiness is
            // tested first, as an empty frame has no tag to read. Nothing here catches up when one
            // side skips a frame, so later rounds may count too.
            unpaired += !first || !second || first->syncTag.tag != second->syncTag.tag;
        }
        CLogger::Print("%s%u %s", raw_count_mark, blanking, what);
    };
    SAY("%82s", "at most");
    stream("from the master's frame end until both are armed", false);
    stream("the same with a new exposure for every frame", true);
    SAY("%-62s %9zu %9d", "frames without their partner, among 120", unpaired, 0);
    return tele.Stop() == 0 && wide.Stop() == 0 && unpaired == 0;
}
