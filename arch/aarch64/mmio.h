#pragma once
// One plain load or store per access, without write-back: only these report their register to the
// hypervisor. A 128-bit access is one ldp or stp with the address in a register of its own.

namespace arch {

template <RegisterWord T>
inline T read(std::uintptr_t address) {
    T value;
    if constexpr (sizeof(T) == 1)
        asm volatile("ldrb %w0, [%1]" : "=r"(value) : "r"(address) : "memory");
    else if constexpr (sizeof(T) == 2)
        asm volatile("ldrh %w0, [%1]" : "=r"(value) : "r"(address) : "memory");
    else if constexpr (sizeof(T) == 4)
        asm volatile("ldr %w0, [%1]" : "=r"(value) : "r"(address) : "memory");
    else
        asm volatile("ldr %x0, [%1]" : "=r"(value) : "r"(address) : "memory");
    return value;
}

template <RegisterWord T>
inline void write(std::uintptr_t address, T value) {
    if constexpr (sizeof(T) == 1)
        asm volatile("strb %w0, [%1]" ::"r"(value), "r"(address) : "memory");
    else if constexpr (sizeof(T) == 2)
        asm volatile("strh %w0, [%1]" ::"r"(value), "r"(address) : "memory");
    else if constexpr (sizeof(T) == 4)
        asm volatile("str %w0, [%1]" ::"r"(value), "r"(address) : "memory");
    else
        asm volatile("str %x0, [%1]" ::"r"(value), "r"(address) : "memory");
}

inline Word128 read128(std::uintptr_t address) {
    Word128 value;
    asm volatile("ldp %0, %1, [%2]"
                 : "=&r"(value.low), "=&r"(value.high)
                 : "r"(address)
                 : "memory");
    return value;
}

inline void write128(std::uintptr_t address, Word128 value) {
    asm volatile("stp %0, %1, [%2]" ::"r"(value.low), "r"(value.high), "r"(address) : "memory");
}

} // namespace arch
