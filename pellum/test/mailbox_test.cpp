/*
 * Checks the mailbox between tasks that call it and a test body that serves it. A caller's record
 * is copied in, doubled by serve() and copied back by acknowledge(), so each value shows whose
 * answer it is. The other tests cover callers that time out and senders that don't wait at all.
 * They rely on the body being less urgent than the tasks it spawns.
 */
#include "pellum/tasks/mailbox.h"

#include "pellum/port/port.h"
#include "pellum/test/firmware.h"

#include <gtest/gtest.h>

namespace {

namespace port = pellum::port;
using pellum::Mailbox;
using pellum::test::milliseconds;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;

struct Command {
    Mailbox::Header header = {};
    int value = 0;
};

struct Fixture : Mailbox {
    explicit Fixture(std::size_t depth) { EXPECT_TRUE(open(sizeof(Command), depth)); }
    ~Fixture() { close(); }
    /// Receives one command, doubles its value and answers.
    int serve(int timeout = 0) {
        Command command;
        // Zero means that nothing was received, so the tests send other values.
        if (!receive(&command, timeout)) return 0;
        const int value = command.value;
        command.value *= 2;
        acknowledge(&command);
        return value;
    }
};

TEST(Mailbox, EachCallerGetsItsOwnAnswers) {
    run([] {
        Fixture mailbox(2);
        constexpr int each = 10000;
        int wrong = 0, done = 0;
        // One task sends 1 to 10000, the other the same numbers negated. A mixed-up answer shows
        // at once: whoever sent 3 expects 6, not -6.
        for (const int sign : {1, -1})
            spawn(Urgency::normal, [&, sign] {
                for (int i = 1; i <= each; ++i) {
                    Command command{.value = sign * i};
                    wrong += mailbox.call(&command, PELLUM_FOR_EVER) != PELLUM_OK ||
                             command.value != sign * 2 * i;
                }
                ++done;
            });
        // The last acknowledge() lets its more urgent caller raise done before this condition is
        // read again. Otherwise the body would wait for a command that never comes.
        while (done < 2)
            mailbox.serve(PELLUM_FOR_EVER * (done < 2));
        EXPECT_EQ(wrong, 0);
    });
}

TEST(Mailbox, ACommandWhoseSenderHasGivenUpNeverRuns) {
    run([] {
        Fixture mailbox(4);
        mailbox.attach(1);
        Command command{.value = 1};
        EXPECT_EQ(mailbox.call(&command, milliseconds(5)), PELLUM_WAIT_TIMEOUT);
        EXPECT_EQ(port::state(1), port::signalled);
        // The abandoned command is skipped rather than served, and with the mailbox empty the
        // attached object goes back to pending.
        EXPECT_EQ(mailbox.serve(), 0);
        EXPECT_EQ(port::state(1), port::pending);

        // Received before the sender gave up: it runs, but its record isn't touched any more.
        Command received;
        spawn(Urgency::high, [&] {
            Command late{.value = 2};
            EXPECT_EQ(mailbox.call(&late, milliseconds(5)), PELLUM_WAIT_TIMEOUT);
            EXPECT_EQ(late.value, 2);
        });
        EXPECT_TRUE(mailbox.receive(&received));
        // Outlasts the sender's 5 ms, so its record has left the stack by the time of the
        // acknowledgement.
        port::sleep(milliseconds(10));
        received.value = 4;
        mailbox.acknowledge(&received);
        mailbox.attach(0);
    });
}

TEST(Mailbox, CommandsThatNobodyWaitsForAreCopiedAndCounted) {
    run([] {
        Fixture mailbox(2);
        Command command{.value = 1};
        EXPECT_TRUE(mailbox.send(&command));
        command.value = 2;
        EXPECT_TRUE(mailbox.send(&command));
        EXPECT_FALSE(mailbox.send(&command)) << "full";
        // Both places are taken and nobody serves, so this call times out and leaves nothing
        // behind: 1 and 2 follow, then nothing.
        EXPECT_EQ(mailbox.call(&command, milliseconds(3)), PELLUM_WAIT_TIMEOUT);
        EXPECT_EQ(mailbox.serve(), 1);
        EXPECT_EQ(mailbox.serve(), 2);
        EXPECT_EQ(mailbox.serve(), 0);
    });
}

} // namespace
