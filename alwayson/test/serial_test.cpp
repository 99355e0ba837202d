#include "alwayson/OSPRY/serial/OSPRYFifoSerialDevice.h"
#include "alwayson/OSPRY/serial/OSPRYSerialTransport.h"
#include "alwayson/test/rig.h"

namespace {

/// What is written to it can be read from it.
struct LoopedUart : kor_device {
    LoopedUart() : kor_device(block) {}

    static kor_status control(kor_device* device, std::uint32_t code, std::uint64_t argument,
                              void*) {
        if (code == KOR_UART_ON_RECEIVE && argument != 0)
            static_cast<LoopedUart*>(device)->on_receive =
                *reinterpret_cast<const kor_uart_callback*>(argument);
        return KOR_ST_OK;
    }
    static kor_status transfer(kor_device* device, std::uint32_t flags, void* buffer,
                               std::size_t* count) {
        // A read takes at most the bytes present and stores that number in count, so an empty fifo
        // gives OK with a count of zero.
        std::string& fifo = static_cast<LoopedUart*>(device)->fifo;
        if (flags == kor_uart::write)
            fifo.append(static_cast<char*>(buffer), *count);
        else
            fifo.erase(0, *count = fifo.copy(static_cast<char*>(buffer), *count));
        return KOR_ST_OK;
    }
    static inline const kor_method block[] = {KOR_METHOD(control), nullptr, nullptr,
                                              KOR_METHOD(transfer)};
    std::string fifo;
    kor_uart_callback on_receive;
};

TEST_F(StartedHub, TheSerialRingWrapsAndCountsWhatItLoses) {
    ASSERT_TRUE(inside([] {
        LoopedUart uart;
        std::byte ring[8];
        OSPRYFifoSerialDevice port(3, 4, 0, 0, &uart, ring);
        const auto loop = [&](std::string_view text, bool byBytes) {
            EXPECT_EQ(port.write(std::as_bytes(std::span(text)), byBytes), text.size());
            uart.on_receive.function(uart.on_receive.argument, 0);
        };
        const auto read = [&] {
            char text[16];
            return std::string(text, port.read(std::as_writable_bytes(std::span(text))));
        };
        port.registerEvent(
            port.data_received, [](void*) {}, nullptr);
        port.receiveOn();
        // Eight slots hold seven characters, so "h" and "i" are taken from the device and lost;
        // they do not turn up in the next read.
        loop("abcdefghi", true);
        EXPECT_EQ(read(), "abcdefg");
        EXPECT_NE(port.statistics().overflows.total, 0u);
        loop("jkl", false);
        // The ring stands at slot 7 after seven characters: "j" fills the last slot and "kl"
        // starts again at slot 0. A read stops at the ring's end, so it takes two.
        EXPECT_EQ(read(), "j");
        EXPECT_EQ(read(), "kl");
        // Seven and three characters were taken; the two lost ones do not count.
        EXPECT_EQ(port.statistics().taken.recent, 10u);
    }));
}

struct SerialClient final : OSPRYSerialTransport::Client {
    void receive(OSPRYBytes bytes) override {
        received.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    }
    void transmitDone(OSPRYResult status) override { endings.push_back(status); }
    std::string received;
    std::vector<OSPRYResult> endings;
};

TEST_F(StartedHub, ATransportCountsItsOpensAndSendsOneThingAtATime) {
    constexpr std::uint64_t address = 0x24a85c000;
    constexpr std::uint32_t interrupt = zeph::board::line(93), power_key = 2;
    chip::Uart line({.any = &board.wrapper.interrupt(interrupt)});
    machine.attach(address, 4096, line);
    std::string heard_text;
    line.connect(machine, [&](std::uint8_t each) { heard_text += static_cast<char>(each); });
    dev_uart uart;
    std::byte ring[32];
    OSPRYFifoSerialDevice port(46, 47, power_key, interrupt, &uart, ring);
    SerialClient client;
    OSPRYSerialTransport transport(2, client, port, 9600);
    const std::string_view text = "more than a FIFO holds, or the ring behind it";
    const OSPRYBytes bytes = std::as_bytes(std::span(text));
    ASSERT_TRUE(inside([&] {
        KOR_dev_configure_mmio(&uart, address, 4096);
        uart.interrupt = interrupt;
        KOR_dev_control(&uart, KOR_DEV_START, 0, nullptr);
        transport.start(RunLoop::current());
        transport.setProperty(transport.line_rate, 1'000'000);
        transport.openTransmit();
        transport.openReceive();
        transport.openReceive();
        // Two opens less one close leave the receiver on, which the text received below depends
        // on.
        transport.closeReceive();
        EXPECT_EQ(transport.transmit(bytes), OSPRY_OK);
        EXPECT_EQ(transport.transmit(bytes.first(1)), OSPRY_ERR_BUSY);
    }));
    for (const char each : text)
        line.send(each);
    // At ten bits a character, 45 characters need 450 microseconds at the rate set above; at 9600
    // they would need about 47 milliseconds.
    ASSERT_TRUE(hub.pass(600));
    EXPECT_EQ(heard_text, text);
    EXPECT_EQ(client.received, text);

    line.send('?', line.framing);
    ASSERT_TRUE(hub.pass(100));
    EXPECT_EQ(client.received, text) << "a damaged character is dropped";
    EXPECT_EQ(port.state(), line.framing);
    ASSERT_TRUE(inside([&] {
        transport.transmit(bytes);
        // Closing ends the unfinished transmission as aborted. Power stays on for the one receive
        // open that is left, and goes off with its close.
        transport.closeTransmit();
        EXPECT_NE(board.power.state(power_key), 0u);
        transport.closeReceive();
    }));
    EXPECT_EQ(board.power.state(power_key), 0u);
    // The transmission refused as busy has no ending of its own.
    EXPECT_THAT(client.endings, testing::ElementsAre(OSPRY_OK, OSPRY_ERR_ABORTED));
}

} // namespace
