/*
 * Carries out register accesses of the firmware: each one spends time, has its address translated
 * and is offered to the surroundings. If no device answers, the bytes are copied from or to
 * memory, and without memory there it becomes a bus fault. Pending interrupts are taken at the
 * end.
 */
#include "arch/mmio.h"

#include "arch/native/caches.h"
#include "arch/native/memory.h"
#include "arch/native/state.h"
#include "arch/native/translation.h"
#include "arch/translation.h"

#include <cstring>

namespace arch::native {

namespace {

/// An address that no device answers is memory: code that works on register images needs no second
/// form.
std::byte* memory_at(std::uint64_t physical, std::uintptr_t address, unsigned bytes, bool write) {
    std::byte* const place = physical == not_mapped ? nullptr : host_view(physical, bytes);
    if (place == nullptr) bus_fault(address, write);
    // An uncached mapping goes past the cache even where the cache holds the address, so it can
    // see other contents than a cached one.
    return is_in_cache(physical) && is_cached(address) ? cache_view(physical) : place;
}

Word128 read_word(std::uintptr_t address, unsigned bytes) {
    Word128 value;
    spend(access_ticks);
    const std::uint64_t physical = bus_address(address);
    if (cpu.surroundings == nullptr || !cpu.surroundings->read(physical, bytes, value))
        std::memcpy(&value, memory_at(physical, address, bytes, false), bytes);
    take_interrupts();
    return value;
}

void write_word(std::uintptr_t address, unsigned bytes, Word128 value) {
    spend(access_ticks);
    const std::uint64_t physical = bus_address(address);
    if (cpu.surroundings == nullptr || !cpu.surroundings->write(physical, bytes, value))
        std::memcpy(memory_at(physical, address, bytes, true), &value, bytes);
    // Comes after the access, so that an interrupt which this write raises or unmasks arrives
    // before the caller goes on.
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
