/*
 * Tests buffers and the pools that lend them out, static, proxy and discrete ones. The bodies go
 * through run and follow the retain count, the number of buffers in the pool, the addresses of the
 * planes and the cache lines cleaned. Where something has to happen during a wait, spawn starts a
 * thread of high urgency that sleeps and then releases, or that waits itself. The table at the end
 * holds misuses, each with the text of a check.
 */
#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/buffers/CBufferPoolDiscrete.h"
#include "pellum/buffers/CBufferPoolProxy.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <array>
#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;
using testing::HasSubstr;
using Sizes = std::array<std::size_t, 4>;

constexpr std::size_t line = 64;
// Serves as alignments or sizes where nothing special is wanted. An alignment of 0 comes out as a
// whole line, as AlignmentGet(0) shows further down.
constexpr Sizes none{};

/// Buffers of one plane.
struct Pool : std::unique_ptr<CBufferPoolStatic> {
    // With a single plane, the address of one number will do as the array of sizes.
    explicit Pool(std::size_t buffers, std::size_t size = 100)
        : unique_ptr(new CBufferPoolStatic("POOL", nullptr, buffers, 1, &size, none.data())) {}
};

// Tests compare two readings, so it doesn't matter where the count starts.
std::uint64_t lines_cleaned() {
    return arch::native::cache_work.lines[std::size_t(arch::CacheOperation::clean)];
}

TEST(Buffers, TheLastReleaseBringsABufferBack) {
    run([] {
        const Pool pool(2);
        CBuffer* const buffer = pool->Get(0);
        EXPECT_EQ(buffer->GetRetain(), 1);
        buffer->Retain();
        buffer->Reserve(false, 1);
        buffer->Release();
        buffer->Unreserve(false, 1);
        // Retain and Reserve have each been undone, which leaves the hold from Get: one of the two
        // buffers is still out.
        EXPECT_EQ(pool->BufferInPoolGet(), 1);
        buffer->Release();
        EXPECT_EQ(pool->BufferInPoolGet(), 2);
        EXPECT_EQ(buffer->GetRetain(), CBuffer::suspended);
    });
}

TEST(Buffers, GetWaitsAsLongAsItIsTold) {
    run([] {
        const Pool pool(1);
        CBuffer* const buffer = pool->Get(PELLUM_FOR_EVER);
        // Counter steps times 1e6 over the frequency are microseconds; divided by time_unit_us
        // they become the units in which the time-outs are given.
        const auto units = [start = arch::counter()] {
            return double(arch::counter() - start) * 1e6 / arch::counter_frequency() /
                   pellum::profile.time_unit_us;
        };
        EXPECT_EQ(pool->Get(0), nullptr);
        EXPECT_LT(units(), 1);
        EXPECT_EQ(pool->Get(10), nullptr);
        // The clock has run since before the Get(0) above, so the bounds cover both calls
        // together.
        EXPECT_GE(units(), 9);
        EXPECT_LT(units(), 30);

        CBuffer* got = nullptr;
        spawn(Urgency::high, [&] { got = pool->Get(PELLUM_FOR_EVER); });
        port::sleep(5);
        EXPECT_EQ(got, nullptr);
        buffer->Release();
        // Nothing sleeps between the release and this line, so the waiting thread must have run
        // within Release.
        EXPECT_EQ(got, buffer) << "at once";
        got->Release();
    });
}

TEST(Buffers, CallbacksLearnOfEveryReleaseOfOneTrip) {
    static std::string trace; // made here, so that its exit handler isn't counted as a leak
    run([] {
        const Pool pool(1);
        trace.clear();
        // Writes down how many buffers are in the pool at each call. The trace thus tells both how
        // often it was called and whether the buffer was back: 0 at the first release, 1 at the
        // last.
        const auto release = [](void* context, CBuffer*) {
            trace += std::to_string(static_cast<CBufferPool*>(context)->BufferInPoolGet());
        };
        CBuffer* const buffer = pool->Get(0);
        buffer->ReleaseCallbackSet(release, pool.get());
        buffer->Retain();
        buffer->Release();
        buffer->Release();
        EXPECT_EQ(trace, "01") << "in the end it is back already";
        // The callback holds for one trip only, so this Get and Release add nothing to the trace.
        pool->Get(0)->Release();
        EXPECT_EQ(trace, "01") << "forgotten";

        // Who waits for the buffer has it before the last release comes to its callback.
        pool->Get(0)->ReleaseCallbackSet(release, pool.get());
        spawn(Urgency::high, [&] { pool->Get(PELLUM_FOR_EVER); });
        buffer->Release();
        // The waiting thread has taken the buffer out again, hence 0 where the first trip ended
        // with 1.
        EXPECT_EQ(trace, "010");
        // The pool has one buffer, so this gives up the hold of the other thread, whose trip has
        // no callback.
        buffer->Release();
        EXPECT_EQ(trace, "010");
    });
}

TEST(Buffers, WhatWasWrittenThroughTheCacheReachesMemory) {
    run([] {
        const Pool pool(1, 1000);
        CBuffer* const buffer = pool->Get(0);
        const std::uint64_t before = lines_cleaned();
        // 129 bytes reach one byte into a third line, which is why 3 lines are expected below.
        buffer->PayloadSet(2 * line + 1);
        buffer->WriteBackSet(true);
        buffer->Retain();
        buffer->Release();
        // A release that isn't the last cleans nothing.
        EXPECT_EQ(lines_cleaned(), before);
        buffer->Release();
        EXPECT_EQ(lines_cleaned(), before + 3);
        // The wish to write back ends with the trip, so a plain Get and Release leaves the count
        // alone.
        pool->Get(0)->Release();
        EXPECT_EQ(lines_cleaned(), before + 3);

        CBuffer uncached(pool.get(), false);
        uncached.WriteBackSet(true);
        uncached.WriteBack();
        EXPECT_TRUE(uncached.WriteBackGet());
    });
}

TEST(Buffers, AProxyHoldsWhatItShows) {
    run([] {
        const Pool pool(1, 1000);
        const std::size_t size = 200, offset = 300, payload = 150;
        auto proxies =
            std::make_unique<CBufferPoolProxy>("PROXIES", nullptr, 1, 1, &size, none.data());
        CBuffer* const shown = pool->Get(0);
        CBuffer* const proxy =
            proxies->BufferLink(7, shown, 1, &offset, &size, none.data(), &payload);
        // The pool's only proxy is already out.
        EXPECT_EQ(proxies->BufferLink(8, shown, 1, &offset, &size, none.data(), &payload), nullptr);
        EXPECT_EQ(proxy->DataPointer(), static_cast<std::byte*>(shown->DataPointer()) + 300);
        EXPECT_EQ(proxy->Tag(), 7u);
        // The proxy has a hold of its own on the buffer it shows, and a Retain of the proxy is
        // passed on: 1 from Get, 1 from the link, then 1 more.
        EXPECT_EQ(shown->GetRetain(), 2);
        proxy->Retain();
        EXPECT_EQ(shown->GetRetain(), 3);
        shown->Release();
        proxy->Release();
        // Two of the three holds are gone. The last one is the proxy's, and it keeps the shown
        // buffer out of its pool.
        EXPECT_EQ(pool->BufferInPoolGet(), 0);

        // Static, so that the callback can reach it without a capture. It holds the first reading
        // until the callback turns it into the difference.
        static std::uint64_t cleaned;
        cleaned = lines_cleaned();
        const auto at_release = [](void*, CBuffer*) { cleaned = lines_cleaned() - cleaned; };
        shown->ReleaseCallbackSet(at_release, nullptr);
        proxy->WriteBackSet(true);
        spawn(Urgency::high, [&] {
            port::sleep(3);
            proxy->Release();
        });
        proxies.reset();
        EXPECT_EQ(pool->BufferInPoolGet(), 1) << "the pool waits for what is out";
        // 150 bytes from offset 300 end at 449. They touch the lines that begin at 256, 320, 384
        // and 448, which makes 4.
        EXPECT_EQ(cleaned, 4u) << "before the memory goes";
    });
}

TEST(StaticPool, LaysPlanesOutInAreasOfWholeLines) {
    run([] {
        constexpr Sizes size{100, 0, 50}, alignment{0, 0, 256};
        // A plane takes its containers, its alignment less one and a line less one: 4 * 128 + 63 +
        // 63 = 638. With three planes, the first takes 3 * 128 + 126 = 510, the empty one nothing
        // and the last 3 * 256 + 255 + 63 = 1086, together 1596.
        EXPECT_EQ(CBufferPoolStatic::PoolSizeGet(4, 1, size.data(), alignment.data()), 638u);
        EXPECT_EQ(CBufferPoolStatic::PoolSizeGet(3, 3, size.data(), alignment.data()), 1596u);
        EXPECT_EQ(CBufferPool::AlignmentGet(0), line);
        EXPECT_EQ(CBufferPool::AlignmentGet(65), 2 * line);
        EXPECT_EQ(CBufferPool::ContainerGet(100, 0), 2 * line);

        alignas(256) std::array<std::byte, 1597> memory;
        // Starts one byte past an aligned address, the worst case. The first plane moves up to 64
        // and its three containers end at 448, so the last plane begins at 512, the next multiple
        // of 256.
        CBufferPoolStatic pool("POOL", nullptr, memory.data() + 1, 1596, 3, 3, size.data(),
                               alignment.data());
        std::array<CBuffer*, 3> buffers;
        for (std::size_t i = 0; i < 3; ++i) {
            buffers[i] = pool.Get(0);
            EXPECT_EQ(buffers[i]->DataPointer(0), memory.data() + line + i * 2 * line);
            EXPECT_EQ(buffers[i]->DataPointer(1), nullptr);
            EXPECT_EQ(buffers[i]->DataPointer(2), memory.data() + 512 + i * 256);
            // The size is the one asked for, not the 256 bytes of the container.
            EXPECT_EQ(buffers[i]->Size(2), 50u);
        }
        EXPECT_EQ(pool.Get(0), nullptr);
        pool.CObject::Info(CLogger::Print);
        EXPECT_THAT(log(), HasSubstr("  buffers internally allocated = NO\n"
                                     "  available = 0, POOL\n"
                                     "  in-use = 3, watermark = 3\n"));
        EXPECT_THAT(log(), HasSubstr("  retain = 1\n"));
        for (CBuffer* const buffer : buffers)
            buffer->Release();
    });
}

TEST(StaticPool, TakesOtherMemoryWhileAllBuffersAreFree) {
    run([] {
        const Pool pool(3);
        alignas(line) std::array<std::byte, 1000> memory;
        const std::size_t size = 300;
        // Two buffers of 300 bytes take containers of 320, so the second starts at 320. The pool
        // was built for three but now has two, and the third Get fails.
        pool->Configure(memory.data(), memory.size(), 2, 1, &size, none.data());
        CBuffer* const first = pool->Get(0);
        EXPECT_EQ(first->DataPointer(), memory.data());
        CBuffer* const second = pool->Get(0);
        EXPECT_EQ(second->DataPointer(), memory.data() + 320);
        EXPECT_EQ(pool->Get(0), nullptr);
        first->Release();
        second->Release();
        // Both buffers are back by now, as Configure needs them to be. Without any buffers the
        // pool still answers Get, with null.
        pool->Configure(nullptr, 0, 0, 0, none.data(), none.data());
        EXPECT_EQ(pool->Get(0), nullptr);
    });
}

TEST(Pools, TellWhenAllBuffersAreBack) {
    run([] {
        const Pool pool(2);
        const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        EXPECT_TRUE(pool->WaitUntilFull(0, 0));
        CBuffer* const buffer = pool->Get(0);
        EXPECT_FALSE(pool->WaitUntilFull(0, 0));
        // One buffer stays out for the whole 3 units, so the time-out ends this wait.
        EXPECT_FALSE(pool->WaitUntilFull(semaphore, 3));
        spawn(Urgency::high, [&] {
            port::sleep(3);
            buffer->Release();
        });
        EXPECT_TRUE(pool->WaitUntilFull(semaphore, PELLUM_FOR_EVER));
        // The pool is full already, so no release has to come for this to succeed.
        EXPECT_TRUE(pool->WaitUntilFull(semaphore, 1)) << "as they are anyway";
        CSemaphorePool::Instance()->Return(semaphore);
    });
}

TEST(DiscretePool, HoldsTheBuffersThatAreAdded) {
    run([] {
        constexpr Sizes size{100, 50}, alignment{0, 256};
        CBufferPoolDiscrete pool("POOL", nullptr, 2, 2, size.data(), alignment.data());
        EXPECT_EQ(pool.Get(0), nullptr);
        alignas(256) std::array<std::byte, 1000> memory;
        const std::size_t needed =
            CBufferPoolDiscrete::BufferSizeGet(2, size.data(), alignment.data());
        // That is 254 + 574 = 828 bytes, which fit into the 999 that remain after the odd start.
        EXPECT_EQ(needed, (64u + 128 + 62) + (256 + 256 + 62));
        pool.Add(memory.data() + 1, 5);
        CBuffer* const buffer = pool.Get(0);
        // The first plane moves up to 64 and ends at 192; the second goes on to the next multiple
        // of 256.
        EXPECT_EQ(buffer->DataPointer(0), memory.data() + 64);
        EXPECT_EQ(buffer->DataPointer(1), memory.data() + 256);
        EXPECT_EQ(CBufferPool::TagGet(buffer), 5u);
        buffer->Release();

        const CBufferPool::sCompressBufferConfig compression{{1, 2, 3}};
        pool.Configure(1, size.data(), alignment.data(), size.data(), &compression);
        EXPECT_TRUE(pool.IsCompressBufferPool());
        EXPECT_EQ(pool.CompressConfigGet().words[2], 3u);
        // Configure forgets the buffers that were added, so they would have to be added again.
        EXPECT_EQ(pool.Get(0), nullptr) << "empty again";
        pool.Configure(1, size.data(), alignment.data());
        EXPECT_FALSE(pool.IsCompressBufferPool());
    });
}

// The bodies go on after the check has struck, so what they expect at the end is the state that a
// refused misuse must leave behind.
const Fault buffers_faults[] = {
    {"ABufferIsReleasedOnceTooOften", "ok == true",
     [] {
         const Pool pool(2);
         CBuffer* const buffer = pool->Get(0);
         buffer->Release();
         buffer->Release();
         // The second release must not count the buffer again and make it 3.
         EXPECT_EQ(pool->BufferInPoolGet(), 2);
     }},
    {"ARestingBufferIsRetained", "ok == true",
     [] {
         const Pool pool(1);
         CBuffer* const buffer = pool->Get(0);
         buffer->Release();
         buffer->Retain();
         EXPECT_EQ(buffer->GetRetain(), CBuffer::suspended);
     }},
    {"APoolIsConfiguredWhileABufferIsOut", "(size_t) pellumQueueCount (queue) == available",
     [] {
         const Pool pool(2);
         CBuffer* const buffer = pool->Get(0);
         // Configure waits for the missing buffer, so another thread has to bring it back.
         spawn(Urgency::high, [&] {
             port::sleep(3);
             buffer->Release();
         });
         pool->Configure(nullptr, 0, 0, 0, none.data(), none.data());
         EXPECT_EQ(buffer->GetRetain(), CBuffer::suspended) << "it was waited for";
         EXPECT_THAT(log(), HasSubstr("- Active Buffers -"));
     }},
    {"APoolGetsMoreBuffersThanItWasBuiltFor", "this->buffers >= buffers",
     [] {
         const Pool pool(1);
         pool->Configure(nullptr, 0, 2, 0, none.data(), none.data());
         // The refused Configure leaves the pool with the one buffer it had.
         EXPECT_EQ(pool->BufferInPoolGet(), 1);
     }},
    {"MoreBuffersAreAddedThanThereAre", "available < buffers",
     [] {
         constexpr std::size_t size = 1;
         CBufferPoolDiscrete pool("POOL", nullptr, 1, 1, &size, none.data());
         std::array<std::byte, 200> memory;
         pool.Add(memory.data(), 0);
         pool.Add(memory.data(), 0);
         EXPECT_EQ(pool.BufferInPoolGet(), 1);
     }},
};
INSTANTIATE_TEST_SUITE_P(Buffers, Faults, testing::ValuesIn(buffers_faults), fault_name);

} // namespace
