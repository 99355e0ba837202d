#pragma once
// The serial console: one device to read from, any number to write to. Images that link this
// library get a `putchar` that writes to the default console.

#include "kernel/devices/device.h"
#include "kernel/sync/semaphore.h"

struct kor_console {
    kor_device* input = nullptr;
    kor_device** outputs = nullptr;
    std::uint32_t output_count = 0;
    bool input_interrupts = false; ///< otherwise input has to be polled
    _kor_semaphore input_arrived{};
};
extern kor_console KOR_console_default;

// The devices have the operations and methods of uart.h.
kor_status KOR_console_set_input_device(kor_console* console, kor_device* device);
kor_status KOR_console_add_output_device(kor_console* console, kor_device* device);

/// Waits, busily, until every output device has taken the character. -1 when one has failed.
extern "C" int _kor_putchar(int character);
