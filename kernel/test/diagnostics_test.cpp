// What a firmware tells of itself, as its host gets to read it.

#include "arch/tag.h"
#include "arch/wrapper/mailbox_registers.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/io_reporting.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/diagnostics/syslog.h"
#include "kernel/link/host_buffer.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/link/syslog_endpoint.h"
#include "kernel/test/link.h"
#include "kernel/threads/heartbeat.h"
#include "kernel/threads/thread.h"

#include <cstdarg>
#include <cstring>

namespace {

using namespace kernel_test;
using testing::ElementsAre;
using testing::HasSubstr;

/// The host listens to the endpoint no more.
constexpr std::uint64_t stop(std::uint64_t number) {
    // The endpoint's number sits above bit 32 and the flag below it, so stop(2) carries 2 << 32
    // with stop_endpoint. Tests post this to endpoint 0 themselves when the stop has to come from
    // inside a handler.
    return kor_management::make(kor_management::Type::endpoint,
                                number << 32 | kor_management::stop_endpoint);
}

// --- log lines --------------------------------------------------------------------------------

void log(std::uint32_t level, const char* file, std::uint32_t line, const char* format, ...) {
    // Takes the file and line as arguments, where a macro would fill in this file's own. That lets
    // a test choose a long name or a line number and then check how the source is shortened.
    std::va_list arguments;
    va_start(arguments, format);
    _kor_syslog_vprintf(level, file, line, format, arguments);
    va_end(arguments);
}

// Two kinds of host for endpoint 2: listen() has the service read each line and answer it, while
// ignore_lines() grants the buffer and leaves every entry unanswered, so that the ring fills up.
struct Syslog : Link {
    /// Keeps what the host reads.
    void listen() {
        services->syslog.listen([this](const chip::Syslog::Line& line) {
            // A cut line gets dots at its end, so a comparison of the text alone also catches a
            // wrong is_cut.
            lines.push_back(std::string(line.text) + (line.is_cut ? "..." : ""));
            source = line.source;
        });
    }
    /// A host that lends memory for lines but never reads them.
    void ignore_lines() {
        host->handle(2, [this](std::uint64_t payload) {
            // The bits from 52 up are the message's type, and type 1 asks for a buffer. The answer
            // is the request itself with the address put into its low bits. Lines, which are type
            // 5, fall through without an answer.
            if (payload >> 52 == 1) host->post(2, payload | machine->lend(4096).address);
        });
    }
    // Shifted right by 54 this is 3, the number that the firmware's complaint shows.
    static constexpr std::uint64_t unknown_command = 0x00c0000000000000;

    std::vector<std::string> lines;
    std::string source;
};

// One round is three messages: the command, the firmware's word that an entry is written, and the
// same word sent back by the host to free that entry. What the greeting said is taken away first,
// as the comparison is exact.
TEST_F(Syslog, AnUnknownCommandProvokesALine) {
    start_demo();
    listen();
    ASSERT_TRUE(host->greet());
    take_heard();
    for (std::uint64_t index = 0; index < 40; ++index) {
        ASSERT_TRUE(host->send(2, unknown_command));
        ASSERT_TRUE(host->wait([&] { return lines.size() > index; }));
        host->poll();
        // Type 5 with the entry's index. The ring has 16 entries, so round 17 uses entry 1 again;
        // 40 rounds go past its end twice.
        const std::uint64_t message = 0x0050000000000000 + index % 16;
        EXPECT_THAT(take_heard(), ElementsAre(H(unknown_command, 2), F(message, 2), H(message, 2)));
    }
    EXPECT_EQ(lines.back(), "syslogd: Unknown command received: 3");
    EXPECT_EQ(source, "dev_syslog_mbi:492");
}

// An entry holds 79 characters of text: the first line just fits, the second has 80 and loses one.
// The source keeps its end, not its beginning: 45 characters of name and number come down to the
// last 23, "forty/characters.c:1234". The line of level 5 isn't sent at all.
TEST_F(Syslog, LinesAreCutWhereTheEntryEnds) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        log(4, "a/file/with/a/name/of/forty/characters.c", 1234, "%079d", 1);
        log(4, "short.c", 5, "%080d", 1);
        log(5, "short.c", 6, "nobody wants this");
        // The thread's end ends the firmware, so the lines have to be out before it returns.
        KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_SYSLOG, KOR_SYSLOG_FLUSH, 0, nullptr);
    });
    std::vector<std::string> sources;
    services->syslog.listen([&](const chip::Syslog::Line& line) {
        sources.emplace_back(line.source);
        EXPECT_EQ(line.text.size(), 79u);
        // The source was added just above, so a size of 2 means that this is the second line.
        EXPECT_EQ(line.is_cut, sources.size() == 2);
    });
    ASSERT_TRUE(host->greet());
    EXPECT_EQ(finish(), "done");
    EXPECT_THAT(sources, ElementsAre("forty/characters.c:1234", "short.c:5"));
}

// Of nine lines written before the services run, the first seven are kept and "7" and "8" are
// dropped: older lines win over newer ones. A line written later comes after the kept ones.
TEST_F(Syslog, KeepsAFewLinesWhileTheHostSleeps) {
    start_thread([] {
        for (int i = 0; i < 9; ++i)
            log(3, "early.c", 1, "%d", i);
        KOR_mgmt_wait_for_services();
        log(3, "late.c", 1, "last");
        KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_SYSLOG, KOR_SYSLOG_FLUSH, 0, nullptr);
    });
    listen();
    ASSERT_TRUE(host->greet());
    EXPECT_EQ(finish(), "done");
    EXPECT_THAT(lines, ElementsAre("0", "1", "2", "3", "4", "5", "6", "last"));
}

// Seven lines wait for the host when it grants its buffer. It answers the first it hears of with a
// stop of the endpoint, so the firmware must give up the rest instead of waiting for answers that
// won't come. That the greeting ends is the whole test.
TEST_F(Syslog, AHostThatStopsListeningAmongKeptLinesHoldsUpNoWake) {
    start_thread([] {
        for (int i = 0; i < 7; ++i)
            log(3, "early.c", 1, "%d", i);
        KOR_mgmt_wait_for_services();
    });
    host->handle(2, [this](std::uint64_t payload) {
        if (payload >> 52 == 5) {
            host->post(0, stop(2));
            host->poll(); // at once
        }
        if (payload >> 52 != 1) return;
        for (int i = 0; i < 3; ++i) // the answers leave no room for all lines at once
            host->post(0, kor_management::make(kor_management::Type::ping, 0));
        host->post(2, payload | machine->lend(4096).address);
    });
    EXPECT_TRUE(host->greet());
}

/// A loop that a heartbeat watches logs as much as other threads do, and one can't wait at all.
TEST_F(Syslog, AHostThatReadsNothingHoldsUpWritersForAMoment) {
    // Static, since the thread sets it and the host's side polls it without either handing it to
    // the other.
    static bool is_over;
    start_thread([] {
        static kor_workloop loop;
        static kor_heartbeat heartbeat{.period = 100'000};
        static kor_pulse pulse;
        static kor_event_source work;
        KOR_mgmt_wait_for_services();
        _kor_workloop_init(&loop, "watched", nullptr, 8192, 20);
        // These lines are written on the watched loop itself. If each of them waited for the host,
        // the loop would miss its heartbeat and the firmware would stop.
        work.handler = [](void*) {
            for (int i = 0; i < 100; ++i)
                log(3, "loop.c", 1, "%d", i);
            return 0u;
        };
        _kor_workloop_add_source(&loop, &work);
        _kor_heartbeat_watch(&heartbeat, &pulse, &loop);
        _kor_workloop_signal(&work);
        for (int i = 0; i < 100; ++i)
            log(3, "writer.c", 1, "%d", i);
        // Three times the number given as the heartbeat's period, so a loop that is still held up
        // would have been noticed by now.
        _kor_sleep(300'000);
        is_over = true;
        std::uint64_t unused;
        // Holds the last line back until the host has freed the entries. Without this wait it
        // might find the ring still full and be counted as lost.
        KOR_mbi_endpoint_receive_msg(endpoint, &unused, KOR_FOREVER);
        log(3, "writer.c", 2, "the host has read all");
    });
    ignore_lines();
    ASSERT_TRUE(host->greet());
    for (int i = 0; i < 10; ++i)
        ASSERT_TRUE(host->send(2, unknown_command)) << "nobody can wait for room here";
    ASSERT_TRUE(host->wait([] { return is_over; }));
    // 10 lines from unknown commands, 100 from the loop and 100 from the writer make 210. One of
    // the 16 entries stays free, so 15 are kept and 195 are lost.
    EXPECT_EQ(_kor_syslog_lost_lines, 195u) << "of 210, the ring holds 15";
    // Answers entries 0 to 14, which are those in use. Entry 15 was never written, and answering
    // it would stop the firmware.
    for (std::uint64_t i = 0; i < 15; ++i)
        ASSERT_TRUE(host->send(2, 0x0050000000000000 + i));
    // The ping returns once the answers before it are dealt with; only then is the writer let go
    // to log its last line. The count of lost lines must stay as it was.
    ASSERT_TRUE(host->ping(1) && host->send(endpoint, 0));
    EXPECT_EQ(finish(), "done");
    EXPECT_EQ(_kor_syslog_lost_lines, 195u);
}

// The line that the unknown command provokes is never answered, which would hold up a sleep.
// Stopping the endpoint releases it, both when the firmware sleeps too and when only the host's
// power changes.
TEST_F(Syslog, ASleepDoesNotWaitForAReaderThatHasGone) {
    start_demo();
    ignore_lines();
    ASSERT_TRUE(host->greet() && host->send(2, unknown_command) && host->ping(1));
    ASSERT_TRUE(host->stop_endpoint(2));
    EXPECT_TRUE(host->set_host_power(Power::reduced) && host->set_firmware_power(Power::reduced));
    EXPECT_TRUE(host->set_firmware_power(Power::on) && host->set_host_power(Power::on));
    ASSERT_TRUE(host->stop_endpoint(2));
    EXPECT_TRUE(host->set_host_power(Power::reduced) && host->set_host_power(Power::on))
        << "nor does a wake of the host alone";
}

// The counterpart of the test above: the same unanswered line, but the endpoint still runs, so the
// change of power must not go through.
TEST_F(Syslog, ASleepWaitsUntilEveryLineIsRead) {
    start_demo();
    ignore_lines();
    ASSERT_TRUE(host->greet() && host->send(2, unknown_command) && host->ping(1));
    EXPECT_FALSE(host->set_host_power(Power::reduced)) << "it would read what is no longer there";
}

// Two kinds of wrong index: one outside 0 to 15 is passed over and the ping still works, while
// entry 3 exists but holds nothing, and answering it is an abort.
TEST_F(Syslog, ReadingWhatWasNeverWrittenStopsTheFirmware) {
    start_demo();
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->send(2, 0x0050000000000000 + 16)) << "no such entry: ignored";
    ASSERT_TRUE(host->send(2, 0x00500000ffffffff));
    ASSERT_TRUE(host->ping(1));
    // The result isn't checked, because the firmware stops on this very message.
    host->send(2, 0x0050000000000003);
    EXPECT_THAT(finish(), HasSubstr("entry->type != SYSLOG_ENTRY_TYPE_UNUSED"));
}

// --- crash logs -------------------------------------------------------------------------------

std::vector<std::string> tags_of(const chip::CrashLog& log) {
    std::vector<std::string> tags;
    for (const auto& section : log.sections()) {
        std::string tag;
        // A tag is four characters with the first in the highest byte, so the shifts run 24, 16,
        // 8, 0: 0x43737472 reads "Cstr".
        for (int shift = 24; shift >= 0; shift -= 8)
            tag += static_cast<char>(section.tag >> shift);
        tags.push_back(tag);
    }
    return tags;
}

struct CrashLog : Link {
    /// The firmware has stopped, and the host has its log.
    void expect_log(std::uint8_t type, const char* message) {
        finish();
        host->poll();
        const auto log = services->crash_logs.latest();
        ASSERT_TRUE(log);
        EXPECT_EQ(log->type(), type);
        EXPECT_THAT(std::string(log->message()), HasSubstr(message));
    }
};

TEST_F(CrashLog, ASnapshotTellsEverythingAndTheFirmwareGoesOn) {
    start_demo();
    ASSERT_TRUE(host->greet());
    for (int i = 0; i < 20; ++i)
        ASSERT_TRUE(host->send(1, 5)) << "means nothing, and must not pile up";
    // The second round shows that a cleared buffer can be written again and yields the same
    // sections in the same order.
    for (int round = 0; round < 2; ++round) {
        const auto log = services->crash_logs.snapshot();
        ASSERT_TRUE(log);
        EXPECT_EQ(log->type(), 64);
        EXPECT_FALSE(log->is_cut());
        EXPECT_EQ(log->message(), "Message Log");
        EXPECT_THAT(tags_of(*log), ElementsAre("Cstr", "Cver", "Ctim", "Ccst", "CwsC", "Cmbx",
                                               "Ckor", "Ccdp", "Csta"));
        ASSERT_TRUE(services->crash_logs.clear());
        // Clearing needs no answer of its own here; the ping makes sure that earlier messages are
        // handled before the log is looked for.
        ASSERT_TRUE(host->ping(1));
        EXPECT_FALSE(services->crash_logs.latest()) << "cleared";
    }
    EXPECT_FALSE(machine->stopped());
}

// A request by message and one by the fast interrupt end in the same abort code, 6, and are told
// apart by the log's type: 34 here, 33 in the next test.
TEST_F(CrashLog, TheHostForcesOneByMessage) {
    start_demo();
    ASSERT_TRUE(host->greet());
    const auto log = services->crash_logs.crash();
    ASSERT_TRUE(log);
    EXPECT_EQ(log->type(), 34);
    finish();
    EXPECT_EQ(_kor_abort_code, 6u);
}

TEST_F(CrashLog, TheHostForcesOneByTheFastInterrupt) {
    start_demo();
    ASSERT_TRUE(host->greet());
    machine->fiq().set(true);
    expect_log(33, "");
    EXPECT_EQ(_kor_abort_code, 6u);
}

TEST_F(CrashLog, AnAbortLeavesItsMessage) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        KOR_abort("%s and %0300d", "the end", 7);
    });
    ASSERT_TRUE(host->greet());
    expect_log(32, "the end and 000");
    // "the end and " is 12 characters and the padded number 300, so the message must arrive whole
    // with 312.
    EXPECT_EQ(services->crash_logs.latest()->message().size(), 12u + 300u);
}

// The sender fills the way to the host and then waits for room. If the abort, while talking to the
// host, let that thread run again, it could disturb the log; no second type means that nothing
// else went wrong while it was written.
TEST_F(CrashLog, AnAbortWakesNobodyWhoWaitsForTheHost) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        KOR_thread_create(
            "sender",
            [](void*) {
                for (;;)
                    KOR_mbi_endpoint_send_msg(endpoint, 0, KOR_FOREVER);
            },
            nullptr, nullptr, 2048, 20);
        KOR_abort("the end");
    });
    ASSERT_TRUE(host->greet());
    expect_log(32, "the end");
    EXPECT_EQ(services->crash_logs.latest()->second_type(), std::nullopt);
}

TEST_F(CrashLog, AStrayAccessEndsInOne) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        *reinterpret_cast<volatile int*>(0x123000) = 1;
    });
    ASSERT_TRUE(host->greet());
    expect_log(4, "writing 0x123000");
    EXPECT_EQ(_kor_abort_code, 3u);
}

TEST_F(CrashLog, AnOverflowOfTheInboxLeavesAWholeOne) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // Goes straight to the registers, past the host's own sending, so that nothing waits for room
    // between the nine writes.
    for (int i = 0; i < 9; ++i)
        wrapper->mailbox().write128(mailbox_registers::inbox_enqueue, {});
    expect_log(32, "Mbox:overflow");
    EXPECT_EQ(services->crash_logs.latest()->second_type(), std::nullopt);
}

// The host sends a buffer that nobody asked for, at 0x123000, the address whose use is a stray
// access in the test above. It must be forgotten over the sleep: the snapshot works only with the
// buffer granted after the wake.
TEST_F(CrashLog, WhatCameBeforeTheRequestIsNoBuffer) {
    start_demo();
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->send(1, 0x0010100000123000));
    sleep_and_wake(Power::sleep_4);
    ASSERT_TRUE(host->greet());
    EXPECT_TRUE(services->crash_logs.snapshot());
}

// Sizes go up to the next step, and the step depends on the size: 4 KiB up to 0xff000, 1 MiB
// beyond. So 1 becomes 0x1000, 0xff001 becomes 0x100000 and 0x100001 becomes 0x200000. Rounding
// down would leave a request for too little, or for nothing.
TEST(BufferMessage, NoSizeRoundsToNothing) {
    for (const auto& [size, rounded] : {std::pair<std::size_t, std::size_t>{1, 0x1000},
                                        {0xff000, 0xff000},
                                        {0xff001, 0x100000},
                                        {0xfffff, 0x100000},
                                        {0x100001, 0x200000}})
        EXPECT_EQ(kor_buffer_message::make(0, size).size(), rounded);
}

// A handler's section comes after "Ccdp" and before "Csta". As the handler aborts, the log closes
// with what was complete: the first crash keeps its type and message, the second leaves only its
// type, and neither the handler's section nor "Csta" is there.
TEST_F(CrashLog, ACrashInsideASectionEndsTheLogBeforeIt) {
    start_thread([] {
        KOR_crashlog_register_handler(
            0x42616420, 0,
            [](void*, std::byte*, std::size_t) -> std::size_t { KOR_abort("again"); }, nullptr);
        KOR_mgmt_wait_for_services();
        KOR_abort("first");
    });
    ASSERT_TRUE(host->greet());
    expect_log(32, "first");
    const auto log = services->crash_logs.latest();
    EXPECT_EQ(log->second_type(), 32u);
    EXPECT_EQ(tags_of(*log).back(), "Ccdp");
}

// The message is formatted while the log is being written, so the bad pointer faults in there. The
// log is still of type 32 for the abort, with 4, the type of a stray access, as its second.
TEST_F(CrashLog, AMessageThatCannotBePrintedLeavesOne) {
    start_thread([] {
        KOR_mgmt_wait_for_services();
        KOR_abort("%s", reinterpret_cast<const char*>(0x123000));
    });
    ASSERT_TRUE(host->greet());
    expect_log(32, "");
    EXPECT_EQ(services->crash_logs.latest()->second_type(), 4u);
}

void snapshot(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    _kor_crashlog_write(kor_crash_type::snapshot, nullptr, format, &arguments);
    va_end(arguments);
}

// The handler fills all the room it is given and then claims one byte more than that, so the
// writer must not trust the size it returns. The memory behind the buffer starts as zeros, and a
// single byte written too far would show there.
TEST_F(CrashLog, ASmallBufferHoldsTheBeginning) {
    alignas(4096) static struct { std::byte buffer[1024], behind[1024]; } memory;
    start_thread([] {
        KOR_crashlog_register_handler(
            1, 0,
            [](void*, std::byte* out, std::size_t room) {
                std::memset(out, 1, room);
                return room + 1;
            },
            nullptr);
        EXPECT_EQ(KOR_crashlog_init(nullptr, 1), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(KOR_crashlog_init(memory.buffer, 1023), KOR_ST_BUFFER_TOO_SMALL);
        EXPECT_EQ(KOR_crashlog_init(memory.buffer, sizeof memory.buffer), KOR_ST_OK);
        // Each length moves the start of the sections that follow by a byte, so the end of the
        // 1024 bytes falls at a different place in them each time.
        for (int length = 1; length < 1000; ++length) // the other sections get what it leaves
            snapshot("%0*d", length, 7);
        KOR_mgmt_wait_for_services();
        // Set once more after the services are up, so that the abort too writes into the small
        // buffer and its log is cut.
        EXPECT_EQ(KOR_crashlog_init(memory.buffer, sizeof memory.buffer), KOR_ST_OK);
        KOR_abort("no room");
    });
    ASSERT_TRUE(host->greet());
    expect_log(32, "no room");
    EXPECT_TRUE(services->crash_logs.latest()->is_cut());
    EXPECT_THAT(memory.behind, testing::Each(std::byte{}));
}

// --- reports ----------------------------------------------------------------------------------

TEST_F(Link, ReportsTimesStacksAndSleeps) {
    start_demo();
    ASSERT_TRUE(host->greet());
    const auto find = [&](const std::vector<chip::IoReport>& reports, std::uint64_t key) {
        const auto report = std::ranges::find(reports, key, &chip::IoReport::key);
        EXPECT_NE(report, reports.end());
        return *report;
    };
    constexpr auto thread_time = arch::tag("KOThExTt");
    const auto before = services->io_reports.refresh();
    ASSERT_EQ(before.size(), 10u);
    EXPECT_EQ(before[0].name, "Duty cycle");
    EXPECT_EQ(before[0].values[0].value, 100u);
    const auto slots = find(before, thread_time).values;
    ASSERT_EQ(slots.size(), 32u);
    EXPECT_EQ(slots[0].name, "kor_ep_w");
    EXPECT_EQ(slots[2].name, "main");
    EXPECT_EQ(slots[31].name, "IRQ");
    EXPECT_EQ(find(before, 0x4b4f53544b410000).values[2].value, 4096u) << "the first stack";

    // Each round trip costs the main thread and the interrupt handler some time, so a thousand of
    // them must raise both slots.
    for (std::uint64_t i = 0; i < 1000; ++i)
        ASSERT_TRUE(host->send(endpoint, i) && host->receive(endpoint));
    const auto after = find(services->io_reports.refresh(), thread_time).values;
    EXPECT_GT(after[2].value, slots[2].value);
    EXPECT_GT(after[31].value, slots[31].value);

    sleep_and_wake(Power::sleep_8);
    ASSERT_TRUE(host->greet());
    EXPECT_EQ(find(services->io_reports.refresh(), arch::tag("KOSlpCnt")).values[0].value, 1u);
}

// Four moments at which a host may leave: after a report was added, right after lending memory,
// instead of lending it, and the last again for crash logs. Each time both the greeting and the
// wake that follows must come to an end.
TEST_F(Link, AHostThatStopsListeningHoldsUpNoWake) {
    constexpr std::uint64_t request = 1, added = 8, crash_logs = 1, reports = 4;
    start_demo();
    struct Host {
        std::uint64_t number, last;
        bool lends;
    };
    for (const auto& [number, last, lends] : {Host{reports, added, true},
                                              {reports, request, true},
                                              {reports, request, false},
                                              {crash_logs, request, false}}) {
        // Copies the loop's values, since the handler stays in use after this round, through the
        // sleep and wake.
        host->handle(number, [=, this](std::uint64_t payload) {
            if (payload >> 52 == request && lends)
                host->post(number, payload | machine->lend(64 << 10).address);
            // Comes after the answer above, so in the cases that lend memory the firmware gets the
            // buffer first and the stop right behind it.
            if (payload >> 52 == last) host->post(0, stop(number));
        });
        EXPECT_TRUE(host->greet());
        sleep_and_wake(Power::sleep_4);
    }
}

// The stop follows the refresh without waiting for its answer, so the firmware may have reports to
// give and nobody to take them. It must neither hang nor lose them for a host that starts
// listening later.
TEST_F(Link, ReportsNeedNoListener) {
    constexpr std::uint64_t refresh = std::uint64_t{1} << 54;
    start_demo();
    ASSERT_TRUE(host->greet());
    host->post(4, refresh);
    ASSERT_TRUE(host->stop_endpoint(4) && host->ping(1));
    ASSERT_TRUE(host->start_endpoint(4));
    EXPECT_EQ(services->io_reports.refresh().size(), 10u);
}

// Two ways to refuse memory: sending the request back without an address, and sending a message of
// all zeros. The mask makes both from one handler.
TEST_F(Link, AHostWithoutMemoryGetsNoLogsAndNoReports) {
    constexpr std::uint64_t as_it_came = ~std::uint64_t{0}, nothing = 0;
    start_demo();
    for (const std::uint64_t answer : {as_it_came, nothing}) {
        for (const std::uint32_t number : {1, 2, 4})
            host->handle(number, [=, this](std::uint64_t payload) {
                if (payload >> 52 == 1) host->post(number, payload & answer);
            });
        ASSERT_TRUE(host->greet());
        // A line and a refresh both want the memory that was refused. The ping shows that the
        // firmware drops them and goes on.
        host->post(2, Syslog::unknown_command);
        host->post(4, std::uint64_t{1} << 54);
        EXPECT_TRUE(host->ping(1));
        sleep_and_wake(Power::sleep_4);
    }
    // New services take the place of the handlers above. Once the host has memory to lend, logs
    // and reports must work, whatever it refused before.
    services.emplace(*machine, *host); // now it has some
    ASSERT_TRUE(host->greet());
    EXPECT_TRUE(services->crash_logs.snapshot());
    EXPECT_EQ(services->io_reports.refresh().size(), 10u);
}

TEST_F(Link, AReportOfOnesOwn) {
    // Static, as the firmware is given its address and reads it whenever the host refreshes. The
    // function yields 10 plus the index as the value and 7 as the detail, so slot 1 must show 11
    // and 7.
    static kor_reporter reporter{1,
                                 kor_reporter::detailed,
                                 "Colours",
                                 "Test",
                                 0,
                                 0,
                                 2,
                                 [](const kor_reporter&, std::uint32_t index, void* detail) {
                                     *static_cast<std::uint64_t*>(detail) = 7;
                                     return std::uint64_t{10} + index;
                                 }};
    // A report can be added only once the services run. Names are cut to eight characters, which
    // makes "greenish yellow" into "greenish", and the firmware's own duty cycle takes none.
    start_thread([] {
        EXPECT_EQ(_kor_ioreporting_add(&reporter), KOR_ST_NOT_ACTIVE);
        KOR_mgmt_wait_for_services();
        EXPECT_EQ(_kor_ioreporting_add(&reporter), KOR_ST_OK);
        const char* const names[] = {"red", "greenish yellow"};
        EXPECT_EQ(_kor_ioreporting_update(1, 0, names), KOR_ST_OK);
        EXPECT_EQ(_kor_ioreporting_update(1, 1, names), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(_kor_ioreporting_update_one(arch::tag("KODutyCl"), 0, "x"), KOR_ST_NOT_SUPPORTED);
        // Tells the host that the names are set, then waits, so that the firmware is still there
        // when the host refreshes.
        KOR_mbi_endpoint_send_msg(endpoint, 0, KOR_FOREVER);
        std::uint64_t unused;
        KOR_mbi_endpoint_receive_msg(endpoint, &unused, KOR_FOREVER);
    });
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->receive(endpoint)) << "the report has its names";
    // Reports come in the order they were added, so the test's own is the last.
    const chip::IoReport report = services->io_reports.refresh().back();
    ASSERT_TRUE(host->send(endpoint, 0));
    EXPECT_EQ(finish(), "done");
    EXPECT_EQ(report.group, "Test");
    ASSERT_EQ(report.values.size(), 2u);
    EXPECT_EQ(report.values[0].name, "red");
    EXPECT_EQ(report.values[1].name, "greenish");
    EXPECT_EQ(report.values[1].value, 11u);
    EXPECT_EQ(report.values[1].detail, 7u);
}

TEST_F(Link, AReportNeedsNoListenerToBeAdded) {
    static kor_reporter reporter{
        1,         kor_reporter::named,
        "Colours", "Test",
        0,         0,
        1,         [](const kor_reporter&, std::uint32_t, void*) { return std::uint64_t{1}; }};
    start_thread([] {
        std::uint64_t unused;
        KOR_mgmt_wait_for_services();
        // Waits until the host has stopped endpoint 4; otherwise the report might be added while
        // it still listens.
        KOR_mbi_endpoint_receive_msg(endpoint, &unused, KOR_FOREVER);
        EXPECT_EQ(_kor_ioreporting_add(&reporter), KOR_ST_OK);
        EXPECT_EQ(_kor_ioreporting_update_one(1, 0, "red"), KOR_ST_OK);
    });
    ASSERT_TRUE(host->greet() && host->stop_endpoint(4) && host->ping(1));
    ASSERT_TRUE(host->send(endpoint, 0));
    EXPECT_EQ(finish(), "done");
}

// --- the trace --------------------------------------------------------------------------------

struct Trace : Link {
    static constexpr std::uint64_t mark = std::uint64_t{3} << 56;
    // The mark is in the top byte, the type starts at bit 48 and the fields fill the 48 bits
    // below: message(4, 10) is 0x030400000000000a.
    static constexpr std::uint64_t message(std::uint64_t type, std::uint64_t fields = 0) {
        return mark | type << 48 | fields;
    }
    /// Records events whenever the test says so.
    void start_tracing(std::uint32_t entries) {
        start_thread([entries] {
            EXPECT_EQ(_kor_kdebug_record(1, 0), KOR_ST_NOT_PRESENT);
            EXPECT_EQ(KOR_kdebug_init(entries, KOR_DEV_KDEBUG), KOR_ST_OK);
            KOR_kdebug_set_time_type(1);
            KOR_mgmt_wait_for_services();
            for (std::uint32_t i = 0; i < entries; ++i)
                EXPECT_EQ(_kor_kdebug_record(0x81000008, 2, i, 5), KOR_ST_OK);
            EXPECT_EQ(_kor_kdebug_record(0x81000008, 0), KOR_ST_FULL);
            std::uint64_t unused;
            KOR_mbi_endpoint_receive_msg(endpoint, &unused, KOR_FOREVER);
            EXPECT_EQ(_kor_kdebug_record(0x81000008, 0), KOR_ST_OK);
        });
        ASSERT_TRUE(host->greet());
    }
};

TEST_F(Trace, TheHostReadsTheRing) {
    start_tracing(10);
    // Message 8 asks where things are. The first answer gives the ring, with its page number from
    // bit 24 up and its count of entries below; the second gives the address of the filter.
    ASSERT_TRUE(host->send(3, message(8)));
    const std::uint64_t ring = *host->receive(3), filter = *host->receive(3);
    EXPECT_EQ(ring >> 48, message(2) >> 48);
    // One more than the ten asked for: a slot always stays empty, which tells a full ring from an
    // empty one.
    EXPECT_EQ(ring & 0xffffff, 11u);
    EXPECT_EQ(filter >> 48, message(3) >> 48);
    EXPECT_EQ(machine->memory(filter & 0xffffffffffff, 8192)[8191], std::byte{0xff});

    // Message 7 asks how far the trace has come. The kind of time is told first, then the index up
    // to which events are written.
    ASSERT_TRUE(host->send(3, message(7)));
    EXPECT_EQ(host->receive(3), message(6, 1)) << "the kind of time";
    EXPECT_EQ(host->receive(3), message(4, 10));
    const auto memory = machine->memory((ring >> 24 & 0xffffff) << 12, 11 * 32);
    kor_kdebug_event events[11];
    std::memcpy(events, memory.data(), sizeof events);
    EXPECT_EQ(events[9].code, 0x81000008u);
    EXPECT_THAT(events[9].arguments, ElementsAre(9, 5, 0, 0));
    EXPECT_GT(events[9].time, events[8].time);

    ASSERT_TRUE(host->send(3, message(3, 11))) << "no such index: ignored";
    // Says that everything before index 10 is read. The firmware then wipes these entries, as the
    // time of event 9 shows, and has room again.
    ASSERT_TRUE(host->send(3, message(3, 10)));
    ASSERT_TRUE(host->ping(1));
    std::memcpy(events, memory.data(), sizeof events);
    EXPECT_EQ(events[9].time, 0u);
    ASSERT_TRUE(host->send(3, message(7)));
    EXPECT_FALSE(host->receive(3)) << "it has read them all";
    ASSERT_TRUE(host->send(endpoint, 0)) << "there is room again";
    EXPECT_EQ(finish(), "done");
}

// The first request comes while endpoint 3 isn't started and must do no harm; the same one gets
// its answer after the start. This thread sets no kind of time, so the index is the first thing
// the host hears.
TEST_F(Trace, TheHostMayAskBeforeItListensAndLeaveWhileItReads) {
    start_thread([] {
        KOR_kdebug_init(10, KOR_DEV_KDEBUG);
        KOR_mgmt_wait_for_services();
        _kor_kdebug_record(0x81000008, 0);
        for (;;)
            _kor_sleep(1000);
    });
    meet({.endpoints = ~std::uint64_t{1 << 3}});
    ASSERT_TRUE(host->greet() && host->send(3, message(7)) && host->ping(1));
    ASSERT_TRUE(host->start_endpoint(3) && host->send(3, message(7)));
    EXPECT_EQ(host->receive(3), message(4, 1));
    ASSERT_TRUE(host->stop_endpoint(3));
    EXPECT_TRUE(host->set_firmware_power(Power::reduced)) << "it doesn't wait for the reader";
}

TEST_F(Trace, TheHostMayLendTheRingAndSayMuchAtOnce) {
    start_thread([] {
        KOR_kdebug_init(10, KOR_DEV_KDEBUG);
        KOR_mgmt_wait_for_services();
        std::uint64_t code;
        while (KOR_mbi_endpoint_receive_msg(endpoint, &code, KOR_FOREVER) == KOR_ST_OK) {
            EXPECT_EQ(_kor_kdebug_record(static_cast<std::uint32_t>(code), 0), KOR_ST_OK);
            KOR_mbi_endpoint_send_msg(endpoint, 0, KOR_FOREVER);
        }
    });
    ASSERT_TRUE(host->greet());
    // The ring is lent 8 bytes into the page, so the firmware can't count on it starting at a
    // page's beginning. With ten events it needs 11 * 32 bytes and fits easily.
    const chip::SharedMemory ring = machine->lend(4096);
    const auto code_of = [&](std::size_t index) {
        kor_kdebug_event event;
        std::memcpy(&event, ring.data + 8 + index * sizeof event, sizeof event);
        return event.code;
    };
    // Pause, new ring, resume, all posted without waiting in between. The firmware must take them
    // in this order, as recording is off while the ring is exchanged.
    for (const std::uint64_t word : {message(5), message(1, ring.address + 8), message(6)})
        host->post(3, word);
    ASSERT_TRUE(host->ping(1) && host->send(endpoint, 0x81000008) && host->receive(endpoint));
    ASSERT_TRUE(host->send(3, message(7)));
    EXPECT_EQ(host->receive(3), message(4, 1));
    EXPECT_EQ(code_of(0), 0x81000008u);

    ASSERT_TRUE(host->send(3, message(3, 1)));
    ASSERT_TRUE(host->send(endpoint, 0x8100000c) && host->receive(endpoint));
    // The host reads the memory directly, so whatever is still in the cache has to be written back
    // before the firmware sleeps.
    ASSERT_TRUE(host->set_firmware_power(Power::reduced));
    EXPECT_EQ(code_of(1), 0x8100000cu) << "nothing is left in the cache, to come later";
}

// Tries an address that isn't aligned and a null one, each for the ring and for the filter. The
// ten events must still be there afterwards, so the old ring was kept.
TEST_F(Trace, MemoryThatCanNotBeMappedIsNotUsed) {
    start_tracing(10);
    for (const std::uint64_t address : {machine->lend(4096).address + 3, std::uint64_t{0}})
        for (const std::uint64_t type : {1, 2})
            ASSERT_TRUE(host->send(3, message(type, address)));
    ASSERT_TRUE(host->send(3, message(7)));
    EXPECT_EQ(host->receive(3), message(6, 1));
    EXPECT_EQ(host->receive(3), message(4, 10)) << "the trace goes on where it was";
}

TEST_F(Trace, TheHostSaysWhatItWants) {
    start_thread([] {
        KOR_kdebug_init(10, KOR_DEV_KDEBUG);
        KOR_mgmt_wait_for_services();
        // The host sends the status it expects as the message itself, and the thread compares it
        // with what recording returns. One thread can so serve every step of the test.
        std::uint64_t expected;
        while (KOR_mbi_endpoint_receive_msg(endpoint, &expected, KOR_FOREVER) == KOR_ST_OK) {
            EXPECT_EQ(_kor_kdebug_record(0x10000, 0), expected);
            KOR_mbi_endpoint_send_msg(endpoint, 0, KOR_FOREVER);
        }
    });
    ASSERT_TRUE(host->greet());
    const auto expect = [&](kor_status status) {
        ASSERT_TRUE(host->send(endpoint, status) && host->receive(endpoint));
    };
    expect(KOR_ST_OK);
    ASSERT_TRUE(host->send(3, message(5)) && host->ping(1));
    expect(KOR_ST_NOT_ACTIVE);
    ASSERT_TRUE(host->send(3, message(6)) && host->ping(1));
    expect(KOR_ST_OK);
    // Message 8 brings two answers; the ring's is dropped here and the filter's address taken from
    // the next.
    ASSERT_TRUE(host->send(3, message(8)) && host->receive(3));
    const std::uint64_t filter = *host->receive(3) & 0xffffffffffff;
    // The filter has a bit for each value of a code's upper 16 bits, 65536 in 8192 bytes. 0x10000
    // >> 16 is 1, and 0xfd clears bit 1 of the first byte, so just this code's group is turned
    // away. Message 9 makes the firmware take up the change.
    machine->memory(filter, 1)[0] = std::byte{0xfd};
    ASSERT_TRUE(host->send(3, message(9)) && host->ping(1));
    expect(KOR_ST_FILTERED);
}

} // namespace
