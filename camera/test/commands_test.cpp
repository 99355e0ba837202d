// Commands of the host, and what happens around them.

#include "camera/test/host.h"
#include "chip/native/machine.h"
#include "platform/lindu/native/reset.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using camera::TestCommand;
using camera::TestOpcode;
using camera::test::Host;
using testing::HasSubstr;

namespace {

struct CameraCommands : testing::Test {
    CameraCommands() { host.boot(); }
    std::uint32_t lend(std::size_t size) {
        return static_cast<std::uint32_t>(machine.lend(size).address);
    }

    chip::Machine machine{lindu::reset, chip::Starts::again};
    Host host{machine};
};

} // namespace

TEST_F(CameraCommands, AreAnsweredInTheirBuffers) {
    const char text[] = "....stressed";
    std::uint32_t buffers[8];
    for (std::uint32_t& buffer : buffers) {
        buffer = lend(64);
        char command[12];
        std::memcpy(command, text, sizeof(command));
        const auto opcode = TestOpcode::reverse;
        std::memcpy(command, &opcode, sizeof(opcode));
        host.send(command, sizeof(command), buffer);
    }
    for (const std::uint32_t buffer : buffers) {
        const pellumIOPMessageEntry answer = host.take();
        EXPECT_EQ(answer.address, buffer | 1);
        EXPECT_EQ(answer.size, 12u);
        const auto memory = machine.memory(buffer + 4, 8);
        EXPECT_EQ(std::string(reinterpret_cast<char*>(memory.data()), 8), "desserts");
    }
}

TEST_F(CameraCommands, OutsideTheHostsMemoryAreRefused) {
    const std::uint32_t buffer = lend(64);
    const struct {
        std::uint32_t address, size, room;
    } wrong[] = {
        {0, 8, 8},                   // nowhere
        {0x5000, 8, 8},              // the firmware itself
        {0x9ffffff8, 8, 16},         // the answer would leave the window
        {0xfffffff8, 16, 16},        // beyond all addresses
        {buffer, 0, 8},              // nothing in it
        {host.extra_heap + 64, 8, 8} // the firmware's heap
    };
    for (const auto& it : wrong) {
        host.post(it.address, it.size, it.room);
        const pellumIOPMessageEntry answer = host.take();
        EXPECT_EQ(answer.address, it.address | 1);
        EXPECT_EQ(answer.size, 0u);
    }
    EXPECT_THAT(host.log, HasSubstr("refused a command of 8 bytes at 0x5000"));
    EXPECT_EQ(host.ask(TestOpcode::count).value, 1u); // and life goes on
}

TEST_F(CameraCommands, CanAskTheHostInReturn) {
    EXPECT_EQ(host.ask(TestOpcode::call_host, 41).value, 42u);
    EXPECT_EQ(host.requests.back().size, 0u); // its memory has come back
}

TEST_F(CameraCommands, AHostThatTakesNoLinesLosesLines) {
    host.ask(TestOpcode::count);
    host.log.clear();
    host.takes_lines = false;
    host.ask(TestOpcode::fill_log, 2000);
    EXPECT_EQ(host.ask(TestOpcode::call_host, 1).value, 2u);
    host.takes_lines = true;
    host.ask(TestOpcode::fill_log, 1);
    // What there was room for is as it was written.
    std::string expected;
    for (int line = 1; line <= 768; ++line)
        expected += "line " + std::to_string(line) + " of 2000\n";
    EXPECT_EQ(host.log.substr(0, expected.size()), expected);
    host.ask(TestOpcode::fill_log, 1);
    EXPECT_THAT(host.log.substr(expected.size()), HasSubstr("line 1 of 1\n"));
}

TEST_F(CameraCommands, DoorbellsCanWaitForEachOther) {
    const auto rings = [&](int answers) {
        const std::uint32_t buffer = lend(64);
        const unsigned before = host.registers.rings_heard();
        for (int i = 0; i < answers; ++i) {
            const TestCommand command{TestOpcode::count, 0};
            host.send(&command, sizeof(command), buffer);
            host.take();
        }
        const std::uint64_t end = machine.now() + 24'000 * 20;
        host.wait([&] { return machine.now() > end; });
        return host.registers.rings_heard() - before;
    };
    EXPECT_EQ(host.ask(TestOpcode::cadence, 1'000'001).value, ~0u);
    EXPECT_EQ(rings(4), 4u);
    EXPECT_EQ(host.ask(TestOpcode::cadence, 10'000).value, 0u);
    EXPECT_LE(rings(4), 2u);
    EXPECT_EQ(host.ask(TestOpcode::cadence, 0).value, 0u);
    EXPECT_EQ(rings(4), 4u);
}

TEST_F(CameraCommands, SleepKeepsWhatRuns) {
    EXPECT_EQ(host.ask(TestOpcode::cadence, 10'000).value, 0u); // a timer that runs
    const TestCommand command{TestOpcode::suspend, 0};
    const std::uint32_t buffer = lend(64);
    host.registers.set_scratch(0, 0);
    host.send(&command, sizeof(command), buffer);
    host.wait([&] { return host.registers.scratch(0) == pellum_handshake_word; });

    host.registers.lose_power();
    machine.start();
    EXPECT_EQ(host.take().address, buffer | 1);
    EXPECT_THAT(host.log, HasSubstr("------- Resumed -------\n"));
    EXPECT_EQ(host.registers.scratch(7), pellum_handshake_word);
    EXPECT_EQ(host.ask(TestOpcode::call_host, 3).value, 4u);
    EXPECT_EQ(host.ask(TestOpcode::cadence, 0).value, 0u);
}
