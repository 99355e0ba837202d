// The DSP's image, its loading, and the high-performance chain.

#include "alwayson/audio/dunvo/DunvoImage.h"
#include "alwayson/audio/dunvo/default_firmware.h"
#include "alwayson/audio/hardware/PMGRClkGenClock.h"
#include "alwayson/audio/hardware/VemraZEPHAudioPMGR.h"
#include "alwayson/audio/hardware/components.h"
#include "alwayson/audio/test/rig.h"
#include "kernel/memory/malloc.h"

#include <set>

namespace {

using namespace audio;
using namespace audio::AudioNodeStates;
constexpr Code hpai = node::high_performance_chain;

const Bytes default_image(v976aon_default_firmware().begin(), v976aon_default_firmware().end());
constexpr std::size_t table_at = 0xd220, footer_at = 54'144 - 32;

template <typename T>
Bytes patched(Bytes image, std::size_t offset, const T& value) {
    std::memcpy(&image.at(offset), &value, sizeof value);
    return image;
}

TEST_F(Audio, TheDspGetsItsRegistersThenItsMemoryThenItsStart) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> expected, written;
    for (std::size_t i = 0; i < 10; ++i) {
        const auto segment = unpack<DunvoSegmentRecord>(default_image, table_at + 32 * i);
        const auto word = [&](std::size_t at) {
            return unpack<std::uint32_t>(default_image, segment.offset + at);
        };
        for (std::size_t at = 0; at < segment.size; at += i % 9 ? 4 : 8)
            i % 9 ? expected.emplace_back(segment.address + at, word(at))
                  : expected.emplace_back(word(at), word(at + 4));
    }
    std::set<std::uint32_t> cleared;
    board.dsp.listener = [&](std::uint32_t offset, std::uint32_t value) {
        if (written.empty() && value == 0) cleared.insert(offset);
        if (!written.empty() || (offset == expected[0].first && value != 0))
            written.emplace_back(offset, value);
    };
    ASSERT_EQ(go(hpai, kStatePreWarm0), OSPRY_OK);
    EXPECT_FALSE(board.dsp.has_power());
    ASSERT_EQ(go(hpai, kStatePreWarm1), OSPRY_OK);
    EXPECT_TRUE(written == expected) << written.size() << " writes for " << expected.size();
    EXPECT_EQ(sound.get(node::dsp, DUNVOProperties::kRegisterImageHeap).word(), 0x1258u + 8);
    EXPECT_FALSE(board.dsp.is_streaming());
    // Both cores' memories and rows for four threads are cleared to their ends, and the ports'
    // requests are.
    EXPECT_THAT(cleared, testing::IsSupersetOf(
                             {0x7ffcu, 0x170ffcu, 0x80030u, 0x180358u, 0xe004ecu, 0xf00bfcu}));
    EXPECT_FALSE(cleared.contains(0x80034));
    ASSERT_TRUE(inside([] {
        for (const auto& [offset, word] : {std::pair(0x100, 0x10004u),
                                           {0x11c, 3},
                                           {0x120, 0},
                                           {0x230, 0x20},
                                           {0x348, 0x44},
                                           {0x37c, 0x10001}})
            EXPECT_EQ(gDev_DUNVOW_MISC.read(offset), word) << std::hex << offset;
    }));

    world.sound.add(
        0, 100, [](double) { return 0.5; }, 0b0010);
    for (const Code state : {kRunning, kStatePreWarm1, kPowered, kReady, kRunning, kReady}) {
        ASSERT_EQ(go(hpai, state), OSPRY_OK);
        ASSERT_TRUE(hub.pass(1000));
        const bool streams = state == kRunning || state == kPowered;
        ASSERT_EQ(board.dsp.fifo().size(), streams ? 60u : 0u) << std::hex << state;
        EXPECT_TRUE(!streams || (board.dsp.fifo()[5] == 0 && board.dsp.fifo()[6] == INT32_MAX / 2));
        EXPECT_EQ(board.dsp.word(0x100004), state == kReady ? 0u : 0x5214u);
    }
    EXPECT_EQ(board.audio_clocks.microphone_hertz(), 0);
    EXPECT_FALSE(board.audio_clocks.feeds_dsp());
    EXPECT_EQ(board.audio_power.state(AUD_PMGR_DEVICE_AUDIO_SHIM), 0u);
}

TEST_F(Audio, TheDspsOwnSwitchGivesItPowerAndItsProgram) {
    ASSERT_EQ(sound.set(node::dsp, AudioNodeProperties::kPreWarmed, 1).status, OSPRY_OK);
    EXPECT_EQ(board.dsp.word(0x100004), 0x5214u);
    ASSERT_EQ(sound.set(node::dsp, AudioNodeProperties::kPreWarmed, 0).status, OSPRY_OK);
    EXPECT_FALSE(board.dsp.has_power() || board.audio_clocks.feeds_dsp());
    ASSERT_EQ(go(hpai, kRunning), OSPRY_OK);
    EXPECT_TRUE(board.dsp.is_streaming());
}

TEST_F(Audio, ABadImageLeavesTheDspOffAndAGoodOneThenWorks) {
    const auto field = [](std::size_t segment, std::size_t offset) {
        return table_at + 32 * segment + offset;
    };
    const std::pair<const char*, Bytes> cases[] = {
        {"version 2", patched(default_image, footer_at + 4, 2)},
        {"19 segments", patched(default_image, footer_at + 12, 19)},
        {"countless segments", patched(default_image, footer_at + 12, 0x10000000)},
        {"one segment", patched(default_image, footer_at + 12, 1)},
        {"table outside", patched(default_image, footer_at + 8, -16)},
        {"bytes outside", patched(default_image, field(3, 8), -4)},
        {"larger than its memory", patched(default_image, field(3, 16), 4)},
        {"beyond the window", patched(default_image, field(8, 0), 0xff8004)},
        {"address wraps", patched(default_image, field(8, 0), -4ll)},
        {"unaligned", patched(default_image, field(8, 0), 2)},
        {"no room for a footer", Bytes(28)},
    };
    for (const auto& [what, image] : cases) {
        ASSERT_TRUE(sound.load_dsp_image(image));
        EXPECT_EQ(go(hpai, kRunning), OSPRY_ERR_BAD_MEDIA) << what;
        EXPECT_EQ(state_of(hpai), kStatePreWarm0) << what;
        EXPECT_FALSE(board.dsp.has_power() || board.audio_clocks.feeds_dsp()) << what;
    }
    ASSERT_TRUE(sound.load_dsp_image(default_image));
    ASSERT_EQ(go(hpai, kRunning), OSPRY_OK);
    EXPECT_TRUE(board.dsp.is_streaming());
    ASSERT_EQ(go(hpai, kReady), OSPRY_OK);
    EXPECT_FALSE(board.dsp.has_power());

    // Register images of another size need a release first.
    ASSERT_TRUE(sound.set(node::firmware, 200, patched(default_image, field(0, 12), 16)));
    EXPECT_EQ(go(hpai, kRunning), OSPRY_ERR_BAD_MEDIA);
    ASSERT_TRUE(sound.set(node::dsp, DUNVOProperties::kReleaseRegisterImages, 1));
    EXPECT_EQ(go(hpai, kRunning), OSPRY_OK);
}

TEST_F(Audio, TheHostReachesImageAndWindowInsideTheirBounds) {
    constexpr OSPRYResult bad = OSPRY_ERR_BAD_ARGUMENT;
    const auto at = [](std::uint64_t address) { return pack(address); };
    EXPECT_EQ(sound.read_registers(node::firmware, pack(54'140), 4).status, OSPRY_OK);
    for (const int address : {54'144, -4})
        EXPECT_EQ(sound.read_registers(node::firmware, pack(address), 4).status, bad) << address;
    EXPECT_EQ(sound.load_dsp_image(Bytes(65'537)).status, OSPRY_ERR_OVERRUN);
    EXPECT_EQ(sound.read_registers(node::dsp, at(0), 4).status, OSPRY_ERR_NO_POWER);

    // Without a footer all is memory.
    ASSERT_TRUE(sound.load_dsp_image(pack(5, 6, Bytes(32), std::uint8_t{9})));
    EXPECT_EQ(sound.get(node::firmware, FirmwareAssetProperties::kChecksum).word(), 3u);
    ASSERT_TRUE(sound.write_registers(node::firmware, pack(8), pack(7)));
    ASSERT_EQ(go(hpai, kStatePreWarm1), OSPRY_OK);
    EXPECT_EQ(sound.read_registers(node::dsp, at(0), 44).reply, pack(5, 6, 7, Bytes(32)));

    ASSERT_TRUE(sound.write_registers(node::dsp, at(0xfffff8), pack(1, 2)));
    EXPECT_EQ(board.dsp.word(0xfffffc), 2u);
    for (const Bytes& address : {at(0xfffffc), at(0xfffffffc), at(2), pack(0)})
        EXPECT_EQ(sound.write_registers(node::dsp, address, pack(1, 2)).status, bad);
}

TEST_F(Audio, DamagedImagesLoadOrAreRefusedAndLeakNothing) {
    const auto heap = [&] {
        std::size_t free = 0;
        EXPECT_TRUE(sound.load_dsp_image(default_image));
        inside([&] { free = KOR_heap_free(); });
        return free;
    };
    const std::size_t before = heap();
    std::mt19937 random(5);
    for (int i = 0; i < 40; ++i) {
        Bytes image = patched(default_image, 0x20, std::array<Code, 2>{code("diuu"), 4});
        for (int damage = 0; damage < 2; ++damage) {
            const std::size_t offset =
                random() % 2 ? table_at + random() % 88 * 4 : random() % 20 * 4;
            image = patched(image, offset, std::uint32_t(random() >> random() % 32));
        }
        ASSERT_TRUE(sound.load_dsp_image(image));
        EXPECT_THAT(go(hpai, kRunning), testing::AnyOf(OSPRY_OK, OSPRY_ERR_BAD_MEDIA));
        ASSERT_EQ(go(hpai, kReady), OSPRY_OK);
    }
    EXPECT_EQ(heap(), before);
}

TEST(AudioDspImage, MetadataAreReadInsideTheImage) {
    const auto with = [](std::uint32_t name, std::uint32_t tags_size) {
        const std::uint32_t record[] = {code("diuu"), 4, name, 0, 77, 0, 0, 0, 0x100, tags_size};
        const std::uint32_t tags[] = {1, 4, 0, code("DSRL"), 1, 3};
        return patched(patched(patched(default_image, 0xc0, record), 0x100, tags), 0x1254, "name");
    };
    const auto read = [](const Bytes& bytes) {
        DunvoImage image;
        EXPECT_EQ(image.open(bytes), KOR_ST_OK);
        const auto found = image.metadata();
        return std::tuple(found->names[0].size(), found->build, found->flag.value_or(0));
    };
    // The name runs up to the end of its segment.
    EXPECT_EQ(read(with(0x1254, 21)), std::tuple(4u, 77u, 3));
    EXPECT_EQ(read(with(0x1258, 20)), std::tuple(0u, 77u, 0));
    EXPECT_EQ(read(with(~0u, ~0u)), std::tuple(0u, 77u, 0));
}

TEST_F(Audio, TheDspsClockAndFifoSetTheirFields) {
    ASSERT_TRUE(inside([&] {
        PMGRClkGenClock* clock;
        ASSERT_EQ(PMGRClkGenClock::getInstance(0x40004, clock), OSPRY_OK);
        EXPECT_EQ(clock->setSource(clock_source::audio_pll, 12'000'000), OSPRY_ERR_BAD_ARGUMENT);
        EXPECT_EQ(clock->enable(false), OSPRY_ERR_INTERNAL);
        EXPECT_TRUE(!clock->setSource(clock_source::fast_pll, 100'000'000) && !clock->enable(true));
        EXPECT_EQ(board.audio_clocks.generator[0x40004], 0x83000000u);
        EXPECT_EQ(clock->setSource(clock_source::fast_pll, 288'000'000), OSPRY_ERR_BUSY);

        VemraZEPHAudioDunvoFIFOComponent fifo(gDev_DUNVOW_MISC, true, 13, zeph::board::line(0x35));
        EXPECT_TRUE(!fifo.configure(5) && !fifo.enable(true) &&
                    !fifo.enableInterrupts(true, 0b011));
        EXPECT_EQ(gDev_DUNVOW_MISC.read(0x37c), 0x44u << 16);
        EXPECT_EQ(gDev_DUNVOW_MISC.read(0x2a0), 0b101000u);
        gDev_DUNVOW_MISC.write(0x26c, 0b010000);
        EXPECT_EQ(fifo.getInterruptStatus(), 4u);
        EXPECT_FALSE(fifo.isInterruptPending());
        fifo.enableInterrupts(false, 0b011);
        EXPECT_EQ(VemraZEPHAudioDunvoFIFOComponent(gDev_DUNVOW_MISC, false, 14, 0).configure(1),
                  OSPRY_ERR_UNSUPPORTED);
    }));
}

TEST_F(Audio, ADomainHasPowerUntilItsLastUserLeaves) {
    const struct {
        bool on;
        OSPRYResult status;
        bool powered;
    } steps[] = {{false, OSPRY_ERR_INTERNAL, false},
                 {true, OSPRY_OK, true},
                 {true, OSPRY_OK, true},
                 {false, OSPRY_OK, true},
                 {false, OSPRY_OK, false}};
    for (const auto& step : steps) {
        ASSERT_TRUE(
            inside([&] { EXPECT_EQ(PMGR::enable(AUD_PMGR_DEVICE_DUNVO, step.on), step.status); }));
        EXPECT_EQ(board.dsp.has_power(), step.powered);
    }
}

TEST_F(Audio, TheFifosInterruptTellsTheWantedEventsAndClearsAll) {
    using Fifo = VemraZEPHAudioDunvoFIFOComponent;
    static Fifo fifo(gDev_DUNVOW_MISC, false, 0, regs::misc::fifo_interrupt_line);
    static std::vector<std::uint32_t> told;
    told.reserve(8);
    ASSERT_EQ(go(hpai, kRunning), OSPRY_OK);
    ASSERT_TRUE(inside([] {
        Fifo::CallBackConfig config{[](void*, std::uint32_t events) { told.push_back(events); },
                                    nullptr, 0b110};
        EXPECT_EQ(fifo.registerIntCallBack(true, &config), OSPRY_ERR_BAD_ARGUMENT);
        config.context = &told;
        EXPECT_TRUE(!fifo.registerIntCallBack(true, &config) &&
                    !fifo.enableInterrupts(true, 0b010));
    }));
    const auto raise = [&](std::uint32_t bits) {
        board.dsp.raise_fifo_events(bits);
        std::uint32_t left = ~0u;
        EXPECT_TRUE(hub.pass(1000) && inside([&] { left = fifo.getInterruptStatus(); }));
        return left;
    };
    // In this variant the register has the events 2 and 4 the other way round.
    EXPECT_EQ(raise(0b011), 0b101u);
    EXPECT_THAT(told, testing::IsEmpty());
    EXPECT_EQ(raise(0b100), 0u);
    EXPECT_THAT(told, testing::ElementsAre(0b110));

    ASSERT_TRUE(inside([] { fifo.enableInterrupts(false, 0b010); }));
    EXPECT_EQ(raise(0b100), 0b010u);
    ASSERT_TRUE(inside([] { EXPECT_EQ(fifo.enableInterrupts(true, 0b010), OSPRY_OK); }) &&
                hub.pass(1000));
    EXPECT_THAT(told, testing::ElementsAre(0b110, 0b010));
}

} // namespace
