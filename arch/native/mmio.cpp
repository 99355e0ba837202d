#include "arch/mmio.h"

#include "arch/native/memory.h"
#include "arch/native/state.h"

#include <cstring>

namespace arch::native {

namespace {

/// AddressSanitizer's own memory lies between the program and the rest of the process. Devices have
/// their addresses there.
constexpr Range never_memory{mapping_space.end, 0x10007fff8000};

/// An address that no device answers is memory: code that works on register images needs no second
/// form.
void access_memory(std::uintptr_t address, void* value, unsigned bytes, bool write) {
    if (never_memory.contains(address)) bus_fault(address, write);
    void* const place = reinterpret_cast<void*>(address);
    if (write)
        std::memcpy(place, value, bytes);
    else
        std::memcpy(value, place, bytes);
}

Word128 read_word(std::uintptr_t address, unsigned bytes) {
    Word128 value;
    spend(access_ticks);
    if (surroundings() == nullptr || !surroundings()->read(address, bytes, value))
        access_memory(address, &value, bytes, false);
    take_interrupts();
    return value;
}

void write_word(std::uintptr_t address, unsigned bytes, Word128 value) {
    spend(access_ticks);
    if (surroundings() == nullptr || !surroundings()->write(address, bytes, value))
        access_memory(address, &value, bytes, true);
    take_interrupts();
}

} // namespace

std::uint64_t bus_read(std::uintptr_t address, unsigned bytes) {
    return read_word(address, bytes).low;
}
void bus_write(std::uintptr_t address, unsigned bytes, std::uint64_t value) {
    write_word(address, bytes, {value, 0});
}
Word128 bus_read128(std::uintptr_t address) { return read_word(address, 16); }
void bus_write128(std::uintptr_t address, Word128 value) { write_word(address, 16, value); }

} // namespace arch::native
