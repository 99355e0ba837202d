#pragma once
// Accesses go to the model of the chip that the test has attached (see arch/native/processor.h).
// An address that no device answers for and that lies in this process's memory is memory: code that
// works on register images needs no second form.

namespace arch {

namespace native {
std::uint64_t bus_read(std::uintptr_t address, unsigned bytes);
void bus_write(std::uintptr_t address, unsigned bytes, std::uint64_t value);
Word128 bus_read128(std::uintptr_t address);
void bus_write128(std::uintptr_t address, Word128 value);
} // namespace native

template <RegisterWord T>
inline T read(std::uintptr_t address) {
    return static_cast<T>(native::bus_read(address, sizeof(T)));
}
template <RegisterWord T>
inline void write(std::uintptr_t address, T value) {
    native::bus_write(address, sizeof(T), value);
}
inline Word128 read128(std::uintptr_t address) { return native::bus_read128(address); }
inline void write128(std::uintptr_t address, Word128 value) {
    native::bus_write128(address, value);
}

} // namespace arch
