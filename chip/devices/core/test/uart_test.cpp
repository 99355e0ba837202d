#include "chip/devices/core/uart.h"

#include "chip/devices/core/test/line.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint64_t control = 0x04, fifo_control = 0x08, status = 0x10, fifo_status = 0x18;
constexpr std::uint64_t output = 0x20, input = 0x24;

struct Uart : testing::Test {
    std::uint64_t read(std::uint64_t offset) { return uart.read(offset, 4); }
    void write(std::uint64_t offset, std::uint64_t value) { uart.write(offset, 4, value); }

    Level received, sent;
    chip::Uart uart{{.receive = &received, .transmit = &sent}};
};

TEST_F(Uart, MovesCharactersWithoutInterrupts) {
    write(control, 0x405);
    EXPECT_EQ(read(status) & 3, 2u);
    write(output, 'a');
    write(output, 'b');
    EXPECT_EQ(uart.output(), "ab");
    uart.type("xy");
    EXPECT_EQ(read(status) & 3, 3u);
    EXPECT_EQ(read(fifo_status), 1u) << "the others wait outside";
    EXPECT_EQ(read(input), std::uint64_t{'x'});
    EXPECT_EQ(read(input), std::uint64_t{'y'});
    EXPECT_EQ(read(status) & 3, 2u);
    EXPECT_FALSE(received.raised || sent.raised);

    write(control, 0x425);
    write(output, 'c');
    EXPECT_EQ(read(input), std::uint64_t{'c'}) << "from the own output";
    EXPECT_EQ(uart.output(), "ab");
}

TEST_F(Uart, InterruptsStayUntilTheirFlagsAreWrittenBack) {
    write(fifo_control, 0x47);
    write(control, 0x3c05);
    write(output, 'a');
    EXPECT_TRUE(sent.raised);
    write(status, 0x20);
    EXPECT_FALSE(sent.raised);

    uart.type("a text that has no room in the port");
    EXPECT_TRUE(received.raised);
    EXPECT_EQ(read(fifo_status), 0x100u);
    write(status, 0x10);
    EXPECT_FALSE(received.raised);
    read(input);
    EXPECT_TRUE(received.raised) << "the next one has come";
    write(status, 0x10);
    write(control, 0x3c85);
    EXPECT_TRUE(received.raised) << "they have waited for long";
    EXPECT_EQ(read(status) & 0x18, 0x8u);
}

} // namespace
