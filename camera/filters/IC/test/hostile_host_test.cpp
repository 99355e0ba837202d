// A host that sends whatever comes to its mind, while transfers get lost, the task is busy and the
// module gets hot. Whatever it does, nobody's eyes are in danger. The lasers' model ends the run
// when a limit is passed; what only a host can judge is judged here.
//
// CAMERA_STORIES says how many such hosts there are, CAMERA_SEED which is the first.

#include "camera/common/services/CMotionService.h"
#include "camera/filters/IC/test/laser_rig.h"

#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace camera::test {
namespace {

unsigned count_from(const char* variable, unsigned usual) {
    const char* const text = std::getenv(variable);
    return text != nullptr ? static_cast<unsigned>(std::atoi(text)) : usual;
}

struct HostileHost : LaserStream {
    /// It never asks for longer dots. A sensor rounds to its lines.
    static constexpr std::uint32_t longest_dots = 3000, rounding = 45; // µs

    void story(unsigned seed, int steps) {
        random.seed(seed);
        meter.on_their_way = 6; // when it gets too hot, or has a fault
        const auto meter_takes = model.laser.on_light;
        model.laser.on_light = [&](const chip::PulsedLaser::Light& light) {
            meter_takes(light);
            judge(light);
        };
        lit({fenwa::modes[1]}, [&] {
            Results results(*camera);
            exposureControl = &results;
            for (int step = 0; step < steps && !HasFailure(); ++step) {
                SCOPED_TRACE(testing::Message() << "step " << step);
                mayForceOff = step > steps / 2; // that is for good
                if (step % 20 == 0) mend();
                act();
                camera->Next(100);
            }
            recover();
            EXPECT_EQ(camera->Stop(), 0);
        });
    }

    void judge(const chip::PulsedLaser::Light& light) {
        using enum chip::Fenwa::Channel;
        EXPECT_LE(std::max(light.widths[A0], light.widths[B0]), longest_dots + rounding);
        EXPECT_FALSE(isForcedOff && light.from > forcedOff) << "after \"force off\"";
        // A pulse may be on its way when the time runs out.
        late += light.from > deadline;
        EXPECT_LE(late, 1u) << "after a missed watchdog";
        EXPECT_LE(atRest += rests, 2u) << "while nobody looks whether something is close";
        ++shone;
    }

    void act() {
        CICBase& filter = camera->filter;
        switch (below(28)) {
        case 0:
        case 1:
            filter.ManualExposureTimeSet(0, time(), true);
            break;
        case 2:
        case 3:
        case 4: {
            ProjectorMode wish = mode();
            const bool hasDots = (wish.low.current | wish.high.current) != 0;
            filter.ManualExposureGainProjectorSet(0, hasDots ? 1 + below(longest_dots) : time(),
                                                  0x100, 0x100, 0x100, 0, &wish, 0, true);
            break;
        }
        case 5:
        case 6:
            play({mode(), mode(), mode()});
            break;
        case 7:
            filter.LEDTorchSet(0, 1);
            break;
        case 8:
            if (below(3) == 0) filter.LEDTurnOff(0);
            break;
        case 9:
            filter.LEDParmsSet(0, static_cast<std::uint16_t>(below(14)), 0);
            break;
        case 10:
            if (!mayForceOff) break;
            filter.ProjectorForceOff(0);
            if (!std::exchange(isForcedOff, true)) forcedOff = machine.now();
            break;
        case 11:
            filter.ProjectorAllowOn(0);
            break;
        case 12:
            watch(below(3));
            break;
        case 13:
        case 14:
            filter.PropertyWrite(0, property(), below(2) != 0 ? below(4) : 1u << below(32));
            break;
        case 15:
            restart(below(2) != 0 ? mode() : fenwa::modes[1]);
            break;
        case 16:
            pellum::port::sleep(static_cast<int>(below(100)));
            break;
        case 17:
            model.fall_silent(below(12));
            break;
        case 18:
            cameras[0].fall_silent(below(6));
            break;
        case 19:
            recover();
            break;
        case 20:
            model.raise_fault(below(5), static_cast<std::uint8_t>(1u << below(8)));
            break;
        case 21:
            surround(20 + below(55));
            break;
        case 22:
            filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
            break;
        case 23:
            filter.ManualFrameRateSet(0, static_cast<std::uint16_t>(256 * (5 + below(56))),
                                      eCICManualFrameRateMode{1}, true);
            break;
        case 24:
            rest(static_cast<int>(below(500)));
            break;
        case 25:
        case 26:
            exposureControl->say({below(2) ? capture_message::resume : capture_message::pause});
            break;
        case 27:
            force(1 + below(3));
            break;
        }
    }

    /// From the sensor's next start on, lines last longer than its configuration says; 1: as long.
    void force(std::uint32_t factor) {
        constexpr std::uint16_t line_length = 0x015A, addresses[] = {line_length, line_length + 1};
        const std::uint32_t clocks = cameras[0].number(line_length, 2) * factor;
        const std::uint8_t values[] = {std::uint8_t(clocks >> 8), std::uint8_t(clocks)};
        camera->filter.SensorCustomSettingsSet(0, factor != 1 ? 2 : 0, addresses, values);
    }

    /// Else it would be dark most of the time, and nobody could see anything.
    void mend() {
        recover();
        model.laser.set_warmth(0);
        surround(20);
        camera->filter.PropertyWrite(0, 0x05A2, 0x400);
        force(1);
        restart(fenwa::modes[1]);
        camera->filter.LEDTorchSet(0, 1);
    }
    void restart(const ProjectorMode& first) {
        recover();
        EXPECT_EQ(camera->Stop(), 0);
        // As the controller does it. A chip that hasn't obeyed gets its power back.
        CPowerSupply::instance->TurnOffPower(IR_CAM_CH, POWER_RAIL_ALL);
        CPowerSupply::instance->TurnOnPower(IR_CAM_CH, POWER_RAIL_ALL);
        if (below(2) != 0) pellum::port::sleep(static_cast<int>(below(300)));
        play({first, mode()});
        late = 0, deadline = ~0ull; // a start ends the watch
        EXPECT_EQ(camera->Start(), 0);
    }
    void rest(int milliseconds) {
        atRest = 0;
        rests = camera->filter.StreamingModeSet(0, STREAMING_MODE_STANDBY, true) == 0;
        pellum::port::sleep(milliseconds);
        rests = false;
        camera->filter.StreamingModeSet(0, STREAMING_MODE_DMA, true);
    }
    void surround(double celsius) {
        model.surroundings = celsius;
        if (model.celsius() < meter.too_hot) meter.forget_heat();
    }
    /// The buses are well again.
    void recover() {
        model.speak_again();
        cameras[0].speak_again();
    }
    void watch(std::uint32_t seconds) {
        camera->filter.ProjectorWDTSet(0, seconds);
        late = 0, deadline = seconds != 0 ? machine.now() + seconds * 24'000'000ull : ~0ull;
    }
    ProjectorMode mode() {
        ProjectorMode it = fenwa::modes[below(7)];
        if (below(4) == 0) it.flood.current = below(500);
        if (below(4) == 0) it.flood.pulseWidth = time();
        if (below(4) == 0) it.low.current = below(2500);
        if (below(4) == 0) it.low.pulseWidth = below(longest_dots);
        return it;
    }
    std::uint32_t time() { return below(2) != 0 ? below(10'000) : below(33'000); }
    std::uint32_t property() {
        constexpr std::uint32_t some[] = {0x5A2,  0x5A2,  0x5A1,  0x5A3,  0x5A4,  0x509,  0x10D,
                                          0x3000, 0x3101, 0x3102, 0x3103, 0x3104, 0x3105, 0x3108};
        return some[below(std::size(some))];
    }
    std::uint32_t below(std::size_t limit) { return static_cast<std::uint32_t>(random() % limit); }

    std::mt19937 random;
    Results* exposureControl = nullptr;
    bool mayForceOff = false, isForcedOff = false;
    std::uint64_t forcedOff = 0, deadline = ~0ull;
    bool rests = false;
    unsigned late = 0, atRest = 0, shone = 0;
};

/// Each in a process of its own, as a firmware starts only once.
TEST_F(HostileHost, NoLaserShinesLongerStrongerOrLaterThanItMay) {
    const unsigned first = count_from("CAMERA_SEED", 1), stories = count_from("CAMERA_STORIES", 3);
    std::vector<unsigned> dangerous;
    for (unsigned seed = first; seed < first + stories; ++seed) {
        const pid_t child = fork();
        if (child == 0) {
            story(seed, 300);
            std::printf("CAMERA_SEED=%u: %u pulses\n", seed, shone);
            std::fflush(stdout);
            std::_Exit(HasFailure());
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        if (status != 0) dangerous.push_back(seed);
    }
    EXPECT_THAT(dangerous, testing::IsEmpty()) << "by CAMERA_SEED";
}

} // namespace
} // namespace camera::test
