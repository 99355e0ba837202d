// An image that brings the memory for its diagnostics, where others borrow it from the host.

#include "kernel/diagnostics/kdebug.h"
#include "kernel/diagnostics/syslog.h"
#include "kernel/image.h"
#include "kernel/link/mbi.h"
#include "kernel/test/link.h"

namespace {

using namespace kernel_test;

// Aligned to pages and part of the image itself, so they keep their contents when memory lent by
// the host is gone.
alignas(4096) std::byte crashlog[0x4000], lines[0x1000], events[0x1000], filter[0x2000];

constexpr kor_image image{
    .platform = {.devices = kor_standard_devices},
    .endpoints = korvo_demo::endpoints,
    .diagnostics = {.crashlog_buffer = crashlog,
                    .syslog = {.shared = true, .buffer = lines},
                    .trace = {.shared = false, .events = events, .filter = filter},
                    .own_io_reports = true}};

// One line is logged before there is a host, and one more in each round after it has greeted. All
// must arrive once and in order, across a sleep.
TEST_F(Link, TellsOfItselfWithoutBorrowing) {
    start_thread([] {
        _kor_syslog_guarded_log(3, "early.c", 1, "before the host");
        for (std::uint64_t message;;) {
            KOR_mbi_endpoint_receive_msg(endpoint, &message, KOR_FOREVER);
            _kor_syslog_guarded_log(3, "late.c", 1, "message %u", static_cast<unsigned>(message));
        }
    });
    std::vector<std::string> read;
    services->syslog.listen([&](const chip::Syslog::Line& line) { read.emplace_back(line.text); });
    for (const unsigned round : {1u, 2u}) {
        ASSERT_TRUE(host->greet() && host->send(endpoint, round));
        // Round 1 waits for two lines, the early one and its own, and round 2 for three.
        ASSERT_TRUE(host->wait([&] { return read.size() > round; }));
        EXPECT_EQ(services->io_reports.refresh().size(), 10u);
        EXPECT_TRUE(services->crash_logs.snapshot());
        sleep_and_wake(Power::sleep_4); // which would take borrowed memory away
    }
    EXPECT_THAT(read, testing::ElementsAre("before the host", "message 1", "message 2"));
    // A payload with 1 above bit 52 is about a buffer. The firmware may send such a message to
    // tell where its own memory is, but one from the host would mean that it has lent some.
    for (const Said& said : take_heard())
        EXPECT_FALSE(said.sender == 'H' && said.payload >> 52 == 1) << "the host has lent memory";
}

TEST_F(Link, ATraceThatIsNotSharedTellsOnlyItsSize) {
    start_thread([] {
        // The answer below counts 128 for a request of 127, so the trace takes one slot more than
        // is asked for. That is why 128 doesn't fit any more.
        EXPECT_EQ(KOR_kdebug_init(128, KOR_DEV_KDEBUG), KOR_ST_NO_MEMORY) << "one slot too many";
        EXPECT_EQ(KOR_kdebug_init(127, KOR_DEV_KDEBUG), KOR_ST_OK);
        EXPECT_EQ(static_cast<void*>(_kor_kdebug.events), events);
        // Keeps the thread alive while the host asks.
        _kor_sleep(1'000'000);
    });
    ASSERT_TRUE(host->greet() && host->send(3, 0x0308000000000000));
    // The low bits hold the number of slots, and no address comes with it.
    EXPECT_EQ(host->receive(3), 0x0301000000000000u + 128);
}

} // namespace

KOR_IMAGE(image)
