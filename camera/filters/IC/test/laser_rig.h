#pragma once
// The dot projector under a camera that streams: each frame gets its light, and a meter before the
// lasers ends the run when some comes that mustn't.

#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/test/hub_bus.h"
#include "camera/filters/IC/demo/play.h"
#include "camera/filters/IC/test/capture_rig.h"
#include "camera/records/host/section_of_pulse.h"
#include "chip/devices/projector/brell.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/devices/projector/light_meter.h"

#include <map>

namespace camera::test {

/// The projector on its buses, and a meter before it.
struct Lasers {
    explicit Lasers(Rig& rig)
        : projector(rig.board, rig.board.bus(0)), brell(rig.machine), meter(model) {}

    void attach(CImageCaptureAbrin& filter) {
        brell.set(true);
        hub = std::make_unique<HubBus>();
        hub->wire.connect(brell.bus_address, &brell);
        CSMBusController* const bus = CSystemConfigurator::Instance()->SMBInstanceGet(0);
        driver = static_cast<CStrobeFenwa*>(CStrobeFenwa::IsAttached(bus, "Dots", &filter, 3));
        ASSERT_NE(driver, nullptr);
        filter.AttachDevice(DEVICE_STROBE, driver);
    }

    chip::DotProjector projector;
    chip::Fenwa& model = projector.lasers;
    chip::Brell brell;
    chip::LightMeter meter;
    std::unique_ptr<HubBus> hub;
    CStrobeFenwa* driver = nullptr;
};

struct LaserStream : Capture, Lasers {
    LaserStream() : Lasers(static_cast<Rig&>(*this)) {}

    /// What has shone during a frame's exposure, and what the host has heard of it.
    struct Seen {
        long dots = 0, flood = 0; ///< mA
        double microseconds = 0;  ///< of light
        std::array<std::uint32_t, 3> told = {};
        std::uint32_t width = 0;

        bool operator==(const Seen&) const = default;
    };

    void lit(std::initializer_list<ProjectorMode> modes, const std::function<void()>& body) {
        fit = [this](CImageCaptureAbrin& filter) { attach(filter); };
        with_camera([&](RawCamera& it) {
            camera = &it;
            cameras[0].listen([this](const chip::SensorFrame& frame) { follow(frame); });
            play(modes);
            it.Start();
            body();
            EXPECT_EQ(it.Stop(), 0);
            EXPECT_FALSE(model.is_armed());
            cameras[0].listen({});
        });
        hub.reset();
    }

    void play(std::initializer_list<ProjectorMode> modes) {
        EXPECT_EQ(::play(*camera, modes), 0);
        camera->filter.LEDTorchSet(0, 1);
    }
    /// As the exposure control does it: one pulse, for all frames from now on.
    void set(std::uint32_t time, ProjectorMode mode, int frames = 8) {
        camera->filter.ManualExposureGainProjectorSet(0, time, 0x100, 0x100, 0x100, 0, &mode, 0,
                                                      true);
        after(*camera, frames);
    }
    /// The depth filter has looked at a frame with dots.
    void measured(bool isClose) {
        CPipe depth("PDE", nullptr, 2);
        camera->filter.BindInput(0, 0, CIC_INPUT_PDE, &depth);
        const std::uint32_t words[4] = {isClose ? 0x10002u : 2u};
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(words));
        std::memcpy(&message.data, words, sizeof(words));
        depth.Post(&message, PELLUM_FOR_EVER);
        pellum::port::sleep(2);
        camera->filter.BindInput(0, 0, CIC_INPUT_PDE, nullptr);
    }
    /// The next frame's exposure ends when it starts.
    void follow(const chip::SensorFrame& frame) {
        const unsigned pulses = std::exchange(pulses_, model.laser.pulses);
        if (pulses != pulses_)
            lights[frame.number] = {std::lround(meter.latest.milliamperes(chip::Fenwa::B0)),
                                    std::lround(meter.latest.milliamperes(chip::Fenwa::B1)),
                                    double(meter.latest.until - meter.latest.from) / 24};
        projector.follow(cameras[0]);
    }
    Seen next() {
        const auto frame = camera->Next();
        const auto& it = *frame.block().section<sCIspMetaDataSharedProjector>();
        Seen seen = lights[frame->frameCount];
        EXPECT_EQ(frame.metadata.as<sMetaData>()->irExposureLimitUs, 9000u);
        flags |= frame.block().section<sCIspMetaDataSharedInput>()->frameErrors;
        std::ranges::copy(it.currents, seen.told.begin());
        seen.width = it.pulseWidth;
        return seen;
    }

    RawCamera* camera = nullptr;
    std::map<std::uint32_t, Seen> lights;
    std::uint32_t flags = 0; ///< of CProjectorControl::FrameFlag, as the host has heard of them

  private:
    unsigned pulses_ = 0;
};

} // namespace camera::test
