/*
 * Formats a message into a fixed buffer and writes it byte by byte to a device register, which is
 * mapped once, at the first call.
 */
#include "kernel/test/image/console.h"

#include "arch/mmio.h"
#include "kernel/memory/vm.h"

#include <cstdarg>
#include <cstdio>

void say(const char* format, ...) {
    static const std::uintptr_t console = KOR_vm_map_device(0x2f0000000, 4);
    char text[200];
    std::va_list arguments;
    va_start(arguments, format);
    // Longer text is cut to 199 characters.
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    for (const char* c = text; *c; ++c)
        arch::write32(console, static_cast<std::uint32_t>(*c));
}
