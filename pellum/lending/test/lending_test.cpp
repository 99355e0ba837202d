/*
 * Follows buffers from the host into a pool, through the firmware's hands and back, and compares
 * the exact slots and messages the host sees. Most tests lend, take, perhaps show, release and
 * then read the returns, in that order, because an unshown buffer travels alone and empty while
 * shown ones wait for each other. Others hold back acknowledgements or descriptors to make the
 * firmware wait. The last one plays random sequences of the same steps against a model.
 */
#include "pellum/lending/test/lending.h"

#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/lending/CBufferPoolDynamicDummy.h"
#include "pellum/lending/CVideoBufferPoolDynamicDummy.h"
#include "pellum/lending/test/random_walk.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <gmock/gmock.h>

using namespace pellum::test;
using Manager = CBufferPoolDynamicManager;
using testing::HasSubstr;
namespace port = pellum::port;

namespace {

void* pointer(std::uint32_t address) { return reinterpret_cast<void*>(std::uintptr_t{address}); }

// Names a piece of the host's memory to a dummy pool, with no lending on the channel. It returns
// null when the pool has no descriptor free.
template <typename Pool>
CBuffer* link(Pool& pool, std::uint32_t number, std::size_t size = 100) {
    const void* const block = pointer(Lending::address(number));
    const std::size_t stride = 1;
    return pool.BufferLink(number, 1, &block, &size, &stride, &size);
}

std::string info(CObject& object) {
    return printed([&](PellumPrinter print) { object.Info(print); });
}

} // namespace

TEST(Lending, OneBufferComesAndGoes) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 4, 2);
        // The size field carries the tag, 0x1234, and the low part of the argument the pool, 5.
        EXPECT_EQ(it.h2t.ask({it.address(1), 0x1234, 0x20000005}), (Slot{0, 0, 0x80000000}));
        CBuffer* const buffer = pool.Get(0);
        EXPECT_EQ(buffer->DataPointer(0), pointer(it.address(1)));
        EXPECT_EQ(buffer->DataPointer(1), nullptr); // a slot has room for one plane only
        EXPECT_EQ(buffer->Size(), it.buffer_size);
        EXPECT_EQ(it.manager.InFlight(5), 1u);
        EXPECT_THAT(info(pool), HasSubstr("  received = 1\n  returned = 0 (not necessarily all "
                                          "delivered yet)\n  available = 0\n  in-use = 1,"));

        // The semaphore is taken from the pool of buffers again before it goes back to its own
        // pool; otherwise a later release would signal a semaphore that somebody else has.
        const SEMA returned = CSemaphorePool::Instance()->ObjectAcquire();
        pool.ReturnSemaSet(returned);
        buffer->PayloadSet(10);
        buffer->Release();
        EXPECT_EQ(port::wait(returned, 0), PELLUM_OK);
        pool.ReturnSemaSet(0);
        CSemaphorePool::Instance()->Return(returned);

        const auto back = it.returns();
        ASSERT_EQ(back.size(), 1u);
        EXPECT_EQ(back[0].slot, (Slot{back[0].slot.address, 448, 0x30000000}));
        // The words are the message's id and its count, then four addresses, four lengths, the
        // planes, the pool and the tag in two halves. The length is 0 although the payload was set
        // to 10, because the buffer wasn't shown. Planes is the pool's 2, though the host gave one
        // address.
        const auto* const words = reinterpret_cast<const std::uint32_t*>(&back[0].message);
        EXPECT_THAT(
            std::vector(words, words + 14),
            testing::ElementsAre(1, 1, it.address(1), 0, 0, 0, 0, 0, 0, 0, 2, 5, 0x1234, 0));
        EXPECT_EQ(it.manager.InFlight(5), 0u);
    });
}

TEST(Lending, AMessageBringsSeveral) {
    run([] {
        Lending it;
        auto frames = it.pool(0, 2, 2), others = it.pool(30, 1);
        constexpr std::uint64_t tag = 0x1122334455667788;
        // The middle descriptor has no planes and is passed over, so its pool number 99 doesn't
        // matter. The first brings both planes itself, and its tag needs all 64 bits.
        it.lend(it.exchange({{{it.address(1), it.address(2)}, {}, 2, 0, tag},
                             {{}, {}, 0, 99, 0},
                             it.buffer(30, 3)}));
        // The same message goes out again with a bad count. It is still answered and counted,
        // hence 2 received.
        it.message().buff.buffers = -1; // adds nothing
        it.lend({it.firmware.host_address(0), 448, 0x30000000});
        EXPECT_THAT(info(it.manager),
                    HasSubstr("  Buffer messages Received = 2\n  Managed buffer pools = 2\n"));
        frames.Get(0)->Release();
        const auto back = it.returns();
        ASSERT_EQ(back.size(), 1u);
        EXPECT_EQ(back[0][0].address[1], it.address(2));
        EXPECT_TRUE(back[0][0].tag == tag);
        EXPECT_EQ(it.drain(frames), 0u);
        EXPECT_EQ(it.drain(others), 1u);
    });
}

TEST(Lending, ShownBuffersComeBackTogether) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 4);
        CBuffer *const a = it.lent(pool, 1), *const b = it.lent(pool, 2),
                       *const c = it.lent(pool, 3);
        // The write-back mark travels in the length: 0x40000000 + 100 for this buffer, a plain 200
        // for the other.
        a->PayloadSet(100);
        a->WriteBackSet(true);
        b->PayloadSet(200);
        // The null pointer gets no descriptor here, so a and b take the places 0 and 1.
        it.show(7, {a, nullptr, b}, "an earlier record");
        a->Release();
        // Buffer b is in the waiting message already, so c joins it there as the third. The
        // message keeps its pin, 7, and of the two records the later one stays.
        it.show(8, {c, b}, "frame");
        b->Release();
        EXPECT_THAT(info(it.manager),
                    HasSubstr("    [00] [pin = 7] Buffers 3, to be released 1\n"));
        // Released buffers no longer count as in flight, even while their message waits for c.
        EXPECT_EQ(it.manager.InFlight(5), 1u);
        EXPECT_TRUE(it.returns().empty());

        c->Release();
        const auto back = it.returns();
        ASSERT_EQ(back.size(), 1u);
        const pellumInterProcMsg& message = back[0].message;
        EXPECT_EQ(back[0].slot, (Slot{back[0].slot.address, 448, 0x10000007}));
        EXPECT_EQ(message.id, 2u);
        EXPECT_EQ(message.buff.buffers, 3);
        EXPECT_EQ(back[0][0].length[0], 0x40000000u + 100);
        EXPECT_EQ(back[0][1].length[0], 200u);
        EXPECT_EQ(back[0][2].address[0], it.address(3));
        EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(message.buff.extra),
                                   message.buff.extraSize),
                  "frame");
        EXPECT_THAT(info(it.manager), testing::EndsWith("    NONE\n"));
    });
}

TEST(Lending, PlacesWithoutABufferOfTheHostsCanKeepTheirDescriptors) {
    run([] {
        // With describeEmptySlots the descriptors keep the places of the buffers as they were
        // shown, so the lent one is found at index 2.
        Lending it(false, true);
        auto pool = it.pool(5, 1);
        const std::size_t size = 64;
        CBufferPoolStatic own("Own", nullptr, 1, 1, &size, &size);
        CBuffer *const mine = own.Get(0), *const lent = it.lent(pool, 1);
        it.show(0, {nullptr, mine, lent});
        // The message leaves now, with the firmware's own buffer still in use: a descriptor
        // without planes isn't waited for.
        lent->Release();
        const auto back = it.returns();
        ASSERT_EQ(back.size(), 1u);
        EXPECT_EQ(back[0].message.buff.buffers, 3);
        EXPECT_EQ(back[0][0].planes + back[0][1].planes, 0u);
        EXPECT_EQ(back[0][2].address[0], it.address(1));
        mine->Release();
    });
}

TEST(Lending, ACallbackCanKeepMessagesFromTheHost) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 1);
        int calls = 0;
        // Answers 1 for all tags but 0, so that of the 100 messages only the last one reaches the
        // host.
        it.manager.InstallCallback(
            [](void* count, const pellumInterProcMsgBuff* list) {
                ++*static_cast<int*>(count);
                return list->descr[0].tag != 0 ? 1 : 0;
            },
            &calls);
        // Nothing is acknowledged in this loop. It ends only if a message that the callback kept
        // is free again at once.
        for (std::uint32_t number = 100; number-- > 0;) { // more than there are messages
            CBuffer* const buffer = it.lent(pool, number);
            it.show(1, {buffer});
            buffer->Release();
        }
        EXPECT_EQ(calls, 100);
        EXPECT_EQ(it.returns().size(), 1u);
    });
}

TEST(Lending, RecycledBuffersStay) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 1);
        CBuffer* buffer = it.lent(pool, 1);
        // The manager waits for a descriptor now, and would take that of a buffer being recycled.
        it.manager.Recycle(5, Manager::RECYCLE_ALL);
        // The one descriptor is in use, so this lending stays unanswered until the first buffer
        // has really gone to the host.
        EXPECT_EQ(it.h2t.ask({it.address(2), 2, 0x20000005}), std::nullopt);
        buffer->PayloadSet(1);
        buffer->Release();
        // The same buffer with tag 1 shows that the waiting lending didn't get its descriptor when
        // it was released.
        ASSERT_EQ(pool.Get(0), buffer);
        EXPECT_EQ(buffer->Tag(), 1u);
        EXPECT_TRUE(it.returns().empty());

        it.show(1, {buffer}); // those go to the host in any mode
        buffer->Release();
        EXPECT_EQ(it.returns().size(), 1u);
        // With the first buffer gone the manager could take the second, and its answer is there.
        EXPECT_TRUE(it.h2t.receive().has_value());

        it.manager.Recycle(5, Manager::RECYCLE_EMPTY);
        buffer = pool.Get(0);
        // With a payload and RECYCLE_EMPTY one would expect it to leave. It stays, and a free
        // buffer in the pool still counts as in flight.
        buffer->PayloadSet(1); // what wasn't shown counts as empty
        buffer->Release();
        EXPECT_EQ(pool.BufferInPoolGet(), 1);
        EXPECT_EQ(it.manager.InFlight(5), 1u);
        it.manager.Recycle(5, Manager::RECYCLE_NONE);
        EXPECT_EQ(it.drain(pool), 1u);
    });
}

TEST(Lending, WaitsForASlowHostAndDeliversEachOnce) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 70);
        for (std::uint32_t number = 0; number < 70; ++number)
            it.lend(5, number);
        // The releases run in a task of their own because they block once the ring is full and no
        // acknowledgement comes.
        spawn(Urgency::normal, [&] {
            while (CBuffer* const buffer = pool.Get(0))
                buffer->Release();
        });
        port::sleep(milliseconds(50));
        std::vector<Lending::Returned> back = it.withheld();
        // The ring holds 64; the other 6 buffers follow after the acknowledgement, and none may be
        // missing, doubled or out of order.
        EXPECT_EQ(back.size(), 64u);
        it.acknowledge(back);
        port::sleep(milliseconds(50));
        std::ranges::copy(it.returns(), std::back_inserter(back));
        ASSERT_EQ(back.size(), 70u);
        for (std::uint32_t number = 0; number < 70; ++number)
            EXPECT_EQ(back[number][0].address[0], it.address(number));
    });
}

// The manager's task never gets out of the lendings, and so never to the acknowledgements.
TEST(Lending, GoesOnWithAHostThatLendsMoreThanThePoolTakes) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 2);
        constexpr std::uint32_t total = 500;
        // Two tasks of different urgency share the work, 250 buffers each, and hold each buffer
        // for a millisecond, so that the two descriptors are the bottleneck.
        for (const Urgency urgency : {Urgency::high, Urgency::low})
            spawn(urgency, [&] {
                for (std::uint32_t i = 0; i < total / 2; ++i) {
                    CBuffer* const buffer = pool.Get(PELLUM_FOR_EVER);
                    port::sleep(milliseconds(1));
                    buffer->Release();
                }
            });
        std::size_t back = 0;
        // The limit of 5000 rounds turns a standstill into a failed test instead of an endless
        // one.
        for (std::uint32_t lent = 0, round = 0; back < total && round < 10 * total; ++round) {
            // The answers are read first to make room for more of them; then the host lends until
            // its ring refuses.
            while (it.h2t.receive()) {
            }
            while (lent < total && it.h2t.send({it.address(lent), lent, 0x20000005}))
                ++lent;
            port::sleep(milliseconds(1));
            back += it.returns().size();
        }
        EXPECT_EQ(back, total);
    });
}

TEST(Lending, LinkedBuffersStartAfresh) {
    run([] {
        Lending it;
        CBufferPoolDynamicDummy pool("BPDummy", nullptr, &it.manager, true, 29, 1, false);
        int releases = 0;
        for (std::uint32_t number = 0; number < 3; ++number) {
            CBuffer* const buffer = link(pool, number);
            // The pool has one descriptor, and the buffer linked above has it until its release.
            EXPECT_EQ(link(pool, 9), nullptr);
            // The callback is set in the first round only. The descriptor is used twice more, and
            // a count of 1 at the end shows that the callback didn't stay with it.
            if (number == 0)
                buffer->ReleaseCallbackSet(
                    [](void* count, CBuffer*) { ++*static_cast<int*>(count); }, &releases);
            it.show(number, {buffer});
            buffer->Release();
            const auto back = it.returns();
            ASSERT_EQ(back.size(), 1u);
            EXPECT_EQ(back[0].slot.argument, 0x10000000 + number);
            EXPECT_EQ(back[0][0].length[0], 100u);
        }
        EXPECT_EQ(releases, 1);
    });
}

TEST(Lending, FramesAreListedAsOftenAsTheyAreShown) {
    run([] {
        Lending it;
        CVideoBufferPoolDynamicDummy pool("Video", nullptr, &it.manager, true, 3, 2, false);
        CBuffer *const frame = link(pool, 1), *const other = link(pool, 2);
        it.show(1, {frame});
        // The frame gets a second descriptor here and doesn't pull the other frame into the first
        // message, as a buffer that remembers being shown would.
        it.show(2, {frame, other});
        // One release counts for both messages. The first is complete and leaves; the second still
        // waits for the other frame.
        frame->Release();
        EXPECT_EQ(it.returns().size(), 1u);
        // The descriptor of this address in message 2 was released already, so the new link finds
        // no match and travels alone, with 0x30000000 instead of a pin.
        link(pool, 1)->Release(); // the same memory again doesn't stand for the other frame
        EXPECT_EQ(it.returns().at(0).slot.argument, 0x30000000u);
        other->Release();
        EXPECT_EQ(it.returns().at(0).slot.argument, 0x10000002u);
    });
}

TEST(Lending, ABufferInTwoMessagesReturnsOnce) {
    run([] {
        Lending it;
        auto pool = it.pool(5, 2, 1, false);
        CBuffer *const frame = it.lent(pool, 1), *const other = it.lent(pool, 2);
        it.show(1, {frame});
        it.show(2, {frame, other});
        // InFlight goes from 2 to 1: the frame is counted by its release, not by the messages that
        // list it.
        frame->Release();
        EXPECT_EQ(it.manager.InFlight(5), 1u);
        other->Release();
        EXPECT_EQ(it.manager.InFlight(5), 0u);
        EXPECT_EQ(it.returns().size(), 2u);
    });
}

TEST(Lending, MemoryIsWiredWhileTheFirmwareHasIt) {
    run([] {
        Lending it(true);
        auto pool = it.pool(5, 1);
        CBufferPoolDynamicDummy dummy("BPDummy", nullptr, &it.manager, true, 29, 1, false);
        it.lend(it.exchange({it.buffer(5, 1)}));
        // The list itself needs wiring only while it is read, and by the time of the answer it is
        // free again.
        EXPECT_FALSE(it.firmware.is_wired(it.firmware.host_address(0)));
        it.manager.Recycle(5, Manager::RECYCLE_ALL);
        // Recycling keeps the buffer in the pool, so it must still be wired when it is taken again
        // below.
        pool.Get(0)->Release();
        it.manager.Recycle(5, Manager::RECYCLE_NONE);

        CBuffer* const buffers[] = {pool.Get(0), link(dummy, 2)};
        const std::size_t size = 128; // not what the first was wired with
        // The pool may be configured anew while its buffer is in use. That buffer keeps its 256
        // bytes until it is released; the next one lent has 128.
        EXPECT_EQ(pool.Configure(1, &size, &size, nullptr), 0);
        for (std::uint32_t number : {1, 2}) {
            EXPECT_TRUE(it.firmware.is_wired(it.address(number)));
            buffers[number - 1]->Release();
            EXPECT_FALSE(it.firmware.is_wired(it.address(number)));
        }
        CBuffer* const next = it.lent(pool, 3);
        EXPECT_EQ(next->Size(), size);
        next->Release();
        // Two lent buffers and the linked one: what was linked goes back to the host in the same
        // way.
        EXPECT_EQ(it.returns().size(), 3u);
    });
}

namespace {

// Lets the random walk drive a real manager. Buffers are known by their tags, which are also the
// index into held, so a tag has to be below RandomWalk::buffers.
struct Rig final : RandomWalk::Rig {
    using Tags = RandomWalk::Tags;

    void lend(const Tags& tags) override {
        // One buffer goes without a list, several go in one, so that the walk uses both ways of
        // lending.
        if (tags.size() == 1) return it.lend(RandomWalk::pool_of(tags[0]), tags[0]);
        std::vector<pellumInterProcBuffDescr> list;
        for (const std::uint32_t tag : tags)
            list.push_back(it.buffer(RandomWalk::pool_of(tag), tag));
        it.lend(it.exchange(list));
    }
    std::optional<std::uint32_t> take(std::uint32_t pool) override {
        CBuffer* const buffer = pools[pool].Get(0);
        if (buffer == nullptr) return std::nullopt;
        held[buffer->Tag()] = buffer;
        return buffer->Tag();
    }
    void show(std::uint32_t pin, const Tags& tags) override {
        std::vector<CBuffer*> buffers;
        for (const std::uint32_t tag : tags)
            buffers.push_back(held[tag]);
        it.show(pin, buffers);
    }
    void release(std::uint32_t tag) override {
        held[tag]->Release();
        // Returns are read and acknowledged after each release, so the walk never runs out of
        // messages.
        for (const Lending::Returned& back : it.returns()) {
            RandomWalk::Return& told = returns.emplace_back();
            // A message of id 2 was shown, and its argument is 0x10000000 plus the pin. For the
            // others the pin stays as it was made.
            if (back.message.id == 2) told.pin = back.slot.argument - 0x10000000;
            for (int i = 0; i < back.message.buff.buffers; ++i)
                told.tags.push_back(static_cast<std::uint32_t>(back[i].tag));
        }
    }
    std::size_t in_flight(std::uint32_t pool) override { return it.manager.InFlight(pool); }

    Lending it{!pellum::profile.strict}; // the neural image wires memory page by page
    // Declared after the Lending, so the pools are destroyed before the manager they belong to.
    CBufferPoolDynamic pools[3] = {it.pool(0, 16), it.pool(1, 16), it.pool(2, 16)};
    CBuffer* held[RandomWalk::buffers] = {};
};

} // namespace

TEST(Lending, EveryBufferEndsAtTheHost) {
    run([] {
        Rig rig;
        RandomWalk walk(rig, 2);
        EXPECT_TRUE(walk.run(100'000)) << "at step " << walk.steps();
        // A walk with hardly any groups could succeed without having tested much.
        EXPECT_GT(walk.groups(), 1'000u);
    });
}
