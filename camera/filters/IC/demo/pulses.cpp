// ./bench projector: dots and floods by turns, and the projector's faults are read in each frame.
// The host does the counting.

#include "camera/filters/IC/demo/projector.h"

bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr unsigned twenty_transfers = 96'000;
    constexpr std::uint32_t fault_word = 0x5A1;
    constexpr int frames = 60;
    RawCamera* const camera = lit_camera(cameras, {fenwa::modes[1], fenwa::modes[fenwa::flood]});
    if (camera == nullptr) return false;
    camera->filter.PropertyWrite(0, fault_word, 1);
    for (int i = 0; i < 4; ++i)
        camera->Next();
    SAY("%82s", "at most");
    CLogger::Print("%s", raw_count_begins);
    for (int i = 0; i < frames; ++i)
        if (!camera->Next()) return false;
    CLogger::Print("%s%u %s", raw_count_mark, twenty_transfers,
                   "from a frame's start to the lasers' last transfer");
    return camera->Stop() == 0;
}
