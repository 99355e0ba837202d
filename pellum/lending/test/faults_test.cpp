// What a host does wrong, and what stops a strict image and no other. No buffer is lost over it.

#include "pellum/lending/test/lending.h"
#include "pellum/port/port.h"
#include "pellum/profile.h"

#include <gmock/gmock.h>

using namespace pellum::test;

namespace {

using Pool = CBufferPoolDynamic;

// One fault and what is left after it. Where text is empty, strict and other images have to behave
// alike; otherwise the strict one stops inside commit and the count of messages is checked in the
// others only.
struct Case {
    const char* name;
    const char* text; ///< with which a strict image stops; the host's faults stop none
    void (*commit)(Lending& it, Pool& pool); ///< pool 5 has 16 descriptors
    std::size_t messages; ///< that the host gets afterwards, with all that is free in the pool
};

/// A list of eight that has been tampered with.
void lend_list(Lending& it, std::int32_t count, std::uint32_t id = 1, std::uint32_t size = 448) {
    // All eight descriptors are filled in whatever the count says, so a count of 9 still finds
    // eight real buffers, and the test can tell how many of them were taken.
    std::vector<pellumInterProcBuffDescr> list;
    for (std::uint32_t number = 0; number < 8; ++number)
        list.push_back(it.buffer(5, number));
    // exchange() writes a correct message first; the fields are spoilt afterwards, before the host
    // sends it.
    const Slot slot = it.exchange(list);
    it.message().id = static_cast<pellumInterProcMsgId>(id);
    it.message().buff.buffers = count;
    it.lend({slot.address, size, slot.argument});
}

// A buffer for an identifier without a pool is neither kept nor dropped: it goes straight back
// with the pool number it came with. The manager has the identifiers 0 to 30, so 31 is just
// outside, while 6 is in range but has no pool.
void comes_back(Lending& it, std::uint32_t pool) {
    it.lend(it.exchange({{{it.address(3)}, {100}, 1, pool, 3}}));
    const auto back = it.returns();
    ASSERT_EQ(back.size(), 1u);
    EXPECT_EQ(back[0][0].address[0], it.address(3));
    EXPECT_EQ(back[0][0].length[0], 0u); // it comes back empty
    EXPECT_EQ(back[0][0].pool, pool);
}

/// The first message is acknowledged rightly, the second so. Then no message has two owners.
void acknowledge(Lending& it, Pool& pool, std::int32_t from_first,
                 std::uint32_t argument = 1u << 31) {
    // These two use the first two messages, 448 bytes apart, and neither is acknowledged yet.
    it.lent(pool, 1)->Release();
    it.lent(pool, 2)->Release();
    const std::uint32_t first = it.withheld().at(0).slot.address;
    it.t2h.send({first, 0, 0x80000000});
    // Offset 0 repeats the first acknowledgement, -448 lies below the messages, 65 * 448 behind
    // the last, and 448 + 4 inside the second. Only 448 is the second message itself, and it frees
    // that one even without the flag.
    it.t2h.send({first + static_cast<std::uint32_t>(from_first), 0, argument});

    // Nothing is acknowledged during this loop, so the 64 releases need 64 different messages. If
    // one had been queued twice, a later buffer would overwrite an earlier one and the addresses
    // below would not match.
    for (std::uint32_t number = 0; number < 64; ++number)
        it.lent(pool, number)->Release();
    const auto back = it.returns();
    for (std::uint32_t number = 0; number < 64; ++number) {
        EXPECT_EQ(back.at(number)[0].address[0], it.address(number));
        EXPECT_TRUE(from_first == 448 || back.at(number).slot.address != first + 448);
    }
}

// The last number in each case counts what drain() finds: messages that commit left unread and one
// for each buffer still free in the pool. A short or wrongly named list is used all the same and
// gives 2, a count of 9 is cut to 8, and an empty list adds nothing.
const Case cases[] = {
    {"NoExchangeFlag", "",
     [](Lending& it, Pool&) {
         // The argument has the pool number but not 0x20000000, and the buffer is still taken.
         EXPECT_EQ(it.h2t.ask({it.address(0), 0x1234, 5}), (Slot{0, 0, 0x80000000}));
     },
     1},
    {"NullBuffer", "",
     [](Lending& it, Pool&) {
         it.lend({0, 0, 0x20000005});
     },
     0},
    {"IdentifierTooHigh", "", [](Lending& it, Pool&) { comes_back(it, 31); }, 0},
    {"NoSuchPool", "", [](Lending& it, Pool&) { comes_back(it, 6); }, 0},
    {"ShortMessage", "", [](Lending& it, Pool&) { lend_list(it, 2, 1, 447); }, 2},
    {"OtherMessage", "", [](Lending& it, Pool&) { lend_list(it, 2, 2); }, 2},
    {"EmptyMessage", "", [](Lending& it, Pool&) { lend_list(it, 0); }, 0},
    {"OverfullMessage", "", [](Lending& it, Pool&) { lend_list(it, 9); }, 8},
    {"NoAcknowledgementFlag", "", [](Lending& it, Pool& pool) { acknowledge(it, pool, 448, 0); },
     0},
    {"AcknowledgementBelow", "", [](Lending& it, Pool& pool) { acknowledge(it, pool, -448); }, 0},
    {"AcknowledgementBeyond", "", [](Lending& it, Pool& pool) { acknowledge(it, pool, 65 * 448); },
     0},
    {"AcknowledgedTwice", "", [](Lending& it, Pool& pool) { acknowledge(it, pool, 0); }, 0},
    {"AcknowledgedInTheMiddle", "", [](Lending& it, Pool& pool) { acknowledge(it, pool, 448 + 4); },
     0},
    {"NineShown", "buffers <= PELLUM_INTERPROC_BUFF_TOT",
     [](Lending& it, Pool& pool) {
         // Eight fit into one message. An image that goes on uses two for the nine, and drain()
         // counts both because nobody has read them yet.
         std::vector<CBuffer*> all;
         for (std::uint32_t number = 0; number < 9; ++number)
             all.push_back(it.lent(pool, number));
         it.show(1, all);
         for (CBuffer* const buffer : all)
             buffer->Release();
     },
     2},
    {"LongRecord", "size <= sizeof(pBuffMsg->extra)",
     [](Lending& it, Pool& pool) {
         CBuffer* const buffer = it.lent(pool, 0);
         // The record is one byte too long for the 52 there are; an image that goes on cuts it.
         it.show(1, {buffer}, std::string(53, 'x'));
         buffer->Release();
         EXPECT_EQ(it.returns().at(0).message.buff.extraSize, 52u);
     },
     0},
    {"AskedForNoIdentifier", "id < max",
     [](Lending& it, Pool&) { EXPECT_EQ(it.manager.InFlight(31), 0u); }, 0},
    {"MoreThanThePoolHolds", "",
     [](Lending& it, Pool&) {
         for (std::uint32_t number = 0; number < 16; ++number)
             it.lend(5, number);
         // All 16 descriptors are in use, so the manager waits and the host has no answer yet. It
         // doesn't wait for ever: after the pause the answer is there, and buffer 16 has come back
         // without having been in the pool.
         EXPECT_EQ(it.h2t.ask({it.address(16), 16, 0x20000005}), std::nullopt);
         EXPECT_EQ(it.manager.InFlight(5), 16u);
         pellum::port::sleep(milliseconds(200));
         EXPECT_EQ(it.h2t.receive(), (Slot{0, 0, 0x80000000}));
         EXPECT_EQ(it.returns().at(0)[0].address[0], it.address(16));
     },
     16},
    {"LendsWhileThePoolIsDescribed", "",
     [](Lending& it, Pool& pool) {
         constexpr std::size_t size = 128, alignment = 64;
         // With RECYCLE_ALL a released buffer would stay in the pool. Configure has to send the
         // free one back even so, as it was lent for the old description.
         it.manager.Recycle(5, CBufferPoolDynamicManager::RECYCLE_ALL);
         it.lend(5, 0);
         EXPECT_EQ(pool.Configure(1, &size, &alignment, nullptr), 0);
         EXPECT_EQ(it.returns().at(0)[0].address[0], it.address(0));
         EXPECT_EQ(it.manager.InFlight(5), 0u);
         it.manager.Recycle(5, CBufferPoolDynamicManager::RECYCLE_NONE);
     },
     0},
    {"PoolGoesWithABuffer", "",
     [](Lending& it, Pool&) {
         // The pool is destroyed at the end of this function with the buffer still in it, and
         // RECYCLE_ALL must not keep the buffer from the host then.
         const Pool other = it.pool(6, 1);
         it.manager.Recycle(6, CBufferPoolDynamicManager::RECYCLE_ALL);
         it.lend(6, 0);
     },
     1},
};

struct LendingFaults : testing::TestWithParam<Case> {};
void PrintTo(const Case& it, std::ostream* stream) { *stream << it.name; }

} // namespace

TEST_P(LendingFaults, StopOnlyAStrictImage) {
    // Everything is built inside the body, since stop_of() has to see a stop wherever it happens.
    const auto body = [] {
        Lending it;
        Pool pool = it.pool(5, 16);
        GetParam().commit(it, pool);
        EXPECT_EQ(it.drain(pool), GetParam().messages);
    };
    EXPECT_EQ(stop_of(body), pellum::profile.strict ? GetParam().text : "");
}
INSTANTIATE_TEST_SUITE_P(, LendingFaults, testing::ValuesIn(cases));

TEST(Lending, AWiredBufferHasToBeAligned) {
    const auto body = [] {
        Lending it(true);
        Pool pool = it.pool(5, 1);
        // Four bytes off an alignment of 64. It is sent without waiting for an answer, which a
        // strict image that has stopped would not give.
        it.h2t.send({it.address(0) + 4, 0, 0x20000005});
        it.drain(pool);
    };
    EXPECT_EQ(stop_of(body), pellum::profile.strict
                                 ? "(((size_t)(blockArray[dBlock])) % alignment[dBlock]) == 0"
                                 : "");
}

TEST(Lending, ListsOutsideTheHostsMemoryAreNotRead) {
    run([] {
        Lending it;
        const std::uint32_t end = it.firmware.host_address(it.firmware.host_memory().size());
        // The last address is inside the host's memory, but 448 bytes from there end 4 bytes
        // behind it. lend() also checks that a refused list is answered like a good one.
        for (const std::uint32_t address : {16u, it.firmware.kept_address(), end - 444})
            it.lend({address, 448, 0x30000000});
    });
    EXPECT_THAT(log(), testing::HasSubstr("refused a list of buffers at 0x10\n"));
}

TEST(Lending, BuffersOutsideTheHostsMemoryAreNotTaken) {
    run([] {
        Lending it;
        const Pool pool = it.pool(5, 4);
        const std::uint32_t end = it.firmware.host_address(it.firmware.host_memory().size());
        // At end - 4 the start is good and the 256 bytes of the pool's buffer are not. The tag is
        // 1 in all three.
        for (const std::uint32_t address : {16u, it.firmware.kept_address(), end - 4})
            it.h2t.ask({address, 1, 0x20000005});
        it.lend(it.exchange({{{}, {}, 1, 5, 7}})); // the firmware's own code may lie at 0
        EXPECT_EQ(pool.BufferInPoolGet(), 0);
        EXPECT_TRUE(it.returns().empty());
    });
    EXPECT_THAT(log(), testing::HasSubstr("refused a buffer at 0x10\n"));
}

TEST(Lending, NothingIsReadBackFromTheHostsMemory) {
    run([] {
        Lending it;
        Pool pool = it.pool(5, 1);
        // The manager waits with the second buffer, and the host changes the rest meanwhile.
        it.h2t.send(it.exchange({it.buffer(5, 1), it.buffer(5, 2), it.buffer(5, 3)}));
        // The manager has to go by its own copy: with the changed values it would run far past the
        // list, or look for pool 1000 when it gets to the third buffer.
        it.message().buff.buffers = 1000;
        it.message().buff.descr[2].pool = 1000;
        // The pool has one descriptor, so each release makes room for the next buffer of the list,
        // and they arrive in its order.
        for (std::uint32_t number = 1; number <= 3; ++number) {
            CBuffer* const buffer = pool.Get(0);
            it.show(1, {buffer});
            buffer->Release();
            EXPECT_EQ(it.returns().at(0)[0].address[0], it.address(number));
        }
    });
}
