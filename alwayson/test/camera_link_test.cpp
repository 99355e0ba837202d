/*
 * Opens the links between hub and camera from both ends and checks what passes over them. The
 * test's own service stands in for the proximity sensor, so that subscriptions coming from the
 * projector can be seen. A link has to be configured before it can be enabled, and enabled before
 * it carries a ping; the tests walk through that order and also break it. Requests from the host
 * go to one control service, whichever link they concern.
 */
#include "alwayson/OSPRY/links/IspTarsaService.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/camera_peer.h"

namespace {

using namespace chip::hub;
namespace isp = zeph::link;

/// Notes its subscriptions, and answers each with detection mode 7.
struct Proximity final : OSPRYService {
    // Takes every command for a subscription, whatever its number. The kind is an index into two
    // flags, so it has to be 0 or 1. In the answer 0x0701 the upper byte is the mode, 7.
    OSPRYResult processCommand(std::uint32_t, OSPRYRequest& request) override {
        const auto wanted = request.read<IspTarsaService::Subscription>();
        subscribed[wanted.kind] = wanted.enable;
        return request.answer(std::uint16_t{0x0701});
    }
    bool subscribed[2] = {};
} proximity;

struct CameraLinks : StartedHub {
    CameraLinks() { replace("prox", proximity); }
    CameraPeer camera{machine, board.wrapper, hub};
};

TEST_F(CameraLinks, ABadConfigurationLeavesTheLinkFreeForAGoodOne) {
    // Starts from a configuration that is good and spoils one thing, so the status belongs to that
    // change alone.
    const auto status_with = [this](auto change) {
        isp::Configuration wanted = camera.configuration(isp::motion);
        change(wanted);
        return hub.set("galdrincontrol", isp::configuration, wanted).status;
    };
    EXPECT_EQ(status_with([](auto& c) { c.doorbell_address += 0x1000; }), OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(status_with([](auto& c) { c.from_camera_size = 200; }), OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(status_with([](auto& c) { c.index = isp::count; }), OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(status_with([](auto& c) { c.interrupt = 128; }), OSPRY_ERR_BAD_ARGUMENT);
    // An address that is off by one byte is refused with another error than the bad fields above.
    EXPECT_EQ(status_with([](auto& c) { c.to_camera += 1; }), OSPRY_ERR_INTERNAL);
    EXPECT_EQ(hub.set("galdrincontrol", isp::enabled, isp::motion, 1).status, OSPRY_ERR_NOT_READY);
    EXPECT_EQ(hub.command("galdrincontrol", isp::ping, Bytes(1)).status, OSPRY_ERR_OFFLINE);
    EXPECT_TRUE(camera.open(isp::motion));
    // The same good configuration is refused once the link is open.
    EXPECT_EQ(status_with([](auto&) {}), OSPRY_ERR_NOT_READY);
}

TEST_F(CameraLinks, EachAnswersAPing) {
    for (const isp::Index index : {isp::motion, isp::control, isp::tarsa}) {
        const Bytes link = pack(static_cast<std::uint8_t>(index));
        ASSERT_TRUE(camera.open(index));
        // After the zero come 4 bytes for the number 42 and 70 more, 74 in all. The record keeps
        // 63 of them, beginning with the 42.
        ASSERT_TRUE(hub.command("galdrincontrol", isp::ping, pack(link, 0, 42, Bytes(70))));
        ASSERT_TRUE(hub.pass(1000));
        const auto ping =
            unpack<isp::PingRecord>(hub.command("galdrincontrol", isp::read_ping, link).reply);
        EXPECT_EQ(ping.count, 63);
        EXPECT_EQ(ping.bytes[0], std::byte{42});
        // A ping can be fetched once; the second attempt finds none.
        EXPECT_EQ(hub.command("galdrincontrol", isp::read_ping, link).status, OSPRY_ERR_NOT_READY);
    }
    EXPECT_EQ(hub.get("galdrincontrol", isp::statistics).word(6), 1u);

    // This one begins with 1 instead of 0 and is sent, but not recorded: the record still shows
    // the 63 bytes of the earlier ping.
    ASSERT_TRUE(hub.command("galdrincontrol", isp::ping, pack('\0', 1, 7)) && hub.pass(1000));
    const Response kept = hub.command("galdrincontrol", isp::read_ping, Bytes(1));
    EXPECT_EQ(unpack<isp::PingRecord>(kept.reply).count, 63) << "it didn't start with zeros";
}

TEST_F(CameraLinks, ASuspendedOneStaysOffUntilItIsEnabledAgain) {
    const auto suspend = [this](std::uint32_t on) {
        // The lock is set on the link's own service from inside the firmware, while the host goes
        // on talking to the control service.
        return inside([on] {
            OSPRY_service_set_property(OSPRY_service_named("galdrin"), zeph::property::locked, &on,
                                       sizeof on, nullptr);
        });
    };
    const auto ping = [this] { return hub.command("galdrincontrol", isp::ping, Bytes(1)).status; };
    ASSERT_TRUE(camera.open(isp::motion) && suspend(1));
    EXPECT_EQ(hub.set("galdrincontrol", isp::enabled, isp::motion, 1).status, OSPRY_ERR_NOT_READY);
    ASSERT_TRUE(suspend(0));
    // Lifting the suspension doesn't bring the link back. It is offline until the host enables it.
    EXPECT_EQ(ping(), OSPRY_ERR_OFFLINE);
    ASSERT_TRUE(hub.set("galdrincontrol", isp::enabled, isp::motion, 1));
    EXPECT_EQ(ping(), OSPRY_OK);
}

TEST_F(CameraLinks, TheCameraReadsItsCompanionChipAcrossTheRingsWraps) {
    ASSERT_TRUE(camera.open(isp::control));
    // So many exchanges take the rings past their ends repeatedly, and a packet cut wrongly there
    // would change the word.
    for (int i = 0; i < 200; ++i)
        ASSERT_EQ(
            camera.ask(isp::control, isp::i2c_read, pack(isp::I2CRequest{0, 0, 0x33, 0, 2})).word(),
            0x740eu);
    // No chip answers at 0x34, and the error reaches the camera as the status of its request.
    EXPECT_EQ(
        camera.ask(isp::control, isp::i2c_read, pack(isp::I2CRequest{0, 0, 0x34, 0, 2})).status,
        OSPRY_ERR_NO_DEVICE);
}

TEST_F(CameraLinks, TheProjectorSubscribesUntilItsLinkIsDisabled) {
    ASSERT_TRUE(camera.open(isp::tarsa) && hub.set("galdrincontrol", isp::hexdump, 1));
    // The mode is the 7 that the test's proximity service has answered, so the request went all
    // the way there and back.
    EXPECT_EQ(unpack<sQuentiState>(camera.ask(isp::tarsa, isp::subscribe_detection).reply).mode, 7);
    EXPECT_TRUE(proximity.subscribed[sQuentiState::detection_mode]);

    for (const std::size_t size : {300, 33})
        ASSERT_TRUE(camera.send(isp::tarsa, ZephPacketKind::data_with_acknowledgement, 5,
                                Bytes(size, std::byte{0xab})) &&
                    hub.pass(20'000));
    // The acknowledgement repeats the packet's type 5 with the top bit set: 128 + 5 = 133.
    EXPECT_EQ(+camera.received(isp::tarsa).at(1).header.type, 133);
    // Of the 33 bytes sent last only 32 are kept, whereas the log names the full size.
    EXPECT_EQ(hub.get("galdrincontrol", isp::last_payload).reply.size(), 32u);
    EXPECT_EQ(logged("== tarsa_payload (size=33) =="), 1u);

    ASSERT_TRUE(inside([] {
        // The state to pass on, 5 and 99, comes after nine other bytes, and the camera must
        // receive it without them.
        const Bytes report = pack(Bytes(9), std::uint64_t{5}, 99);
        OSPRY_service_send_message(OSPRY_service_named("isptarsa"), report.data(), report.size(),
                                   nullptr);
    }));
    EXPECT_EQ(camera.received(isp::tarsa).back().payload, pack(sQuentiState{5, 99}));

    ASSERT_TRUE(hub.set("galdrincontrol", isp::enabled, isp::tarsa, 0));
    // Nobody unsubscribes by hand: disabling the link does it.
    EXPECT_FALSE(proximity.subscribed[sQuentiState::detection_mode]);
}

} // namespace
