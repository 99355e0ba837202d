#include "kernel/console/console.h"

#include "kernel/console/uart.h"
#include "kernel/memory/malloc.h"

#include <span>

constinit kor_console KOR_console_default;

kor_status KOR_console_set_input_device(kor_console* console, kor_device* device) {
    const auto control = [device](std::uint32_t code, std::uint64_t argument) {
        return KOR_DEV_CALL("console", kor_dispatch, device, code, argument, nullptr) == KOR_ST_OK;
    };
    const kor_uart_callback arrival{[](void* semaphore, std::uint32_t) {
                                        KOR_semaphore_signal(
                                            static_cast<_kor_semaphore*>(semaphore));
                                    },
                                    &console->input_arrived};

    console->input_interrupts = control(KOR_UART_ON_RECEIVE, arrival.as_argument());
    if (console->input_interrupts) {
        // Without the time-out, a character below the FIFO's trigger level would go unnoticed.
        const bool use_fifos = control(KOR_UART_ON_RECEIVE_TIMEOUT, arrival.as_argument());
        if (use_fifos) control(KOR_UART_RECEIVE_TRIGGER, 4);
        control(KOR_UART_USE_FIFOS, use_fifos);
    }
    console->input = device;
    return KOR_ST_OK;
}

kor_status KOR_console_add_output_device(kor_console* console, kor_device* device) {
    auto** const outputs = static_cast<kor_device**>(
        _kor_realloc(console->outputs, (console->output_count + 1) * sizeof device));
    if (!outputs) return KOR_ST_NO_MEMORY;
    outputs[console->output_count] = device;
    console->outputs = outputs;
    ++console->output_count;
    return KOR_ST_OK;
}

int _kor_putchar(int character) {
    auto byte = static_cast<std::int8_t>(character);
    bool failed = false;
    for (kor_device* const device :
         std::span(KOR_console_default.outputs, KOR_console_default.output_count)) {
        kor_status status = KOR_ST_OK;
        for (std::size_t taken = 0; taken == 0 && status == KOR_ST_OK;) {
            taken = 1;
            status =
                KOR_DEV_CALL("console", kor_uart::transfer, device, kor_uart::write, &byte, &taken);
        }
        failed |= status != KOR_ST_OK;
    }
    return failed ? -1 : byte;
}

#ifdef FW_IMAGE
// Natively this name belongs to the tests.
extern "C" [[gnu::alias("_kor_putchar")]] int putchar(int);
#endif
