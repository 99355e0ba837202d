/*
 * Checks at compile time how channel types turn round for the other side, then runs both ends of a
 * ring over one array of three slots. In a two-way ring a message takes a slot, which is free
 * again only when the other end has received it and sent an answer in it, and the first end has
 * taken that. In a one-way ring receiving is enough. The last test covers the tag words that go
 * with caching modes.
 */
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/hooks.h"
#include "pellum/link/ring.h"
#include "pellum/test/firmware.h"

#include <gtest/gtest.h>

using pellum::test::run;

static_assert(TypeAdjust(true, CHANNEL_TERMINAL) == CHANNEL_HOST_TO_TARGET);
static_assert(TypeAdjust(false, CHANNEL_TERMINAL) == CHANNEL_TERMINAL);
static_assert(TypeAdjust(true, CHANNEL_HOST_TO_TARGET) == CHANNEL_TARGET_TO_HOST);
static_assert(TypeAdjust(true, 5) == 5);

namespace {

int rings = 0;
void ring_bell(void*) { ++rings; }

/// Both ends of a ring with three slots.
struct Ends {
    explicit Ends(RingType type) {
        pellum::install_ring_hooks();
        // Only this end takes the type under test; the other one receives first in either case.
        here = IOProcessorChannelCreate(type, slots, 3, ring_bell, nullptr);
        there = IOProcessorChannelCreate(RingType::receives_first, slots, 3, ring_bell, nullptr);
    }
    ~Ends() {
        IOProcessorChannelDelete(here);
        IOProcessorChannelDelete(there);
    }
    alignas(64) pellumIOPMessageEntry slots[3] = {};
    sIOPChannel* here;
    sIOPChannel* there;
    std::uint64_t address = 0;
    std::uint32_t size = 0, argument = 0;

    int take(sIOPChannel* end) {
        return IOProcessorChannelReceive(end, &address, &size, &argument);
    }
};

} // namespace

TEST(Ring, AnswersComeInTheSlotsOfTheirMessages) {
    run([] {
        Ends it(RingType::sends_first);
        EXPECT_EQ(it.take(it.here), -1);
        EXPECT_EQ(IOProcessorChannelSend(it.there, 0x30, 1, 1), -1); // nothing to answer
        for (std::uint32_t i = 1; i <= 3; ++i)
            EXPECT_EQ(IOProcessorChannelSend(it.here, i * 16, i, 7), 0);
        EXPECT_EQ(IOProcessorChannelSend(it.here, 64, 1, 1), -1); // every slot is out
        // Five sends were tried; the two that failed didn't ring.
        EXPECT_EQ(rings, 3);

        for (std::uint32_t i = 1; i <= 2; ++i) {
            EXPECT_EQ(it.take(it.there), 0);
            EXPECT_EQ(it.address, i * 16);
        }
        EXPECT_EQ(it.take(it.here), -1); // still with the other side
        // Answers the first message in its slot; the second is taken but unanswered and the third
        // not yet taken.
        EXPECT_EQ(IOProcessorChannelSend(it.there, 0x50, 5, 0), 0);
        EXPECT_EQ(IOProcessorChannelMessageAvailable(it.here), 1);
        EXPECT_EQ(it.take(it.here), 0);
        EXPECT_EQ(it.address, 0x50u);
        EXPECT_EQ(IOProcessorChannelSend(it.here, 64, 1, 1), 0); // the slot is free again
        // The refused send at the start isn't counted.
        const RingStats stats = IOProcessorChannelStats(it.there);
        EXPECT_EQ(stats.received, 2u);
        EXPECT_EQ(stats.sent, 1u);
    });
}

TEST(Ring, OneWayRingsOnlyGetTheirSlotsBack) {
    run([] {
        Ends it(RingType::one_way);
        for (std::uint32_t i = 1; i <= 3; ++i)
            EXPECT_EQ(IOProcessorChannelUnidirectionalSend(it.here, i * 16, i, 7), 0);
        EXPECT_EQ(IOProcessorChannelUnidirectionalSend(it.here, 64, 1, 1), -1);
        EXPECT_EQ(rings, 3);
        // The addresses are multiples of 16, which leaves low bits for the slot's state: 2 with a
        // message inside, 1 once it's taken.
        EXPECT_EQ(it.slots[0].address, 16u | 2);
        EXPECT_EQ(
            IOProcessorChannelUnidirectionalReceive(it.there, &it.address, &it.size, &it.argument),
            0);
        EXPECT_EQ(it.address, 16u);
        EXPECT_EQ(it.slots[0].address, 1u);
        EXPECT_EQ(IOProcessorChannelUnidirectionalSend(it.here, 64, 1, 1), 0);
    });
}

TEST(SharedMemory, TagsTellHowMemoryIsCached) {
    std::uint32_t word = 0;
    EXPECT_EQ(CSharedMemory::EncodeLegacy(0xcd495343, &word, CACHE_MODE_LEGACY), 0);
    // Only the top bit differs: 0xcd has become 0x4d.
    EXPECT_EQ(word, 0x4d495343u);
    EXPECT_EQ(CSharedMemory::Encode5bPacking(0x4d495343, &word, CACHE_MODE_PACKED), 0);
    EXPECT_EQ(word, 0x8016a663u);
    // A tag that can't be packed is reported, and stored as it came.
    EXPECT_EQ(CSharedMemory::Encode5bPacking(0x4d492043, &word, CACHE_MODE_PACKED), -1);
    EXPECT_EQ(word, 0x4d492043u);
}
