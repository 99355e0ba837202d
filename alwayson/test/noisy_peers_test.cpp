// A camera, chips and a trace ring that say anything. The sanitizers judge, and the hub goes on.

#include "alwayson/test/rig.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/profile_ring.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/profile.h"

namespace {

using namespace chip::hub;

// Each test starts with a fresh generator seeded with 1. Packets, waits and flipped bits all draw
// from this one sequence, so adding or moving a single draw changes everything after it.
struct NoisyPeers : testing::Test {
    // Gives 0 to bound - 1; a bound of 0 would divide by zero.
    std::uint32_t below(std::size_t bound) { return static_cast<std::uint32_t>(random() % bound); }
    /// Small numbers mean something more often than others.
    Bytes noise(std::size_t size) {
        constexpr std::uint32_t telling[] = {0, 0, 1, 0x3300, 53, 73, 74, 83, 208, 212, 213};
        Bytes bytes;
        // Whole words are appended, three in four of them from the list, and the surplus is cut
        // off: 10 bytes are three words less two bytes.
        while (bytes.size() < size)
            bytes = pack(bytes, below(4) ? telling[below(std::size(telling))] : below(~0u));
        bytes.resize(size);
        return bytes;
    }

    std::mt19937 random{1};
};

TEST_F(NoisyPeers, TheCameraSendsAnyPacket) {
    namespace isp = zeph::link;
    HubRig rig;
    CameraPeer camera(rig.machine, rig.board.wrapper, rig.hub);
    rig.boot.without_motion = 0;
    ASSERT_TRUE(rig.start() && camera.open(isp::motion) && camera.open(isp::control) &&
                camera.open(isp::tarsa));
    constexpr std::uint16_t types[] = {0, 4, 4, 10, 27, 32, 32, 33, 34, 35, 128, 196};
    // A shared command and a new client name memory, and the hub can't know where there is none.
    constexpr std::uint8_t kinds[] = {0, 1, 1, 1, 1, 2, 4, 5, 9};
    std::size_t answers = 0;
    for (int i = 0; i < 3000; ++i) {
        const auto link = static_cast<isp::Index>(below(isp::count));
        // Seven types in eight come from the list, where 4 and 32 count double; the others lie
        // anywhere below 600.
        const auto type = below(8) ? types[below(std::size(types))] : below(600);
        if (type == zeph::command::open_client) continue;
        camera.send(link, ZephPacketKind{kinds[below(std::size(kinds))]},
                    static_cast<std::uint16_t>(type),
                    noise(below(6) ? 4 + below(24) : 4 + below(400)));
        ASSERT_TRUE(rig.hub.pass(below(600))) << rig.machine.stop_text();
        answers += std::exchange(camera.received(link), {}).size();
        rig.log.clear();
        if (below(20) != 0) continue;
        // The camera may have suspended or disabled its link.
        const std::uint32_t off = 0;
        rig.inside([&] {
            for (OSPRYService* const each :
                 {OSPRY_services::galdrin, OSPRY_services::isp_control, OSPRY_services::isp_tarsa})
                OSPRY_service_set_property(each->record, zeph::property::locked, &off, 4, nullptr);
        });
        // Just this round's link is enabled again. Another one that was disabled waits until a
        // repairing round, one in twenty, happens to draw it.
        ASSERT_TRUE(rig.hub.pass(5000) && rig.hub.set("galdrincontrol", isp::enabled, link, 1));
    }
    // A hub that survived by ignoring every packet would fail here.
    EXPECT_GT(answers, 1000u);
}

TEST_F(NoisyPeers, TheHostWritesAnythingIntoTheTraceRingsHeader) {
    HubRig rig;
    ASSERT_TRUE(rig.start());
    constexpr std::uint32_t slots = 20, size = slots * sizeof(OSPRYProfileRecord);
    ProfileRing ring(rig.machine, rig.hub, slots);
    // Three in four are multiples of 48 up to 1008. With 20 records of 48 bytes that includes 960,
    // the first position past the end.
    const auto word = [&] {
        return below(4) ? 48 * below(slots + 2) : below(2) ? below(2 * size) : below(~0u);
    };
    int kept = 0;
    for (int i = 0; i < 500; ++i) {
        ring.header().size = below(2) ? size : word();
        ring.attach();
        const auto [read, write] = std::pair(word(), word());
        ring.header().read = read;
        ring.header().write = write;
        // Written again after attaching, so a size checked at that moment alone wouldn't be
        // enough.
        ring.header().size = word();
        // Up to 29 records for 20 slots, so the ring may have to wrap.
        rig.inside([count = below(30)] {
            for (std::uint32_t record = 0; record < count; ++record)
                OSPRY_profile_trace(7, 0x0201, 0, {});
        });
        ASSERT_TRUE(rig.hub.command("profile", zeph::profile::sync) && rig.hub.pass(1000));
        rig.log.clear();
        // Zero means that the hub has given up the ring. If it keeps it, the positions the host
        // wrote must have been valid for the true size, whatever the header said.
        if (rig.hub.get("profile", zeph::profile::ring).word() == 0) continue;
        ASSERT_TRUE(read < size && write < size && read % 48 == 0 && write % 48 == 0);
        ++kept;
    }
    EXPECT_GT(kept, 50);
}

TEST_F(NoisyPeers, TheChipsAnswerWithBitsFlipped) {
    struct Flipper final : SpiTarget {
        Flipper(NoisyPeers& source, SpiTarget& real) : test(source), chip(real) {}
        // The real chip goes first and sees the words as they were sent. Of what comes back, about
        // one word in six is damaged, and there just in its lowest 8 bits.
        void exchange(std::span<std::uint32_t> words) override {
            chip.exchange(words);
            for (std::uint32_t& word : words)
                word ^= test.below(6) ? 0 : test.below(256);
        }
        NoisyPeers& test;
        SpiTarget& chip;
    };
    HubRig rig({.barometer = Barometer::Settings{.floating_layout = true}});
    rig.boot.without_motion = 0;
    rig.boot.barometer.is_variant = 1;
    Flipper compass(*this, *rig.board.compass_602), barometer(*this, *rig.board.barometer);
    // Connected ahead of start(), so the hub already gets damaged answers while it looks for its
    // chips.
    rig.board.spi().connect(zeph::board::compass_602_channels.script, &compass);
    rig.board.spi().connect(zeph::board::barometer_channels.script, &barometer);
    ASSERT_TRUE(rig.start() && rig.hub.set("compass", zeph::property::interval, 5000) &&
                rig.hub.set("pressure", zeph::property::interval, 8000) && rig.hub.pass(3'000'000))
        << rig.machine.stop_text();
    // The time has room for 3'000'000 / 5000 = 600 compass reports and 3'000'000 / 8000 = 375 of
    // pressure.
    EXPECT_GT(rig.take("compass").size(), 100u);
    EXPECT_GT(rig.take("pressure").size(), 300u);
    for (const char* const counter : {"Mismatch_ODR_Pac", "Rsvd_Bad_Bytes", "Sample_Value_Jum"})
        EXPECT_GT(rig.io_report("HSCDTD602A", counter)->values.at(0).value, 10u) << counter;
}

} // namespace
