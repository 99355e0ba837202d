#include "arch/processor.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/devices/core/uart.h"
#include "chip/native/machine.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/pools.h"
#include "platform/lindu/CPlatformISRManager.h"
#include "platform/lindu/CSerialHx.h"
#include "platform/lindu/registers.h"

#include <gtest/gtest.h>

namespace {

namespace port = pellum::port;

constexpr int receive_source = 40, transmit_source = 41, none = CSerialHx::no_interrupt;

struct SerialPort : testing::Test {
    void run(int transmit, int receive, std::function<void(CSerialHx&)> body) {
        firmware = [=] {
            new CPlatformISRManager("ISR", nullptr);
            pellum::start_pools(nullptr);
            arch::irq_restore(true);
            CSerialHx serial("UART", nullptr, lindu::console_uart, transmit, receive, none);
            serial.Init(24'000'000, 115'200);
            body(serial);
        };
        machine.attach(lindu::console_uart, chip::Uart::size, uart);
        machine.run();
        EXPECT_EQ(machine.stop_text(), "");
    }
    chip::Line* line(int source) {
        return &wrapper.core().interrupt(chip::InterruptController::external + source);
    }

    std::function<void()> firmware;
    chip::Machine machine{[this](std::uint64_t) { firmware(); }};
    chip::CameraWrapper wrapper{machine};
    chip::Uart uart{{.receive = line(receive_source), .transmit = line(transmit_source)}};
};

TEST_F(SerialPort, PollsWithoutInterrupts) {
    run(none, none, [&](CSerialHx& serial) {
        EXPECT_EQ(serial.GetAvailableChar(), 0);
        uart.type("abc");
        EXPECT_EQ(serial.GetAvailableChar(), 'a');
        char text[3] = {};
        EXPECT_EQ(serial.Read(text, 2), 2u);
        EXPECT_STREQ(text, "bc");
        EXPECT_EQ(serial.Write("more than sixteen characters", 28), 28u);
    });
    EXPECT_EQ(uart.output(), "more than sixteen characters");
}

TEST_F(SerialPort, WritesNoMoreThanTheHardwareHoldsAndSignalsWhenItIsOut) {
    run(transmit_source, none, [](CSerialHx& serial) {
        serial.semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        EXPECT_EQ(serial.Write("more than sixteen characters", 28), 16u);
        EXPECT_EQ(port::wait(serial.semaphore, PELLUM_FOR_EVER), PELLUM_OK);
    });
    EXPECT_EQ(uart.output(), "more than sixtee");
}

TEST_F(SerialPort, LosesNothingOfMoreThanItsRingHolds) {
    std::string typed, read;
    for (int i = 0; typed.size() < 5000; ++i)
        typed += std::to_string(i);
    run(none, receive_source, [&](CSerialHx& serial) {
        serial.semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        uart.type(typed);
        while (read.size() < typed.size()) {
            port::wait(serial.semaphore, PELLUM_FOR_EVER);
            char text[700];
            while (const std::size_t count = serial.Read(text, sizeof(text)))
                read.append(text, count);
        }
    });
    EXPECT_EQ(read, typed);
}

TEST_F(SerialPort, KeepsWhatComesUntilSomebodyReads) {
    run(none, receive_source, [&](CSerialHx& serial) {
        serial.semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        uart.type(std::string(100, 'x'));
        port::wait(serial.semaphore, PELLUM_FOR_EVER);
        char text[200];
        EXPECT_EQ(serial.Read(text, sizeof(text)), 100u);
    });
}

} // namespace
