/*
 * Puts numbered entries through a queue and checks order, wrap-around, events, announcements,
 * waiting and a load of six threads. Fixture joins a queue to its storage; add wraps a number into
 * an entry with a sum, and next checks that sum, so a damaged copy reads as 0, like an empty
 * queue. The numbers sent therefore start at 1. Spawned threads are more urgent than the test body
 * and run until they block, which makes the traces predictable without sleeping.
 */
#include "pellum/tasks/queue.h"

#include "pellum/port/port.h"
#include "pellum/test/firmware.h"

#include <array>
#include <gtest/gtest.h>

namespace {

namespace port = pellum::port;
using pellum::Queue;
using pellum::QueueCondition;
using pellum::test::milliseconds;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;

/// Entries of five bytes: nothing may rely on alignment.
struct [[gnu::packed]] Entry {
    std::uint32_t number;
    std::uint8_t sum;
    // The low byte of seven times the number: 99 gives 693, stored as 181.
    explicit Entry(std::uint32_t value = 0)
        : number(value), sum(static_cast<std::uint8_t>(value * 7)) {}
    bool is(std::uint32_t value) const { return number == value && sum == Entry(value).sum; }
};
static_assert(sizeof(Entry) == 5);

template <std::size_t places>
struct Fixture : Queue {
    Fixture() { define(sizeof(Entry), places, storage.data()); }
    bool add(std::uint32_t value, int timeout = 0) {
        const Entry entry(value);
        return put(&entry, timeout);
    }
    std::uint32_t next(int timeout = 0) {
        Entry entry;
        return take(&entry, timeout) && entry.is(entry.number) ? entry.number : 0;
    }
    std::array<Entry, places> storage;
};

TEST(Queue, HoldsSoManyInOrderAndWraps) {
    run([] {
        Fixture<3> queue;
        // Four entries pass through three places per round, so the starting place moves on by one
        // each time: round one sends 1 to 3, takes 1, sends 4, takes 2 to 4.
        for (std::uint32_t i = 1; i < 20; i += 3) {
            EXPECT_TRUE(queue.add(i) && queue.add(i + 1) && queue.add(i + 2));
            EXPECT_FALSE(queue.add(99));
            EXPECT_EQ(queue.count(), 3u);
            EXPECT_EQ(queue.next(), i);
            EXPECT_TRUE(queue.add(i + 3));
            for (std::uint32_t j = 1; j <= 3; ++j)
                EXPECT_EQ(queue.next(), i + j);
            EXPECT_EQ(queue.next(), 0u);
        }
        queue.storage = {Entry(7), Entry(8), Entry(9)};
        // The last argument is the number of entries already in the storage.
        queue.define(sizeof(Entry), 3, queue.storage.data(), 3);
        EXPECT_FALSE(queue.add(1)) << "full from the start";
        EXPECT_EQ(queue.next(), 7u);
    });
}

TEST(Queue, EventsFollowItsState) {
    run([] {
        // Events 1 to 4 follow this order, and so do the digits: 0101 means not full and empty.
        constexpr std::array conditions{QueueCondition::not_empty, QueueCondition::not_full,
                                        QueueCondition::full, QueueCondition::empty};
        Fixture<2> queue;
        for (std::size_t i = 0; i < conditions.size(); ++i)
            queue.attach(conditions[i], static_cast<SEMA>(i + 1));
        const auto signalled = [] {
            std::string events;
            for (SEMA event = 1; event <= 4; ++event)
                events += port::state(event) == port::signalled ? '1' : '0';
            return events;
        };
        EXPECT_EQ(signalled(), "0101");
        queue.add(1);
        EXPECT_EQ(signalled(), "1100");
        queue.add(2);
        EXPECT_EQ(signalled(), "1010");
        // Takes the not-empty signal, so that only next can have set it again.
        port::wait(1, 0);
        queue.next();
        EXPECT_EQ(signalled(), "1100") << "again, as something is left";
        queue.next();
        EXPECT_EQ(signalled(), "0101");

        queue.add(1);
        queue.add(2);
        queue.attach(QueueCondition::not_empty, 5);
        EXPECT_EQ(port::state(5), port::signalled) << "two are there as well as one";
        for (const QueueCondition condition : conditions)
            queue.attach(condition, 0);
    });
}

TEST(Queue, AnnouncesOnceThatThereIsEnough) {
    run([] {
        Fixture<3> queue;
        const auto told = [](SEMA event) { return port::wait(event, 0) == PELLUM_OK; };
        for (int round = 0; round < 2; ++round) {
            // A count of entries, then an event to signal. Each request is good for one signal;
            // the next round has to ask again.
            queue.announce(1, 1);
            queue.announce(2, 2);
            queue.add(1);
            EXPECT_TRUE(told(1) && !told(2));
            queue.add(2);
            EXPECT_TRUE(told(2) && !told(1));
            queue.announce(2, 1);
            EXPECT_TRUE(told(1)) << "they are there";
            queue.next();
            queue.next();
        }
    });
}

TEST(Queue, TheMostUrgentWaiterIsServedFirstAndNobodyInBetween) {
    run([] {
        Fixture<1> queue;
        std::string trace;
        const auto taker = [&](Urgency urgency, char name) {
            // The name is copied, as taker's parameter is gone while the thread still waits.
            spawn(urgency, [&, name] {
                const std::uint32_t got = queue.next(PELLUM_FOR_EVER);
                trace += name + std::to_string(got);
            });
        };
        taker(Urgency::low, 'a');
        taker(Urgency::normal, 'b');
        taker(Urgency::normal, 'c');
        for (std::uint32_t i = 1; i <= 3; ++i)
            queue.add(i);
        EXPECT_EQ(trace, "b1c2a3");

        queue.add(4);
        spawn(Urgency::normal, [&] { trace += queue.add(5, PELLUM_FOR_EVER) ? '5' : '-'; });
        EXPECT_FALSE(queue.add(6));
        // Frees the only place, which goes straight to the waiting 5.
        EXPECT_EQ(queue.next(), 4u);
        EXPECT_EQ(queue.next(), 5u);
        EXPECT_EQ(trace, "b1c2a35");
    });
}

TEST(Queue, AWaitInVainLeavesNothingBehind) {
    run([] {
        Fixture<1> queue;
        EXPECT_EQ(queue.next(milliseconds(5)), 0u);
        // Had the taker that gave up stayed on the list, this entry would go to it and the count
        // be 0.
        queue.add(1);
        EXPECT_EQ(queue.count(), 1u);
        EXPECT_FALSE(queue.add(2, milliseconds(5)));
        EXPECT_EQ(queue.next(), 1u);
        EXPECT_EQ(queue.next(), 0u);
    });
}

TEST(Queue, CarriesAllBetweenProducersAndConsumersOfAnyUrgency) {
    run([] {
        constexpr std::uint32_t each = 3000;
        Fixture<4> queue;
        std::uint64_t sum = 0;
        std::uint32_t received = 0;
        std::uint32_t sent = 0;
        for (const Urgency urgency : {Urgency::low, Urgency::normal, Urgency::high}) {
            spawn(urgency, [&] {
                for (std::uint32_t i = 1; i <= each; ++i) {
                    if (i % 100 == 0) port::sleep(milliseconds(1));
                    // The right side comes first: sum is read after the wait, so what other
                    // threads add meanwhile isn't lost.
                    sum += queue.next(PELLUM_FOR_EVER);
                    ++received;
                }
            });
            spawn(urgency, [&] {
                for (std::uint32_t i = 1; i <= each; ++i) {
                    if (i % 77 == 0) port::sleep(milliseconds(1));
                    // Drawn once, outside the loop, so a retry after a time-out sends the same
                    // number and the total stays exact.
                    const std::uint32_t value = ++sent;
                    while (!queue.add(value, milliseconds(1))) {
                    }
                }
            });
        }
        while (received < 3 * each)
            port::sleep(milliseconds(1));
        // The numbers 1 to 9000, each once: 9000 * 9001 / 2 = 40504500.
        EXPECT_EQ(sum, std::uint64_t{3} * each * (3 * each + 1) / 2);
    });
}

} // namespace
