/*
 * Feeds numbered lines into a terminal over a loopback channel and compares the collected log with
 * the order of sending. A line's text is its own kind in decimal, so one digit in the log tells
 * both which line was printed and when. The console callback adds angle brackets, which sets its
 * output apart from lines that went to the logger: <4><0> against 40.
 */
#include "pellum/link/CTerminalOut.h"

#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/profile.h"
#include "pellum/test/loopback.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace pellum::test;

namespace {

/// Each line is its kind. All are there before the terminal's task sees the first.
void send_lines(bool toLogger, std::initializer_list<std::uint32_t> kinds) {
    const Loopback firmware;
    CTerminalOut::console = [](const char* text) { CLogger::Print("<%s>", text); };
    const CTerminalOut terminal("TERMINAL", nullptr, 28, toLogger, true,
                                FakeChannelManagerHostGet("TERMINAL"),
                                FakeChannelIndexHostGet("TERMINAL"));
    CChannelManager* const manager = firmware.ChannelManagerGet("TERMINAL");
    sIOPChannel* const ring =
        manager->RegisterByIndex(firmware.ChannelIndexGet("TERMINAL"), nullptr, nullptr);
    {
        const pellum::port::Section at_once;
        for (const std::uint32_t kind : kinds) {
            // Texts lie 128 bytes apart, kind 4 at byte 512, so none overwrites another that still
            // waits in the ring.
            std::sprintf(reinterpret_cast<char*>(&firmware.host_memory()[128 * kind]), "%u", kind);
            IOProcessorChannelUnidirectionalSend(ring, firmware.host_address(128 * kind), 1, kind);
        }
    }
    manager->Unregister(ring);
}

} // namespace

TEST(Terminal, PrintsLinesOfAllKindsInOrder) {
    run([] { send_lines(false, {4, 0, 1, 2, 3}); });
    EXPECT_EQ(log(), "<4><0><1><2><3>");
    run([] { send_lines(true, {4, 0}); });
    EXPECT_EQ(log(), "40");
}

TEST(Terminal, DoesNotPrintWhatIsNoLine) {
    EXPECT_EQ(stop_of([] { send_lines(false, {5, 1}); }), pellum::profile.strict ? "0" : "");
    EXPECT_EQ(log().find("<5>"), std::string::npos);
    EXPECT_EQ(log().ends_with("<1>"), !pellum::profile.strict);
}
