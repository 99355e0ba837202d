#pragma once

#include "kernel/interrupts/handlers.h"

/// Disables the line and takes its handler away.
inline void KOR_interrupt_detach(std::uint32_t identifier) {
    KOR_interrupt_disable(identifier);
    KOR_interrupt_attach(identifier, nullptr, nullptr);
}
