/*
 * Checks the ring buffer against the shared bytes themselves: tests set the header's pointers and
 * message headers by hand, then compare what writing and reading return and leave behind. Ring
 * joins a writer and a reader over one block, and the writer must be built first because it fills
 * in the size that the reader takes from the header. Further tests compare random traffic with a
 * queue, follow a blocked reader through its interrupts, and damage the header or a message's
 * length to see it refused.
 */
#include "pellum/mediabus/CIOPRingBuffer.h"

#include "pellum/mediabus/test/surroundings.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <deque>
#include <gmock/gmock.h>
#include <random>

using namespace pellum::test;
using testing::HasSubstr;
namespace port = pellum::port;

namespace {

// Offsets of the header's fields, one cache line apart for the two pointers; messages start after
// 192 bytes.
constexpr std::size_t size_at = 0, version_at = 4, read_at = 64, write_at = 128, data_at = 192;

/// Both ends over exactly as much memory as the ring has.
struct Ring {
    // The block has no spare bytes, so an access past the ring leaves the allocation. The reader
    // gets size 0 and, as its last argument, the most that the header may claim.
    explicit Ring(std::size_t size = 1024)
        : block(data_at + size),
          writer("W", nullptr, block.data(), block.size(), false, -1, 0, 0, 0, true, nullptr),
          reader("R", nullptr, block.data(), 0, true, -1, 0, 0, 0, false, nullptr, block.size()) {}

    // The second user word comes first in the call: 0x22 lands 8 bytes into the message header,
    // 0x11 at its start.
    int write(const Bytes& message) {
        return writer.WriteMessage(message.data(), message.size(), 0x22, 0x11);
    }
    /// Empty: nothing.
    Bytes read(std::size_t room = 2048) {
        Bytes message(room);
        // room goes in as the space available and comes back as the message's length.
        const int rc = reader.ReadMessage(message.data(), room, false);
        message.resize(rc == 0 ? room : 0);
        return message;
    }

    Bytes block;
    CIOPRingBuffer writer, reader;
};

TEST(Ring, PutsMessagesWhereThePeerLooksForThem) {
    constexpr int full = -1;
    // 48 bytes and a 16-byte header fill one line, 49 need two. At 960 with the reader at 0, a
    // one-line message would bring the write pointer round to 0, which would mean empty, so the
    // ring is full. 100 bytes don't fit in the last line and go to the start. With size 200, only
    // 8 bytes are left at 192, too few for a header.
    constexpr struct {
        std::uint32_t size, read, write, length;
        int place;
        std::uint32_t next;
    } cases[] = {
        {1024, 0, 0, 1, 0, 64},        {1024, 0, 0, 48, 0, 64},
        {1024, 0, 0, 49, 0, 128},      {1024, 0, 960, 40, full, 960},
        {1024, 512, 960, 40, 960, 0},  {1024, 512, 960, 100, 0, 128},
        {256, 192, 192, 100, 0, 128},  {256, 128, 192, 100, full, 192},
        {1024, 128, 64, 48, full, 64}, {1024, 192, 64, 48, 64, 128},
        {200, 192, 192, 1, 0, 64},     {1024, 0, 0, 2000, full, 0},
    };
    for (const auto& it : cases) {
        SCOPED_TRACE(&it - cases);
        run([&] {
            Ring ring(it.size);
            EXPECT_EQ(get(ring.block, size_at), it.size);
            // The version stands in the upper half: 7 << 16.
            EXPECT_EQ(get(ring.block, version_at), 0x70000u);
            put(ring.block, read_at, it.read);
            put(ring.block, write_at, it.write);
            const Bytes message = pattern(it.length);
            EXPECT_EQ(ring.write(message), it.place == full ? -1 : 0);
            // Checked before the early return, because a refused message must leave the write
            // pointer alone.
            EXPECT_EQ(get(ring.block, write_at), it.next);
            if (it.place == full) return;

            const std::size_t slot = data_at + static_cast<std::size_t>(it.place);
            EXPECT_EQ(get(ring.block, slot), 0x11u);
            EXPECT_EQ(get(ring.block, slot + 4), it.length);
            EXPECT_EQ(get(ring.block, slot + 8), 0x22u);
            EXPECT_EQ(std::memcmp(&ring.block[slot + 16], message.data(), it.length), 0);
            // Puts the reader where the writer began. After a wrap it must find its way from there
            // to the start by itself.
            put(ring.block, read_at, it.write); // the reader has come as far
            EXPECT_EQ(ring.read(), message);
            EXPECT_EQ(get(ring.block, read_at), it.next);
        });
    }
}

TEST(Ring, KeepsEveryMessageInOrder) {
    run([] {
        std::mt19937 random(1);
        // 1000 and 1030 aren't multiples of a line, so the last slot is cut short.
        for (const std::size_t size : {1024, 1000, 1030}) {
            Ring ring(size);
            std::deque<Bytes> waiting;
            for (unsigned step = 0; step < 5000; ++step) {
                const Bytes message = pattern(1 + random() % 400, step);
                if (random() % 2 == 0) {
                    const int rc = ring.write(message);
                    // A message takes at most 448 bytes of 1000 or more, so an empty ring has room
                    // for it behind the write pointer or at the start. Refusal is right only while
                    // something waits.
                    ASSERT_TRUE(rc == 0 || !waiting.empty());
                    if (rc == 0) waiting.push_back(message);
                } else {
                    ASSERT_EQ(ring.read(), waiting.empty() ? Bytes() : waiting.front());
                    if (!waiting.empty()) waiting.pop_front();
                }
            }
        }
    });
}

TEST(Ring, ReadsBothVersionsAndLeavesWhatIsTooLong) {
    run([] {
        Ring ring;
        std::byte room[64];
        std::size_t length = sizeof(room);
        std::uint32_t first = 0, second = 0, version = 0;
        ring.write(pattern(10));
        // One byte too little room. The message is reported but stays, and the next call reads it.
        EXPECT_TRUE(ring.read(9).empty());
        EXPECT_THAT(log(), HasSubstr("IOP Ring buffer skip item with larger size"));
        EXPECT_EQ(ring.reader.ReadMessage(room, length, false, &first, &second, &version), 0);
        EXPECT_EQ(std::tuple(length, first, second, version), std::tuple(10u, 0x11u, 0x22u, 7u));

        // In version 6 the length is the first word of the message header. The word after it,
        // where version 7 has its length, holds nonsense that must be ignored, and the user words
        // keep their earlier values.
        put(ring.block, version_at, 0x60000);
        put(ring.block, data_at + 64, 5);
        put(ring.block, data_at + 68, 0xffffffff);
        put(ring.block, write_at, 128);
        EXPECT_EQ(ring.reader.ReadMessage(room, length, false, &first, &second, &version), 0);
        EXPECT_EQ(std::tuple(length, first, second, version), std::tuple(5u, 0x11u, 0x22u, 6u));
    });
}

TEST(Ring, WakesItsReader) {
    run([] {
        // Static because the reader's clock is a lambda without captures.
        static std::uint64_t now;
        Interrupts interrupts;
        Bytes block(1024);
        std::uint32_t doorbell = 0, acknowledged = 0;
        const auto address = [](auto& word) { return reinterpret_cast<std::uintptr_t>(&word); };
        const SEMA event = CSemaphorePool::Instance()->ObjectAcquire();
        CIOPRingBuffer writer("W", nullptr, block.data(), block.size(), false, -1, 0,
                              address(doorbell), 0x40, true, nullptr);
        {
            CIOPRingBuffer reader(
                "R", nullptr, block.data(), 0, true, 5, event, address(acknowledged), 0x80, false,
                [] { return now; }, block.size());
            char room[8];
            std::size_t length = sizeof(room);
            EXPECT_EQ(reader.ReadMessage(room, length, true), -1) << "it looks once at the start";
            EXPECT_THAT(log(), HasSubstr("IOP racing"));

            // A value that neither success nor failure returns, so it shows that the reader is
            // still waiting.
            int rc = 1;
            spawn(Urgency::high, [&] { rc = reader.ReadMessage(room, length, true); });
            // The doorbell is an ordinary word here, so writing it wakes nobody. The message lies
            // ready while the reader sleeps until the interrupt below.
            writer.WriteMessage("abc", 3, 0, 0);
            EXPECT_EQ(std::tuple(doorbell, rc), std::tuple(0x40u, 1));
            // The first interrupt delivers the message, the others find no reader. Their gaps of
            // 16 and 3 appear in the log as 0x10 and 0x3.
            for (const std::uint64_t time : {1000, 1016, 1019}) {
                now = time;
                interrupts.Raise(5);
            }
            EXPECT_EQ(std::tuple(acknowledged, rc, length), std::tuple(0x80u, 0, 3u));
            reader.Info();
            EXPECT_THAT(log(), HasSubstr("bufLen is 1024\n"));
            EXPECT_THAT(log(), HasSubstr("count (0x1 0x0 0x3)\n"));
            EXPECT_THAT(log(), HasSubstr(" int (0x10 0x3 0x1019)\n"));

            writer.WriteMessage("abc", 3, 0, 0);
            // Moves the read pointer up to the write pointer: two messages of one line each, so
            // both stand at 128.
            reader.DiscardAllMessage();
            ringbufferInfo info;
            reader.DebugInfo(&info);
            EXPECT_EQ(std::tuple(info.rdptr, info.wrptr, info.intCount),
                      std::tuple(128u, 128u, 0u));
        }
        // Checked outside the inner scope, since it is the reader's destruction that must give up
        // its interrupt.
        EXPECT_TRUE(interrupts.open.none());
        // More interrupts came than were waited for, so the event may still be set. It is cleared
        // before the pool can hand it out again.
        port::clear(event);
        CSemaphorePool::Instance()->Return(event);
    });
}

TEST(Ring, DoesNotTrustItsHeader) {
    // The size is one more than was granted, or nothing. The pointers are at the end, off a line
    // boundary, or, with 0xffffffc0, on a boundary but far outside.
    constexpr struct {
        std::size_t offset;
        std::uint32_t value;
        const char* text;
    } cases[] = {
        {version_at, 0, "IOP_RINGBUFFER_VERSION"},
        {version_at, 0x80000, "IOP_RINGBUFFER_VERSION"},
        {size_at, 1025, "_size <= granted"},
        {size_at, 0, "slots below"},
        {read_at, 1024, "slots below"},
        {read_at, 16, "slots below"},
        {write_at, 0xffffffc0, "slots below"},
        {write_at, 65, "slots below"},
    };
    for (const auto& it : cases)
        for (const bool writes : {false, true})
            expect_fault(it.text, [&] {
                Ring ring;
                // With a message present, an empty result from read() means refusal and not an
                // empty ring.
                ring.write(pattern(8));
                put(ring.block, it.offset, it.value);
                EXPECT_TRUE(writes ? ring.write(pattern(8)) == -1 : ring.read().empty());
            });
}

TEST(Ring, DoesNotTrustTheLengthOfAMessage) {
    // 113 + 16 = 129 is one past the write pointer at 128, and 0xffffffff + 16 wraps to 15, which
    // would seem to fit.
    for (const std::uint32_t read : {0, 960})
        for (const std::uint32_t length : {113u, 0xffffffffu})
            expect_fault("<= pBuf->_header._wrptr", [=] {
                Ring ring;
                put(ring.block, read_at, read);
                put(ring.block, write_at, 128);
                // From 960 such a length doesn't fit before the end, so the reader goes on to the
                // start and must check the length there too. When read is 0 both lines set the
                // same word.
                put(ring.block, data_at + read + 4, length);
                put(ring.block, data_at + 4, length);
                EXPECT_TRUE(ring.read().empty());
            });
}

} // namespace
