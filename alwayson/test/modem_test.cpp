// The modem's frames, its link and its service, against the modem's model.

#include "alwayson/OSPRY/baseband/UartBasebandService.h"
#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/motion/wire.h"
#include "alwayson/test/rig.h"

namespace {

using namespace chip::hub;
using testing::ElementsAre;
namespace vq = zeph::motion;
namespace wire = zeph::modem;
using Octets = Modem::Bytes;
using DataPacket = BufferedBasebandPacket<wire::longest_frame>;

Bytes bytes_of(const Octets& octets) {
    const auto bytes = std::as_bytes(std::span(octets));
    return {bytes.begin(), bytes.end()};
}

Octets operator+(Octets first, const Octets& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

TEST(ModemFrame, EndsInItsCheckValue) {
    DataPacket packet;
    packet.begin(5, true);
    packet.append(bytes_of({'a', 'b', 'c'}));
    packet.finish(7);
    const Octets expected{0x4f, 0x43, 0x50, 5, 13, 0, 1, 7, 0x61, 0x62, 0x63, 0x75, 0x35};
    EXPECT_THAT(bytes_of(expected), testing::ElementsAreArray(packet.frame()));
    EXPECT_EQ(Modem::encode({5, {'a', 'b', 'c'}, true, 7}), expected);
}

TEST(ModemFrame, IsFoundBehindWhateverCameBefore) {
    const Octets good = Modem::encode({5, {1, 2, 3}});
    Octets damaged = good;
    damaged[9] ^= 4;
    const std::pair<Octets, std::string> cases[] = {
        {Octets{'O', 'C'} + good + good, "GG"},
        {Octets{'O', 'C', 'P', 5, 1, 1, 0, 0} + good, "bG"}, // 257 bytes long
        {Octets{'O', 'C', 'P', 5, 9, 0, 0, 0} + good, "bG"},
        {damaged + good, "bG"},
        {Octets(600, 'O') + Modem::encode({5, Octets(246)}), "G"},
    };
    for (const auto& [stream, expected] : cases)
        for (const std::size_t step : {1, 7, 1000}) {
            DataPacket packet;
            std::string found;
            const Bytes all = bytes_of(stream);
            for (OSPRYBytes rest = all; !rest.empty();) {
                rest = rest.subspan(packet.fill(rest.first(std::min(step, rest.size()))));
                using enum BasebandPacket::Parsed;
                for (auto parsed = bad; (parsed = packet.parse()) != incomplete; packet.consume())
                    found += parsed == frame ? 'G' : 'b';
            }
            EXPECT_EQ(found, expected) << step;
        }
}

struct ModemLink : testing::Test, HubRig {
    ModemLink() {
        modem.listener = [this](const Modem::Frame& frame) { frames.push_back(frame); };
    }
    void SetUp() override {
        ASSERT_TRUE(start()) << machine.stop_text();
        ASSERT_EQ(send_echo({}), OSPRY_ERR_OFFLINE);
        ASSERT_TRUE(hub.set("baseband", wire::disabled, 0));
    }

    OSPRYResult send_echo(const Octets& data) {
        return hub.command("baseband", wire::send_echo, bytes_of(data)).status;
    }
    bool echo_works() {
        hub.command("baseband", wire::read_echo);
        return send_echo({1, 2}) == OSPRY_OK && hub.pass(20'000) &&
               hub.command("baseband", wire::read_echo).reply == bytes_of({0, 0, 0, 0, 0xfe, 0xfd});
    }
    wire::Statistics statistics() {
        return unpack<wire::Statistics>(hub.get("baseband", wire::statistics).reply);
    }
    /// What the modem has heard since: 'w' and 's' for the handshakes, else the type.
    std::vector<int> types() {
        std::vector<int> list;
        for (const Modem::Frame& frame : std::exchange(frames, {}))
            list.push_back(frame.type == wire::link_control ? "ws"[frame.payload.at(0)]
                                                            : frame.type);
        return list;
    }
    double pause_before(std::size_t frame) {
        return static_cast<double>(frames.at(frame).began_at - frames.at(frame - 1).ended_at) / 24;
    }
    bool has_power() { return board.power.state(zeph::board::modem_port.power_key) != 0; }

    /// Sends a packet of the test's own, whose end it notes.
    void enqueue(std::size_t size) {
        ASSERT_TRUE(inside([this, size] {
            own.begin(1, false);
            own.append(Bytes(size));
            own.finish(0);
            own.setCompletion(
                [](void* self, OSPRYResult status, BasebandPacket&) {
                    static_cast<ModemLink*>(self)->endings.push_back(status);
                },
                this);
            static_cast<UartBasebandService*>(OSPRY_services::baseband)->link().enqueue(own);
        }));
    }
    OSPRYResult ask_modem() {
        OSPRYResult result = OSPRY_ERR_GENERAL;
        const auto answered = [](void* self, std::uint32_t flags, OSPRYBytes answer) {
            static_cast<ModemLink*>(self)->answers.push_back(
                pack(flags, Bytes(answer.begin(), answer.end())));
        };
        inside([&] {
            result = OSPRY_service_send_message_with_reply(OSPRY_service_named("baseband"), 4, "?",
                                                           1, nullptr, {answered, this});
        });
        return result;
    }

    Modem& modem = *board.modem;
    std::vector<Modem::Frame> frames;
    DataPacket own;
    std::vector<OSPRYResult> endings;
    std::vector<Bytes> answers;
};

TEST_F(ModemLink, WakesTheModemSendsAndGoesBackToSleep) {
    const Octets blob(32, 0xb1);
    EXPECT_EQ(hub.set("baseband", wire::wake_blob, Bytes(33)).status, OSPRY_ERR_BAD_ARGUMENT);
    ASSERT_TRUE(hub.set("baseband", wire::wake_blob, bytes_of(blob)));
    EXPECT_EQ(send_echo(Octets(247)), OSPRY_ERR_NO_SPACE);
    EXPECT_EQ(send_echo(Octets(246)), OSPRY_OK);
    EXPECT_EQ(send_echo({1, 2}), OSPRY_OK);
    EXPECT_EQ(send_echo({}), OSPRY_ERR_BUSY);
    EXPECT_TRUE(has_power());
    ASSERT_TRUE(hub.pass(20'000));

    ASSERT_EQ(frames.size(), 4u);
    EXPECT_EQ(frames[0].payload, Octets{wire::wake} + blob);
    EXPECT_NEAR(frames[1].ended_at - frames[1].began_at, 256 * 160, 2000) << "1.5 Mbaud";
    EXPECT_NEAR(pause_before(2), 550, 60);
    EXPECT_NEAR(pause_before(3), 5050, 60);
    EXPECT_THAT(types(), ElementsAre('w', 0, 0, 's'));
    EXPECT_FALSE(has_power());
    EXPECT_EQ(hub.command("baseband", wire::read_echo).reply, bytes_of({0, 0, 0, 0, 0xfe, 0xfd}));
    EXPECT_EQ(hub.command("baseband", wire::read_echo).status, OSPRY_ERR_NOT_READY);

    const wire::Statistics counted = statistics();
    EXPECT_EQ(+counted.sent_by_range[0], 3u);
    EXPECT_EQ(+counted.receive_errors, 1u) << "the long echo's answer has 260 bytes";
    EXPECT_EQ(+counted.received_by_range[2], 2u);
    EXPECT_EQ(+counted.link.wakes_completed, 1u);
    ASSERT_TRUE(hub.set("baseband", wire::statistics, 0));
    EXPECT_EQ(pack(statistics()), Bytes(88));

    ASSERT_TRUE(hub.set("baseband", wire::line_rate, 1'000'000) && echo_works());
    EXPECT_NEAR(frames.at(1).ended_at - frames.at(1).began_at, 12 * 240, 60);
}

TEST_F(ModemLink, AnswersTheModemsWakeAndItsEchoes) {
    modem.send({wire::echo_request, Octets(243)});
    modem.send({wire::echo_request, {1, 2}});
    modem.send({wire::motion_data, {9}});
    const double called = now();
    ASSERT_TRUE(hub.pass(60'000));
    ASSERT_EQ(frames.size(), 3u);
    EXPECT_NEAR(chip::seconds_of(frames[0].began_at) - called, 0.0021, 0.0001);
    EXPECT_EQ(frames[1].payload, (Octets{0, 0, 0, 0, 0xfe, 0xfd}));
    EXPECT_NEAR(frames[2].began_at - frames[0].ended_at, 24 * 50'000, 24 * 100);
    EXPECT_THAT(types(), ElementsAre('w', wire::echo_answer, 's'));
    EXPECT_TRUE(take("baseband").empty()) << "the modem's data aren't for the host";

    modem.send({wire::trace_record, {}});
    ASSERT_TRUE(hub.pass(5000));
    modem.sleep();
    ASSERT_TRUE(hub.pass(2000));
    EXPECT_THAT(types(), ElementsAre('w', 's'));
    EXPECT_FALSE(has_power());
    EXPECT_EQ(+statistics().link.wakes_by_modem, 2u);
}

TEST_F(ModemLink, GivesAPacketUpWhenTheModemIsSilent) {
    modem.is_silent = true;
    for (const std::uint32_t retries : {0, 2}) {
        ASSERT_TRUE(hub.set("baseband", wire::retries, retries));
        enqueue(1);
        ASSERT_TRUE(hub.pass((retries + 1) * 50'000 - 1000));
        EXPECT_TRUE(endings.empty());
        ASSERT_TRUE(hub.pass(2000));
        EXPECT_THAT(std::exchange(endings, {}), ElementsAre(OSPRY_ERR_ABORTED));
        EXPECT_EQ(types(), std::vector<int>(retries + 1, 'w'));
    }
    EXPECT_EQ(+statistics().link.wake_timeouts, 4u);
    EXPECT_EQ(+statistics().link.given_up, 2u);
}

TEST_F(ModemLink, ARequestThatIsGivenUpFreesTheNext) {
    modem.is_silent = true;
    EXPECT_EQ(ask_modem(), OSPRY_OK);
    EXPECT_EQ(ask_modem(), OSPRY_ERR_BUSY);
    ASSERT_TRUE(hub.pass(60'000));
    modem.is_silent = false;
    EXPECT_EQ(ask_modem(), OSPRY_OK);
    ASSERT_TRUE(hub.pass(10'000));
    EXPECT_LT(pause_before(3), 1000) << "the line doesn't linger after an urgent packet";
    EXPECT_THAT(types(), ElementsAre('w', 'w', wire::motion_request, 's'));
    for (int twice = 0; twice < 2; ++twice)
        modem.send({wire::motion_answer, {7}, true});
    ASSERT_TRUE(hub.pass(10'000));
    EXPECT_THAT(answers, ElementsAre(pack(4u, '\7')));
}

TEST_F(ModemLink, DisablingAbortsWhatIsOnItsWay) {
    const auto disable_for_a_while = [this] {
        ASSERT_TRUE(hub.set("baseband", wire::disabled, 1) && hub.pass(100'000));
        EXPECT_EQ(hub.get("baseband", wire::disabled).word(), 1u);
        EXPECT_FALSE(has_power());
        ASSERT_TRUE(hub.set("baseband", wire::disabled, 0) && hub.pass(70'000));
    };
    enqueue(240);
    ASSERT_TRUE(hub.pass(1200));
    disable_for_a_while();
    EXPECT_THAT(endings, ElementsAre(OSPRY_ERR_ABORTED));

    // In the middle of the answer to the modem's wake.
    ASSERT_TRUE(hub.set("baseband", wire::line_rate, 9600));
    modem.send({wire::trace_record, {}});
    ASSERT_TRUE(hub.pass(4000));
    disable_for_a_while();

    // While the sleep packet waits behind a slow one: the line has been up for 50 ms.
    ASSERT_TRUE(hub.pass(200'000));
    modem.send({wire::trace_record, {}});
    ASSERT_TRUE(hub.pass(30'000));
    enqueue(240);
    ASSERT_TRUE(hub.pass(50'000) && hub.set("baseband", wire::line_rate, 1'500'000));
    frames.clear();
    disable_for_a_while();
    EXPECT_TRUE(frames.empty());
    EXPECT_TRUE(echo_works());
    EXPECT_EQ(+statistics().disables, 3u);
}

TEST_F(ModemLink, HalfAFrameDoesNotOutliveTheLine) {
    modem.send_bytes({'O', 'C', 'P', 5, 250, 0, 0, 0});
    ASSERT_TRUE(hub.pass(120'000));
    EXPECT_TRUE(echo_works());
}

TEST_F(ModemLink, SurvivesDisablesTimeOutsAndGarbage) {
    std::mt19937 random(1);
    const auto below = [&random](std::uint32_t bound) { return random() % bound; };
    const auto noise = [&](std::size_t size) {
        Octets octets(size);
        std::ranges::generate(octets, [&] { return below(3) ? below(3) : random(); });
        return octets;
    };
    constexpr std::uint8_t kinds[] = {0, 32, 128, 160, 196, 226, 227, 5};
    std::uint32_t one_in = 1000;
    modem.garble = [&] { return static_cast<std::uint8_t>(below(one_in) ? 0 : random()); };
    const std::function<void()> mishaps[] = {
        [&] { hub.set("baseband", wire::disabled, 1), hub.pass(below(300)); },
        [&] { modem.is_silent = below(4) == 0, one_in = 5 + below(500); },
        [&] { hub.set("baseband", wire::handshake_timeout, std::uint32_t(below(3000))); },
        [&] {
            modem.send({kinds[below(8)], noise(below(5) ? below(8) : below(260)), !below(2)});
        },
        [&] {
            modem.send_bytes(Octets{'O', 'C', 'P'} + noise(below(40)));
        },
        [&] { modem.sleep(); },
        [&] { send_echo(noise(below(250))); },
        [&] { ask_modem(); },
    };
    for (int round = 0; round < 4000; ++round) {
        mishaps[below(std::size(mishaps))]();
        ASSERT_TRUE(hub.set("baseband", wire::disabled, 0) &&
                    hub.pass(below(below(9) ? 900 : 9000)))
            << machine.stop_text();
        log.clear();
    }
    const wire::Statistics counted = statistics();
    EXPECT_GT(counted.disables + counted.link.wake_timeouts + counted.receive_errors, 1000u);
    EXPECT_GT(+counted.received, 300u);

    modem.is_silent = false;
    modem.garble = [] { return 0; };
    ASSERT_TRUE(hub.set("baseband", wire::handshake_timeout, 50'000) && hub.pass(500'000));
    EXPECT_FALSE(has_power());
    EXPECT_TRUE(echo_works());
}

struct ModemAndMotion : ModemLink {
    ModemAndMotion() { boot.without_motion = 0; }
};

TEST_F(ModemAndMotion, TheModemAsksForNoticesAndGetsThem) {
    modem.send({wire::motion_request,
                {vq::BasebandUartConfig::own_code, vq::BasebandUartConfig::context_notices, 0}});
    ASSERT_TRUE(hub.pass(60'000));
    ASSERT_EQ(frames.size(), 4u);
    EXPECT_EQ(frames[1].payload, (Octets{0, 0, 0, 0, vq::BasebandUartConfig::own_code}));
    EXPECT_EQ(unpack<vq::BasebandNotice>(bytes_of(frames[2].payload)).code,
              vq::BasebandNotice::context);
    EXPECT_TRUE(frames[2].is_urgent);
    EXPECT_THAT(types(), ElementsAre('w', wire::motion_answer, wire::motion_data, 's'));

    modem.send({wire::motion_data, {vq::SpeedPacket::letter, 3, 0, 0, 0}});
    ASSERT_TRUE(hub.pass(60'000));
    EXPECT_THAT(take("vqa"), testing::Contains(testing::Field(
                                 &Heard::payload, pack(vq::ShortReport{vq::Kind::speed, 3}))));
}

TEST_F(ModemAndMotion, AModemThatAsksForEverythingGetsIt) {
    modem.send({wire::motion_request, {vq::BasebandUartConfig::own_code, 3, 0}});
    ASSERT_TRUE(hub.pass(60'000));
    EXPECT_THAT(types(),
                ElementsAre('w', wire::motion_answer, wire::motion_data, wire::motion_data, 's'));
}

TEST(ModemPresence, ABoardWithoutOneHasNoService) {
    HubRig rig;
    rig.boot.modem_present = 0;
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(rig.hub.find("baseband"), nullptr);
    EXPECT_EQ(rig.logged("baseband isn't present"), 1u);
}

TEST(ModemPresence, APinAloneSwitchesTheLink) {
    constexpr OSPRYPin pin = 45;
    HubRig rig;
    UartBasebandService service(static_cast<UartBasebandService*>(OSPRY_services::baseband)->link(),
                                pin);
    rig.replace("baseband", service);
    ASSERT_TRUE(rig.start());
    for (const bool is_there : {true, false}) {
        rig.board.pins[0].input(pin).set(is_there);
        ASSERT_TRUE(rig.hub.pass(1000) && rig.hub.set("baseband", wire::disabled, +is_there));
        EXPECT_EQ(rig.hub.get("baseband", wire::disabled).word(), !is_there);
    }
}

} // namespace
