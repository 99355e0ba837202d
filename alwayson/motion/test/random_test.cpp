// Whatever the host, other services and the sensors say, the hub goes on and its attitudes are
// rotations. MOTION_RANDOM_ROUNDS says for how long.

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/motion/test/motion_rig.h"
#include "chip/host/hub/ping_pong.h"

#include <random>

namespace {

using namespace chip::hub;

/// Publishes what the test tells it to, in a sensor's place.
struct WildSensor final : OSPRYService {
    WildSensor(std::uint32_t usage, std::uint16_t type) : usage(usage), type(type) {}
    bool matchUsage(std::uint32_t, std::uint32_t wanted) override { return wanted == usage; }

    const std::uint32_t usage;
    const std::uint16_t type;
    std::array<std::int32_t, 4> values{};
};
// The order matches the list of names in MotionAtRandom, which pairs the two by index. The usage
// also picks a sensor's scale and the shape of its sample in feed().
WildSensor wild_sensors[] = {{3, zeph::report::acceleration},
                             {9, zeph::report::rotation},
                             {10, zeph::report::magnetic_field},
                             {0x31, zeph::report::event}};

struct MotionAtRandom : MotionHub {
    MotionAtRandom() {
        const char* const names[] = {"accel", "gyro", "compass", "pressure"};
        for (std::size_t i = 0; i < std::size(names); ++i)
            replace(names[i], wild_sensors[i]).rank = 1000;
        std::ranges::find(OSPRY_service_table, std::string_view("bmi262"),
                          &OSPRYServiceRecord::name)
            ->flags |= OSPRYServiceRecord::failed;
    }

    // Draws from 0 to bound - 1, so bound must not be 0.
    std::uint32_t below(std::uint32_t bound) {
        return static_cast<std::uint32_t>(random() % bound);
    }

    /// Words that are small numbers, floats of all sizes, or anything.
    Bytes payload(std::size_t size) {
        // Style 2 draws from the first eight alone; style 3 draws from all eleven, and so adds
        // FLT_MAX, infinity and NaN.
        constexpr float floats[] = {0,     1,      -1,      0.02f,    48, 9e8f,
                                    -9e8f, 1e-30f, FLT_MAX, INFINITY, NAN};
        const std::uint32_t style = below(4);
        Bytes bytes(below(2) ? 4 : 1); // the fields of some commands follow the opcode at once
        while (bytes.size() < size)
            bytes =
                pack(bytes, style == 0 ? static_cast<std::uint32_t>(random())
                            : style == 1
                                ? static_cast<std::uint32_t>(random()) & 0x01030103
                                : std::bit_cast<std::uint32_t>(floats[below(style == 2 ? 8 : 11)]));
        for (std::size_t i = 1; i < 4 && i < size && below(2); ++i)
            bytes[i] = static_cast<std::byte>(below(3));
        // Words are added whole, so a size of 6 begun at 1 byte grows to 5, then 9, and is cut
        // here. A size below the starting length is cut too, down to 0.
        bytes.resize(size);
        return bytes;
    }

    void command_vqa() {
        const std::uint32_t opcode = below(39);
        // Seven in eight commands get their proper length if the opcode has one. The others get 1
        // to 60 bytes, so there is a byte 0 for the opcode either way.
        const bool is_right = below(8) != 0 && vq::command_sizes[opcode] != 0;
        Bytes command = payload(is_right ? vq::command_sizes[opcode] : 1 + below(60));
        command[0] = static_cast<std::byte>(opcode);
        if (opcode == 6 && command.size() > 5) command[5] = {};
        // A length drawn at random can be the right one by chance, so the expected status follows
        // from the final size and not from is_right.
        const bool fits = command.size() == vq::command_sizes[opcode];
        EXPECT_EQ(motion.send(command).status, fits ? OSPRY_OK : OSPRY_ERR_UNSUPPORTED) << opcode;
    }

    // The results are dropped, since a request may well be refused; what counts is that the hub
    // still runs in the test's next step.
    void ask_any_service() {
        constexpr const char* names[] = {"vqa",       "gesture",    "orientation",
                                         "devmotion", "devmotion6", "devmotion10"};
        constexpr std::uint32_t properties[] = {0, 0, 57, 81, 212, 213, 214};
        const char* const name = names[below(6)];
        const std::uint32_t property = properties[below(7)];
        switch (below(5)) {
        case 0:
            return void(
                motion.send_to(name, static_cast<std::uint8_t>(below(7)), payload(below(11))));
        case 1:
            return void(hub.set(name, property, payload(1 + below(9))));
        case 2:
            return void(hub.get(name, property));
        case 3:
            return void(hub.set(name, property, 20'000 * below(3)));
        default:
            inside([&] {
                const Bytes message = pack(std::uint8_t{0x40}, payload(below(4)));
                OSPRY_service_send_message_with_reply(
                    OSPRY_service_named(name), below(3), message.data(), message.size(), this,
                    {[](void*, OSPRYResult, OSPRYBytes) {}, nullptr});
            });
        }
    }

    /// About a third of a second of all sensors.
    void feed() {
        // A style lasts for about twenty calls: 0 is all zeros, 1 the two extremes, 2 noise, 3 a
        // constant on one axis, 4 waves, and 5 waves at uneven times.
        if (below(20) == 0) style = below(6);
        // Now and then the clock jumps, forwards or back. A step back past 0 wraps round to a huge
        // time, as the type is unsigned.
        if (below(50) == 0) time = below(2) ? below(1'000'000'000) : time - below(3'000'000);
        // 32 steps of 10'000 make 0.32 s. Style 5 draws each step from 0 to 29'999, so two samples
        // can even share a time.
        for (int i = 0; i < 32; ++i, time += style == 5 ? below(30'000) : 10'000)
            for (WildSensor& sensor : wild_sensors) {
                const std::int32_t size = sensor.usage == 3 ? 0x10000 : 0x300000;
                for (std::size_t axis = 0; axis < 4; ++axis) {
                    const double wave =
                        std::sin(static_cast<double>(time) * 1e-6 * (axis == 0 ? 12 : axis) + axis);
                    sensor.values[axis] = style == 0   ? 0
                                          : style == 1 ? (below(2) ? INT32_MAX : INT32_MIN)
                                          : style == 2 ? static_cast<std::int32_t>(random())
                                          : style == 3 ? (axis == 2) * -size
                                                       : static_cast<std::int32_t>(wave * size);
                }
                const Bytes sample = sensor.usage == 0x31
                                         ? pack(std::uint16_t{}, sensor.values[0], sensor.values[1])
                                         : pack(std::uint16_t{}, 0, sensor.values);
                OSPRY_service_publish(sensor.record, sensor.type, 0, time, sample.data(),
                                      sample.size());
            }
    }

    // Without the variable the factor is 0 and the seed 1, so an ordinary run repeats the same
    // sequence. With it the seed follows GoogleTest's own.
    std::mt19937_64 random{testing::UnitTest::GetInstance()->random_seed() *
                               (std::getenv("MOTION_RANDOM_ROUNDS") != nullptr) +
                           1u};
    std::uint32_t style = 3;
    std::uint64_t time = 1;
};

TEST_F(MotionAtRandom, NothingStopsItAndEveryAttitudeIsARotation) {
    const char* const wanted = std::getenv("MOTION_RANDOM_ROUNDS");
    PingPongClient client(machine, hub, "devmotion10", 1);
    std::size_t attitudes = 0;
    // The squared length of a rotation's quaternion is 1. A failed ASSERT leaves only this lambda,
    // so it is HasFailure() in the loop's condition that ends the test. Clearing keeps a sample
    // from being checked and counted twice.
    const auto check = [&](auto& samples) {
        for (const auto& sample : samples)
            ASSERT_NEAR(dot(sample.attitude, sample.attitude), 1, 1e-5);
        attitudes += samples.size();
        samples.clear();
    };
    bool is_open = false;
    for (long round = wanted ? std::atol(wanted) : 600; round > 0 && !HasFailure(); --round) {
        command_vqa();
        ask_any_service();
        if (below(30) == 0) {
            ASSERT_TRUE((is_open = !is_open) ? client.open(128) : client.close());
        }
        // Now and then the host sleeps through one whole feed, so reports also pile up and are
        // delivered after waking.
        if (below(100) == 0) {
            ASSERT_TRUE(hub.sleep() && inside([this] { feed(); }) && wait(0.01) && hub.wake());
        }
        ASSERT_TRUE(inside([this] { feed(); }) && wait(0.01)) << machine.stop_text();
        check(motion.attitudes);
        for (auto& [name, samples] : motion.device_motions)
            check(samples);
        motion.events.clear();
        motion.log.clear();
    }
    // Without this the test would also pass if no attitude had ever arrived to be checked.
    EXPECT_GT(attitudes, 1000u);
}

} // namespace
