// ./run camera-depth-frames: a time-of-flight sensor on the tele camera's bus sends a frame 10 ms
// after each one before.

#include "camera/common/SysUtil.h"
#include "camera/devices/CImageSensor.h"
#include "camera/filters/IC/CImageCaptureAbrin.h"
#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/probe_lists.h"
#include "pellum/port/port.h"

#include <algorithm>

bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr std::size_t channel = 1;
    constexpr std::uint32_t by_banks = 5;
    constexpr unsigned frames = 200, delay_us = 10'000, codes_in_us = ISP_TIME_CODES_PER_MS / 1000;
    // The chip's model has no side bands: the frames come as images do.
    const_cast<sConnectivities*>(CSystemConfigurator::ConnectivitiesGet(channel))->SDPOut = {
        SB_DATA_DST_NONE, SB_DATA_DST_NONE};
    auto& camera = *new (std::nothrow) RawCamera(cameras, channel, channel, by_banks);
    CLogger::Print("%s", raw_depth);
    pellum::port::sleep(2); // for the host to fit it
    CSMBusController* const bus = CSystemConfigurator::Instance()->SMBInstanceGet(channel);
    CImageSensor* const sensor =
        sensorArrayQ8xQuiven[0].IsAttached(bus, "Depth", nullptr, nullptr, 0, channel);
    if (sensor == nullptr) return false;
    static_cast<CImageCaptureAbrin&>(camera.filter).AttachDevice(DEVICE_SENSOR, sensor);
    camera.filter.ConfigurationSet(channel, by_banks, true);

    constexpr std::uint64_t by_register = 0;
    sensor->SpecialFn(0, by_register, 0, 0);
    sensor->FSyncDelaySet(delay_us * 1000);
    if (camera.Start() != 0) return false;
    sensor->TriggerManualSync();
    std::uint64_t before = 0;
    unsigned shortest = ~0u, longest = 0, seen = 0;
    while (const RawCamera::Frame frame = camera.Next()) {
        sensor->TriggerManualSync(frame->timestamp);
        const auto apart = static_cast<unsigned>((frame->timestamp - before) / codes_in_us);
        if (std::exchange(before, frame->timestamp) != 0) {
            shortest = std::min(shortest, apart);
            longest = std::max(longest, apart);
        }
        if (++seen == frames) break;
    }
    SAY("%u frames of %u x %u, between %u and %u us apart", seen,
        sensor->ConfigGet(by_banks)->width, sensor->ConfigGet(by_banks)->height, shortest, longest);
    // It isn't stopped: that would wait for further frames, and nothing triggers them.
    return seen == frames && shortest >= delay_us && longest <= delay_us + 500;
}
