// The trace, analytics, the application service, the projector's connector and I2C for the host.

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/profile/ProfileService.h"
#include "alwayson/OSPRY/services/BexilService.h"
#include "alwayson/OSPRY/services/OSPRYApp.h"
#include "alwayson/OSPRY/services/OSPRYWakeHint.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/profile_ring.h"

namespace {

using namespace chip::hub;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
namespace profile = zeph::profile;

// Copies exactly the view's length: zeros inside the text are kept and no terminator is added.
Bytes text_bytes(std::string_view text) {
    const auto bytes = std::as_bytes(std::span(text));
    return {bytes.begin(), bytes.end()};
}

// Each record carries its own number, so a reader can tell which records survived and whether
// their order is unbroken.
void trace_numbers(std::uint32_t from, std::uint32_t count) {
    for (std::uint32_t number = from; number < from + count; ++number)
        OSPRY_profile_trace(7, 0x0201, 0, {&number, 1});
}

TEST_F(StartedHub, TheTraceKeepsItsNewestRecords) {
    ASSERT_TRUE(inside([] {
        trace_numbers(0, 2000);
        // Neither of these two is recorded. If they were, they would push out two more numbers and
        // the oldest one left would be 638, not 636.
        OSPRY_profile_trace(6, 0x0201, 0, {});
        OSPRY_profile_trace(7, 0x0801, 0, {});
    }));
    const Bytes all =
        hub.shared_command("profile", zeph::command::get_property, pack(profile::records), 100'000)
            .reply;
    ASSERT_EQ(all.size(), 1364u * 48);
    EXPECT_EQ(unpack<OSPRYProfileRecord>(all).id, 0x0c010203u);
    // A record's content starts at its byte 16.
    EXPECT_EQ(unpack<std::uint32_t>(all, 16), 2000u - 1364);

    ASSERT_TRUE(inside([] {
        trace_numbers(0, 25);
        OSPRY_profile_event_data(OSPRY_profile_get(profile::serial), 0, 1, 9, Bytes(50));
    }));
    // The 50 bytes are split over three records, so keeping three drops the 25 numbers traced
    // before them.
    ASSERT_TRUE(hub.command("profile", profile::keep_newest, pack(3u)));
    const Bytes chunks = hub.get("profile", profile::records).reply;
    ASSERT_EQ(chunks.size(), 3u * 48);
    // The last piece holds the tag 9, the full size 50, its index 2 and its offset 48: two pieces
    // of 24 bytes came before it, and 2 bytes are left for this one.
    EXPECT_THAT((unpack<std::array<std::uint16_t, 4>>(chunks, 2 * 48 + 16)),
                ElementsAre(9, 50, 2, 48));
}

TEST_F(StartedHub, AHostRingGetsEveryRecordAndIsNotTrusted) {
    ProfileRing ring(machine, hub, 101);
    // A size that disagrees with the ring is refused when attaching; the same ring is accepted
    // once the size is put back.
    ring.header().size += 48;
    EXPECT_EQ(ring.attach().status, OSPRY_ERR_BAD_ARGUMENT);
    ring.header().size -= 48;
    ASSERT_TRUE(ring.attach());
    std::uint32_t next = 0;
    // Draining after each batch of 80 keeps the ring from filling, so the 25 batches must give 0
    // to 1999 without a gap.
    for (std::uint32_t from = 0; from < 2000; from += 80) {
        ASSERT_TRUE(inside([from] { trace_numbers(from, 80); }) && hub.pass(2000));
        for (const OSPRYProfileRecord& record : ring.drain())
            ASSERT_EQ(unpack<std::uint32_t>(record.content), next++);
    }
    EXPECT_EQ(next, 2000u);
    EXPECT_EQ(take("profile").back().header.type, profile::ring_written);

    // The write position lies in memory the host can change. After a bad one, the next sync makes
    // the hub let go of the ring, and the property reads 0.
    ring.header().write = 7;
    ASSERT_TRUE(hub.command("profile", profile::sync) && hub.pass(2000));
    EXPECT_EQ(hub.get("profile", profile::ring).word(), 0u);
}

TEST_F(StartedHub, TheTraceIsConfiguredByTextAndByRecords) {
    const auto configure = [this](std::string_view text) {
        return hub.command("profile", profile::configure_by_text, text_bytes(text)).status;
    };
    const auto masks = [this] { return hub.get("profile", profile::configuration).reply; };
    EXPECT_EQ(masks().size(), 4u * 52); // those that fit
    // Each entry is profiler, class and mask in hexadecimal: "c:7:a5" is profiler 12, class 7,
    // mask 0xa5.
    EXPECT_EQ(configure("+c:0:1,7:0:1,c:7:a5"), OSPRY_OK);
    EXPECT_EQ(masks(), pack(OSPRYProfileConfig{.profiler = 12, .event_class = 7, .mask = 0xa5}));
    // Any malformed entry fails the whole text, even after a good one as in the first case, and
    // leaves no configuration to read back.
    for (const char* const text : {"6:0:1,c:0", "c", "c:0:1:2", "c:8:1"}) {
        EXPECT_EQ(configure(text), OSPRY_ERR_GENERAL) << text;
        EXPECT_TRUE(masks().empty());
    }
    EXPECT_EQ(hub.set("profile", profile::configuration, OSPRYProfileConfig{6, 3}).status,
              OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(hub.set("profile", profile::configuration, OSPRYProfileConfig{7}).status,
              OSPRY_ERR_UNSUPPORTED);
}

TEST_F(StartedHub, AnalyticsWaitUntilTheHostEnablesThem) {
    // Code 23 adds up, so 10 and 5 for id 3 become one entry of 15. Code 24 does not: 7 given
    // twice stays 7.
    ASSERT_TRUE(
        hub.command("wakehint", 23, pack(3u, 10u)) && hub.command("wakehint", 23, pack(3u, 5u)) &&
        hub.command("wakehint", 24, pack(1u, 7u)) && hub.command("wakehint", 24, pack(1u, 7u)));
    // With the two entries above, these fifteen make 17, one more than the 16 that are held. The
    // last is logged and dropped, though its command still succeeds.
    for (std::uint32_t id = 0; id < 15; ++id)
        ASSERT_TRUE(hub.command("wakehint", 21, pack(id)));
    EXPECT_EQ(logged("AssertMacros"), 1u);
    EXPECT_TRUE(take("wakehint").empty());
    ASSERT_TRUE(hub.command("wakehint", 30));
    const auto reports = take("wakehint");
    ASSERT_EQ(reports.size(), 16u);
    EXPECT_EQ(reports[0].payload, pack(OSPRYCobdExtension::Entry{0x4a, 3, 3, 15}));
    EXPECT_EQ(reports[1].payload, pack(OSPRYCobdExtension::Entry{0x4a, 7, 1, 7}));
    EXPECT_EQ(+reports[15].header.value, 15);

    // Once enabled, reports go out in batches: seven wait without a message and the eighth sends
    // them all.
    for (std::uint32_t id = 1; id <= 8; ++id) {
        ASSERT_TRUE(hub.command("wakehint", 22, pack(id, 0u)));
        EXPECT_EQ(take("wakehint").size(), id == 8 ? 8u : 0u);
    }

    constexpr std::uint32_t event[] = {3, 1};
    // The call has to be made from inside the hub, since the host is asleep and cannot send a
    // command.
    ASSERT_TRUE(hub.sleep() && inside([&] {
                    OSPRY_service_call(OSPRY_service_named("wakehint"),
                                       OSPRYCobdExtension::add_to_sum, event, sizeof event);
                }));
    ASSERT_TRUE(hub.wake() && hub.command("wakehint", OSPRYCobdExtension::flush_all));
    EXPECT_EQ(take("wakehint").size(), 1u) << "counted while the host slept";

    ASSERT_TRUE(inside(OSPRY_wakehint_send) && hub.pass(1000));
    EXPECT_EQ(take("wakehint").size(), 1u);
}

TEST_F(StartedHub, AScheduleAndALooseConnectorWakeTheHost) {
    ASSERT_TRUE(hub.command("profile", profile::configure_by_text, text_bytes("a:0:3")));
    ASSERT_TRUE(hub.command("OSPRYApp", OSPRYApp::schedule_wake, pack(1u)) && hub.sleep());
    // The wake was asked for in one second: nothing may happen after 0.98 s, and it must have
    // happened by 1.01 s.
    ASSERT_TRUE(hub.pass(980'000));
    EXPECT_TRUE(hub.wake_requests().empty());
    ASSERT_TRUE(hub.pass(30'000));
    board.pins[0].input(zeph::board::projector_pin).set(true);
    ASSERT_TRUE(hub.pass(1000));
    ASSERT_EQ(hub.wake_requests().size(), 2u);
    EXPECT_EQ(hub.wake_requests()[0].value, 1u);
    EXPECT_EQ(hub.wake_requests()[1].value, 25u);
    ASSERT_TRUE(hub.wake());
    // The length is given because the text starts with a zero, where a plain C string would end.
    // One zero, 14 characters and the terminator make 16.
    EXPECT_EQ(take("OSPRYApp").at(0).payload, text_bytes({"\0scheduled wake", 16}));
    EXPECT_EQ(take("bexil").size(), 1u);
    EXPECT_EQ(hub.get("bexil", BexilService::latch).word(), 1u);
    // The counters are indexed by the value of the wake request, so 1 and 25 have each counted
    // one.
    const Response counters = hub.command("profile", profile::read, pack(profile::wakes, 0u));
    EXPECT_EQ(counters.word(1), 1u);
    EXPECT_EQ(counters.word(25), 1u);

    // Three settings give two messages, as the repeated 1 changes nothing.
    for (const std::uint32_t state : {1, 1, 0})
        ASSERT_TRUE(hub.set("bexil", BexilService::forced_state, state));
    EXPECT_EQ(take("bexil").size(), 2u);
    const double asked = now();
    // The message's time is in microseconds and now() is in seconds, hence the factor below.
    ASSERT_TRUE(hub.set("bexil", BexilService::unplug_after, 3) && hub.pass(3'100'000));
    EXPECT_NEAR(take("bexil").at(0).time() * 1e-6, asked + 3, 0.001);
}

TEST_F(StartedHub, TheApplicationReachesOtherServicesAndPins) {
    const auto run = [this](std::uint16_t code, const auto&... values) {
        return hub.command("OSPRYApp", code, pack(values...));
    };
    const std::uint32_t light = hub.find("als2")->id, app = hub.find("OSPRYApp")->id;
    // The word after the service's id selects the operation: 0 reads a property and 2 sends a
    // command. Command 0 of the application returns its argument, 77.
    EXPECT_EQ(run(OSPRYApp::reach_service, light, 0, zeph::property::unit).word(), 6u);
    EXPECT_EQ(run(OSPRYApp::reach_service, app, 2, 0, 77).word(), 77u);
    EXPECT_EQ(run(OSPRYApp::reach_service, light, 2, 257).status, OSPRY_ERR_UNSUPPORTED);
    EXPECT_EQ(hub.set("OSPRYApp", OSPRYApp::of_one_service, app).status, OSPRY_ERR_NOT_PERMITTED);
    EXPECT_EQ(run(OSPRYApp::hold_dram, 0, 10).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(run(OSPRYApp::hold_dram, 0, 0));
    EXPECT_TRUE(run(OSPRYApp::drive_pin, std::uint8_t{30}, true));
    EXPECT_TRUE(board.pins[0].level(30));
    EXPECT_EQ(run(OSPRYApp::read_pin, std::uint8_t{30}).word(), 1u);
    EXPECT_NEAR(run(OSPRYApp::measure_clock).word(), 24e6, 1e6);
    EXPECT_TRUE(run(OSPRYApp::test_flags, 7));
    // The flags set above make the sensor refuse its interval, and clearing them lets the same
    // setting through.
    EXPECT_EQ(hub.set("gyro", zeph::property::interval, 10'000).status, OSPRY_ERR_NOT_READY);
    EXPECT_TRUE(run(OSPRYApp::test_flags, 0) && hub.set("gyro", zeph::property::interval, 10'000));
    // The last argument is in seconds, so each pass outlasts the hold before it. Ten was refused
    // above, and nine is accepted.
    EXPECT_TRUE(run(OSPRYApp::hold_dram, 0, 3) && hub.pass(3'100'000))
        << "no watchdog limits it while the host runs";
    EXPECT_TRUE(run(OSPRYApp::hold_dram, 1, 9) && hub.sleep() && hub.pass(10'100'000) && hub.wake())
        << "it allows for the longest test while the host sleeps";
    // This has to come last, because the hub answers nothing after a panic.
    run(OSPRYApp::user_panic, "abc");
    EXPECT_THAT(last_words(), StartsWith("user panic: abc"));
    EXPECT_THAT(crash_log(), AllOf(HasSubstr("user panic: abc"), HasSubstr("GPIO8 [CONFIG:")));
}

TEST_F(StartedHub, ALoadTripsTheHeartbeatUnlessThatIsPaused) {
    ASSERT_TRUE(hub.set("OSPRYApp", OSPRYApp::pause_watchdogs, 1));
    ASSERT_TRUE(
        hub.command("OSPRYApp", OSPRYApp::place_load, pack(300'000, 250'000, 0, "isptarsa")));
    // With the watchdogs paused the hub carries the load for 0.56 s and still answers. Ending the
    // pause lets the heartbeat trip.
    ASSERT_TRUE(hub.pass(560'000) && hub.set("OSPRYApp", OSPRYApp::pause_watchdogs, 0));
    EXPECT_THAT(last_words(), StartsWith("No pulse"));
}

// Reads from register 0 of a device on bus 0. The explicit integer types fix the width of each
// packed field, and with it the layout the service expects.
Response read_i2c(HubRig& rig, std::uint8_t device, std::uint8_t count) {
    return rig.hub.command("i2c", 32, pack(0u, std::uint8_t{0}, device, std::uint16_t{0}, count));
}

TEST_F(StartedHub, OnlyTheCompanionChipIsOpenToTheHost) {
    EXPECT_EQ(read_i2c(*this, 0x33, 2).word(), 0x740eu);
    EXPECT_EQ(read_i2c(*this, 0x34, 2).status, OSPRY_ERR_NO_DEVICE);
    // 128 bytes is the longest read; one more is refused, not shortened.
    EXPECT_EQ(read_i2c(*this, 0x33, 128).reply.size(), 128u);
    EXPECT_EQ(read_i2c(*this, 0x33, 129).status, OSPRY_ERR_BAD_ARGUMENT);
    // This is only a write's header, for register 9. Without data it is refused; with one byte
    // appended, that byte lands in the register.
    const Bytes write = pack(0u, std::uint8_t{0}, std::uint8_t{0x33}, std::uint16_t{9}, true);
    EXPECT_EQ(hub.command("i2c", 33, write).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(hub.command("i2c", 33, pack(write, std::uint8_t{5})));
    EXPECT_EQ(board.companion[9], 5);
}

TEST(HubI2c, ChipsThatMissATransferNowAndThenAreFound) {
    struct Careless final : chip::SmbusTarget {
        explicit Careless(chip::SmbusTarget& its) : chip(its) {}
        // Refuses transfers 0, 10, 20 and so on. The very first one fails, so a chip is found only
        // if the hub tries again.
        bool acknowledges() override { return transfers++ % 10 != 0; }
        void receive(std::span<const std::uint8_t> bytes) override { chip.receive(bytes); }
        std::uint8_t send() override { return chip.send(); }
        chip::SmbusTarget& chip;
        int transfers = 0;
    };
    HubRig rig;
    Careless companion(rig.board.companion), proximity(*rig.board.proximity);
    chip::SmbusWire& bus = rig.board.scripts[0].i2c();
    // The wrappers must be on the bus before the start, when the hub looks for its chips.
    bus.connect(zeph::board::companion_address, &companion);
    // The shift drops the read/write bit from the address byte and leaves the seven-bit address
    // the bus uses.
    bus.connect(vl62l0::address_byte >> 1, &proximity);
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(read_i2c(rig, 0x33, 2).word(), 0x740eu);
    EXPECT_TRUE(rig.hub.find("prox"));
}

TEST(HubI2c, AnotherChipAtTheCompanionsAddressStaysClosed) {
    HubRig rig;
    // The hub knows the companion by what its first registers hold, so clearing one before the
    // start makes it a stranger at the same address.
    rig.board.companion[0] = 0;
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(read_i2c(rig, 0x33, 2).status, OSPRY_ERR_NO_DEVICE);
}

TEST(HubI2c, TheLoaderCanOpenEveryChip) {
    HubRig rig;
    chip::SmbusRegisters other(1);
    other[0] = 42;
    rig.board.scripts[0].i2c().connect(0x34, &other);
    // The loader's setting must be in place before the start. Without it, address 0x34 reports no
    // device.
    rig.boot.i2c_allow_all = 1;
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(read_i2c(rig, 0x34, 1).word(), 42u);
}

TEST_F(StartedHub, AProfilerMayRefuseAMaskAndWriteLate) {
    struct Gatherer final : Profiler {
        using Profiler::Profiler;
        // Accepts masks 0 and 1 only, so that the test can see a refusal passed back to the host.
        OSPRYResult apply(const OSPRYProfileConfig& config) override {
            return config.mask > 1 ? OSPRY_ERR_BUSY : OSPRY_OK;
        }
        // Writes its record only when the service flushes, after the numbers traced earlier.
        void flush() override { OSPRY_profile_write(this, 77, 0, 0, {}); }
    };
    auto& service = *static_cast<ProfileService*>(OSPRY_services::profile);
    std::uint32_t mask = 0;
    Gatherer gatherer(service, 3, {&mask, 1});
    for (const std::uint32_t wanted : {1, 2})
        EXPECT_EQ(hub.set("profile", profile::configuration,
                          OSPRYProfileConfig{.profiler = 3, .mask = wanted})
                      .status,
                  wanted == 1 ? OSPRY_OK : OSPRY_ERR_BUSY);
    // The refused mask 2 was not stored; the accepted 1 still stands.
    EXPECT_EQ(mask, 1u);

    service.discardOnSync = true;
    ASSERT_TRUE(inside([] { trace_numbers(0, 5); }) &&
                hub.set("profile", profile::flush_time, 5000));
    // The property reads back as the time left, so it may already have fallen a little below 5000.
    EXPECT_NEAR(hub.get("profile", profile::flush_time).word(), 4500, 500);
    ASSERT_TRUE(hub.pass(6000));
    // The sync discarded the five numbers, so the record written by the flush is there and none of
    // theirs.
    EXPECT_EQ(hub.get("profile", profile::records).reply,
              pack(OSPRYProfileRecord{}, OSPRYProfileRecord{77}));
    inside([&] { service.panic(); });
    EXPECT_THAT(last_words(), StartsWith("profiler panic"));
}

TEST_F(StartedHub, TheApplicationCountsTheHostsSleep) {
    ASSERT_TRUE(hub.sleep() && hub.pass(300'000) && hub.wake() && hub.pass(100'000));
    const auto asleep = io_report("Zeph App", "host state")->values.at(1);
    // Only the 300,000 microseconds asleep count, not the 100,000 after waking; the tolerance
    // covers the changes of state.
    EXPECT_NEAR(asleep.value, 300'000, 10'000);
}

} // namespace
