// The controller's commands, nodes' properties, and the ladder of states.

#include "alwayson/audio/VemraZEPHAudioController.h"
#include "alwayson/audio/capture/event_io.h"
#include "alwayson/audio/graph/VemraZEPHAudioChain.h"
#include "alwayson/audio/test/rig.h"
#include "kernel/memory/malloc.h"

namespace {

using namespace audio;
using namespace audio::AudioNodeProperties;
namespace Command = audio::ControllerCommand;

std::vector<Code> codes_in(const chip::hub::Response& response) {
    std::vector<Code> codes;
    for (std::uint32_t i = 1; i <= response.word(); ++i)
        codes.push_back(response.word(i));
    return codes;
}

TEST_F(Audio, TheControllerTellsOfItselfAndItsNodes) {
    using testing::ElementsAre;
    EXPECT_EQ(logged("zeph-audio v13.2 (built"), 1u);
    EXPECT_EQ(logged("fail"), 0u);
    std::string names;
    for (std::uint32_t index = 0; index <= hub.get(sound.audio_service, 101).word(); ++index) {
        const Code node = sound.command(Command::get_device_id, pack(index)).word();
        names += node == ~0u ? "-"
                             : std::string{char(node >> 24), char(node >> 16), char(node >> 8),
                                           char(node), ','};
    }
    EXPECT_EQ(names, "lpai,hpai,pdm0,in0 ,mbx0,dunv,lpfw,kesh,rms ,pdm1,-");
    EXPECT_EQ(hub.get(sound.audio_service, 103).reply, pack("13.2"));
    EXPECT_EQ(hub.get(sound.audio_service, 104).reply.size(), 59u);
    EXPECT_THAT(codes_in(hub.get(sound.audio_service, 108)),
                ElementsAre(code("lpai"), code("hpai")));
    EXPECT_THAT(codes_in(sound.get(code("hpai"), 203)), ElementsAre(code("dunv"), code("pdm1")));
    EXPECT_EQ(sound.get(node::dsp, DUNVOProperties::kVersion).word(), board.dsp.version);

    ASSERT_EQ(go(node::low_power_chain, kStatePreWarm0), OSPRY_OK);
    EXPECT_THAT(codes_in(sound.get(node::input, kClientStates, 13)),
                ElementsAre(kStatePreWarm0, kNotRegistered));
    EXPECT_EQ(sound.get(node::input, kClientStates, 12).status, OSPRY_ERR_NO_SPACE);
}

TEST_F(Audio, CommandsAnswerAsTheyShould) {
    constexpr OSPRYResult bad = OSPRY_ERR_BAD_ARGUMENT;
    const auto sub = [](std::uint32_t kind, const Bytes& payload, int excess = 0) {
        return pack(SubPacket{.kind = kind, .length = std::uint32_t(36 + payload.size() + excess)},
                    payload);
    };
    const auto access = [](Code node, std::uint8_t width, bool writes) {
        return Command::RegisterAccessInputPacket{node, width, 0, writes};
    };
    const struct {
        const char* what;
        std::uint16_t code;
        Bytes data;
        OSPRYResult status;
    } cases[] = {
        {"ping", 0x20, sub(Command::ping, {}), OSPRY_OK},
        {"short header", 0x20, Bytes(35), bad},
        {"unknown kind", 0x20, sub(Command::debug + 1, {}), bad},
        {"longer than sent", 0x20, sub(Command::ping, {}, 1), bad},
        {"shorter than a header", 0x20, sub(Command::ping, {}, -1), bad},
        {"debug", 0x20, sub(Command::debug, pack(1)), bad},
        {"attach", 0x20, sub(Command::attach, pack(node::input, 7)), OSPRY_OK},
        {"attach again", 0x20, sub(Command::attach, pack(node::input, 8)), OSPRY_ERR_BUSY},
        {"short detach", 0x20, sub(Command::detach, pack(node::input)), bad},
        {"detach", 0x20, sub(Command::detach, pack(node::input, 7)), OSPRY_OK},
        {"detach again", 0x20, sub(Command::detach, pack(node::input, 7)), OSPRY_ERR_WRONG_STATE},
        {"not attachable", 0x20, sub(Command::attach, pack(node::mailbox, 7)),
         OSPRY_ERR_WRONG_STATE},
        {"no such node", 0x20, sub(Command::attach, pack(1, 7)), OSPRY_ERR_NO_DEVICE},
        {"data beyond the payload", 0x20, sub(Command::set_property, pack(node::meter, 200, 5, 0)),
         bad},
        {"width 3", 0x20,
         sub(Command::register_access, pack(access(node::firmware, 3, false), 0, 4)),
         OSPRY_ERR_UNSUPPORTED},
        {"no length", 0x20,
         sub(Command::register_access, pack(access(node::firmware, 4, false), 0)), bad},
        {"write beyond the payload", 0x20,
         sub(Command::register_access, pack(access(node::firmware, 4, true), 0, 8, 0)), bad},
        {"no registers", 0x20,
         sub(Command::register_access, pack(access(node::meter, 4, false), 0, 4)),
         OSPRY_ERR_UNSUPPORTED},
        {"haptics", 0x21, Bytes(1), OSPRY_ERR_UNSUPPORTED},
        {"short power request", 0x25, Bytes(47), bad},
        {"long power request", 0x25, pack(node::low_power_chain, Bytes(45)), bad},
        {"callback's address", 4, pack(106, Bytes(16, std::byte{1})), bad},
        {"Kesham", 4, pack(109, 0), OSPRY_ERR_NOT_WRITABLE},
    };
    for (const auto& [what, code, data, status] : cases)
        EXPECT_EQ(hub.command(sound.audio_service, code, data).status, status) << what;
}

TEST_F(Audio, ValuesThatWouldHarmTheHubAreRefused) {
    const auto pdm = [](auto change) {
        auto config = chip::hub::pdm_configuration();
        change(config);
        return pack(config);
    };
    const struct {
        Code node;
        std::uint32_t property;
        Bytes data;
    } cases[] = {
        {node::callback, DataCallbackProperties::kRegistration, Bytes(16, std::byte{1})},
        {node::callback, DataCallbackProperties::kRingEntries, pack(5)},
        {node::input, kDeviceDownstreamDeviceCount, pack(9)},
        {node::input, kUpstreamList, Bytes(8)},
        {node::input, kUpstreamFormatProperty, pack(StreamDescription{.channels = 0})},
        {node::mailbox, kUpstreamFormatProperty,
         pack(StreamDescription{.bytesPerSample = 1 << 30})},
        {node::input, IOHandlerProperties::kChannelControl, pack(ZEPHChannelControl{3, 4})},
        {node::input, IOHandlerProperties::kChannelControl, pack(ZEPHChannelControl{0x1f, 0x1f})},
        {node::mailbox, MailboxProperties::kLargestPayload, pack(3585)},
        {node::meter, RMSProperties::kAveragingLength, pack(0)},
        {node::low_power_pdm, 200, pdm([](auto& c) { c.coefficientCount = 121; })},
        {node::low_power_pdm, 200, pdm([](auto& c) { c.settleTimeCount = 15; })},
        {node::low_power_pdm, 200, pdm([](auto& c) { c.pdmFrequency = 0; })},
        {node::low_power_pdm, 207, pack(15)}, // the count of settle times again
        {node::low_power_pdm, 201, pack(clock_source::pll, 0)},
    };
    ASSERT_TRUE(capture());
    for (const auto& [node, property, data] : cases) {
        const Bytes before = sound.get(node, property, 1000).reply;
        EXPECT_EQ(sound.set(node, property, data).status, OSPRY_ERR_BAD_ARGUMENT) << property;
        EXPECT_EQ(sound.get(node, property, 1000).reply, before) << property;
    }
    // A request's callbacks are ignored, by either way.
    const auto nowhere = reinterpret_cast<ClientPowerRequest::Callback>(8);
    const ClientPowerRequest request{
        .target = node::low_power_chain, .state = kRunning, .completion = nowhere};
    EXPECT_TRUE(hub.command(sound.audio_service, command::power_request, pack(request)));
    EXPECT_TRUE(sound.set(node::low_power_chain, ChainProperties::kRequest, request));
    ASSERT_TRUE(hub.pass(100'000));
    EXPECT_GE(blocks().size(), 3u);
}

TEST_F(Audio, AShortWriteShrinksAPropertyAndATableKeepsItsLimit) {
    ASSERT_TRUE(sound.set(node::meter, RMSProperties::kLevels, 1.0f, 2.0f));
    EXPECT_EQ(sound.get(node::meter, RMSProperties::kLevels).reply, pack(1.0f, 2.0f));
    EXPECT_FALSE(sound.set(node::meter, RMSProperties::kLevels, Bytes(16)));

    std::uint32_t id = 1000;
    for (; id < 1100 && sound.set(node::meter, id, id); ++id)
        ASSERT_EQ(sound.get(node::meter, id).word(), id);
    EXPECT_EQ(sound.get(node::meter, NodeProperties::kDescriptorCount).word(), 28u + 40);
    EXPECT_EQ(sound.set(node::meter, id, 1).status, OSPRY_ERR_NO_MEMORY);
    EXPECT_EQ(sound.get(node::meter, id).reply, pack(0));
    EXPECT_EQ(sound.get(node::meter, 1000).word(), 1000u);
}

TEST_F(Audio, AFailedStepIsTakenBack) {
    EXPECT_EQ(go(node::low_power_chain, kZombie), OSPRY_ERR_WRONG_STATE);
    EXPECT_EQ(go(node::low_power_chain, kInit), OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(state_of(node::low_power_chain), kReady);

    // Without a configuration the second member has no clock.
    EXPECT_EQ(go(node::low_power_chain, kRunning), OSPRY_ERR_BAD_ARGUMENT);
    for (const Code node : {node::low_power_chain, node::input, node::low_power_pdm, node::mailbox})
        EXPECT_EQ(state_of(node), kStatePreWarm0);
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0);
    ASSERT_TRUE(capture() && hub.pass(100'000));
    EXPECT_FALSE(blocks().empty());
}

TEST_F(Audio, TheClockFollowsSleepAndTheHighPowerRequest) {
    const auto high_power = [&](Code source, std::uint32_t hertz) {
        return sound.set(node::low_power_pdm, PDMProperties::kHighPowerConfig, source, hertz)
            .status;
    };
    ASSERT_TRUE(capture() && hub.sleep());
    EXPECT_TRUE(board.audio_clocks.microphones_use_pll());
    ASSERT_TRUE(hub.wake());
    EXPECT_FALSE(board.audio_clocks.microphones_use_pll());
    EXPECT_EQ(high_power(clock_source::pll, 3'072'000), OSPRY_ERR_BUSY);

    ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
    EXPECT_EQ(high_power(clock_source::pll, 3'000'000), OSPRY_OK);
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 3'000'000);
    EXPECT_EQ(go(node::low_power_chain, kRunning), OSPRY_ERR_BUSY);
    EXPECT_EQ(sound.configure_microphones().status, OSPRY_ERR_BUSY);
    EXPECT_EQ(high_power(clock_source::off, 0), OSPRY_OK);
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0);
}

/// Notes the steps and the hooks that it is taken through.
struct NotingNode final : VemraZEPHAudioNode {
    NotingNode(VemraZEPHAudioPropertyTable& table, const VemraZEPHAudioNodeVector& clients)
        : VemraZEPHAudioNode({code("note"), 0, true}, table, {&clients}) {}
    OSPRYResult _performStateChange(Transition type, bool& pending) override {
        notes += std::to_string(static_cast<int>(type)) + ' ';
        if (std::exchange(fails_once, false)) return OSPRY_ERR_GENERAL;
        return (pending = is_slow) ? OSPRY_OK
                                   : VemraZEPHAudioNode::_performStateChange(type, pending);
    }
    OSPRYResult _powerUp(bool&) override { return notes += "up ", OSPRY_OK; }
    OSPRYResult _powerDown(bool&) override { return notes += "down ", OSPRY_OK; }
    OSPRYResult _startAudio(bool&) override { return notes += "start ", OSPRY_OK; }
    OSPRYResult _stopAudio(bool&) override { return notes += "stop ", OSPRY_OK; }
    void _propertyChanged(Code, std::uint32_t id, OSPRYBytes) override {
        notes += "heard " + std::to_string(id);
    }
    void _notify(std::uint32_t event, std::uint32_t argument) override {
        notes += "event" + std::to_string(event) + ':' + std::to_string(argument) + ' ';
    }
    std::string notes;
    bool is_slow = false, fails_once = false;
};
struct PlainChain final : VemraZEPHAudioChain {
    using VemraZEPHAudioChain::VemraZEPHAudioChain, VemraZEPHAudioChain::_defer;
};
struct PlainProvider final : AudioProvider {
    OSPRYResult registerForWakeHint() override { return OSPRY_OK; }
};

/// Microphones thump after the shortest gap.
TEST_F(Audio, OneChainLeavesTheMicrophonesClockToTheOther) {
    using namespace node;
    ASSERT_TRUE(capture());
    const double started = board.audio_clocks.microphones_started();
    for (const auto& [chain, state] : {std::pair{high_performance_chain, kRunning},
                                       {low_power_chain, kReady},
                                       {low_power_chain, kRunning},
                                       {high_performance_chain, kReady}}) {
        ASSERT_EQ(go(chain, state), OSPRY_OK);
        blocks();
        ASSERT_TRUE(hub.pass(300'000));
        EXPECT_EQ(blocks().size() > 10, state_of(low_power_chain) == kRunning);
        EXPECT_EQ(board.audio_clocks.microphone_hertz(), 2'400'000);
        EXPECT_EQ(board.audio_clocks.microphones_started(), started);
    }
}

/// The decimators keep their factors until the next power-up, and so the clock keeps its frequency.
TEST_F(Audio, ANewFrequencyHoldsFromTheNextPowerUp) {
    ASSERT_TRUE(capture());
    ASSERT_TRUE(sound.configure_microphones({768'000, {8, 3, 2}}));
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 2'400'000);
    const auto high_power = [&](std::uint32_t hertz) {
        return sound
            .set(node::low_power_pdm, PDMProperties::kHighPowerConfig, clock_source::pll, hertz)
            .status;
    };
    EXPECT_EQ(high_power(768'000), OSPRY_ERR_BUSY) << "the decimators don't run at that";
    ASSERT_TRUE(sound.configure_microphones());
    EXPECT_EQ(high_power(2'400'000), OSPRY_OK);
    EXPECT_EQ(high_power(3'072'000), OSPRY_ERR_BUSY);
    ASSERT_TRUE(hub.sleep() && hub.wake());
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 2'400'000) << "what was refused stays so";
    ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
    EXPECT_EQ(go(node::low_power_chain, kRunning), OSPRY_OK) << "and the next power-up, too";
}

TEST_F(Audio, ANodeServesTheHighestOfTwoChainsAndItsOwnSwitches) {
    ASSERT_TRUE(inside([] {
        StaticPropertyTable<30> tables[3];
        VemraZEPHAudioNodeVector all, clients;
        NotingNode node(tables[0], clients);
        VemraZEPHAudioNode* const members[] = {&node};
        PlainChain a(code("aaaa"), tables[1], members), b(code("bbbb"), tables[2], members);
        PlainProvider provider;
        provider.mNodes = &all;
        clients.AddNode(&a), clients.AddNode(&b);
        EXPECT_EQ(node.start(), OSPRY_ERR_WRONG_STATE);
        for (auto* const each : std::initializer_list<VemraZEPHAudioNodeBase*>{&a, &b, &node})
            ASSERT_TRUE(all.AddNode(each) && !each->init(&provider, RunLoop::current()) &&
                        !each->start());
        const auto notes = [&] { return std::exchange(node.notes, ""); };

        bool pending;
        EXPECT_EQ(node.startIO(pending), OSPRY_ERR_NOT_READY);
        EXPECT_EQ(node.setPropertyValue(kIORunning, 1), OSPRY_ERR_WRONG_STATE);
        EXPECT_TRUE(!node.powerEnable(pending) && a.canStartIO() && !node.startIO(pending));
        EXPECT_EQ(node.powerDisable(pending), OSPRY_ERR_BUSY);
        a.forceReset();
        EXPECT_EQ(notes(), "up start stop down ");
        EXPECT_FALSE(node.getPreWarmed() || node.getIORunning());

        ASSERT_EQ(node.registerPropertyChangeNotificationFrom(code("aaaa"), 300), OSPRY_OK);
        a.setPropertyValue(300, 1), b.setPropertyValue(300, 1);
        EXPECT_EQ(notes(), "heard 300");

        static std::vector<OSPRYResult> completed;
        const auto go = [](PlainChain& chain, Code state) {
            const ClientPowerRequest request{
                .target = 1, .state = state, .completion = [](OSPRYResult status, const auto*) {
                    completed.push_back(status);
                }};
            return chain.setProperty(ChainProperties::kRequest, OSPRY_bytes_of(request));
        };
        go(a, kRunning), go(b, kStatePreWarm1);
        EXPECT_EQ(notes(), "1 2 3 4 ");
        go(a, kReady);
        EXPECT_EQ(notes(), "104 105 ");
        EXPECT_EQ(node.checkIfReadyForStateChange(code("aaaa"), kPowered, pending),
                  OSPRY_ERR_WRONG_STATE);
        // A request that has failed is forgotten, and holds nobody else up.
        node.fails_once = true;
        EXPECT_EQ(node.requestStateChange(code("bbbb"), kPowered, pending), OSPRY_ERR_GENERAL);
        EXPECT_EQ(node.requestStateChange(code("aaaa"), kReady, pending), OSPRY_OK);
        EXPECT_EQ(notes(), "3 ");
        node.is_slow = true;
        go(b, kPowered), go(b, kReady);
        EXPECT_THAT(completed, testing::ElementsAre(0, 0, 0, 0, OSPRY_ERR_BUSY));
    }));
}

TEST_F(Audio, DeferredEventsComeInOrderToTheReceiverOfTheirKind) {
    ASSERT_TRUE(inside([] {
        using Event = DeferredEvent;
        StaticPropertyTable<30> tables[2];
        VemraZEPHAudioNodeVector clients;
        NotingNode node(tables[0], clients);
        PlainChain chain(code("aaaa"), tables[1], {});
        static std::string* notes;
        notes = &node.notes;
        static constexpr auto note = [](const char* who, std::uint32_t value, std::uint32_t more) {
            *notes += who + std::to_string(value) + ':' + std::to_string(more) + ' ';
        };
        const Event::Callbacks callbacks{
            .data = {7, 8},
            .first = [](std::uint32_t value, void*,
                        auto* data) { note("first", value, (*data)[0]); },
            .second = [](std::uint32_t value, void*,
                         auto* data) { note("second", value, (*data)[1]); }};
        const ClientPowerRequest request{.client = 9,
                                         .secondCompletion = [](OSPRYResult status, auto* copy) {
                                             note("other", status, copy->client);
                                         }};

        for (const Event& event : {Event{Event::second_callback, callbacks, 1},
                                   {Event::first_callback, callbacks, 2},
                                   {Event::notify_2, &node, 3},
                                   {Event::notify_1, &node, 4},
                                   {Event::second_completion, request, 5},
                                   {Event::notify_1, &node, 6}}) // finds the ring full
            chain._defer(event);
        EXPECT_EQ(node.notes, "");
        chain.notify(0, 0);
        EXPECT_EQ(std::exchange(node.notes, ""), "second1:8 first2:7 event2:3 event1:4 other5:9 ");

        // Those without a receiver are passed over.
        chain._defer({Event::completion, request});
        chain._defer({Event::first_callback, Event::Callbacks{}});
        chain._defer({Event::notify_1, &node, 7});
        chain.setPropertyValue(300, 0);
        EXPECT_EQ(node.notes, "event1:7 ");
    }));
}

/// A source with so many frames, or a sink with room for them.
struct StreamEnd final : VemraZEPHAudioNode {
    StreamEnd(VemraZEPHAudioPropertyTable& table)
        : VemraZEPHAudioNode({code("end "), 0, true}, table, {nullptr}) {}
    std::uint32_t _inputFramesAvailable(bool& endOfStream) override {
        return endOfStream = ends, frames;
    }
    std::uint32_t _outputFramesAvailable() override { return frames; }
    OSPRYResult _readInputFrames(std::span<std::byte>, StreamPlace&) override { return OSPRY_OK; }
    OSPRYResult _writeOutputFrames(OSPRYBytes block, const StreamPlace&) override {
        return written = block.size() / 8, OSPRY_OK;
    }
    std::uint32_t frames = 0, written = 0;
    bool ends = false;
};
struct PlainEventIO final : VemraZEPHAudioEventIO {
    using VemraZEPHAudioEventIO::eventEntry, VemraZEPHAudioEventIO::VemraZEPHAudioEventIO;
};

TEST_F(Audio, AnEventMovesWhatFitsIfThatIsEnoughAndStopsAllAtTheStreamsEnd) {
    ASSERT_TRUE(
        inside([] {
            static StaticPropertyTable<30> tables[3];
            static std::byte buffer[448 * 8];
            StreamEnd source(tables[0]), sink(tables[1]);
            VemraZEPHAudioNode *const up[] = {&source}, *const down[] = {&sink};
            const ZEPHChannelControl channels;
            PlainEventIO io(code("test"), tables[2], {nullptr, nullptr, down, up}, channels,
                            {buffer, 1});
            PlainProvider provider;
            VemraZEPHAudioNode* const all[] = {&source, &sink, &io};
            for (auto* const each : all)
                ASSERT_TRUE(!each->init(&provider, RunLoop::current()) && !each->start());
            ASSERT_TRUE(!io.setPropertyValue(kPreWarmed, 1) && !io.setPropertyValue(kIORunning, 1));

            const struct {
                std::uint32_t offered, room, moved;
                bool ends = false;
            } events[] = {
                {55, 999, 0}, {56, 999, 56}, {300, 100, 100}, {999, 999, 448}, {60, 999, 60, true}};
            for (const auto& [offered, room, moved, ends] : events) {
                source.frames = offered, source.ends = ends, sink.frames = room;
                io.eventEntry();
                EXPECT_EQ(std::exchange(sink.written, 0), moved);
                for (auto* const each : all)
                    EXPECT_EQ(each->getState(), ends ? kPowered : kRunning);
            }
            for (int i = 0; i < 200; ++i)
                io.eventEntry();
        }) &&
        hub.pass(10'000));
    EXPECT_EQ(logged("Node not in running state"), 2u);
}

TEST(AudioZombies, AnswerNoCommand) {
    HubRig rig;
    rig.boot.audio_debug = 1u << 31;
    ASSERT_TRUE(rig.start());
    chip::hub::AudioHost sound(rig.hub);
    EXPECT_EQ(rig.logged("ZOMBIE MODE"), 1u);
    EXPECT_EQ(sound.request(node::low_power_chain, kRunning).status, OSPRY_ERR_OFFLINE);
    EXPECT_EQ(sound.read_registers(node::firmware, pack(0), 4).status, OSPRY_ERR_OFFLINE);
    EXPECT_TRUE(rig.hub.sleep() && rig.hub.wake());
}

/// AUDIO_RANDOM_COMMANDS makes the run longer.
TEST_F(Audio, RandomCommandsNeitherStopNorLeak) {
    std::mt19937 random(47);
    const auto pick = [&](std::initializer_list<std::uint32_t> choices) {
        return std::data(choices)[random() % choices.size()];
    };
    const auto word = [&] {
        return pick({0, 1, 1, 2, 3, 4, 15, 16000, 2'400'000, ~0u, kReady, kPowered, kRunning,
                     clock_source::pll, clock_source::off, std::uint32_t(random())});
    };
    const auto words = [&](std::size_t count) {
        Bytes bytes;
        while (count-- > 0)
            bytes = pack(bytes, word());
        return bytes;
    };
    const auto any_node = [&] {
        using namespace node;
        return pick({low_power_chain, high_performance_chain, low_power_pdm, high_performance_pdm,
                     input, input, mailbox, callback, meter, node::dsp, firmware});
    };
    const auto any_property = [&]() -> std::uint32_t {
        // A node's identifier and its states may be overwritten too, but then little else works.
        return random() % 2 ? 102 + random() % 14 : 200 + random() % 10;
    };
    // What the tables may take, and the kernel's records of two mapped regions, are taken before
    // the heap is measured.
    sound.get(node::meter, 0, 4);
    for (int i = 0; i < 2000; ++i)
        sound.get(any_node(), i < 1000 ? any_property() : random());
    const auto heap = [&] {
        std::size_t free = 0;
        EXPECT_TRUE(sound.set(node::dsp, DUNVOProperties::kReleaseRegisterImages, 1));
        inside([&] { free = KOR_heap_free(); });
        return free;
    };
    ASSERT_TRUE(sound.load_keyword(audio_data::keyword_blob()) && hub.sleep() && hub.wake());
    const std::size_t before = heap();

    const char* const wanted = std::getenv("AUDIO_RANDOM_COMMANDS");
    const int count = wanted ? std::atoi(wanted) : 1500;
    for (int i = 0; i < count; ++i) {
        const bool is_late = i > count * 9 / 10;
        switch (random() % 16) {
        case 0:
            sound.configure_microphones();
            break;
        case 1:
        case 2:
            go(random() % 8 ? node::low_power_chain : any_node(), ladder[random() % 7]);
            break;
        case 3:
            sound.command(Command::Kind(Command::ping + random() % 8),
                          pack(any_node(), words(random() % 6)));
            break;
        case 4:
            hub.command(sound.audio_service, 0x20 + random() % 8, words(random() % 14));
            break;
        case 5:
            hub.command(sound.voice_service, pick({32, 33, 35, 35, 36, 37}), words(random() % 2));
            break;
        case 6:
            sound.read_registers(any_node(), words(1 + random() % 2), random() % 40);
            break;
        case 7:
            sound.write_registers(any_node(), words(1 + random() % 2), words(random() % 4));
            break;
        case 8:
            sound.set(any_node(), pick({106, 107}), 0, word(), 1 + int(random() % 4),
                      2 + int(random() % 3));
            break;
        case 9:
            hub.pass(25'000);
            break;
        case 10:
            ASSERT_TRUE(random() % 8 || (hub.sleep() && hub.pass(25'000) && hub.wake()));
            break;
        default:
            sound.set(any_node(), is_late ? pick({100, 101, 111, 112, 200}) : any_property(),
                      words(pick({1, 1, 1, 2, 4})));
        }
        ASSERT_FALSE(machine.stopped()) << i << ": " << machine.stop_text();
        heard.clear();
    }
    EXPECT_EQ(heap(), before);
}

} // namespace
