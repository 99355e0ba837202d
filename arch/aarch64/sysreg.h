/*
 * Turns a register name into an mrs or msr instruction; the name is pasted into the instruction
 * text, so it can't be a variable. The memory clobber keeps the compiler from moving memory
 * accesses across either one.
 */
#pragma once
// System registers by name: ARCH_READ(midr_el1), ARCH_WRITE(vbar_el1, address).

#include <cstdint>

#define ARCH_READ(name)                                                                            \
    ({                                                                                             \
        std::uint64_t value_;                                                                      \
        asm volatile("mrs %0, " #name : "=r"(value_)::"memory");                                   \
        value_;                                                                                    \
    })
// The cast widens narrow values, as msr takes a 64-bit register.
#define ARCH_WRITE(name, value)                                                                    \
    asm volatile("msr " #name ", %0" ::"r"(static_cast<std::uint64_t>(value)) : "memory")
