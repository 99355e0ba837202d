// Commands of the host, and what happens around them.

#include "camera/test/machine.h"
#include "chip/host/camera/rpc_server.h"

#include <gmock/gmock.h>

using camera::TestCommand;
using camera::TestOpcode;
using testing::HasSubstr;

namespace {

// Does the handshake step by step instead of calling `start`, so that `block` stays at hand for
// tests that need the firmware's addresses. The procedure adds one to the first word of the
// message in place, which is why `call_host` with 41 answers 42.
struct CameraCommands : camera::test::CameraMachine {
    CameraCommands() {
        EXPECT_TRUE(host.greet());
        block = host.prepare({});
        EXPECT_TRUE(host.lend(block) && host.open());
        server.serve(camera::test_procedure, [](chip::RpcServer::Buffers buffers) {
            ++*reinterpret_cast<std::uint32_t*>(buffers[0].data());
            return EXE_STATUS_OK;
        });
    }
    sBootArgs block;
    chip::RpcServer server{host};
};

} // namespace

TEST_F(CameraCommands, AreAnsweredInTheirBuffers) {
    struct {
        TestOpcode opcode = TestOpcode::reverse;
        char text[8] = {'s', 't', 'r', 'e', 's', 's', 'e', 'd'};
    } command;
    int answers = 0;
    // The eight commands go out without waiting for an answer, as many as the IO ring has slots.
    for (int i = 0; i < 8; ++i)
        ASSERT_TRUE(io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                            [&](chip::CommandSender::Answer answer) {
                                ASSERT_EQ(answer.size(), sizeof(command));
                                EXPECT_EQ(std::memcmp(&answer[4], "desserts", 8), 0);
                                ++answers;
                            }));
    EXPECT_TRUE(host.wait([&] { return answers == 8; }));
}

TEST_F(CameraCommands, OutsideTheHostsMemoryAreRefused) {
    const auto buffer = static_cast<std::uint32_t>(machine.lend(64).address);
    // The fields are the address, the size of the command and the room for the answer. In the
    // third case the command ends exactly at 0xa0000000 and only its answer, 8 bytes longer,
    // passes it. In the fourth, 0xfffffff8 + 16 wraps to 8 in 32 bits, so the end alone does not
    // show that the range is wrong.
    const chip::RingMessage wrong[] = {
        {0, 8, 8},                          // nowhere
        {0x5000, 8, 8},                     // the firmware itself
        {0x9ffffff8, 8, 16},                // the answer would leave the window
        {0xfffffff8, 16, 16},               // beyond all addresses
        {block.extra_heap_base + 64, 8, 8}, // the firmware's heap
        {buffer, 0, 8},                     // nothing in it
    };
    for (const chip::RingMessage& it : wrong) {
        std::optional<chip::RingMessage> answer;
        ASSERT_TRUE(io.post(it, [&](const chip::RingMessage& message) { answer = message; }));
        ASSERT_TRUE(host.wait([&] { return answer.has_value(); }));
        EXPECT_EQ(*answer, (chip::RingMessage{it.address, 0, 0}));
    }
    EXPECT_THAT(log, HasSubstr("refused a command of 8 bytes at 0x5000"));
    EXPECT_EQ(ask(TestOpcode::count), 1u); // and life goes on
}

TEST_F(CameraCommands, CanAskTheHostInReturn) {
    ask(TestOpcode::count); // the controller has what it keeps
    const std::size_t blocks = host.memory().blocks().size();
    EXPECT_EQ(ask(TestOpcode::call_host, 41), 42u);
    EXPECT_EQ(host.memory().blocks().size(), blocks); // the message's memory has come back
}

TEST_F(CameraCommands, AHostThatTakesNoLinesLosesLines) {
    ask(TestOpcode::count);
    log.clear();
    host.log().read_terminal(false);
    ask(TestOpcode::fill_log, 2000);
    EXPECT_EQ(ask(TestOpcode::call_host, 1), 2u);
    host.log().read_terminal(true);
    ask(TestOpcode::fill_log, 1);
    std::string expected; // what there was room for is as it was written
    for (int line = 1; line <= 768; ++line)
        expected += "line " + std::to_string(line) + " of 2000\n";
    EXPECT_EQ(log.substr(0, expected.size()), expected);
    ask(TestOpcode::fill_log, 1);
    EXPECT_THAT(log.substr(expected.size()), HasSubstr("line 1 of 1\n"));
}

TEST_F(CameraCommands, DoorbellsCanWaitForEachOther) {
    const auto time_of_an_answer = [&] {
        const std::uint64_t before = machine.now();
        ask(TestOpcode::count);
        return machine.now() - before;
    };
    constexpr std::uint64_t millisecond = 24'000;
    // This value is refused with all ones and changes nothing, as the quick answer after it shows.
    // At 10'000 an answer takes over 120'000 ticks, 5 ms; 0 brings back prompt answers.
    EXPECT_EQ(ask(TestOpcode::cadence, 1'000'001), ~0u);
    EXPECT_LT(time_of_an_answer(), millisecond);
    EXPECT_EQ(ask(TestOpcode::cadence, 10'000), 0u);
    EXPECT_GT(time_of_an_answer(), 5 * millisecond);
    EXPECT_EQ(ask(TestOpcode::cadence, 1), 0u) << "which leaves time for the rest";
    EXPECT_LT(time_of_an_answer(), millisecond);
    EXPECT_EQ(ask(TestOpcode::cadence, 0), 0u);
    EXPECT_LT(time_of_an_answer(), millisecond);
}

TEST_F(CameraCommands, SleepKeepsWhatRuns) {
    EXPECT_EQ(ask(TestOpcode::cadence, 10'000), 0u); // a timer that runs
    const TestCommand command{TestOpcode::suspend, 14};
    std::optional<std::uint32_t> value;
    const auto listen = [&](chip::CommandSender::Answer answer) {
        value = reinterpret_cast<const TestCommand*>(answer.data())->value;
    };
    // Sent without waiting, because the answer to `suspend` is read only once the firmware runs
    // again. The order is fixed: the firmware must be asleep before the wrapper is reset, and the
    // wrapper reset before the host resumes it.
    ASSERT_TRUE(io.send(std::as_bytes(std::span(&command, 1)), sizeof(command), listen));
    ASSERT_TRUE(host.wait_for_sleep());
    wrapper.reset();
    ASSERT_TRUE(host.resume());
    EXPECT_TRUE(host.wait([&] { return value.has_value(); }));
    EXPECT_EQ(value, 42u);
    EXPECT_THAT(log, HasSubstr("------- Resumed -------\n"));
    EXPECT_EQ(ask(TestOpcode::call_host, 3), 4u);
    EXPECT_EQ(ask(TestOpcode::cadence, 0), 0u);
}
