// ./run camera-raw

#include "camera/common/SysUtil.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/demo/script.h"
#include "pellum/port/port.h"

#include <cmath>
#include <cstdio>

namespace {

constexpr std::uint32_t video_mode = 6, focus_by_hand = 2;
constexpr sRectSize shown = {1024, 768};

// The host is told addresses and sizes and reads the memory by itself. The caller must hold the
// frame until the pause is over, or its buffers could be filled anew meanwhile.
void save(const RawCamera::Frame& frame) {
    const auto part = [&](const char* kind, const HeldBuffer& buffer, std::size_t size) {
        // The longest name has 30 characters: 11 for the prefix, up to 10 digits, the dot and the
        // 8 of "metadata".
        char name[40];
        std::snprintf(name, sizeof(name), "camera-raw-%u.%s", frame->frameCount, kind);
        CLogger::Print(raw_save_format, name, reinterpret_cast<std::size_t>(buffer->DataPointer()),
                       size);
    };
    // The rows that were kept, with the padding at their ends, not the whole buffer.
    part("raw", frame.raw, frame.raw->Stride() * frame.info.height);
    part("metadata", frame.host, frame.host->Size());
    pellum::port::sleep(2); // for the host to copy them
}

bool show_stream(RawCamera& camera) {
    SAY("");
    SAY("The wide camera streams into memory");
    // Declarators are initialised from left to right, so the first frame is the older one.
    const RawCamera::Frame first = camera.Next(), second = camera.Next();
    if (!second) return false;
    const HostBlock block = second.block();
    SAY("    sensor %x, mode %u: %u x %u at %u MHz; the middle %u x %u are kept", second->sensorId,
        video_mode, camera.sensor.width, camera.sensor.height, camera.sensor.pixelClock / 1'000'000,
        second.info.width, second.info.height);
    // At 30 frames a second, for instance, this would print 6,000,000 / 30 = 200,000.
    SAY("    frames %u and %u lie %u ticks of 6 MHz apart", first->frameCount, second->frameCount,
        static_cast<unsigned>(second->timestamp - first->timestamp));
    SAY("    the host's metadata has %zu bytes, with sections at %u, %u, %u...",
        camera.filter.MetaDataSizeGet(0), block.header()->offsets[0], block.header()->offsets[1],
        block.header()->offsets[2]);
    return second->frameCount == first->frameCount + 1;
}

bool show_exposure(RawCamera& camera) {
    constexpr struct {
        std::uint32_t microseconds;
        std::uint16_t gain;
    } steps[] = {{10'000, 0x100}, {5000, 0x100},  {10'000, 0x100},
                 {5000, 0x100},   {1000, 0x1000}, {5000, 0x200}};
    // A setting needs some frames to show. The loop runs 6 + 3 - 1 = 8 times: two frames are
    // passed over at the start, six are measured, and the last two turns send nothing new.
    constexpr std::size_t latency = 3;
    SAY("");
    SAY("A new exposure for every frame; each frame of a grey card is as bright as its own "
        "metadata says");
    SAY("    frame      us   analog   ISP    level   for 10 ms at gain 1");
    double reference = 0;
    bool good = true;
    for (std::size_t i = 0; i < std::size(steps) + latency - 1; ++i) {
        if (i < std::size(steps))
            camera.filter.ManualExposureGainSet(0, steps[i].microseconds, steps[i].gain, 0x100,
                                                0x100, 0, 0, true);
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return false;
        if (i + 1 < latency) continue;
        const sAEMetaData& ae = frame->ae;
        // Brings a level back to 10 ms at gain 1 (256). A level of 400 after 1000 us at gain
        // 0x1000 gives 400 * 10 * 256 / 4096 = 250. The level is a double and comes first, so no
        // division drops its fraction.
        const double level = middle_of(frame).level,
                     scaled = level * 10'000 / ae.integrationTimeUs * 256 / ae.gainAnalog;
        // The first measured frame sets the measure for the rest. If it is black, this stays 0,
        // and 0 / 0 fails the comparison below.
        if (reference == 0) reference = scaled;
        // A frame that is off by 1% or more spoils the result but doesn't end the loop, so the
        // later ones are still printed and saved.
        good = good && std::abs(scaled / reference - 1) < 0.01;
        SAY("    %5u %7u   %6.2f %5.2f %8.1f %8.1f", frame->frameCount, ae.integrationTimeUs,
            ae.gainAnalog / 256.0, ae.gainDigi / 256.0, level, scaled);
        save(frame);
    }
    SAY("    saved as build/camera-raw-N.raw and .metadata; camera/filters/IC/demo/levels.py reads "
        "them");
    return good;
}

bool show_focus(RawCamera& camera) {
    SAY("");
    SAY("The lens is sent to position 128");
    camera.filter.FocusPositionSet(0, focus_by_hand, 128, true);
    // The lens has four frames to arrive; the position in the last one decides.
    unsigned position = 0;
    for (int i = 0; i < 4; ++i) {
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return false;
        position = frame->af.lensPosition;
        SAY("    frame %u: position %u%s", frame->frameCount, position,
            frame->af.updatePending ? ", on its way" : "");
    }
    return position == 128;
}

bool show_trouble(RawCamera& camera) {
    SAY("");
    SAY("The host keeps all buffers for 200 ms (staged)");
    std::uint32_t last = 0;
    {
        // The array holds three frames until the block ends, and the pause falls inside it. Braces
        // are evaluated in order, so held[2] is the newest.
        const RawCamera::Frame held[] = {camera.Next(), camera.Next(), camera.Next()};
        last = held[2].info.frameCount;
        pellum::port::sleep(200);
    }
    const std::uint32_t next = camera.Next().info.frameCount;
    SAY("    after frame %u comes frame %u", last, next);

    SAY("");
    SAY("The sensor falls silent (staged)");
    CLogger::Print("%s", raw_mute);
    std::uint64_t silent_since = 0;
    // Frames that were under way still come out. The loop ends when none arrives in time, and the
    // last one's timestamp marks the start of the silence; it stays 0 if there was none.
    while (const RawCamera::Frame frame = camera.Next(100))
        silent_since = frame->timestamp;
    pellum::port::sleep(30);
    CLogger::Print("%s", raw_unmute);
    const RawCamera::Frame frame = camera.Next(1000);
    if (!frame) return false;
    SAY("    the watchdog starts it anew, still with %u us of exposure",
        frame->ae.integrationTimeUs);
    if (silent_since != 0)
        SAY("    %u ms are lost",
            static_cast<unsigned>((frame->timestamp - silent_since) / ISP_TIME_CODES_PER_MS));
    // A gap is what proves that the buffers ran out: 41 after 40 would mean that no frame was
    // lost, and counts as a failure.
    return next > last + 1;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    RawCamera& camera = wide_camera(cameras, video_mode, shown);
    camera.filter.PropertyWrite(0, 0x0502,
                                CISP_META_DATA_POWER); // the supply's readings aren't wanted
    camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);

    // The first part that fails ends the chain, but the camera is stopped below in any case.
    const bool good = camera.Start() == 0 && show_stream(camera) && show_exposure(camera) &&
                      show_focus(camera) && show_trouble(camera);
    // The pools can be full only now: the frames were locals of the functions above and have been
    // let go.
    const bool stopped = camera.Stop() == 0 && camera.PoolsAreFull();
    SAY("");
    SAY("The stop parks the lens at position %u; %s",
        camera.filter.DevicesGet().focus->CurrentPositionGet(),
        stopped ? "all buffers are back" : "it has failed");
    return good && stopped;
}
