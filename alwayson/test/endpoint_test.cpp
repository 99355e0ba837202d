/*
 * Checks how commands and reports pass between a host and the hub's services through rings, shared
 * memory and the stores that keep reports while the host sleeps. Echo takes the place of three
 * services, so that a test can decide what they answer, how long they take and when they publish.
 * A test acts as the host through hub, runs code within the firmware through inside(), and lets
 * time go by with hub.pass() before it looks at what was heard. Sleeping and waking in between
 * decide whether a report is sent, kept or lost. The last tests write packets into the rings by
 * hand.
 */
#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/EndpointStore.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/OSPRY/power/OSPRYPowerState.h"
#include "alwayson/OSPRY/services/OSPRYApp.h"
#include "alwayson/test/rig.h"
#include "kernel/memory/mmu.h"
#include "kernel/sync/wait.h"

namespace {

using namespace chip::hub;
using testing::HasSubstr;
using testing::StartsWith;
namespace command = zeph::command;
namespace property = zeph::property;

/// Echoes, completes one kind of command late, and notes what else it hears.
struct Echo final : OSPRYService {
    static constexpr std::uint32_t echo = 40;

    // The delay comes before the answer and holds for unsupported codes too. An echo is as long as
    // its request, so a test chooses the length of the reply through the data it sends. A data
    // packet is copied for the test to look at, and still answered as unsupported.
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override {
        if (code == OSPRY_command::data_packet)
            unparsed.assign(request.data.begin(), request.data.end());
        _kor_delay_us(takes);
        return code == echo ? request.answerBytes(request.data) : OSPRY_ERR_UNSUPPORTED;
    }
    // The length tells how much of the name has reached the service as a terminated string.
    OSPRYResult getPropertyByName(const char* name, OSPRYRequest& request) override {
        return request.answerWord(static_cast<std::uint32_t>(std::strlen(name)));
    }
    // Leaves the command open: it has no answer until a test completes it through pending.
    void dispatchRequest6(const OSPRYCommand& wanted) override { pending = wanted.completion; }
    void powerStateChanged(SharedMemoryEndpoint*, bool runs) override { power += runs ? '1' : '0'; }
    void endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                      std::uint64_t argument) override {
        // The report is made before the base class hears of the event, so it falls into the time
        // when the endpoint is about to stop but has not yet done so.
        constexpr std::uint64_t stopping = 2;
        if (event == EndpointEvent::power && argument == stopping && reports_late)
            report(0, OSPRY_report::wake | 25 << 16);
        OSPRYService::endpointNotificationCallback(from, event, argument);
    }

    // The number comes first and zeros fill the rest up to size, which must be at least 4 for
    // numbers() to read it back. The upper half of flags carries a value for the host: 25 << 16
    // comes out as a wake request of 25.
    void report(std::uint32_t number, std::uint32_t flags, std::size_t size = 4) {
        Bytes payload = pack(number);
        payload.resize(size);
        OSPRY_service_publish_event(record, flags, 0, payload.data(), payload.size());
    }

    std::uint32_t takes = 0; ///< microseconds for each command
    // Null until a request_6 arrives. It isn't cleared on completion, which lets a test try to
    // complete the same command twice.
    OSPRYCommandCompletion* pending = nullptr;
    Bytes unparsed;
    std::string power;
    bool reports_late = false; ///< when its endpoint is about to stop
};

/// One of them behind each kind of endpoint.
struct HubEndpoints : StartedHub {
    // With the host asleep, a report of plain is lost, one of waking is kept if it asks for a
    // wake, and one of storing is kept and can move on to a store ring.
    HubEndpoints() {
        replace("prox", plain);
        replace("als", waking);
        replace("vqa", storing);
    }
    // Takes the reports out of heard, so a second call gives just those that have come since.
    std::vector<std::uint32_t> numbers(std::string_view service) {
        std::vector<std::uint32_t> all;
        for (const Heard& each : take(service))
            all.push_back(unpack<std::uint32_t>(each.payload));
        return all;
    }
    // The service has to exist, as what find() gives is used unchecked.
    HubHost::Endpoint& endpoint_of(std::string_view service) {
        return hub.endpoint(hub.find(service)->endpoint);
    }

    Echo plain, waking, storing;
};

// Counts from 0 and leaves count itself out: up_to(3) is 0, 1, 2, and up_to(0) is empty.
std::vector<std::uint32_t> up_to(std::uint32_t count) {
    std::vector<std::uint32_t> all;
    while (all.size() < count)
        all.push_back(static_cast<std::uint32_t>(all.size()));
    return all;
}

TEST_F(HubEndpoints, RequestsAndRepliesStayWithinTheirLengths) {
    // Many of the cases stand in pairs at a limit: an echo of 228 bytes fits and one of 229
    // doesn't; setting a property with 4 bytes is malformed, while with 5 it gets as far as the
    // service, which doesn't support it.
    const struct {
        const char* service;
        std::uint16_t code;
        Bytes data;
        OSPRYResult status;
    } cases[] = {
        {"prox", 257, Bytes(64), OSPRY_ERR_UNSUPPORTED},
        {"prox", 266, Bytes(64), OSPRY_ERR_UNSUPPORTED},
        {"prox", Echo::echo, Bytes(228), OSPRY_OK},
        {"prox", Echo::echo, Bytes(229), OSPRY_ERR_NO_SPACE},
        {"prox", command::set_property, Bytes(4), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::set_property, Bytes(5), OSPRY_ERR_UNSUPPORTED},
        {"prox", command::get_property, Bytes(5), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::get_property_by_name, Bytes(7), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::set_property_by_name, pack(0ull, 5u, 0u), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::open_client, Bytes(27), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::open_client, pack(1ull, 1u), OSPRY_ERR_UNSUPPORTED},
        {"prox", command::close_client, Bytes(7), OSPRY_ERR_BAD_ARGUMENT},
        {"prox", command::close_client, Bytes(8), OSPRY_OK},
        {"accel", command::set_property, pack(property::interval, std::uint16_t{1}),
         OSPRY_ERR_BAD_ARGUMENT},
        {"accel", command::read_registers, Bytes(2), OSPRY_ERR_BAD_ARGUMENT},
        {"accel", command::read_registers, pack(zeph::RegisterAccess{0, 129}),
         OSPRY_ERR_BAD_ARGUMENT},
        {"accel", command::write_registers, pack(zeph::RegisterAccess{0x30, 2}, 'x'),
         OSPRY_ERR_BAD_ARGUMENT},
        {"accel", command::list_clients, {}, OSPRY_ERR_NO_MEMORY},
    };
    // The difference of the pointers is the index of the case, which tells a failed one from its
    // neighbours.
    for (const auto& each : cases)
        EXPECT_EQ(hub.command(each.service, each.code, each.data).status, each.status)
            << &each - cases;
    // Of 100 letters 63 arrive: a longer name is cut and terminated, not refused.
    EXPECT_EQ(
        hub.command("prox", command::get_property_by_name, pack(0ull, Bytes(100, std::byte{'n'})))
            .word(),
        63u);
    // The last argument is the room for the reply. Three bytes can't hold the four of an interval,
    // and that counts as a bad argument, not as a lack of space.
    EXPECT_EQ(hub.shared_command("accel", command::report_descriptor, {}, 19).status,
              OSPRY_ERR_NO_SPACE);
    EXPECT_EQ(
        hub.shared_command("accel", command::get_property, pack(property::interval), 3).status,
        OSPRY_ERR_BAD_ARGUMENT);
}

TEST_F(HubEndpoints, CommandsOfAllSizesComeRoundBothRingsAndThroughSharedMemory) {
    // A fixed seed makes a failed round come again. 50 of the 400 rounds go through shared memory,
    // and the other 350 send some 40,000 bytes of data through the rings, with lengths from 0 to
    // the 228 that just fit.
    std::mt19937 random(1);
    for (int round = 0; round < 400; ++round) {
        const bool is_shared = round % 8 == 0;
        Bytes data(random() % (is_shared ? 20'000 : 229));
        std::ranges::generate(data, [&] { return std::byte(random()); });
        const Response response = is_shared ? hub.shared_command("prox", Echo::echo, data, 20'000)
                                            : hub.command("prox", Echo::echo, data);
        ASSERT_TRUE(response && response.reply == data) << round;
    }
    // A packet that isn't a command reaches the service with its header: 4 bytes are sent and 28
    // arrive.
    hub.post(*hub.find("prox"), ZephPacketKind::report, 9, pack(7u));
    hub.pass(1000);
    EXPECT_EQ(plain.unparsed.size(), 28u);
}

TEST_F(HubEndpoints, ASecondCommandFindsTheChannelBusy) {
    // post() sends its payload as it is, so the word 0 that precedes a command's data is written
    // out here and in the tests below.
    const auto first =
        hub.post(*hub.find("prox"), ZephPacketKind::command, command::request_6, pack(0u));
    EXPECT_EQ(hub.command("prox", Echo::echo).status, OSPRY_ERR_BUSY);
    // Once completed, the first command gives its own answer, so the refused one has not disturbed
    // it.
    inside([&] { OSPRY_command_complete_buffer(plain.pending, OSPRY_OK, OSPRY_bytes_of(77u)); });
    EXPECT_EQ(hub.await(*first).word(), 77u);
    // This completes the same command again, which stops the firmware, so it has to be the last
    // thing the test does.
    inside([&] { OSPRY_command_complete(plain.pending, OSPRY_OK); });
    EXPECT_EQ(last_words(), "command already completed");
}

/// So many that the loop's heartbeat would stop if they were one piece of work.
TEST_F(HubEndpoints, AHostMaySendAsMuchAsTheRingHolds) {
    // 60 commands of 3 milliseconds are 180 milliseconds of work.
    plain.takes = 3000;
    std::vector<std::uint16_t> tags;
    for (int i = 0; i < 60; ++i)
        if (const auto tag =
                hub.post(*hub.find("prox"), ZephPacketKind::command, Echo::echo, pack(0u, i)))
            tags.push_back(*tag);
    // All have to be in the ring before the first answer is awaited. Each carries its own number,
    // so a lost or exchanged reply shows.
    ASSERT_EQ(tags.size(), 60u);
    for (std::uint32_t i = 0; i < tags.size(); ++i)
        ASSERT_EQ(hub.await(tags[i]).word(), i) << machine.stop_text();
}

/// There is always one in the ring, so the endpoint never runs out of work.
TEST_F(HubEndpoints, AHostMayTellOfEachCommand) {
    plain.takes = 200;
    const auto post = [this] {
        return hub.post(*hub.find("prox"), ZephPacketKind::command, Echo::echo, pack(0u, 1u));
    };
    auto older = post(), newer = post();
    for (int i = 0; i < 300; ++i) {
        ASSERT_TRUE(older && hub.await(*older)) << i << machine.stop_text();
        // post() runs first, as an argument, and then the former newer becomes the older. So one
        // command is still waiting while the other is awaited.
        older = std::exchange(newer, post());
    }
}

TEST_F(HubEndpoints, ACallRunsItsLoopUntilAnotherThreadCompletesIt) {
    inside([&] {
        // Static, because the other loop keeps a pointer to it after this function has returned.
        static TimerRunLoopEventSource later;
        later.initWithCallback(
            [](void* service, RunLoopEventSource*) {
                EXPECT_NE(RunLoop::current(), nullptr);
                OSPRY_command_complete_buffer(static_cast<Echo*>(service)->pending, OSPRY_OK,
                                              OSPRY_bytes_of(5ull));
            },
            &plain);
        RunLoop::create("other", nullptr, 4096, 11)->addEventSource(&later);
        later.arm(300'000, 0); // longer than the heartbeat would bear a loop that stands
        std::uint32_t reply = 0;
        std::size_t length = sizeof reply;
        // Echo leaves request_6 open, so the call can't return before the timer completes it on
        // the other loop.
        EXPECT_EQ(OSPRY_service_call(plain.record, command::request_6, nullptr, 0, &reply, &length),
                  OSPRY_OK);
        // Eight bytes are answered into room for four: the low word arrives, and length tells what
        // was written, 4, not what was offered.
        EXPECT_EQ(std::pair(reply, length), std::pair(5u, sizeof reply));
    });
    EXPECT_FALSE(machine.stopped());
}

TEST_F(HubEndpoints, ACallbackMayPublishWhileAnotherThreadWaitsToRegister) {
    inside([&] {
        // Both are static so that the callbacks reach them without a capture, which a plain
        // function pointer couldn't carry.
        static RunLoopEventSource registration;
        static bool is_registered;
        registration.initWithCallback(
            [](void* service, RunLoopEventSource*) {
                OSPRY_service_register_data_callback(
                    static_cast<Echo*>(service)->record, [](void*, const OSPRYReport&) {}, service,
                    service);
                is_registered = true;
            },
            &storing);
        RunLoop::create("urgent", nullptr, 4096, 20)->addEventSource(&registration);
        // Runs while plain publishes. The signal rouses the other thread, which must not get its
        // registration done before this callback returns, though the callback itself may publish
        // through another service.
        const auto relay = [](void* service, const OSPRYReport& report) {
            EXPECT_EQ(report.flags, 0x81u);
            registration.signal();
            static_cast<Echo*>(service)->report(2, 0);
            EXPECT_FALSE(is_registered);
        };
        // The same callback is registered twice for the same service, yet "als" sends a single 2,
        // so the second time adds nothing.
        for (int twice = 0; twice < 2; ++twice)
            OSPRY_service_register_data_callback(plain.record, relay, &waking, this);
        plain.report(1, OSPRY_report::keep);
        // The registration has waited just for the publishing to end: it is done by the time
        // report() returns.
        EXPECT_TRUE(is_registered);
    });
    hub.pass(1000);
    EXPECT_THAT(numbers("als"), testing::ElementsAre(2));
}

TEST_F(HubEndpoints, AFullReportRingIsLoggedOnceEachTime) {
    for (const std::size_t times : {1, 2}) {
        // With nobody reading, the ring fills: at 64 bytes a report, 16192 bytes are 253 places,
        // of which 252 are used, so 0 to 251 arrive and 48 are refused. The log count goes on from
        // round to round, so it equals times if each filling is logged once.
        hub.set_reading(false);
        inside([&] {
            for (std::uint32_t number = 0; number < 300; ++number)
                plain.report(number, 0);
        });
        hub.set_reading(true);
        hub.pass(1000);
        EXPECT_EQ(logged("enqueueReport: queue is full (0x80)"), times);
        EXPECT_EQ(numbers("prox"), up_to(16192 / 64 - 1));
    }
}

TEST_F(HubEndpoints, WakeReportsRingOnceHoldTheHostAwakeAndArriveInOrder) {
    ASSERT_TRUE(hub.sleep());
    inside([&] {
        // Lost in spite of its flag, since the endpoint of plain keeps nothing while the host
        // sleeps. That heard is empty at the end shows it.
        plain.report(0, OSPRY_report::wake);
        waking.report(99, OSPRY_report::keep); // this endpoint has no ring to keep it in
        // The first three ask for a wake, and the last two don't but come while one is under way,
        // so they are kept behind them. Three wishes make one hold and one request.
        for (std::uint32_t number = 0; number < 5; ++number)
            waking.report(number, number < 3 ? OSPRY_report::wake | 25 << 16 : 0);
        EXPECT_EQ(std::ranges::count(OSPRY_ap_force_wake.counts(), 1), 1);
    });
    hub.pass(1000);
    ASSERT_EQ(hub.wake_requests().size(), 1u);
    EXPECT_EQ(hub.wake_requests()[0].value, 25u);
    EXPECT_TRUE(board.force_wake.host.is_held);
    // The reports wait in the store and not in the ring, which the host can't read yet.
    EXPECT_EQ(endpoint_of("als").reports.used(), 0u);

    ASSERT_TRUE(hub.wake() && hub.pass(1000));
    EXPECT_FALSE(board.force_wake.host.is_held);
    ASSERT_FALSE(heard.empty());
    EXPECT_EQ(heard.front().header.reserved + 0, OSPRYReportHeader::woke_host);
    EXPECT_EQ(numbers("als"), up_to(5));
    EXPECT_EQ(take("zeph-audio").size(), 1u); // its history, as at every wake
    EXPECT_TRUE(heard.empty());
    EXPECT_EQ(waking.power, "01");
}

TEST_F(HubEndpoints, AReportWhileItsEndpointStopsWaitsForTheNextStart) {
    // Set before the sleep, as the report is made on the way into it. It asks for a wake, yet no
    // request goes out, and it arrives after the next start.
    waking.reports_late = true;
    ASSERT_TRUE(hub.sleep() && hub.pass(1000));
    EXPECT_TRUE(hub.wake_requests().empty());
    ASSERT_TRUE(hub.wake() && hub.pass(1000));
    EXPECT_EQ(numbers("als"), up_to(1));
}

/// Another thread has found the host asleep, and keeps the report as that one wakes.
TEST_F(HubEndpoints, AReportThatIsKeptAsItsHostStartsGoesOutAtOnce) {
    // The host is awake here, so keep() and wakeHost() meet an endpoint that already runs. The
    // packet is built with its headers by hand, because keep() is called past the publishing that
    // would add them.
    inside([&] {
        const Bytes report =
            pack(ZephTlPacketHeader{}, OSPRYReportHeader{.payloadSize = 4}, std::uint32_t{0});
        const OSPRYBytes piece = report;
        SharedMemoryEndpoint& endpoint = *waking.endpoint;
        endpoint.store->keep(endpoint, EndpointStore::Mode::waking, hub.find("als")->channel,
                             {&piece, 1}, OSPRY_report::wake, 25);
        endpoint.wakeHost(25);
    });
    hub.pass(1000);
    EXPECT_EQ(numbers("als"), up_to(1));
}

TEST_F(HubEndpoints, KeptReportsMoveToTheStoreRingWithTheMemoryWokenForIt) {
    const auto is_mapped = [&] {
        bool mapped = false;
        inside([&] { mapped = _kor_mmu_is_readable(DRAMAccess::segment()); });
        return mapped;
    };
    EXPECT_TRUE(is_mapped());
    ASSERT_TRUE(hub.sleep());
    EXPECT_FALSE(is_mapped());

    // 28 bytes of the history's own, 40 of headers: 96 of these are 12,288.
    std::uint32_t number = 0;
    // 95 reports are 12,160 bytes, one report short of the limit, so the memory is left asleep.
    // The next one reaches 12,288 and asks for it.
    inside([&] {
        while (number < 95)
            storing.report(number++, OSPRY_report::keep, 60);
    });
    hub.pass(5000);
    EXPECT_EQ(board.force_wake.dram.requests, 0u);
    inside([&] { storing.report(number++, OSPRY_report::keep, 60); });
    EXPECT_TRUE(board.force_wake.dram.is_held);
    EXPECT_EQ(endpoint_of("vqa").store.used(), 0u) << "not before the memory is awake";
    hub.pass(5000);
    EXPECT_EQ(endpoint_of("vqa").store.used(), 96 * 128u);
    EXPECT_FALSE(board.force_wake.dram.is_held || is_mapped());
    EXPECT_TRUE(hub.wake_requests().empty());

    // This one comes after the move and stays behind in the history, so the wake has to deliver
    // the ring first and then the history to give 0 to 96 in order.
    inside([&] { storing.report(number++, OSPRY_report::keep); });
    ASSERT_TRUE(hub.wake());
    EXPECT_EQ(numbers("vqa"), up_to(97));
    EXPECT_TRUE(is_mapped());

    // A test that keeps the memory awake doesn't hold them up.
    constexpr std::uint32_t keep_dram = 2;
    for (const auto& [command, data] :
         {std::pair(OSPRYApp::hold_dram, pack(0, 1)), {OSPRYApp::test_flags, pack(keep_dram)}}) {
        number = 0;
        ASSERT_TRUE(hub.command("OSPRYApp", command, data) && hub.sleep());
        // Each report is a piece of work of its own, so that the loop can move the kept ones in
        // between. 200 of them are 25,600 bytes, more than twice what the history holds before it
        // moves.
        while (number < 200)
            inside([&] { storing.report(number++, OSPRY_report::keep, 60); });
        ASSERT_TRUE(hub.wake());
        EXPECT_EQ(numbers("vqa"), up_to(200)) << command;
    }
}

TEST_F(HubEndpoints, AStoreRingRingsAtItsThresholdAndRefusesWhenItIsFull) {
    ASSERT_TRUE(hub.sleep());
    std::size_t taken = 0;
    inside([&] {
        const Bytes report = pack(OSPRYReportHeader{.payloadSize = 4040}, Bytes(4040));
        const OSPRYBytes piece = report;
        // Sends until the first refusal, and the bound of 200 ends the loop if there is none. A
        // report fills 4096 of the 0x60000 bytes, which gives 96 places, of which 95 are used.
        while (taken < 200 &&
               storing.endpoint->adapter.sendReport(storing.record, 0, 0x11, {&piece, 1}))
            ++taken;
    });
    hub.pass(1000);
    EXPECT_EQ(taken, 0x60000 / 4096 - 1u);
    ASSERT_EQ(hub.wake_requests().size(), 1u);
    // The ring has filled up far beyond its threshold, and still there is one request.
    EXPECT_EQ(hub.wake_requests()[0].value, zeph::doorbell::half_full);
}

struct BadPacket {
    const char* name;
    Bytes packet;
    const char* last_words;
    // Makes the test framework print the name instead of the bytes of the packet.
    friend void PrintTo(const BadPacket& bad, std::ostream* out) { *out << bad.name; }
};
struct HubBadPackets : HubEndpoints, testing::WithParamInterface<BadPacket> {};

TEST_P(HubBadPackets, StopTheFirmware) {
    HubHost::Endpoint& endpoint = endpoint_of("prox");
    std::memset(endpoint.commands.memory().data(), 0xff, 4); // the capacity there isn't believed
    endpoint.commands.write({hub.find("prox")->channel, GetParam().packet});
    // The packet was written past hub.post(), so the firmware has to be told of it by hand.
    host.send(endpoint.number, zeph::Message::make(zeph::MessageType::commands_waiting).word);
    EXPECT_THAT(last_words(), StartsWith(GetParam().last_words));
}

// Claims size bytes and holds present of them, so the two can disagree: packet_of(9, 0x10, 8)
// claims one byte more than there is.
Bytes packet_of(std::uint32_t size, std::uint8_t subtype, std::size_t present) {
    return pack(ZephTlPacketHeader{}, OSPRYReportHeader{.payloadSize = size, .subtype = subtype},
                Bytes(present));
}
// 39 bytes are one less than the two headers take. 40 zero bytes pass that test and fail at the
// version. A payload of 3 is too short for the word that precedes a command's data.
INSTANTIATE_TEST_SUITE_P(
    All, HubBadPackets,
    testing::Values(BadPacket{"Short", Bytes(39), "[EndpointAdapter:103]"},
                    BadPacket{"Version", Bytes(40), "Cannot handle version=0"},
                    BadPacket{"Empty", {}, "ringbuffer abort at iop_ringbuffer"},
                    BadPacket{"Beyond", packet_of(9, 0x10, 8), "[EndpointAdapter:103]"},
                    BadPacket{"NoWord", packet_of(3, 0x10, 8), "[EndpointAdapter:103]"},
                    BadPacket{"NoRegions", packet_of(27, 0x30, 28), "[EndpointAdapter:103]"}));

TEST(HubCameraLink, ServesCommandsByInterruptWhateverChannelTheyName) {
    // The service has to be in place before the rig is made, and it is static like the rings,
    // since the firmware's endpoint is global and goes on pointing to them.
    static Echo service;
    HubRig::replace("galdrin", service);
    HubRig rig;
    ASSERT_TRUE(rig.start());
    constexpr std::uint32_t line = zeph::board::line(91);
    alignas(64) static std::byte to_camera[1024], from_camera[1024];
    static int doorbells;
    rig.inside([] {
        InterruptSharedMemoryEndpoint& link = OSPRY_galdrin_endpoint;
        // The two refusals come first to show that they leave the link as it was: the good rings
        // are still accepted after them.
        EXPECT_EQ(link.setRings({}, {}), OSPRY_ERR_GENERAL);
        EXPECT_EQ(link.setRings(std::span(to_camera, 200), {}), OSPRY_ERR_BAD_ARGUMENT);
        EXPECT_EQ(link.setRings(to_camera, from_camera), OSPRY_OK);
        link.initInterrupt(line, {[](void*, std::uint32_t) { ++doorbells; }});
        link.start(RunLoop::current());
        link.power(true);
    });
    // The payload of 8 is the leading word 0 and the 42 to be echoed.
    Ring(from_camera)
        .write({0, pack(ZephTlPacketHeader{}, OSPRYReportHeader{8, 2, 0x10, Echo::echo}, 0u, 42u)});
    rig.inside([&] {
        rig.board.wrapper.interrupt(line).set(true);
        rig.board.wrapper.interrupt(line).set(false);
        OSPRY_galdrin_endpoint.serveCommand();
    });
    const auto response = Ring(to_camera).read();
    ASSERT_TRUE(response);
    // The echo begins after 40 bytes of headers and the 4 of the leading word.
    EXPECT_EQ(unpack<std::uint32_t>(response->payload, 44), 42u);
    EXPECT_EQ(doorbells, 1);
}

} // namespace
