#include "alwayson/OSPRY/serial/OSPRYFifoSerialDevice.h"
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
        loop("abcdefghi", true);
        EXPECT_EQ(read(), "abcdefg");
        EXPECT_NE(port.statistics().overflows.total, 0u);
        loop("jkl", false);
        EXPECT_EQ(read(), "j");
        EXPECT_EQ(read(), "kl");
        EXPECT_EQ(port.statistics().taken.recent, 10u);
    }));
}

} // namespace
