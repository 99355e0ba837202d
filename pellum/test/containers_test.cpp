/*
 * Tests the fifo, the list, the pools of entries and indexes, the interrupt buffer and the message
 * queue. Most cases fill a container, see the next entry refused and check the order in which
 * things come out. Some go round several times, so that a container is also tried after it has
 * been used and emptied. The message queue is tried through Deferred, which joins it with a pool
 * for its entries and a handler that writes a trace.
 */
#include "pellum/containers/CIndexPool.h"
#include "pellum/containers/CInterruptBuffer.h"
#include "pellum/containers/CList.h"
#include "pellum/containers/CMsgQueue.h"
#include "pellum/objects/CLogger.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <array>
#include <cstring>
#include <gmock/gmock.h>
#include <vector>

namespace {

using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::run;

constexpr std::array numbers{0, 1, 2, 3, 4};

TEST(Containers, AFifoGivesBackInOrderAndRefusesWhenFull) {
    CFifo fifo(2);
    // Repeated, since a fifo has to work like a new one after Flush.
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(fifo.Get(), nullptr);
        EXPECT_EQ(fifo.Put(&numbers[0]), 0);
        EXPECT_EQ(fifo.Put(&numbers[1]), 0);
        EXPECT_EQ(fifo.Put(&numbers[2]), -1);
        EXPECT_EQ(fifo.Get(), &numbers[0]);
        EXPECT_EQ(fifo.Put(&numbers[3]), 0);
        // Indexes count from the oldest entry. After the Get these are numbers 1 and 3, so index 1
        // is the 3 and index 2 is past the end.
        EXPECT_EQ(fifo.PeekByIndex(1), &numbers[3]);
        EXPECT_EQ(fifo.PeekByIndex(2), nullptr);
        EXPECT_EQ(fifo.Size(), 2u);
        fifo.Flush();
    }
}

TEST(Containers, AListGivesUpAnyEntry) {
    for (std::size_t gone = 0; gone < 4; ++gone) {
        CList list(4);
        // Two in and two out move the start to the middle of four places, so the removal has to
        // close the gap across the end too.
        list.Put(&numbers[4]);
        list.Put(&numbers[4]);
        list.Get();
        list.Get(); // what follows wraps
        std::vector<const void*> left;
        for (std::size_t i = 0; i < 4; ++i) {
            list.Put(&numbers[i]);
            if (i != gone) left.push_back(&numbers[i]);
        }
        // With four entries the last index is 3, and the refused call must leave all of them in.
        EXPECT_EQ(list.RemoveByIndex(4), nullptr);
        EXPECT_EQ(list.RemoveByIndex(gone), &numbers[gone]);
        for (const void* value : left)
            EXPECT_EQ(list.Get(), value);
        EXPECT_EQ(list.Get(), nullptr);
    }
}

TEST(Containers, APoolsEntriesAreAlignedAndZero) {
    CPool pool(3, 10, 16);
    std::array<std::byte*, 3> entries;
    for (std::byte*& entry : entries) {
        entry = static_cast<std::byte*>(pool.Get());
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(entry) % 16, 0u);
        EXPECT_EQ(std::count(entry, entry + 10, std::byte{0}), 10);
    }
    // 10 bytes at an alignment of 16 take up 16 each.
    EXPECT_EQ(entries[1] - entries[0], 16);
    EXPECT_EQ(entries[2] - entries[1], 16);
    EXPECT_EQ(pool.Get(), nullptr);
    EXPECT_EQ(pool.Outstanding(), 3);
    for (std::byte* entry : entries)
        EXPECT_EQ(pool.Return(entry), 0);
    // Everything is back, so one more is refused and the count doesn't fall below 0.
    EXPECT_EQ(pool.Return(entries[0]), -1);
    EXPECT_EQ(pool.Outstanding(), 0);
}

TEST(Containers, AnIndexPoolKnowsItsOwnIndexes) {
    run([] {
        CIndexPool pool(4);
        for (std::size_t index = 0; index < 4; ++index)
            EXPECT_EQ(pool.Get(), index);
        EXPECT_EQ(pool.Get(), CIndexPool::invalidIndex);
        EXPECT_EQ(pool.Return(2), 0);
        // All the others are out, so 2 is the only index that Get can give.
        EXPECT_EQ(pool.Get(), 2u);
        EXPECT_EQ(pool.Return(7), -1);
        EXPECT_EQ(pool.Return(CIndexPool::invalidIndex), -1);
        EXPECT_THAT(log(), testing::HasSubstr(": index exceed the entries range : 7 4\n"));
        EXPECT_THAT(log(), testing::HasSubstr(": Invalid Index\n"));
        // All four indexes are out here; Reset takes them back without a Return.
        pool.Reset();
        EXPECT_EQ(pool.Outstanding(), 0u);
        EXPECT_EQ(pool.Get(), 0u);
        pool.Return(0);
    });
}

TEST(Containers, AnInterruptBufferLosesWhatDoesNotFitAndSaysSo) {
    run([] {
        CInterruptBuffer buffer("BUFFER", nullptr, 2);
        sInterruptBufferNode node = {.source = 1, .status = 2, .data = 3, .extra = 4};
        for (int round = 0; round < 3; ++round) {
            EXPECT_FALSE(buffer.Get(&node));
            // Get writes into the same node, so data is set anew before each Put.
            node.data = 3;
            EXPECT_TRUE(buffer.Put(node));
            node.data = 4;
            EXPECT_TRUE(buffer.Put(node));
            EXPECT_TRUE(buffer.Get(&node));
            EXPECT_EQ(node.data, 3u);
            EXPECT_TRUE(buffer.Get(&node));
            EXPECT_EQ(node.data, 4u);
        }
        buffer.Put(node);
        buffer.Put(node);
        EXPECT_FALSE(buffer.Overflow());
        EXPECT_FALSE(buffer.Put(node));
        EXPECT_TRUE(buffer.Overflow());
        buffer.CObject::Info(CLogger::Print);
        // Three rounds of two and the last two make 8 written and 6 read; the refused one isn't
        // counted. The positions fit a ring of three places: 8 mod 3 is 2, 6 mod 3 is 0.
        EXPECT_THAT(log(), testing::HasSubstr(" wr(2) rd(0) rdCnt(6) wrCnt(8) errCode(0x1) \n"));
    });
}

/// A queue whose handler writes down what it gets.
struct Deferred {
    // One entry more than the queue has room for, so a third Put is refused by the queue and not
    // for want of an entry.
    CPool pool{3, sizeof(sEntry), 1};
    std::string trace;
    CMsgQueue queue{&pool, this, 2};

    // Command 1 with "ab" adds 1ab to the trace. A size of 0 adds the number alone, and the null
    // arguments are never read.
    static void handle(void* owner, std::size_t command, std::size_t size, void* arguments) {
        const std::string_view text(static_cast<const char*>(arguments), size);
        static_cast<Deferred*>(owner)->trace += std::to_string(command) + std::string(text);
    }
};

TEST(Containers, PutOffCommandsRunInOrderAndTheirEntriesComeBack) {
    Deferred it;
    EXPECT_EQ(it.queue.Put(1, 2, "ab", Deferred::handle), 0);
    EXPECT_EQ(it.queue.Put(2, 0, nullptr, Deferred::handle), 0);
    EXPECT_EQ(it.queue.Put(3, 0, nullptr, Deferred::handle), -1) << "full";
    // The refused command has not kept an entry.
    EXPECT_EQ(it.pool.Outstanding(), 2);
    // The next entry is a command, so asking for buffers gives null and leaves it in place for
    // ProcessCmd.
    EXPECT_EQ(it.queue.GetBuffRef(), nullptr);
    it.queue.ProcessCmd();
    EXPECT_EQ(it.trace, "1ab2");

    const std::array<char, 161> arguments{};
    EXPECT_EQ(it.queue.Put(4, 160, arguments.data(), Deferred::handle), 0);
    EXPECT_EQ(it.queue.Put(5, 161, arguments.data(), Deferred::handle), -1) << "more than fits";
    // GetCmd hands the entry over, so the caller returns it to the pool; ProcessCmd does that
    // itself.
    it.pool.Return(it.queue.GetCmd());
    EXPECT_EQ(it.pool.Outstanding(), 0);
}

TEST(Containers, PutOffBuffersStayInTheirEntry) {
    Deferred it;
    const std::array<CBuffer*, PELLUMMSG_REF_MAX + 1> buffers{nullptr, nullptr};
    EXPECT_EQ(it.queue.Put(7, PELLUMMSG_REF_MAX, buffers.data(), 3, "abc"), 0);
    // The other way round, an entry of buffers isn't given out as a command and stays for Get.
    EXPECT_EQ(it.queue.GetCmd(), nullptr);
    eCListMsgCmdType kind;
    sEntry* const entry = it.queue.Get(&kind);
    EXPECT_EQ(kind, ENTRY_BUFFREF);
    EXPECT_EQ(entry->entry.buffRef.command, 7u);
    EXPECT_EQ(entry->entry.buffRef.buffers, PELLUMMSG_REF_MAX);
    EXPECT_EQ(std::memcmp(entry->entry.buffRef.extra, "abc", entry->entry.buffRef.size), 0);
    it.pool.Return(entry);

    EXPECT_EQ(it.pool.Outstanding(), 0);
}

// Each call goes over one limit, and Put has to return -1 after the check. The same array serves
// as buffers and as extra data, as its contents don't matter here.
void put_off(std::size_t buffers, std::size_t size) {
    Deferred it;
    CBuffer* const some[PELLUMMSG_REF_MAX + 1] = {};
    EXPECT_EQ(it.queue.Put(0, buffers, some, size, some), -1);
}
const Fault containers_faults[] = {
    {"MoreBuffersArePutOffThanFit", "buffers <= PELLUMMSG_REF_MAX", [] { put_off(15, 0); }},
    {"MoreDataArePutOffThanFit", "size <= PELLUMMSG_REF_EXTRA_SIZE", [] { put_off(1, 41); }},
};
INSTANTIATE_TEST_SUITE_P(Containers, Faults, testing::ValuesIn(containers_faults), fault_name);

} // namespace
