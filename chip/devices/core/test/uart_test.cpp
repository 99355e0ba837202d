/*
 * Drives the serial port through its registers and checks status bits, interrupt lines and the
 * characters on both sides. The first two tests use it as a console, where characters move at
 * once. The third connects a clock and a far end, so that nothing leaves or arrives until time
 * passes.
 */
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

    // The new bit 0x20 loops the output back into the input, so output() stays as it was.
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
    // 35 characters were typed, so 34 still wait after this read, enough to raise the flag again.
    read(input);
    EXPECT_TRUE(received.raised) << "the next one has come";
    write(status, 0x10);
    // Only bit 0x80 is new. Its change from 0 to 1 while characters wait raises the timeout flag
    // 0x8.
    write(control, 0x3c85);
    EXPECT_TRUE(received.raised) << "they have waited for long";
    EXPECT_EQ(read(status) & 0x18, 0x8u);
}

TEST_F(Uart, WithAFarEndCharactersTakeTheirTime) {
    struct : chip::Clock {
        std::uint64_t now() override { return time; }
        void set_alarm(chip::Alarm& which, std::uint64_t) override { alarm = &which; }
        // Rings once however far time has moved, so the port has to catch up on several characters
        // in one call.
        void pass(std::uint64_t ticks) { time += ticks, alarm->ring(); }
        std::uint64_t time = 0;
        chip::Alarm* alarm = nullptr;
    } clock;
    // The 160 ticks follow from the divisor below: 10 bits * (16 - 12) * (3 + 1).
    constexpr std::uint64_t error_status = 0x14, baud_divisor = 0x28, character = 160;
    std::string heard;
    uart.connect(clock, [&](std::uint8_t each) { heard += static_cast<char>(each); });
    write(baud_divisor, 12 << 16 | 3);
    write(fifo_control, 1);
    write(control, 0x4005);
    for (const char each : {'a', 'b', 'c'})
        write(output, each);
    clock.pass(2 * character);
    EXPECT_EQ(heard, "ab");
    EXPECT_EQ(read(status) & 6, 2u) << "the last one is on the line";

    uart.send('x', uart.parity);
    for (int i = 0; i < 16; ++i)
        uart.send('y');
    // Sixteen characters fill the FIFO. The seventeenth, one character time later, finds no room
    // and is the overrun.
    clock.pass(16 * character);
    EXPECT_EQ(read(error_status), uart.parity);
    clock.pass(character);
    EXPECT_EQ(read(error_status), uart.overrun);
    EXPECT_EQ(read(status) & 0x44, 0x44u);
}

} // namespace
