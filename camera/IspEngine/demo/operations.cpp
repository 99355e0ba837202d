// The benchmark's firmware: a preview's request and the host's own work, with a stopwatch around
// each.

#include "arch/mmio.h"
#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/IspEngine/demo/host_pictures.h"
#include "camera/IspEngine/demo/story.h"
#include "camera/IspEngine/demo/words.h"

namespace {
void press_stopwatch() { arch::write32(isp_demo::stopwatch, 1); }
} // namespace

/// The first request sends all tables. The second is any later frame's: it sends the back end's.
bool tell_story() {
    const RawPicture in(4032, 3024), table(256, 64), luma(1920, 1080), chroma(1920, 1080);
    EngineUser& user = *new (std::nothrow) EngineUser("Video", 1);
    user.onCallback = press_stopwatch;
    const EngineUser::Job job =
        user.Take(DATA_SOURCE_VELMO_SENS0_DMA, {0x240, 0x242, 0x243, 0x246, 0x247, 0x248});
    in.On(job.dma->GetDma(20, false), DMA_PIXEL_FORMAT_RAW10);
    for (const unsigned int channel : {74, 133, 138})
        table.On(job.dma->GetDma(channel, false), DMA_PIXEL_FORMAT_RAW16);
    luma.On(job.dma->GetDma(158, false), DMA_PIXEL_FORMAT_YCC4208_2PLANE);
    chroma.On(job.dma->GetDma(159, false), DMA_PIXEL_FORMAT_YCC4208_2PLANE);
    for (unsigned int frame = 0; frame < 2; ++frame) {
        pellum::port::sleep(2);
        press_stopwatch();
        if (user.Run(job, frame).tag != frame) return false;
    }
    work_for_the_host(press_stopwatch);
    return true;
}
