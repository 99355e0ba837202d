// The benchmark's firmware: a preview's request and the host's own work, with a stopwatch around
// each.

#include "arch/mmio.h"
#include "camera/IspEngine/demo/Developer.h"
#include "camera/IspEngine/demo/host_pictures.h"
#include "camera/IspEngine/demo/story.h"
#include "camera/IspEngine/demo/words.h"
#include "camera/records/metadata.h"

#include <memory>

namespace {
void press_stopwatch() { arch::write32(isp_demo::stopwatch, 1); }

/// A frame's calculations, and a job for the model's stages that also passes the second scaler.
void develop(EngineUser& user, const RawPicture& in, const RawPicture& luma,
             const RawPicture& chroma) {
    const std::unique_ptr<PlainSensor> sensor(new (std::nothrow) PlainSensor);
    const std::unique_ptr<Developer> developer(new (std::nothrow)
                                                   Developer(user, in, luma, chroma));
    const std::unique_ptr<sMetaData> frame(new (std::nothrow) sMetaData{});
    frame->ae.gainAnalog = frame->ae.gainSensor = frame->ae.hdrRatio = 512;
    developer->Program({});
    press_stopwatch();
    developer->Calculate(*frame);
    press_stopwatch();
    user.Add(developer->job, 0x249);
    developer->Run();
}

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
    user.Return(job);
    user.onCallback = [] {};
    develop(user, in, luma, chroma);
    return true;
}
