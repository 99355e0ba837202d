// The voice trigger, from the air to the host's doorbell.

#include "alwayson/audio/test/rig.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerEngine.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerKORQueue.h"
#include "kernel/sync/wait.h"

namespace {

using namespace voice;

template <Detail detail>
struct VoiceRig : AudioRig<detail> {
    OSPRYResult tell(std::uint16_t code, const Bytes& data = {}) {
        return this->hub.command(this->sound.voice_service, code, data).status;
    }
    std::uint32_t property(Property id) {
        return this->hub.get(this->sound.voice_service, id).word();
    }
    const Bytes blob = audio_data::keyword_blob();
};
using Voice = VoiceRig<Detail::samples>;
/// With the motion services, so that the ticks follow the accelerometer's batches.
struct VoiceBits : VoiceRig<Detail::bits> {
    // Has to be set here, as SetUp() starts the hub.
    VoiceBits() { boot.without_motion = 0; }
};

TEST_F(VoiceBits, ThePhraseWakesTheHostWhichFindsItInTheHistory) {
    Bytes stream;
    // Records the bits as the microphones send them, from before the capture starts, to be
    // searched for the history below.
    board.pdm.listener = [&](std::span<const std::uint8_t> frame) {
        for (const std::uint8_t byte : frame)
            stream.push_back(std::byte{byte});
    };
    ASSERT_TRUE(sound.load_keyword(blob) && sound.start_listening() && capture() && hub.sleep());
    const double words_end = world.sound.play(now(), audio_data::other_words(), 16000);
    const double start = words_end + 0.3;
    world.sound.play(start, audio_data::phrase(), 16000);
    world.sound.hiss(now(), 100, 0.005);

    machine.run_until(24'000'000 * 6, [&] {
        host.poll();
        return !hub.wake_requests().empty();
    });
    ASSERT_TRUE(hub.pass(100'000));
    ASSERT_EQ(hub.wake_requests().size(), 1u);
    EXPECT_EQ(hub.wake_requests()[0].value, zeph::wake::phrase);
    heard.clear();
    ASSERT_TRUE(hub.wake());

    const auto reports = take(sound.voice_service);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].header.type, report::trigger);
    EXPECT_EQ(reports[0].header.value, 1);
    ASSERT_EQ(reports[0].payload.size(), 156u);
    const auto event = unpack<VoiceTriggerEventRecord>(reports[0].payload);
    EXPECT_NEAR(event.timeStamp / 1e6, start, 0.1);
    EXPECT_EQ(event.stateSize, 20u);

    // The frames that were thrown away while the microphones settled come first in the stream.
    const AudioBlock history = blocks().at(0);
    // Compared as bytes: 8 of them stand for one sample at 16 kHz, or 128 for a millisecond, so
    // 256'000 are two seconds.
    const Bytes kept = pack(Bytes(std::as_bytes(std::span(history.samples)).begin(),
                                  std::as_bytes(std::span(history.samples)).end()));
    ASSERT_EQ(kept.size(), 256'000u);
    const auto found = std::ranges::search(stream, kept);
    ASSERT_FALSE(found.empty());
    EXPECT_LT(stream.end() - found.end(), 8 * 16 * 25);
    // The position counts bytes to the end of the block but not the 24 ms thrown away at the
    // start, so the difference is 24 * 128 = 3072 bytes, give or take 128.
    EXPECT_NEAR((found.end() - stream.begin() - history.prefix.position) / 8 / 16, 24, 1);
    // Ties the two clocks together: the distance in samples from the trigger to the end of the
    // history must match that of the time stamps to 1 ms.
    EXPECT_NEAR((history.prefix.position / 8 - event.sampleCount) / 16e3,
                (history.prefix.timeStamp - event.timeStamp) / 1e6, 0.001);
    EXPECT_EQ(property(kPropertyDroppedMessages), 0u);
    EXPECT_EQ(property(kPropertyQueuedBytes), 0u);
}

TEST_F(Voice, CommandsMoveItThroughItsStates) {
    const auto configure = [&](const Bytes& data) { return sound.load_keyword(data).status; };
    Bytes wrong_magic = blob;
    wrong_magic[0] = {};
    // The steps run in order on one hub, each from the state that the last has left, so an
    // inserted step affects those after it. A blob that is too long leaves the old configuration
    // in force, while one with a wrong magic loses it: the state falls to ready and start is
    // refused. The configure without data takes the blob that is already in place.
    const struct {
        const char* what;
        std::function<OSPRYResult()> step;
        OSPRYResult status;
        audio::Code state;
    } steps[] = {
        {"start", [&] { return tell(command::start); }, OSPRY_ERR_NOT_READY, state::ready},
        {"reset", [&] { return tell(command::reset); }, OSPRY_OK, state::ready},
        {"configure", [&] { return configure(blob); }, OSPRY_OK, state::configured},
        {"too long", [&] { return configure(Bytes(40961)); }, OSPRY_ERR_NO_RESOURCES,
         state::configured},
        {"in place", [&] { return tell(command::configure); }, OSPRY_OK, state::configured},
        {"start", [&] { return tell(command::start); }, OSPRY_OK, state::running},
        {"start again", [&] { return tell(command::start); }, OSPRY_OK, state::running},
        {"while it runs", [&] { return configure(blob); }, OSPRY_ERR_BUSY, state::running},
        {"reset", [&] { return tell(command::reset); }, OSPRY_OK, state::configured},
        {"refused", [&] { return configure(wrong_magic); }, OSPRY_ERR_NO_RESOURCES, state::ready},
        {"start", [&] { return tell(command::start); }, OSPRY_ERR_NOT_READY, state::ready},
        {"configure", [&] { return configure(blob); }, OSPRY_OK, state::configured},
        {"unknown", [&] { return tell(38); }, OSPRY_ERR_UNSUPPORTED, state::configured},
    };
    for (const auto& [what, step, status, after] : steps) {
        EXPECT_EQ(step(), status) << what;
        EXPECT_EQ(property(kPropertyState), after) << what;
    }
    EXPECT_EQ(hub.shared_command(sound.voice_service, command::ping, pack(1, 2, 3), 4).reply,
              pack(1));
    EXPECT_EQ(hub.set(sound.voice_service, 7, 0).status, OSPRY_ERR_NOT_WRITABLE);
    EXPECT_EQ(hub.set(sound.voice_service, 8, 0).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(hub.get(sound.voice_service, 21).status, OSPRY_ERR_UNSUPPORTED);
}

TEST_F(Voice, TheTestCommandTriggersAfterItsSeconds) {
    const auto test = [&](std::uint8_t which, std::uint8_t seconds) {
        return tell(command::test, pack(which, seconds));
    };
    EXPECT_EQ(test(1, 1), OSPRY_ERR_BAD_ARGUMENT);
    // The statuses are zero on success. A test after 0 seconds cancels the one that waits, else
    // the first would be reported after 1 s and make two below.
    ASSERT_TRUE(!test(0, 1) && !test(0, 0) && hub.pass(1'100'000));
    const double asked = now();
    ASSERT_TRUE(!test(0, 2) && hub.pass(5'000'000));
    const auto reports = take(sound.voice_service);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_NEAR(reports[0].time() / 1e6, asked + 2, 0.01);
}

TEST_F(Voice, EightWaitingPacketsStayWholeAndTheNinthIsCounted) {
    ASSERT_TRUE(sound.load_keyword(blob) && sound.start_listening());
    // Takes the registered function and its user data from the hub, so that the test can hand it
    // packets itself, with no capture running.
    audio::DataCallbackRegistration callback = unpack<audio::DataCallbackRegistration>(
        sound.get(audio::node::callback, audio::DataCallbackProperties::kRegistration).reply);
    // From the main loop, which the thread can't interrupt, and out of one buffer.
    const auto send = [&](std::uint32_t kind, std::vector<std::uint32_t> sizes) {
        // All packets are handed over before the thread can take one, and each overwrites the
        // buffer of the last, so the queue has to keep copies.
        return inside([&] {
                   Bytes buffer(1188);
                   for (const std::uint32_t size : sizes) {
                       std::ranges::copy(
                           pack(audio::AudioPacketHeader{.kind = kind, .length = 36 + size}),
                           buffer.begin());
                       callback.function(callback.userData, std::span(buffer).first(36 + size), 0,
                                         0);
                   }
               }) &&
               hub.pass(10'000);
    };
    // The sizes but one are powers of two, so the sum tells which arrived. Eight fit and give 2 +
    // 4 + ... + 256 without 16, or 494 bytes; the empty one isn't counted, which makes 7 packets.
    // The ninth is dropped and counted with its header of 36 bytes.
    ASSERT_TRUE(send(audio::AudioPacketHeader::data, {2, 4, 8, 0, 32, 64, 128, 256, 512}));
    EXPECT_EQ(property(kPropertyPacketCount), 7u);
    EXPECT_EQ(property(kPropertyByteCount), 510u - 16);
    EXPECT_EQ(property(kPropertyDroppedMessages), 1u);
    EXPECT_EQ(property(kPropertyDroppedBytes), 36u + 512);

    // A restart sets the count of bytes to zero but leaves the state at running.
    ASSERT_TRUE(send(audio::AudioPacketHeader::restart, {0}));
    EXPECT_EQ(property(kPropertyByteCount), 0u);
    EXPECT_EQ(property(kPropertyState), state::running);
}

/// Finds the event that it is told to in the next packet. Its record is the event's kind.
struct ScriptedEngine final : VemraZEPHVoiceTriggerEngine {
    void SetConfigurationBuffer(std::span<std::byte>) override {}
    OSPRYResult Initialize(OSPRYBytes) override { return OSPRY_OK; }
    std::uint32_t GetStateSize() const override { return 0; }
    OSPRYResult GetState(std::span<std::byte>, std::uint32_t&) const override { return OSPRY_OK; }
    OSPRYResult Reset() override { return OSPRY_OK; }
    OSPRYResult Process(std::span<const std::int16_t>, TriggerPlace&, TriggerEvent& event,
                        std::uint32_t& score) override {
        // Exchanged, so that an event or a delay is used for one packet only.
        event = std::exchange(next, kTriggerNone);
        _kor_delay_us(std::exchange(work, 0));
        score = 77;
        return OSPRY_OK;
    }
    OSPRYResult GetEvent(TriggerEvent event, const TriggerPlace&, OSPRYBytes& record) override {
        // The record is made from a member, which outlives the call as the argument wouldn't.
        record = OSPRY_bytes_of(asked = event);
        return OSPRY_OK;
    }
    std::uint32_t GetAutoShutoffInterval() const override { return 250; }

    TriggerEvent next = kTriggerNone, asked = kTriggerNone;
    std::uint64_t work = 0; ///< microseconds that the next packet takes
};
struct VoiceScripted : Voice {
    // Installed before SetUp() starts the hub. The engine is static, so it outlives the fixture.
    VoiceScripted() { VemraZEPHVoiceTriggerEngine::Install(engine); }
    static inline ScriptedEngine engine;
};

TEST_F(VoiceScripted, AnEarlyTriggerTimesOutUnlessAFinalOneOrTheEngineEndsIt) {
    // The cases share one hub, so the counts run on from case to case, and the two kinds of final
    // trigger, 197 and 198, share one. The V2 final or the engine's own timeout ends the wait, but
    // after the plain final 200 still comes. A second early trigger starts the wait again, so two
    // of them give one timeout.
    const struct {
        std::vector<TriggerEvent> events; ///< 100 ms apart
        std::string reports;              ///< type, count and record
    } cases[] = {
        {{kTriggerEarly}, "199:1:1 200:1:-1 "},
        {{kTriggerEarly, kTriggerFinalV2}, "199:2:1 198:1:3 "},
        {{kTriggerEarly, kTriggerTimeout}, "199:3:1 200:2:-1 "},
        {{kTriggerEarly, kTriggerFinal}, "199:4:1 197:2:2 200:3:-1 "},
        {{kTriggerEarly, kTriggerEarly}, "199:5:1 199:6:1 200:4:-1 "},
    };
    ASSERT_TRUE(sound.load_keyword(blob) && sound.start_listening() && capture());
    std::vector<Heard> reports;
    for (const auto& [events, expected] : cases) {
        for (const TriggerEvent event : events) {
            engine.next = event;
            ASSERT_TRUE(hub.pass(100'000));
        }
        ASSERT_TRUE(hub.pass(400'000));
        reports = take(sound.voice_service);
        std::string got;
        for (const Heard& each : reports)
            got += std::to_string(each.header.type) + ':' + std::to_string(each.header.value) +
                   ':' + std::to_string(unpack<int>(each.payload)) + ' ';
        ASSERT_EQ(got, expected);
    }
    // The time and the bytes count from the last early trigger.
    EXPECT_NEAR(reports[2].time() - reports[1].time(), 250'000, 2000);
    // The two waits after the trigger make 500 ms, at 32 bytes each; the trigger comes with a
    // packet some way into the first, for which 10 ms are taken off.
    EXPECT_NEAR(property(kPropertyBytesSinceEarlyTrigger), 32 * 490, 640);

    EXPECT_EQ(property(kPropertyLastScore), 77u);

    // The time runs out while the engine is finding the next one.
    for (const auto& [event, expected] :
         {std::pair{kTriggerFinalV2, std::vector{199, 198}}, {kTriggerEarly, {199, 199, 200}}}) {
        engine.next = kTriggerEarly;
        // With 240 of the 250 ms gone, 15 ms of work carry the engine past the end. What it finds
        // then still counts: a final trigger leaves no timeout, and another early one leaves just
        // the later timeout.
        ASSERT_TRUE(hub.pass(240'000));
        engine.next = event;
        engine.work = 15'000;
        ASSERT_TRUE(hub.pass(400'000));
        std::vector<int> got;
        for (const Heard& each : take(sound.voice_service))
            got.push_back(each.header.type);
        EXPECT_EQ(got, expected);
    }

    // After a reset the stream goes on, but the engine hears nothing of it.
    ASSERT_EQ(tell(command::reset), OSPRY_OK);
    engine.next = kTriggerEarly;
    ASSERT_TRUE(hub.pass(100'000));
    // Zero shows two things: the reset cleared the earlier 9, and the new trigger wasn't heard.
    // The timeouts stay, 4 from the cases and 1 from the loop above.
    EXPECT_EQ(property(kPropertyEarlyTriggerCount), 0u);
    EXPECT_EQ(property(kPropertyTimeoutCount), 5u);
}

} // namespace
