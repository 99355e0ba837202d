/*
 * Plays a camera with a projector at the other end of a link and checks that the proximity service
 * scans only while the projector is dark. The tests announce sessions and windows by packet, keep
 * a list of the times the light is on, and compare the recorded scans with it. Others break a
 * session off, use simulated windows in place of the camera's, or subscribe to the service's
 * states. Packets count in microseconds, but scans and lights in seconds.
 */
#include "alwayson/proximity/test/proximity_rig.h"
#include "chip/host/hub/camera_peer.h"

namespace {

using namespace zeph::proximity;
namespace isp = zeph::link;

struct ProximityAndProjector : Proximity {
    static constexpr std::uint32_t frame = 33'333;

    void SetUp() override {
        Proximity::SetUp();
        ASSERT_TRUE(camera.open(isp::tarsa));
    }
    // The machine's clock ticks 24 times a microsecond, so 48'000 ticks give 2000.
    std::uint64_t microseconds() { return machine.now() / 24; }
    // The duration is the frame period for session_on and the promised length for window_open; the
    // other events leave it 0.
    void tell(CoexistencePacket::Event event, std::uint32_t duration = 0) {
        camera.send(isp::tarsa, ZephPacketKind::report, isp::projector_message,
                    chip::hub::pack(CoexistencePacket{
                        .time = microseconds(), .event = event, .duration = duration}));
    }
    /// The projector shines between the windows.
    void run_frames(int count, std::uint32_t window) {
        // With a window of 15'000, each round is 15'000 microseconds of dark, then 18'333 of
        // light. The last light is left on for the next call, or the test itself, to end.
        for (int i = 0; i < count; ++i) {
            tell(CoexistencePacket::window_open, window);
            if (!lights.empty()) lights.back().end = now();
            hub.pass(window);
            tell(CoexistencePacket::window_close);
            // An end of 1e9 means "still on", so that is_lit() counts scans made before the real
            // end is known.
            lights.push_back({now(), 1e9});
            hub.pass(frame - window);
        }
    }
    // The comparisons are strict: a scan that ends just as the light comes on isn't lit.
    bool is_lit(const Scan& scan) const {
        return std::ranges::any_of(lights, [&](const Scan& light) {
            return light.start < scan.end && scan.start < light.end;
        });
    }

    chip::hub::CameraPeer camera{machine, board.wrapper, hub};
    std::vector<Scan> lights;
};

TEST_F(ProximityAndProjector, ScansKeepToTheCamerasWindows) {
    part.projector = [this](const Scan& scan) { return is_lit(scan); };
    set_mode(Mode::active);
    hold(nothing, 200'000);
    tell(CoexistencePacket::session_on, frame);
    run_frames(2, 15'000);
    scans.clear();
    run_frames(10, 15'000);
    EXPECT_GE(scans.size(), 10u);
    EXPECT_TRUE(std::ranges::none_of(scans, part.projector));

    scans.clear();
    // A scan doesn't fit into 3000 microseconds, so none may even start, though ten windows open.
    run_frames(10, 3000);
    EXPECT_THAT(scans, testing::IsEmpty());

    // A window that closes before its time spoils the scan in it, and nobody hears of that scan.
    set_byte(feature::force_state_report, 1);
    tell(CoexistencePacket::window_open, 15'000);
    lights.back().end = now();
    hub.pass(2000);
    tell(CoexistencePacket::window_close);
    lights.push_back({now(), now() + 0.02});
    // Forced reports would show a good scan, so silence means that the spoiled one was dropped.
    // hold() clears the scans first, hence the one counted next was recorded after the window had
    // closed.
    EXPECT_THAT(hold(nothing, 20'000), testing::IsEmpty());
    EXPECT_THAT(scans, testing::SizeIs(1));

    // expect_a_hand_to_come_and_go() wants no reports while the state stays the same, which forced
    // ones would break.
    set_byte(feature::force_state_report, 0);
    tell(CoexistencePacket::session_off);
    expect_a_hand_to_come_and_go();
}

TEST_F(ProximityAndProjector, ScansGoOnWhenOneIsLostAsTheSessionEnds) {
    set_mode(Mode::active);
    hold(nothing, 200'000);
    tell(CoexistencePacket::session_on, frame);
    hub.pass(20'000);
    // Set before the window opens, so that the scan started in it is the one lost. A service that
    // went on waiting for its results would never scan again.
    part.loses_scans = true;
    tell(CoexistencePacket::window_open, 15'000);
    hub.pass(5000);
    tell(CoexistencePacket::window_close);
    tell(CoexistencePacket::session_off);
    hub.pass(1000);
    part.loses_scans = false;
    scans.clear();
    hold(nothing, 1'000'000);
    EXPECT_GT(scans.size(), 10u);
}

TEST_F(ProximityAndProjector, AShortPacketBeginsNoSession) {
    set_mode(Mode::active);
    auto packet = chip::hub::pack(
        CoexistencePacket{.event = CoexistencePacket::session_on, .duration = frame});
    packet.pop_back();
    camera.send(isp::tarsa, ZephPacketKind::report, isp::projector_message, packet);
    hold(nothing, 100'000);
    // In a session without windows there would be no scans. Without one, 100'000 microseconds at a
    // period of 16'667 have room for about six.
    EXPECT_GE(scans.size(), 5u);
    EXPECT_EQ(logged("Invalid Tarsa packet size 15 16"), 1u);
}

TEST_F(ProximityAndProjector, ASessionEndsWithItsLink) {
    set_mode(Mode::active);
    hold(nothing, 200'000);
    tell(CoexistencePacket::session_on, frame);
    hold(nothing, 100'000);
    // This window is left open on purpose: the link breaks in the middle of it.
    tell(CoexistencePacket::window_open, 15'000);
    ASSERT_TRUE(hub.set("galdrincontrol", isp::enabled, isp::tarsa, 1u));
    hold(nothing, 1'000'000);
    EXPECT_GT(scans.size(), 10u) << "the camera has started anew";

    tell(CoexistencePacket::session_on, frame);
    hub.pass(20'000);
    scans.clear();
    for (const bool is_known : {false, true}) { // the one that the link broke in isn't closed yet
        tell(CoexistencePacket::window_open, 15'000);
        hub.pass(15'000);
        // Nothing in the first round, scans in the second: the window_close between them clears
        // away the stale window.
        EXPECT_EQ(scans.empty(), !is_known);
        tell(CoexistencePacket::window_close);
        hub.pass(18'000);
    }
}

TEST_F(ProximityAndProjector, ScansKeepToSimulatedWindows) {
    // Neither 0 hertz nor windows open 100 percent of the time are accepted. 30 hertz and 45
    // percent give windows of 15'000 microseconds in each 33'333.
    EXPECT_EQ(set(feature::simulated_windows, SimulatedWindows{1, 0, 0, 45}), OSPRY_ERR_GENERAL);
    EXPECT_EQ(set(feature::simulated_windows, SimulatedWindows{1, 0, 30, 100}), OSPRY_ERR_GENERAL);
    ASSERT_EQ(set(feature::simulated_windows, SimulatedWindows{1, 0, 30, 45}), OSPRY_OK);
    hub.pass(100'000); // windows, but no scans to put into them
    // Bit 1 enables id 0xa1, the scan report.
    set_byte(feature::input_mask, 2);
    set_mode(Mode::active);
    const auto reports = hold<ScanReport>(nothing, 1'000'000);
    EXPECT_GE(reports.size(), 28u);
    // The remainder is the scan's place in its frame, and a scan must end before the window does:
    // one that starts 4000 in may last 11'000 at most.
    for (const ScanReport& report : reports)
        EXPECT_LE((report.head.scan_start - report.coexistence.session_on_at) % frame +
                      report.duration,
                  15'000u);

    set(feature::simulated_windows, SimulatedWindows{1, 0, 30, 9});
    // 9 percent of a frame is 3000 microseconds, too short for a scan. This first hold lets the
    // change take effect; the second clears the scans and counts afresh.
    hold(nothing, 50'000);
    hold(nothing);
    EXPECT_THAT(scans, testing::IsEmpty());
    set(feature::simulated_windows, SimulatedWindows{});
    hold(nothing, 200'000);
    EXPECT_NEAR(period(), 16'667, 30);
}

TEST_F(ProximityAndProjector, ASubscribedCameraHearsOfTheCoveredSensor) {
    const auto heard_states = [this] {
        std::vector<int> values;
        // The exchange empties the queue, so each call returns only what came since the last.
        for (const auto& packet : std::exchange(camera.received(isp::tarsa), {})) {
            EXPECT_EQ(+packet.header.type, kOspryPacketTypeQuentiStateReport);
            const auto state = chip::hub::unpack<sQuentiState>(packet.payload);
            // A mode is told apart from a proximity value by its sign: -6 is Mode::low_power.
            values.push_back(state.type == state.detection_mode ? -state.mode : state.proximity);
        }
        return values;
    };
    using testing::ElementsAre;
    ASSERT_TRUE(camera.ask(isp::tarsa, isp::subscribe_proximity));
    EXPECT_EQ(camera.ask(isp::tarsa, isp::subscribe_proximity).status, OSPRY_ERR_GENERAL);
    hold(nothing, 100'000);
    EXPECT_THAT(hold(10, 100'000), testing::IsEmpty()) << "the host hasn't asked";
    EXPECT_THAT(heard_states(), ElementsAre(0, 16));

    const auto subscribed = camera.ask(isp::tarsa, isp::subscribe_detection);
    // Mode 7 is Mode::packet, in which the service runs for the camera while the host hasn't set a
    // mode.
    EXPECT_EQ(chip::hub::unpack<sQuentiState>(subscribed.reply).mode, 7);
    set_mode(Mode::low_power);
    hold(nothing, 100'000);
    EXPECT_NEAR(period(), 16'667, 30);
    EXPECT_THAT(heard_states(), ElementsAre(-6, 0));

    set_mode(Mode::standby);
    // The subscription to detection stays, and by itself it causes no scans.
    ASSERT_TRUE(camera.ask(isp::tarsa, isp::unsubscribe_proximity));
    hold(nothing, 50'000);
    hold(nothing, 100'000);
    EXPECT_THAT(scans, testing::IsEmpty());
}

TEST_F(Proximity, OnlyFourListedServicesCanSubscribe) {
    const auto subscribe = [this](const void* client, std::uint8_t kind = 0) {
        return hub.command("prox", 32, chip::hub::pack(kind, client, true)).status;
    };
    // The client is told by its address, which must be that of a row in the service table.
    EXPECT_EQ(subscribe(this), OSPRY_ERR_BAD_ARGUMENT);
    for (std::size_t row = 0; row < 4; ++row)
        EXPECT_EQ(subscribe(&OSPRY_service_table[row]), OSPRY_OK);
    // A second kind for a known client takes no further place, but a fifth client finds none left.
    EXPECT_EQ(subscribe(&OSPRY_service_table[0], 1), OSPRY_OK);
    EXPECT_EQ(subscribe(&OSPRY_service_table[4]), OSPRY_ERR_NO_SPACE);
}

} // namespace
