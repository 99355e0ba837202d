// The dot projector under a camera that streams: each frame gets its light, and a meter before the
// lasers ends the run when some comes that mustn't.

#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/STROBE/CStrobeDunmor.h"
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
namespace {

using testing::ElementsAre;

struct LaserStream : Capture {
    /// What has shone during a frame's exposure, and what the host has heard of it.
    struct Seen {
        long dots = 0, flood = 0; ///< mA
        double microseconds = 0;  ///< of light
        std::array<std::uint32_t, 3> told = {};
        std::uint32_t width = 0;

        bool operator==(const Seen&) const = default;
    };

    void lit(std::initializer_list<ProjectorMode> modes, const std::function<void()>& body) {
        brell.set(true);
        HubBus* hub = nullptr;
        fit = [&](CImageCaptureAbrin& filter) {
            hub = new HubBus;
            hub->wire.connect(brell.bus_address, &brell);
            CSMBusController* const bus = configurator->SMBInstanceGet(0);
            driver = static_cast<CStrobeFenwa*>(CStrobeFenwa::IsAttached(bus, "Dots", &filter, 3));
            ASSERT_NE(driver, nullptr);
            filter.AttachDevice(DEVICE_STROBE, driver);
        };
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
        delete hub;
    }

    void play(std::initializer_list<ProjectorMode> modes) {
        EXPECT_EQ(::play(*camera, modes), 0);
        camera->filter.LEDTorchSet(0, 1);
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
        std::ranges::copy(it.currents, seen.told.begin());
        seen.width = it.pulseWidth;
        return seen;
    }

    chip::DotProjector projector{machine, board.bus(0), board.bus(3)};
    chip::Fenwa& model = projector.lasers;
    chip::Brell brell{machine};
    chip::LightMeter meter{model};
    CStrobeFenwa* driver = nullptr;
    RawCamera* camera = nullptr;
    std::map<std::uint32_t, Seen> lights;

  private:
    unsigned pulses_ = 0;
};

constexpr ProjectorMode dark = {0, 0, 0, {0, 0, 2000}, {}, {}, {}, {}};

TEST_F(LaserStream, EachExposureGetsItsOwnLight) {
    lit({fenwa::modes[1], fenwa::modes[5], dark}, [&] {
        while (next().flood == 0) {
        }
        next();
        for (int round = 0; round < 3; ++round) {
            const Seen dots = next(), flood = next(), none = next();
            EXPECT_EQ(std::pair(dots.dots, dots.flood), std::pair(1528l, 0l));
            EXPECT_THAT(dots.told, ElementsAre(1529, 0, 0));
            EXPECT_NEAR(dots.microseconds, 2940, 30);
            EXPECT_EQ(dots.width, 2940u);
            EXPECT_EQ(std::pair(flood.dots, flood.flood), std::pair(0l, 225l));
            EXPECT_THAT(flood.told, ElementsAre(0, 0, 222));
            EXPECT_NEAR(flood.microseconds, 1000, 30);
            EXPECT_EQ(std::pair(none.dots, none.flood), std::pair(0l, 0l));
            EXPECT_THAT(none.told, ElementsAre(0, 0, 0));
        }
        ProjectorSpec made = {};
        camera->filter.ProjectorSpecGet(0, &made.compatClass, &made.hwVersion, made.maxCurrent,
                                        made.calCurrent, made.pulseWidth, &made.moduleBuild);
        EXPECT_THAT(made.maxCurrent, ElementsAre(1972, 1972, 415, 0, 0));
        EXPECT_THAT(made.pulseWidth, ElementsAre(220, 0, 9000, 7, 141'000));
        const std::uint8_t serial[15] = {};
        EXPECT_EQ(camera->filter.ProjectorSerialNumSet(0, 0, serial, 14), -1);
        EXPECT_EQ(camera->filter.ProjectorSerialNumSet(0, 0, serial, 15), 0);
    });
}

struct Blow {
    const char* name;
    void (*strike)(LaserStream& it);
    bool isForbidden; ///< by the host, from then on
    bool darkens = true;
};
void PrintTo(const Blow& blow, std::ostream* out) { *out << blow.name; }

struct StruckStream : LaserStream, testing::WithParamInterface<Blow> {};

constexpr Blow blows[] = {
    {"ForcedOff", [](LaserStream& it) { it.camera->filter.ProjectorForceOff(0); }, true},
    {"WatchdogRunOut",
     [](LaserStream& it) {
         it.camera->filter.ProjectorWDTSet(0, 1);
         while (!it.driver->WDTExpired())
             it.next();
     },
     true},
    {"OverCurrent", [](LaserStream& it) { it.model.raise_fault(0, 1); }, false},
    {"BeyondItsLimits",
     [](LaserStream& it) {
         ProjectorMode strong = fenwa::modes[1];
         strong.low.current = 1973;
         strong.mode = 10;
         it.camera->filter.ProjectorLUTSet(0, &strong, 0);
         std::uint16_t order[64] = {10, 64}, repeats[64] = {1};
         it.camera->filter.ProjectorSequenceSet(0, order, repeats);
     },
     false},
    {"WithoutSupply", [](LaserStream& it) { it.model.set(false); }, false},
    {"SilentAtOnce", [](LaserStream& it) { it.model.fall_silent(0); }, false, false},
    {"SilentInMidFrame", [](LaserStream& it) { it.model.fall_silent(3); }, false, false},
};

TEST_P(StruckStream, EndsInOrder) {
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        next();
        GetParam().strike(*this);
        meter.is_allowed = !GetParam().isForbidden;
        next(), next();
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(next().dots, GetParam().darkens ? 0 : 1528);
        model.speak_again();
    });
}
INSTANTIATE_TEST_SUITE_P(By, StruckStream, testing::ValuesIn(blows),
                         [](const auto& blow) { return std::string(blow.param.name); });

TEST_F(LaserStream, HeatLeavesItWeakPulsesAndAHotStartIsDark) {
    meter.on_their_way = 5; // of three averaged readings, and one frame's way
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        model.surroundings = 67;
        while (next().dots != 0) {
        }
        model.surroundings = 75;
        while (next().dots == 0) {
        }
        for (int round = 0; round < 2; ++round) {
            for (int i = 0; i < 10; ++i)
                EXPECT_EQ(next().dots, 0);
            EXPECT_EQ(next().dots, 394);
        }
        EXPECT_EQ(camera->Stop(), 0);
        lights.clear(); // frames are counted from 0 again
        play({fenwa::modes[1]});
        camera->Start();
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(next().dots, 0);
        model.surroundings = 20, model.laser.set_warmth(0);
        while (next().dots != 1528) {
        }
    });
}

TEST_F(Capture, EachStartSetsATimeOfFlightProjectorUp) {
    constexpr std::uint16_t configured = 0x3E; // in its start-up table
    chip::Dunmor model{machine, chip::Dunmor::Revision::b0};
    model.set(true);
    model.connect(board.bus(3));
    fit = [](CImageCaptureAbrin& filter) {
        CSMBusController* const bus = CSystemConfigurator::Instance()->SMBInstanceGet(3);
        filter.AttachDevice(DEVICE_STROBE, CStrobeDunmor::IsAttached(bus, "Tof", &filter, 3));
    };
    with_camera([&](RawCamera& camera) {
        for (int round = 0; round < 2; ++round) {
            model.set(false), model.set(true); // as while the camera sleeps
            camera.Start();
            EXPECT_TRUE(camera.Next());
            EXPECT_EQ(model[configured], 0xFF);
            EXPECT_EQ(camera.Stop(), 0);
        }
    });
    model.disconnect(board.bus(3));
}

} // namespace
} // namespace camera::test
