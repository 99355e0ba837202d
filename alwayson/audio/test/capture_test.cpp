// From the air to the host: the low-power chain, through the host's driver.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/services/OSPRYWakeHint.h"
#include "alwayson/audio/capture/VemraZEPHAudioChannelExtractor.h"
#include "alwayson/audio/data_callback.h"
#include "alwayson/audio/hardware/devices.h"
#include "alwayson/audio/test/rig.h"

#include <complex>

namespace {

using namespace audio;
using namespace audio::AudioNodeStates;
using namespace audio::AudioNodeProperties;
using AudioBits = AudioRig<Detail::bits>;
using Samples = std::vector<std::int16_t>;

/// Joins live blocks, which have to follow each other without a gap.
Samples joined(const std::vector<AudioBlock>& blocks) {
    Samples all;
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const AudioBlock& block = blocks[i];
        all.insert(all.end(), block.samples.begin(), block.samples.end());
        if (i == 0) continue;
        EXPECT_EQ(block.packet->sequence, blocks[i - 1].packet->sequence + 1);
        // Positions count bytes, and the step is the size of the later block, so a position marks
        // the end of its block.
        EXPECT_EQ(block.prefix.position, blocks[i - 1].prefix.position + 2 * block.samples.size());
    }
    return all;
}

struct Fit {
    double peak, noise, worst; ///< the tone's; of the rest, the deviation and the largest
};
/// Over whole hundredths of a second, so for multiples of 100 Hz.
Fit fit(const Samples& samples, std::size_t channels, std::size_t channel, double hertz) {
    // At 16 kHz, 160 frames hold five whole cycles of 500 Hz, so neither an offset nor a tone at
    // another multiple of 100 Hz leaks into the sum.
    const std::size_t frames = samples.size() / channels / 160 * 160;
    const auto phase = [&](std::size_t i) { return std::polar(1.0, 2 * M_PI * hertz * i / 16000); };
    // Multiplying by the conjugate phase finds amplitude and phase together, so the tone may start
    // anywhere in its cycle. The factor 2 / frames turns the sum into the peak. With fewer than
    // 160 frames nothing is summed and all three figures are 0.
    std::complex<double> tone;
    for (std::size_t i = 0; i < frames; ++i)
        tone += 2.0 / frames * samples[i * channels + channel] * std::conj(phase(i));
    Fit found{std::abs(tone), 0, 0};
    for (std::size_t i = 0; i < frames; ++i) {
        const double rest = samples[i * channels + channel] - (tone * phase(i)).real();
        found.noise += rest * rest / frames;
        found.worst = std::max(found.worst, std::abs(rest));
    }
    found.noise = std::sqrt(found.noise);
    return found;
}

double frame_rate(const std::vector<AudioBlock>& blocks) {
    const AudioReportPrefix &first = blocks.front().prefix, &last = blocks.back().prefix;
    // Eight bytes make a frame of four 16-bit channels, so this doesn't suit other formats. It
    // needs two blocks with different times: 64,000 bytes over 500,000 µs are 8000 frames, or
    // 16,000 a second.
    return (last.position - first.position) / 8 * 1e6 / (last.timeStamp - first.timeStamp);
}

TEST_F(AudioBits, AToneArrivesCleanFromTheFirstFrameOn) {
    world.sound.tone(0, 100, 1000, 0.5);
    ASSERT_TRUE(capture() && hub.pass(500'000));
    const auto got = blocks();
    EXPECT_NEAR(frame_rate(got), 16000, 3);
    for (std::size_t channel = 0; channel < 4; ++channel) {
        const Fit tone = fit(joined(got), 4, channel, 1000);
        // Half of full scale is 0.5 × 32768 = 16384. To reach 70 dB, the noise has to stay below
        // 16384 / √2 / 3162, about 3.7.
        EXPECT_NEAR(tone.peak, 16384, 30);
        EXPECT_GT(20 * std::log10(tone.peak / M_SQRT2 / tone.noise), 70);
        EXPECT_LT(tone.worst, 10); // the thump is thousands
    }

    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 2'400'000);
    // Going back to kReady has to release the clocks, the pin and the power domains, of which 29
    // is ZEPH_PMGR_DEVICE_PDMC_LPD.
    ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0);
    EXPECT_FALSE(board.audio_clocks.feeds_controller());
    EXPECT_EQ(board.pins[0].function(28), 0u);
    for (const std::uint32_t domain : {29, 81})
        EXPECT_EQ(board.power.state(domain), 0u);
    EXPECT_EQ(sound.get(node::low_power_pdm, PDMProperties::kDecimatorStatus).word(), 0u);
}

TEST_F(AudioBits, TheRateFollowsDividerAndFactorsAndALoudSoundSaturates) {
    world.sound.tone(0, 100, 1000, 1.3);
    // 768 kHz would need twice 24 MHz divided by 62.5. The divisor is a whole number, 63, which
    // gives 761,905 Hz, and the factors 8 × 3 × 2 = 48 bring that down to 15,873 frames a second.
    ASSERT_TRUE(capture({768'000, {8, 3, 2}}) && hub.pass(1'000'000));
    const auto got = blocks();
    EXPECT_NEAR(frame_rate(got), 15873, 2);
    EXPECT_GE(std::ranges::max(joined(got)), 32700);
    ASSERT_EQ(go(node::low_power_chain, kPowered), OSPRY_OK);
    // 0x80 is saturation(1), 0x40 << 1: the second stage clipped, and no stage reports an overflow
    // or underflow.
    EXPECT_EQ(sound.get(node::low_power_pdm, PDMProperties::kDecimatorStatus).word(), 0x80u);
}

/// The model forgives a wrong order and ignores some settings; the hardware wouldn't.
TEST_F(Audio, TheMicrophonesClocksAreSwitchedInOrderAndTheControllerIsSetUp) {
    std::ostringstream writes;
    auto& generator = board.audio_clocks.generator;
    // Wraps the model's own handler, which still has to run if the clocks are to respond. The word
    // is noted before that, so the record shows it ahead of any change the model makes.
    generator.written = [&, model = generator.written](std::uint64_t offset) {
        if (offset != regs::clocks::dsp)
            writes << std::hex << offset - 0x40000 << '=' << generator[offset] << ' ';
        model(offset);
    };
    const auto switched = [&](Code chain, Code state) {
        writes.str("");
        EXPECT_EQ(go(chain, state), OSPRY_OK);
        return writes.str();
    };
    auto config = chip::hub::pdm_configuration({768'000, {8, 3, 2}});
    // One option in each of two decimators, so that the words 1 and 0x10 expected below show which
    // decimator and which bit each of them reaches.
    config.firstOption[1] = config.secondOption[2] = 1;
    ASSERT_TRUE(sound.set(node::low_power_pdm, PDMProperties::kLowPowerConfig, config));
    // Each entry is an offset and the word written there. The reference at 28 and the second
    // divider at 31c, its enable with 0x3f = 63, come before the gates they feed. The gates carry
    // the enable and a select of 2, kPDM1DIVN.
    EXPECT_EQ(switched(node::low_power_chain, kPowered),
              "28=81101000 320=0 31c=8003f 330=82000000 350=82000000 338=82000000 "
              "32c=82000000 32c=82000000 2c=80000000 2c=80000000 ");
    ASSERT_TRUE(inside([] {
        const RegisterBlock &controller = gDev_ZEPH_GP_PDMC_LPD_wrap,
                            *decimators = gDev_DECIMATOR_REGS;
        // In kPowered the controller is set up but halted: 0xf2 is four decimators from bit 4 and
        // the halt command. 0x1000 is a packing of 2, four less the two bytes of a sample.
        // 0x83202f holds the ratio 48 less 1 in its low ten bits, then the factors 8, 3 and 2 in
        // six bits each.
        const std::tuple<const RegisterBlock*, std::uint32_t, std::uint32_t> settings[] = {
            {&gDev_ZEPH_GLOBAL, 0x304, 0x2100},
            {&controller, 0x08, 0x1000},
            {&controller, 0x0c, 2},
            {&controller, 0x10, 0xf2},
            {&controller, 0x14, 0x40000},
            {&controller, 0x20, 0x38},
            {&controller, 0x80, 0x22},
            {&controller, 0x84, 57 << 16 | 4},
            {decimators + 1, 0x08, 1},
            {decimators + 2, 0x08, 0x10},
            {decimators + 3, 0x14, 0x83202f}};
        for (const auto& [block, offset, word] : settings)
            EXPECT_EQ(block->read(offset), word) << std::hex << offset;
    }));
    // The way down starts at the consumers: controller and gates lose their enable but keep their
    // select, and only then do the divider and the reference stop.
    EXPECT_EQ(switched(node::low_power_chain, kReady),
              "2c=0 32c=82000000 32c=2000000 330=2000000 350=2000000 338=2000000 31c=0 "
              "28=1101000 2c=0 ");

    // The other chain needs only the clock at the pins.
    EXPECT_EQ(switched(node::high_performance_chain, kRunning),
              "24=82101000 314=0 310=80014 330=80000000 34c=80000000 350=80000000 338=80000000 ");
    // This chain ran on the first divider, whose 0x14 = 20 makes 2.4 MHz of twice 24 MHz. Its
    // gates fall to a plain 0 because their select, kPDM0DIVN, is 0.
    EXPECT_EQ(switched(node::high_performance_chain, kReady),
              "330=0 34c=0 350=0 338=0 310=0 24=2101000 ");
}

TEST_F(Audio, WithoutSettleTimesTheThumpComesThroughAndAnUnreadFifoOverflows) {
    auto config = chip::hub::pdm_configuration();
    // The settling time is what keeps the start-up thump out of the stream. With none, peaks above
    // 5000 are expected where the first test allows a deviation of less than 10.
    config.settleTimeCount = 0;
    ASSERT_TRUE(sound.set(node::low_power_pdm, PDMProperties::kLowPowerConfig, config));
    ASSERT_EQ(go(node::low_power_chain, kRunning), OSPRY_OK);
    ASSERT_TRUE(hub.pass(50'000));
    EXPECT_GT(std::ranges::max(joined(blocks())), 5000);

    ASSERT_TRUE(sound.set(node::mailbox, MailboxProperties::kLargestPayload, 8) &&
                hub.pass(100'000));
    ASSERT_EQ(go(node::low_power_chain, kPowered), OSPRY_OK);
    // 0x10 is overflow(2), 1 << 2 * 2: the third stage ran over once the mailbox was limited to 8
    // bytes.
    EXPECT_EQ(sound.get(node::low_power_pdm, PDMProperties::kDecimatorStatus).word(), 0x10u);
}

TEST_F(Audio, TheMeterFollowsTheFormatInBothModes) {
    world.sound.tone(0, 100, 1000, 0.5, 0b1011);
    world.sound.tone(0, 100, 1000, 0.25, 0b0100);
    const auto levels = [&] {
        return unpack<std::array<float, 4>>(sound.get(node::meter, RMSProperties::kLevels).reply);
    };
    const auto near = [](std::vector<float> wanted) {
        return testing::Pointwise(testing::FloatNear(0.5), wanted);
    };
    ASSERT_TRUE(capture() && hub.pass(100'000));
    // The meter isn't switched on yet, and counts bytes as dropped: 2560 are 320 frames of 8
    // bytes, or 20 ms.
    EXPECT_EQ(sound.get(node::meter, kDroppedBytes).word(), 2560u);
    ASSERT_TRUE(sound.set(node::meter, kPreWarmed, 1) && sound.set(node::meter, kIORunning, 1));
    ASSERT_TRUE(hub.pass(1'000'000));
    // The average is exponential with a time constant of one second, so after one second it has
    // covered 1 - 1/e of the way, about 25 of 39.5. After ten, what remains is too small to see.
    // Half the amplitude gives a quarter of the level, 9.9.
    EXPECT_NEAR(levels()[0], 39.5 * (1 - std::exp(-1)), 0.5);
    ASSERT_TRUE(hub.pass(9'000'000));
    EXPECT_THAT(levels(), near({39.5, 39.5, 9.9, 39.5}));

    // The chain has to stop first, as the enabled channels can't change while it runs. Levels go
    // by place in the stream, not by microphone: without microphone 0, the quiet microphone 2
    // moves to the second place and the fourth reads 0.
    ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
    ASSERT_TRUE(sound.select_channels({.enabledChannels = 0b1110}) && capture());
    EXPECT_EQ(sound.get(node::low_power_pdm, PDMProperties::kChannels).word(), 3u);
    for (const auto& [block_mode, length] : {std::pair(1, 100), {0, 800}}) {
        // Cleared each time, so that the levels left by the previous mode can't pass for those of
        // the next.
        ASSERT_TRUE(sound.set(node::meter, RMSProperties::kLevels, std::array<float, 4>{}));
        ASSERT_TRUE(sound.set(node::meter, RMSProperties::kBlockMode, block_mode));
        ASSERT_TRUE(sound.set(node::meter, RMSProperties::kAveragingLength, length));
        ASSERT_TRUE(hub.pass(400'000));
        EXPECT_THAT(levels(), near({39.5, 9.9, 39.5, 0})) << block_mode;
    }
}

/// Each microphone has a tone of its own.
struct AudioChannels : Audio {
    // 500, 1200, 1900 and 2600 Hz are all multiples of 100 Hz, as fit() needs, and differ so that
    // a swapped or leaking channel shows up in the peak or the rest.
    static double hertz(unsigned microphone) { return 500 + 700 * microphone; }
    void SetUp() override {
        Audio::SetUp();
        for (unsigned microphone = 0; microphone < 4; ++microphone)
            world.sound.tone(0, 1000, hertz(microphone), 0.25, 1 << microphone);
        // In the voice trigger's place.
        const auto keep = [](void* self, OSPRYBytes packet, std::uint64_t, std::uint64_t) {
            static_cast<AudioChannels*>(self)->flags.push_back(
                unpack<AudioPacketHeader>(packet).flags);
            for (std::size_t at = sizeof(AudioPacketHeader); at < packet.size(); at += 2)
                static_cast<AudioChannels*>(self)->called.push_back(
                    unpack<std::int16_t>(packet, at));
        };
        const DataCallbackRegistration registration{keep, this};
        ASSERT_TRUE(inside([&] {
            OSPRY_service_set_property(OSPRY_services::audio->record,
                                       ControllerProperties::kDataCallback, &registration,
                                       sizeof registration, OSPRY_services::voice_trigger);
        }));
    }
    static void expect_tones(const Samples& samples, unsigned mask) {
        EXPECT_EQ(samples.empty(), mask == 0);
        // place counts just the microphones in the mask. With 0b1010 the stream has two channels,
        // microphone 1 in place 0 and microphone 3 in place 1.
        for (unsigned microphone = 0, place = 0; microphone < 4; ++microphone) {
            if (!(mask >> microphone & 1)) continue;
            const Fit tone = fit(samples, std::popcount(mask), place++, hertz(microphone));
            EXPECT_NEAR(tone.peak, 8192, 10) << microphone;
            EXPECT_LT(tone.worst, 3) << microphone;
        }
    }
    Samples history() {
        EXPECT_TRUE(hub.sleep() && hub.wake());
        const auto got = blocks();
        const auto found = std::ranges::find_if(got, [](const auto& each) { return !each.packet; });
        // The history is the block without a packet. If none came, the single -1 makes the result
        // differ from an empty history, so expect_tones() fails even for an empty mask.
        return found == got.end() ? Samples{-1} : found->samples;
    }
    Samples called;
    std::vector<std::uint32_t> flags; ///< of each packet
};

TEST_F(AudioChannels, EveryMaskDeliversItsMicrophones) {
    // The flipped bits make the stream, callback and history masks differ. For mask 0b0011 and
    // active 0b0101, the callback asks for 0b1010 and gets nothing, while the history asks for
    // 0b0011 and keeps microphone 0 alone.
    for (unsigned mask = 0; mask < 16; ++mask)
        for (const unsigned active : {0xfu, mask, mask ^ 0b0110}) {
            if (active == 0) continue;
            SCOPED_TRACE(testing::Message() << "active " << active << " mask " << mask);
            called.clear();
            ASSERT_TRUE(sound.select_channels({0xf, active, mask ^ 0b1001, mask}));
            ASSERT_TRUE(capture() && hub.pass(90'000));
            expect_tones(joined(blocks()), active);
            expect_tones(called, active & (mask ^ 0b1001));
            expect_tones(history(), active & mask);
            EXPECT_EQ(sound.get(node::input, IOHandlerProperties::kSupportsHistoricalData).word(),
                      (active & mask) != 0);
            ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
            // Discards whatever is still queued, which would otherwise break the sequence that
            // joined() checks in the next round.
            blocks();
        }
}

TEST_F(AudioChannels, TheCallbackGetsTheTopOfLongSamplesAndHearsOfAChangeOfChannels) {
    auto config = chip::hub::pdm_configuration();
    config.fifoWord = 3;
    ASSERT_TRUE(sound.set(node::low_power_pdm, PDMProperties::kLowPowerConfig, config));
    // Samples are three bytes long here, but expect_tones() still wants a peak of 8192, which
    // holds if the callback is given the upper two bytes.
    ASSERT_TRUE(sound.set(node::low_power_pdm, kDownstreamFormatProperty,
                          StreamDescription{.bytesPerSample = 3}));
    ASSERT_TRUE(sound.select_channels({.enabledChannels = 0b1110, .callbackChannels = 0b0010}));
    ASSERT_EQ(go(node::low_power_chain, kRunning), OSPRY_OK);
    ASSERT_TRUE(hub.pass(90'000));
    // Emptied on reading, so that what follows the change of channels is judged by itself.
    expect_tones(std::exchange(called, {}), 0b0010);
    EXPECT_THAT(std::exchange(flags, {}), testing::Each(0));

    ASSERT_TRUE(sound.select_channels({.enabledChannels = 0b1110, .callbackChannels = 0b1000}));
    ASSERT_TRUE(hub.pass(60'000));
    expect_tones(called, 0b1000);
    // 60 ms bring three packets of 20 ms, and just the first after the change is marked.
    EXPECT_THAT(flags, testing::ElementsAre(AudioPacketHeader::discontinuity, 0, 0));
}

TEST_F(AudioChannels, TheHistoryWrapsInWholeFrames) {
    ASSERT_TRUE(sound.select_channels({.historyChannels = 0b1101}));
    ASSERT_TRUE(capture() && hub.pass(3'000'000));
    EXPECT_EQ(sound.select_channels({.enabledChannels = 1}).status, OSPRY_ERR_BUSY);
    const Samples kept = history();
    // Three channels make frames of 6 bytes, so 255,996 of the 256,000 bytes are used. That is
    // 42,666 frames or about 2.7 seconds, which the 3 seconds of capture overrun. The fit then
    // shows that the seam is in order.
    EXPECT_EQ(2 * kept.size(), 256'000u / 6 * 6);
    expect_tones(kept, 0b1101);
}

TEST_F(Audio, TicksKeepStepWithTheAccelerometerWithoutLosingFrames) {
    for (const std::uint32_t interval : {10'000, 40'000, 0}) {
        ASSERT_TRUE(hub.set("accel", zeph::property::interval, interval));
        ASSERT_TRUE(capture());
        const auto ticks = [this] { return sound.get(node::input, kEventCount).word(); };
        const std::uint32_t before = ticks();
        ASSERT_TRUE(hub.pass(400'000));
        // 20 ticks in 400 ms are one every 20 ms, whichever interval the accelerometer is given.
        EXPECT_NEAR(ticks() - before, 20, 1) << interval;
        EXPECT_NEAR(frame_rate(blocks()), 16000, 5) << interval;
    }
    ASSERT_EQ(go(node::low_power_chain, kReady), OSPRY_OK);
    EXPECT_EQ(sound.get(node::low_power_pdm, PDMProperties::kDecimatorStatus).word(), 0u);
}

TEST_F(Audio, AnAccelerometerThatFallsSilentDoesNotSilenceTheMicrophones) {
    ASSERT_TRUE(hub.set("accel", zeph::property::interval, 10'000) && capture() &&
                hub.pass(200'000));
    board.inertial->freeze();
    ASSERT_TRUE(hub.pass(100'000));
    // Drops the blocks from around the moment the accelerometer froze, so the rate is measured on
    // what comes after.
    blocks();
    ASSERT_TRUE(hub.pass(1'000'000));
    EXPECT_NEAR(frame_rate(blocks()), 16000, 5);
}

TEST_F(Audio, AWakeHintStartsCaptureAndWakesTheHost) {
    using namespace IOHandlerProperties;
    EXPECT_EQ(sound.set(node::input, kListenOnGesture, 1).status, OSPRY_ERR_UNSUPPORTED);
    ASSERT_TRUE(sound.set(node::input, kSupportsListeningOnGestureProp, 1));
    ASSERT_TRUE(sound.set(node::input, kListenOnGesture, 1));

    // Without a configuration the microphones don't come up, and nothing stays half on.
    ASSERT_TRUE(inside(OSPRY_wakehint_send));
    // The hint itself succeeds, so the failed start shows in the state and in the absence of
    // reports.
    EXPECT_EQ(state_of(node::input), kReady);
    EXPECT_TRUE(take(sound.audio_service).empty());

    ASSERT_TRUE(sound.configure_microphones() && hub.sleep());
    ASSERT_TRUE(inside(OSPRY_wakehint_send) && hub.pass(1000));
    ASSERT_EQ(hub.wake_requests().size(), 1u);
    EXPECT_EQ(hub.wake_requests()[0].value, zeph::wake::audio_hint);
    EXPECT_TRUE(board.pdm.is_running());
    ASSERT_TRUE(hub.wake());
    const auto reports = take(sound.audio_service);
    const auto marker = std::ranges::find(reports, wake_hint_report,
                                          [](const Heard& each) { return each.header.type; });
    ASSERT_NE(marker, reports.end());
    EXPECT_EQ(marker->payload, pack(AudioPacketHeader{node::input, AudioPacketHeader::wake_hint, 1,
                                                      0, marker->time()}));

    // Another hint doesn't interrupt the stream.
    ASSERT_TRUE(hub.pass(100'000));
    const std::uint32_t read = sound.get(node::low_power_pdm, kBytesRead).word();
    ASSERT_TRUE(hub.pass(10'000) && inside(OSPRY_wakehint_send) && hub.pass(90'000));
    // 100 ms of four 16-bit channels are 1600 frames of 8 bytes, 12,800 bytes. The margin of 16 is
    // two frames, so a restart in the middle would be noticed.
    EXPECT_NEAR(sound.get(node::low_power_pdm, kBytesRead).word() - read, 12800, 16);
    ASSERT_TRUE(sound.set(node::input, kIORunning, 0) && sound.set(node::input, kPreWarmed, 0));
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0);
}

/// The host clears the two switches after the hint, whatever the chain did before.
TEST_F(Audio, AWakeHintLeavesAChainAsItWas) {
    using namespace IOHandlerProperties;
    ASSERT_TRUE(sound.set(node::input, kSupportsListeningOnGestureProp, 1));
    ASSERT_TRUE(sound.set(node::input, kListenOnGesture, 1));
    ASSERT_TRUE(capture() && hub.sleep());
    ASSERT_TRUE(inside([] { OSPRY_wakehint_send(); }) && hub.pass(100'000));
    EXPECT_EQ(hub.endpoint(hub.find(sound.audio_service)->endpoint).store.used(), 0u)
        << "it still sleeps";
    ASSERT_TRUE(hub.wake());
    EXPECT_TRUE(sound.set(node::input, kIORunning, 0));
    EXPECT_TRUE(sound.set(node::input, AudioNodeProperties::kPreWarmed, 0));
    // Stopping and starting on the host's own request still has to work after the switches were
    // cleared.
    for (const Code state : {AudioNodeStates::kReady, AudioNodeStates::kRunning})
        EXPECT_EQ(go(node::low_power_chain, state), OSPRY_OK);
    take(sound.audio_service); // the hint's own report is among them
    ASSERT_TRUE(hub.pass(300'000));
    EXPECT_GT(blocks().size(), 10u);
}

TEST_F(Audio, TheSwitchesLeaveARunningChainAlone) {
    constexpr std::uint32_t switches[] = {AudioNodeProperties::kPreWarmed, kIORunning};
    ASSERT_TRUE(capture());
    for (const std::uint32_t on : {1, 0}) {
        // Switched on as pre-warmed, then running, and off in the reverse order. Blocks have to
        // keep coming even after both are off, since the host itself asked for kRunning.
        for (const std::uint32_t i : {0, 1})
            EXPECT_TRUE(sound.set(node::input, switches[on ? i : 1 - i], on));
        take(sound.audio_service);
        ASSERT_TRUE(hub.pass(300'000));
        EXPECT_GT(blocks().size(), 10u) << on;
    }
    // The other way round: the host lets go while a switch is still set, and the microphones'
    // clock has to stop once both switches are clear.
    ASSERT_TRUE(sound.set(node::input, switches[0], 1));
    EXPECT_EQ(go(node::low_power_chain, AudioNodeStates::kReady), OSPRY_OK);
    EXPECT_TRUE(sound.set(node::input, switches[1], 0) && sound.set(node::input, switches[0], 0));
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0) << "off is off";
}

TEST(AudioExtractor, AgreesWithAPlainLoopAndStaysInsideItsBuffers) {
    // Up to four channels every mask is tried; with eight, steps of 37 pick seven masks from 1 to
    // 223. The frame counts include none at all and both neighbours of eight.
    for (const unsigned channels : {1, 2, 3, 4, 8})
        for (unsigned mask = 1; mask < 1u << channels; mask += channels == 8 ? 37 : 1)
            for (const unsigned frames : {0, 1, 7, 8, 9, 40}) {
                VemraZEPHAudioChannelExtractor extractor;
                ASSERT_EQ(extractor.init(2 * channels, 2 * std::popcount(mask), mask), OSPRY_OK);
                Bytes full(2 * channels * frames), compact, blanked(full.size());
                for (std::size_t i = 0; i < full.size(); ++i) {
                    // Runs from 1 to 251 and so is never 0, which sets every kept byte apart from
                    // the zeros that expand() puts in the channels left out.
                    full[i] = std::byte(i % 251 + 1);
                    // i / 2 is the sample and its remainder the channel: with three channels, byte
                    // 9 belongs to sample 4, channel 1.
                    if (mask >> i / 2 % channels & 1) compact.push_back(blanked[i] = full[i]);
                }
                // Filled with 9, so expand() has to write the zeros itself. Both buffers have
                // exactly the size that is needed.
                Bytes extracted(compact.size()), expanded(full.size(), std::byte{9});
                EXPECT_EQ(extractor.extract(full, extracted).consumed, full.size());
                EXPECT_EQ(extractor.expand(extracted, expanded).produced, full.size());
                EXPECT_EQ(extracted, compact);
                EXPECT_EQ(expanded, blanked);
            }
    // 18 bytes would be a frame of nine 16-bit channels, one more than the largest frame above.
    EXPECT_EQ(VemraZEPHAudioChannelExtractor().init(18, 2, 1), OSPRY_ERR_BAD_ARGUMENT);
}

} // namespace
