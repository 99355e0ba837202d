#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/hid_host.h"

#include <random>

namespace {

using namespace zeph::touch;
using chip::hub::TouchController;
using Bytes = TouchController::Bytes;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct Touch : StartedHub {
    std::vector<Bytes> reports(std::uint64_t microseconds = 10'000) {
        EXPECT_TRUE(hub.pass(microseconds)) << machine.stop_text();
        std::vector<Bytes> all;
        for (const Heard& each : take("ttw")) {
            const auto* const first = reinterpret_cast<const std::uint8_t*>(each.payload.data());
            if (each.header.type == zeph::report::event)
                all.emplace_back(first, first + each.payload.size());
        }
        return all;
    }
    /// The data of the requests that have come meanwhile.
    std::vector<Bytes> requests(std::uint64_t microseconds = 10'000) {
        hub.pass(microseconds);
        std::vector<Bytes> all;
        for (const auto& request : std::exchange(controller.requests, {}))
            all.push_back(request.data);
        return all;
    }
    void orient(std::uint64_t value) {
        EXPECT_TRUE(hub.set("ttw", selected_value, SelectedValue{0, value}));
    }

    TouchController& controller = *board.touch;
};

TEST_F(Touch, ATapWakesTheHostAndTheLightSensor) {
    ASSERT_TRUE(hub.set("als", zeph::light::property::calibration, chip::hub::light_calibration()));
    ASSERT_TRUE(hub.command("ttw", 30));
    ASSERT_TRUE(hub.sleep());
    controller.tap(10'000, 30'768);
    hub.pass(10'000);
    ASSERT_THAT(hub.wake_requests(), SizeIs(1));
    EXPECT_EQ(hub.wake_requests()[0].value, 24u);
    EXPECT_TRUE(board.light_sensors[0].is_measuring());
    EXPECT_FALSE(board.light_sensors[1].is_measuring());

    ASSERT_TRUE(hub.wake());
    hub.pass(10'000);
    const auto counted = std::ranges::find(heard, OSPRYCobdExtension::report_type,
                                           [](const Heard& each) { return +each.header.type; });
    ASSERT_NE(counted, heard.end());
    const auto zone = chip::hub::unpack<OSPRYCobdExtension::Entry>(counted->payload);
    EXPECT_EQ(zone.id, 56);
    EXPECT_EQ(+zone.value, 1u << 16);
    EXPECT_THAT(reports(), ElementsAre(Bytes{0x90, 1, 0x10, 0x27, 0xd0, 0x07},
                                       Bytes{0x90, 0, 0x10, 0x27, 0xd0, 0x07}));

    // Until its first report the sensor keeps to the hint's interval.
    hub.set("als", zeph::light::property::interval, 600'000);
    hub.pass(100'000);
    EXPECT_EQ(+chip::hub::unpack<zeph::light::Report>(take("als").at(0).payload).integration_time,
              35 * 2780u);
}

TEST_F(Touch, TapsAreCountedInTheirZones) {
    ASSERT_TRUE(hub.command("ttw", 30));
    // A corner of each zone, in their order, as the host sees it.
    const std::pair<int, int> corners[] = {{9361, 4368},   {9362, 4368},   {23406, 0},
                                           {4680, 4369},   {4681, 28398},  {23405, 4369},
                                           {28086, 28398}, {28087, 4369},  {9361, 28399},
                                           {9362, 30582},  {23405, 30583}, {23406, 28399}};
    std::uint32_t zone = 0;
    for (const auto& [x, y] : corners) {
        controller.tap(x, 0x8000 - y);
        hub.pass(5000);
        EXPECT_EQ(+chip::hub::unpack<OSPRYCobdExtension::Entry>(take("ttw").at(0).payload).value,
                  zone++ << 16);
    }
}

TEST_F(Touch, OtherFramesHaveTheirReports) {
    controller.tap(1, 0x8000, second_gesture);
    controller.send(Kind::gesture, {tap, 0, 0, 0});
    controller.send(Kind::mode, {3});
    EXPECT_THAT(reports(), IsEmpty());
    hub.set("ttw", second_gesture_enable, true);
    controller.tap(1, 0x8000, second_gesture);
    controller.tap(2, 0x8001, tap, Kind::third_gesture);
    controller.send(Kind::attention, {});
    controller.send(Kind::mode, {2});
    EXPECT_THAT(reports(),
                ElementsAre(Bytes{0x91, 1, 1, 0, 0, 0}, Bytes{0x91, 0, 1, 0, 0, 0},
                            Bytes{0x92, 1, 2, 0, 0xff, 0xff}, Bytes{0x92, 0, 2, 0, 0xff, 0xff},
                            Bytes{0x93, 1}, Bytes{0xd0, 2}));
    EXPECT_THAT(requests(), ElementsAre(Bytes{2}));

    hub.set("ttw", link_enable, false);
    controller.tap(1, 1);
    orient(1);
    EXPECT_THAT(reports(), IsEmpty());
    EXPECT_THAT(requests(), IsEmpty());
    hub.set("ttw", link_enable, true);
    controller.tap(1, 1);
    EXPECT_THAT(reports(), SizeIs(2));
    EXPECT_THAT(requests(), SizeIs(1));
}

TEST_F(Touch, TapsArriveOnceAmidNoiseAndPauses) {
    std::mt19937 random(5);
    const Bytes frame = TouchController::frame(Kind::gesture, {tap, 0x0f, 0x0f, 0, 0});
    for (std::size_t round = 0; round < 10 * frame.size(); ++round) {
        Bytes noise(random() % 400);
        std::ranges::generate(
            noise, [&] { return static_cast<std::uint8_t>(random() % 4 ? random() : 0x0f); });
        controller.send_bytes(noise);
        if (round % 3 == 0)
            controller.send_bytes({0x0f, 1, 0, 0, 200, 0x28}); // a header whose body never comes
        const auto cut = frame.begin() + static_cast<std::ptrdiff_t>(round % frame.size());
        controller.send_bytes({frame.begin(), cut});
        controller.send_bytes({cut, frame.end()}, 4500);
        ASSERT_THAT(reports(12'000), SizeIs(2)) << round;
    }
    // Frames with right sums and any content.
    for (int round = 0; round < 500; ++round) {
        Bytes data(random() % 8 ? random() % 20 : random() % 260,
                   static_cast<std::uint8_t>(random() % 4));
        controller.send_bytes(
            TouchController::frame(Kind(random() % 10), data, static_cast<std::uint8_t>(random())));
        reports(3000);
    }
    reports(2'000'000);
    controller.tap(1, 1);
    EXPECT_THAT(reports(), SizeIs(2));
}

TEST_F(Touch, ARequestIsTriedThreeTimes) {
    for (const TouchController::Manner& manner :
         {TouchController::Manner{.is_silent = true}, {.sequence_error = 1}}) {
        log.clear();
        controller.manner = manner;
        orient(manner.is_silent);
        hub.pass(1'490'000);
        EXPECT_EQ(logged("status 8"), 0u);
        hub.pass(20'000);
        EXPECT_EQ(logged("status 8"), 1u);
        const auto sent = std::exchange(controller.requests, {});
        ASSERT_THAT(sent, SizeIs(3));
        EXPECT_EQ(sent[1].frame, sent[0].frame);
        EXPECT_EQ(sent[2].frame, sent[0].frame);
    }
    controller.manner = {};
    controller.send(Kind::wake, {});
    EXPECT_THAT(requests(), ElementsAre(Bytes{0, 0, 0, 0}));
}

TEST_F(Touch, ARefusedRequestEndsWithTheControllersStatus) {
    controller.manner.status = 3;
    orient(1);
    EXPECT_THAT(requests(600'000), SizeIs(1));
    EXPECT_EQ(logged("status 3"), 1u);
}

TEST_F(Touch, SixteenMessagesCanWaitForTheCharger) {
    board.charger->received.clear();
    inside([] {
        OSPRYServiceRecord *touch = nullptr, *charger = nullptr;
        OSPRY_service_find_by_name("ttw", &touch);
        OSPRY_service_find_by_name("wireless_chrg", &charger);
        const std::uint8_t message[17] = {};
        EXPECT_EQ(OSPRY_service_send_message(charger, message, 16, charger), OSPRY_ERR_UNSUPPORTED);
        EXPECT_EQ(OSPRY_service_send_message(charger, message, 17, touch), OSPRY_ERR_OVERRUN);
        for (int number = 1; number <= 17; ++number)
            EXPECT_EQ(OSPRY_service_send_message(charger, message, 16, touch),
                      number <= 16 ? OSPRY_OK : OSPRY_ERR_GENERAL);
    });
    hub.pass(50'000);
    EXPECT_THAT(board.charger->received, testing::AllOf(SizeIs(16), testing::Each(SizeIs(17))));
}

TEST_F(Touch, MessagesWaitForALateControllerAndGoBothWays) {
    controller.manner.delay = 100'000;
    orient(2);
    for (std::uint8_t number = 1; number <= 5; ++number)
        board.charger->report({0x82, number, 9});
    board.charger->report(Bytes(18, 0x82));
    hub.pass(20'000);
    orient(0);
    EXPECT_THAT(requests(700'000), ElementsAre(Bytes{0, 0, 0, 2}, Bytes{0, 0, 0, 0}, Bytes{1, 9},
                                               Bytes{2, 9}, Bytes{3, 9}, Bytes{4, 9}));

    controller.send(Kind::message, {7, 8});
    hub.pass(5000);
    EXPECT_EQ(board.charger->received.back(), (Bytes{0x82, 7, 8}));
    EXPECT_THAT(take("wireless_chrg"), IsEmpty());
}

TEST(TouchAndMotion, TheControllerLearnsHowTheDeviceRests) {
    HubRig rig;
    rig.boot.without_motion = 0;
    ASSERT_TRUE(rig.start());
    const auto told = [&](std::uint8_t face, std::uint8_t gross) {
        rig.inside([=] {
            const std::uint8_t state[] = {face, 0, gross};
            OSPRYServiceRecord *touch = nullptr, *motion = nullptr;
            OSPRY_service_find_by_name("ttw", &touch);
            OSPRY_service_find_by_name("vqa", &motion);
            EXPECT_EQ(OSPRY_service_send_message(touch, state, 3, touch), OSPRY_ERR_UNSUPPORTED);
            OSPRY_service_send_message(touch, state, 3, motion);
        });
        rig.hub.pass(2000);
        return rig.board.touch->requests.back().data.at(3);
    };
    EXPECT_EQ(told(5, 2), 1);
    EXPECT_EQ(told(5, 0), 2);
    EXPECT_EQ(told(6, 2), 0);
    EXPECT_EQ(told(0, 2), 2);
}

} // namespace
