// Firmware and host as they meet: management, power, and messages.

#include "arch/native/control.h"
#include "arch/wrapper/mailbox_registers.h"
#include "kernel/devices/timebase.h"
#include "kernel/devices/wrapper.h"
#include "kernel/interrupts/masking.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/power/power.h"
#include "kernel/test/link.h"
#include "kernel/time/timer.h"

#include <random>

namespace {

using namespace kernel_test;
using testing::ElementsAre;
using testing::HasSubstr;

// --- management -------------------------------------------------------------------------------

TEST_F(Link, ComesUpWordForWord) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // The order counts too: the list is compared as a whole, with 9 messages here, 20 reports and
    // answers, and 6 at the end.
    std::vector<Said> expected = {
        F(0x00100000000a0003),    H(0x00200000000a0000),    F(0x008000000000005f),
        H(0x008000000000005e),    F(0x0011000000000000, 1), H(0x0011000000000000, 1),
        F(0x0010400000000000, 4), H(0x0010400000000000, 4), F(0x00c0000000000000, 4),
    };
    // The host answers a report with the same word, so ten reports give twenty entries.
    for (int reports = 0; reports < 10; ++reports) {
        expected.push_back(F(0x0080000000000000, 4));
        expected.push_back(H(0x0080000000000000, 4));
    }
    for (const Said& said :
         {F(0x0070000000000020), H(0x00b0000000000020), F(0x0080000050000010, 2),
          F(0x0010100000000000, 2), H(0x0010100000000000, 2), F(0x00b0000000000020)})
        expected.push_back(said);
    EXPECT_EQ(take_heard(), expected);
    // The record was emptied just before, so only the ping and its answer are left. Type 3 goes
    // out, and type 4 brings the same low bits back.
    EXPECT_TRUE(host->ping(0x12345678));
    EXPECT_THAT(take_heard(), ElementsAre(H(0x0030000012345678), F(0x0040000012345678)));
}

TEST_F(Link, WhatAFormerHostLeftInTheInboxIsNotServed) {
    start_demo();
    // Both words go straight into the mailbox, past the host, before it greets. The first is a
    // ping, whose answer would be the word that is ruled out below. The second is one that stops a
    // running firmware, as StopsTheFirmware shows, so greet() would fail if it were served.
    for (const std::uint64_t stale : {0x0030000000000007u, 0x0090000000000000u})
        wrapper->mailbox().write128(mailbox_registers::inbox_enqueue, {stale, 0});
    ASSERT_TRUE(host->greet()) << machine->stop_text();
    EXPECT_THAT(take_heard(), testing::Not(testing::Contains(F(0x0040000000000007))));
}

TEST_F(Link, AnotherVersionStopsTheFirmware) {
    start_demo({.protocol_version = 9});
    EXPECT_FALSE(host->greet());
    // The text quotes the host's answer, which has 9 where the usual one, 0x00200000000a0000, has
    // a.
    EXPECT_EQ(machine->stop_text(), "MGMT msg=0x20000000090000 st=8000000b\n");
}

// A management message that is wrong once both sides are up, and a part of what the firmware says
// when it stops on it.
struct Violation {
    std::uint64_t message;
    const char* last_words;
};
void PrintTo(const Violation& violation, std::ostream* out) {
    *out << std::hex << violation.message;
}
struct LinkViolation : Link, testing::WithParamInterface<Violation> {};

TEST_P(LinkViolation, StopsTheFirmware) {
    start_demo();
    ASSERT_TRUE(host->greet());
    host->send(0, GetParam().message);
    EXPECT_THAT(finish(), HasSubstr(GetParam().last_words));
}
// Some of these are wrong only because of when they come. The last one repeats the host state 0x20
// that greet() has already sent, so the host has to alternate its states. The kernel's own number
// for that state is 16.
INSTANTIATE_TEST_SUITE_P(
    , LinkViolation,
    testing::Values(Violation{0x00100000000a0003, "MGMT msg=0x100000000a0003 st=8000000b"},
                    Violation{0x0040000000000000, "MGMT msg=0x40000000000000 st=80000003"},
                    Violation{0x0090000000000000, "MGMT msg=0x90000000000000 st=8000000b"},
                    Violation{0x0050000600000003, "KOR_ST_OK == status"}, // no such request
                    Violation{0x0050000500000002, "KOR_ST_OK == status"}, // no such endpoint
                    Violation{0x0050010600000001, "KOR_ST_OK == status"}, // no such route
                    Violation{0x00b0000000000020, "Invalid AP power: 16"}));

TEST_F(Link, IgnoresWhatMeansNothing) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // The type lies from bit 52 up. Type 7 is what the firmware itself sends to report its power.
    for (const std::uint64_t type : {0x0, 0x7, 0xf})
        EXPECT_TRUE(host->send(0, type << 52));
    EXPECT_TRUE(host->send(50, 1)) << "no such endpoint";
    // Only a firmware that still runs can answer, so this shows that none of the messages above
    // stopped it.
    EXPECT_TRUE(host->ping(1));
}

// --- power ------------------------------------------------------------------------------------

TEST_F(Link, CallsBackAroundEveryChangeOfPower) {
    // These are static because the firmware's function and the callback capture nothing.
    static std::vector<std::string> calls;
    static const auto note = [](void* name, std::uint32_t previous, std::uint32_t next) {
        calls.push_back(static_cast<const char*>(name) + std::to_string(previous) + ">" +
                        std::to_string(next));
    };
    static char a[] = "a ", b[] = "b ", host_callback[] = "host ", hook[] = "hook ";
    start([] {
        KOR_power_register_callback(note, a);
        KOR_power_register_callback(note, b);
        // The refused call must leave no trace: b is heard once for each change below.
        EXPECT_EQ(KOR_power_register_callback(nullptr, b), KOR_ST_INVALID_ARGUMENT);
        _kor_power_register_host_callback(note, host_callback);
        _kor_power.host_hook = note;
        _kor_power.host_hook_argument = hook;
        korvo_demo::main();
    });
    ASSERT_TRUE(host->greet());
    // On the way up the callbacks run in the order of their registration, a before b. The hook is
    // heard twice, the second time after the host's callback and with the firmware already at 16.
    EXPECT_THAT(std::exchange(calls, {}),
                ElementsAre("a 1>16", "b 1>16", "hook 1>16", "host 1>16", "hook 16>16"));
    EXPECT_TRUE(host->set_firmware_power(Power::reduced));
    // On the way down the order is reversed, so b, which came last, is told first. Neither the
    // hook nor the host's callback hears of it.
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("b 16>10", "a 16>10"));
    EXPECT_TRUE(host->set_firmware_power(Power::on));
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("a 10>16", "b 10>16"));
}

TEST_F(Link, AnImpossiblePowerRequestIsAnsweredWithTheStateThatIs) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // Drops the greeting, so that the size below counts just the request and its answer.
    take_heard();
    host->send(0, 0x0060000000000055);
    host->wait([this] { return heard.size() == 2; });
    // The request for 0x55 is answered with 0x20, the state that the firmware is still in.
    EXPECT_THAT(take_heard(), ElementsAre(H(0x0060000000000055), F(0x0070000000000020)));
    EXPECT_TRUE(host->set_firmware_power(Power::reduced)) << "others are still served";
}

TEST_F(Link, APowerRequestThatIsTakenBackIsAnsweredToo) {
    constexpr std::uint64_t reduce = 0x0060000000000010, stay_on = 0x0060000000000020;
    start_demo();
    ASSERT_TRUE(host->greet());
    take_heard();
    host->post(0, reduce);
    host->post(0, stay_on);
    // Two requests and one answer make three. The first request gets no answer of its own, and the
    // one that comes gives the state of the second.
    host->wait([this] { return heard.size() == 3; });
    EXPECT_THAT(take_heard(), ElementsAre(H(reduce), H(stay_on), F(0x0070000000000020)));
}

TEST_F(Link, ServicesAreThereAgainWhenTheFirmwareIs) {
    static bool ready;
    start_thread([] {
        KOR_mgmt_wait_for_services();
        // The second wait for services must begin after the power has left the on state, or it
        // would return at once and prove nothing.
        while (_kor_power.state == KOR_POWER_ON)
            _kor_sleep(100);
        KOR_mgmt_wait_for_services();
        ready = true;
    });
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->set_firmware_power(Power::reduced));
    const std::uint64_t start = machine->now();
    // 24,000 ticks are one millisecond. If the services counted as ready with reduced power, the
    // thread would have set the flag by then.
    host->wait([&] { return machine->now() - start > 24'000; });
    EXPECT_FALSE(ready);
    EXPECT_TRUE(host->set_firmware_power(Power::on));
    EXPECT_EQ(finish(), "done");
    EXPECT_TRUE(ready);
}

/// Whatever the host asks for, and however soon it changes its mind, both agree in the end.
TEST_F(Link, AgreesOnPowerAfterHastyRequests) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // The generator has its default seed, so a failure comes back in the same round at the next
    // run.
    std::mt19937 random;
    const auto any = [&](std::uint32_t count) { return random() % count; };
    constexpr std::uint64_t local[] = {0x010, 0x020, 0x055, 0x999};
    // Matches what greet() has sent. The toggle below gives 0, 0x20, 0 and so on, because the same
    // host state twice in a row stops the firmware.
    std::uint64_t host_power = 0x20;
    for (int round = 0; round < 2000; ++round) {
        for (std::uint32_t left = any(6); left > 0; --left) {
            if (any(3) != 0)
                ASSERT_TRUE(host->send(0, 0x6ull << 52 | local[any(4)]));
            else
                ASSERT_TRUE(host->send(0, 0xbull << 52 | (host_power ^= 0x20)));
        }
        // Between 0 and 49 pauses let the next requests meet the firmware at different points of
        // its work.
        for (std::uint32_t pauses = any(50); pauses > 0; --pauses)
            machine->pause();
        host->poll();
        // About three rounds in four end here, so requests pile up over several rounds before both
        // sides have to agree.
        if (any(4) != 0) continue;
        ASSERT_TRUE(host->send(0, 0x6ull << 52 | 0x20));
        // The host's state is sent only if it differs, for a repetition would stop the firmware.
        if (host_power != 0x20) {
            host_power = 0x20;
            ASSERT_TRUE(host->send(0, 0xbull << 52 | host_power));
        }
        // The answer to a request isn't enough here: both states must be on and the services ready
        // before the endpoint can be used.
        ASSERT_TRUE(host->wait([] {
            return _kor_power.state == KOR_POWER_ON && _kor_power.host_state == KOR_POWER_ON &&
                   management_endpoint.services_ready;
        })) << round;
        // The demo answers with one more than it gets, so round 5 expects 6. An answer left over
        // from an earlier round would show.
        ASSERT_TRUE(host->send(endpoint, round));
        ASSERT_EQ(host->receive(endpoint), round + 1u) << round;
    }
}

// --- endpoints --------------------------------------------------------------------------------

TEST_F(Link, TellsWhyAMessageCanNotGo) {
    start([] {
        KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
        std::uint64_t message = 0;
        // Nothing here has enabled the power or a route, and even with KOR_FOREVER the call
        // reports that instead of waiting.
        EXPECT_EQ(KOR_mbi_endpoint_send_msg(endpoint, 0, KOR_FOREVER), KOR_ST_NOT_ACTIVE);
        EXPECT_EQ(KOR_mbi_endpoint_receive_msg(endpoint, &message, 0), KOR_ST_NOT_ACTIVE);

        // The low byte is the endpoint and the next one the route. 0x106 is endpoint 6 on route 1,
        // which isn't present, and 0x806 asks for route 8, which isn't found. The logs below get
        // the same two answers for routes 1 and 8.
        struct {
            std::uint32_t handle;
            kor_status status;
        } const handles[] = {{5, KOR_ST_NOT_FOUND},
                             {7, KOR_ST_NOT_FOUND},
                             {0x106, KOR_ST_NOT_PRESENT},
                             {0x806, KOR_ST_NOT_FOUND}};
        for (const auto& [handle, status] : handles) {
            // The three calls have to agree on what is wrong with a handle.
            EXPECT_EQ(KOR_mbi_endpoint_attach(handle, nullptr, nullptr), status);
            EXPECT_EQ(KOR_mbi_endpoint_send_msg(handle, 0, 0), status);
            EXPECT_EQ(KOR_mbi_endpoint_receive_msg(handle, &message, 0), status);
        }
        // The second argument is the number of entries, and a log without any is refused.
        EXPECT_EQ(KOR_mbi_create_log(0, 0, ~0u), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(KOR_mbi_create_log(1, 1, ~0u), KOR_ST_NOT_PRESENT);
        EXPECT_EQ(KOR_mbi_create_log(8, 1, ~0u), KOR_ST_NOT_FOUND);
        EXPECT_EQ(KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_RESTART, 0, nullptr),
                  KOR_ST_ALREADY_BUILT);
        arch::native::last_words("done");
    });
    EXPECT_EQ(finish(), "done");
}

/// How long the call took, in milliseconds.
template <typename Call>
std::uint64_t duration_of(Call call) {
    const std::uint64_t start = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
    call();
    // The timebase counts microseconds and the division rounds down, so 5,000 to 5,999 of them
    // count as 5.
    return (KOR_timebase_get_time(KOR_DEV_TIMEBASE) - start) / 1000;
}

TEST_F(Link, SendersAndReceiversWaitAsLongAsTheyWant) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        std::uint64_t message = 0;
        const auto receive = [&](std::uint32_t time) {
            return KOR_mbi_endpoint_receive_msg(endpoint, &message, time);
        };
        const auto send = [](std::uint32_t time) {
            return KOR_mbi_endpoint_send_msg(endpoint, 7, time);
        };
        EXPECT_EQ(receive(0), KOR_ST_EMPTY);
        // Times are in microseconds: a limit of 5000 has to last 5 milliseconds.
        EXPECT_EQ(duration_of([&] { EXPECT_EQ(receive(5000), KOR_ST_TIMED_OUT); }), 5u);
        EXPECT_EQ(send(0), KOR_ST_NOT_ACTIVE) << "the host hasn't started the endpoint";
        // The sender does wait for the endpoint to start, but when time runs out the answer is
        // still that it isn't active, not that it timed out.
        EXPECT_EQ(duration_of([&] { EXPECT_EQ(send(5000), KOR_ST_NOT_ACTIVE); }), 5u);
        // This blocks until the host starts the endpoint. The 7 is what the host receives first,
        // and the 8 read below is what it sends in return.
        EXPECT_EQ(send(KOR_FOREVER), KOR_ST_OK);
        EXPECT_EQ(receive(KOR_FOREVER), KOR_ST_OK);
        EXPECT_EQ(message, 8u);

        static kor_timer timer{};
        static kor_status status;
        timer.callback = [](void*) { status = KOR_mbi_endpoint_send_msg(endpoint, 9, 1); };
        KOR_timer_call_after(&timer, 0);
        _kor_sleep(1000);
        EXPECT_EQ(status, KOR_ST_INVALID_ARGUMENT) << "interrupt handlers can't wait";
    });
    // Replaces the host that start_thread() made by one that leaves the firmware's own endpoint
    // alone. It has to happen before the greeting.
    meet({.endpoints = all_but_own});
    ASSERT_TRUE(host->greet());
    const std::uint64_t start = machine->now();
    // 480,000 ticks are 20 milliseconds. That outlasts the two waits of 5 milliseconds in the
    // firmware, which need the endpoint to be still closed.
    host->wait([&] { return machine->now() - start > 24'000 * 20; });
    EXPECT_TRUE(host->start_endpoint(endpoint));
    EXPECT_EQ(host->receive(endpoint), 7u);
    EXPECT_TRUE(host->send(endpoint, 8));
    EXPECT_EQ(finish(), "done");
}

TEST_F(Link, AFullQueueStopsTheFirmware) {
    start_demo();
    ASSERT_TRUE(host->greet());
    constexpr std::uint32_t kdebug = 3; // which this firmware doesn't use
    for (int i = 0; i < 8; ++i)
        EXPECT_TRUE(host->send(kdebug, 0));
    // Eight messages fill the queue without harm, and the answer shows that management is still
    // served. The ninth is one too many.
    ASSERT_TRUE(host->ping(1)) << "as many as it has room for";
    host->send(kdebug, 0);
    EXPECT_EQ(finish(), "MBI queue overflow:kdebug");
}

/// The host takes entries so slowly that the outbox is nearly always full.
TEST_F(Link, LosesNothingWhenTheHostIsSlow) {
    constexpr std::uint64_t count = 100'000, window = 64;
    start_demo();
    ASSERT_TRUE(host->greet());
    Mailbox& mailbox = wrapper->mailbox();
    const auto shows = [&](std::uint64_t control, std::uint32_t bits) {
        return mailbox.read(control, 4) & bits;
    };
    std::uint64_t sent = 0, received = 0, full = 0;
    for (unsigned turn = 0; received < count; ++turn) {
        // The test plays the host by hand. At most 64 messages are under way, and it writes only
        // while the inbox has room.
        while (sent < count && sent - received < window &&
               !shows(mailbox_registers::inbox_control, mailbox_registers::full))
            mailbox.write128(mailbox_registers::inbox_enqueue, {sent++, endpoint});
        full += shows(mailbox_registers::outbox_control, mailbox_registers::full) != 0;
        // An entry is taken on one turn in four at most, which leaves the firmware's senders
        // waiting for room.
        if (turn % 4 == 0 && !shows(mailbox_registers::outbox_control, mailbox_registers::empty)) {
            // The expected answer follows from the count of those received, so a lost, doubled or
            // swapped message fails at once.
            ASSERT_EQ(mailbox.read128(mailbox_registers::outbox_dequeue).low,
                      korvo_demo::answer_to(received++));
        }
        machine->pause();
    }
    // Taking 100,000 answers needs nearly 400,000 turns or more, and the outbox must have been
    // full in over 100,000 of them. Otherwise the test didn't reach the case it is for.
    EXPECT_GT(full, count);
}

/// A switch of the route off and on takes the interrupt away that a sender waits for.
TEST_F(Link, ARestartedMailboxForgetsNoSender) {
    static std::uint32_t sent;
    start_thread([] {
        KOR_mgmt_wait_for_services();
        KOR_thread_create(
            "sender",
            [](void*) {
                for (;; ++sent)
                    KOR_mbi_endpoint_send_msg(endpoint, sent, KOR_FOREVER);
            },
            nullptr, nullptr, 2048, 20);
        // The sends of 0 to 6 have gone through, and the sender is now blocked with 7 in its hand.
        EXPECT_EQ(sent, 7u) << "the outbox is full, with an acknowledgement at its front";
        _kor_mbi_route_enable(0, false);
        _kor_mbi_route_enable(0, true);
        KOR_mgmt_wait_for_services(); // it is still up
        // The thread must not return, as that would end the firmware while the host still reads.
        for (;;)
            arch::wait_for_interrupt();
    });
    ASSERT_TRUE(host->greet());
    // The numbers come without a gap or a repetition, the 7 that waited during the switch
    // included.
    for (std::uint64_t i = 0; i < 100; ++i)
        ASSERT_EQ(host->receive(endpoint), i);
}

TEST_F(Link, MailboxesOf64BitsCarryTheEndpointInTheMessage) {
    start([] {
        _kor_inbox.kind = kor_mailbox_kind::word_1;
        KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
        KOR_enable_all_interrupts();
        // No host driver greets this firmware, so it opens the route and the endpoint itself.
        _kor_mbi_route_enable(0, true);
        _kor_mbi_endpoint_start(endpoint);
        EXPECT_EQ(KOR_mbi_endpoint_send_msg(endpoint, 0x1122334455667788, 0), KOR_ST_OK);
        std::uint64_t message = 0;
        while (KOR_mbi_endpoint_receive_msg(endpoint, &message, 0) != KOR_ST_OK)
            arch::relax();
        // The host writes 0x06aabbccddeeff00. The top byte names endpoint 6 and is cleared before
        // the message is handed over.
        EXPECT_EQ(message, 0x00aabbccddeeff00u);
    });
    Mailbox& mailbox = wrapper->mailbox();
    while (mailbox.read(mailbox_registers::outbox_control, 4) & mailbox_registers::empty)
        machine->pause();
    // On the way out the endpoint replaces the top byte: 0x11 becomes 0x06, and the other 56 bits
    // stay.
    EXPECT_EQ(mailbox.read128(mailbox_registers::outbox_dequeue).low, 0x0622334455667788u);
    mailbox.write128(mailbox_registers::inbox_enqueue, {0x06aabbccddeeff00, 0});
    finish();
}

// --- what a crash log tells -------------------------------------------------------------------

TEST_F(Link, KeepsTheLatestMessagesForCrashLogs) {
    start_thread([] {
        // Keeps four entries of route 0. The mask lets only the firmware's own endpoint in, so
        // management traffic can't push its messages out.
        KOR_mbi_create_log(0, 4, 1u << endpoint);
        KOR_mgmt_wait_for_services();
        std::uint64_t message;
        for (int i = 0; i < 3; ++i) {
            KOR_mbi_endpoint_receive_msg(endpoint, &message, KOR_FOREVER);
            KOR_mbi_endpoint_send_msg(endpoint, message + 1, KOR_FOREVER);
        }
        // The head takes 28 bytes and an entry 24, so the whole section has 28 + 4 * 24 = 124.
        struct Section {
            std::uint32_t head[7];
            std::uint32_t entries[4][6];
        } section;
        const auto write = [&](std::size_t room) {
            return _kor_mbi_crashlog_callback(nullptr, reinterpret_cast<std::byte*>(&section),
                                              room);
        };
        // One byte less than the head needs, and nothing is written.
        EXPECT_EQ(write(27), 0u);
        EXPECT_EQ(write(28 + 24), 28u) << "a section that fills its room counts as cut";
        ASSERT_EQ(write(1000), sizeof section);
        // The 6 fits the messages that went by, three received and three sent, although only four
        // are kept.
        EXPECT_THAT(section.head, ElementsAre(1 << 17, testing::_, testing::_, 0, 0, 6, 0));
        const auto entry = [&](int i) {
            const auto& words = section.entries[i];
            return std::tuple(words[0], words[2], words[4] & 3);
        };
        using Entry = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;
        // The oldest two, 10 and 11, have been overwritten, so the log starts with 20. The low two
        // bits are 1 for a message received and 0 for one sent.
        EXPECT_EQ(entry(0), Entry(6, 20, 1));
        EXPECT_EQ(entry(1), Entry(6, 21, 0));
        EXPECT_EQ(entry(3), Entry(6, 31, 0));
    });
    ASSERT_TRUE(host->greet());
    for (const std::uint64_t message : {10, 20, 30}) {
        EXPECT_TRUE(host->send(endpoint, message));
        // Waiting for each answer fixes the order of the log: 10, 11, 20, 21, 30, 31.
        EXPECT_EQ(host->receive(endpoint), message + 1);
    }
    EXPECT_EQ(finish(), "done");
}

} // namespace
