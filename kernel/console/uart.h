#pragma once
// The driver of a serial port with FIFOs of 16 characters. The image tells where the port is
// (KOR_dev_configure_mmio), its interrupt and its clock before it starts the device.

#include "kernel/devices/device.h"

#include <array>

/// Runs in interrupt context. The error callback gets the kind of error (1, 2 or 4), others 0.
struct kor_uart_callback {
    void (*function)(void* argument, std::uint32_t error) = nullptr;
    void* argument = nullptr;

    /// The operations that install a callback take its address and keep a copy. 0 removes it.
    std::uint64_t as_argument() const { return reinterpret_cast<std::uintptr_t>(this); }
};

extern const kor_method _kor_uart_methods[];

struct dev_uart : kor_device {
    constexpr dev_uart() : kor_device(_kor_uart_methods) {}

    std::uint32_t interrupt = 0;      ///< 0: none
    std::uint32_t clock = 24'000'000; ///< hertz
    std::uint16_t oversampling = 0;   ///< 0: the usual 13
    bool option = false;              ///< sets bit 10 of the control register

    kor_uart_callback on_transmit{}, on_receive{}, on_receive_timeout{}, on_error{}, on_break{};
    std::array<std::uint32_t, 7>* saved = nullptr; ///< the settings, from the first suspend on
};
extern dev_uart KOR_dev_uart_0;
extern kor_device* const KOR_DEV_UART_0;

/// Operations besides the common ones. Answers are 32 bits.
enum : std::uint32_t {
    KOR_UART_STOP = 2,
    KOR_UART_GET_VERSION = 11,
    KOR_UART_SET_BAUD_RATE = 20,
    KOR_UART_ON_RECEIVE = 21,
    KOR_UART_ON_TRANSMIT = 22,
    KOR_UART_ENABLE_RECEIVER = 23,
    KOR_UART_ENABLE_TRANSMITTER = 24,
    KOR_UART_STOP_BITS = 25,
    KOR_UART_SEND_BREAK = 26,
    KOR_UART_RECEIVE_DMA = 27,  ///< bit 0: on; bit 1: control bit 21; bits 4 and 5: trigger
    KOR_UART_TRANSMIT_DMA = 28, ///< the same with the trigger in bits 6 and 7
    KOR_UART_LOOP_BACK = 29,
    KOR_UART_LINE_OPTION = 30,
    KOR_UART_ON_BREAK = 31,
    KOR_UART_TRANSMIT_TRIGGER = 32, ///< 0, 4, 8 or 12; answers the level before
    KOR_UART_RECEIVE_TRIGGER = 33,  ///< 4, 8, 12 or 16; likewise
    KOR_UART_ON_RECEIVE_TIMEOUT = 34,
    KOR_UART_ON_ERROR = 35,
    KOR_UART_DRAIN = 36, ///< waits until all is out, at most so many microseconds if positive
    KOR_UART_USE_FIFOS = 37,
    KOR_UART_FLOW_CONTROL = 38,
    KOR_UART_RECEIVE_COUNT = 39,
    KOR_UART_TRANSMIT_COUNT = 40,
};

namespace kor_uart {
/// Moves what it can without waiting; `count` then tells how many bytes that were.
using transfer = kor_slot<3, kor_status(std::uint32_t flags, void* buffer, std::size_t* count)>;
inline constexpr std::uint32_t read = 1 << 0;
inline constexpr std::uint32_t write = 1 << 1;
inline constexpr std::uint32_t repeat = 1 << 2; ///< writes the first byte `count` times
inline constexpr std::uint32_t wait_for_room = 1 << 15;

using set_baud_rate = kor_slot<4, kor_status(std::uint32_t baud)>;
} // namespace kor_uart

kor_status KOR_dev_uart_dispatch(kor_device* device, std::uint32_t operation,
                                 std::uint64_t argument, void* out);
