/*
 * Reads and sets the EL1 translation registers, drops stale translations and asks the processor
 * what an address maps to. Each setter ends in an isb, so the code after it already runs under the
 * new value. After changing a table entry, call one of the invalidate functions.
 */
#pragma once

#include "arch/aarch64/sysreg.h"

namespace arch {

inline std::uint64_t translation_table(Half half) {
    return half == Half::lower ? ARCH_READ(ttbr0_el1) : ARCH_READ(ttbr1_el1);
}
inline void set_translation_table(Half half, std::uint64_t physical) {
    if (half == Half::lower)
        ARCH_WRITE(ttbr0_el1, physical);
    else
        ARCH_WRITE(ttbr1_el1, physical);
    asm volatile("isb" ::: "memory");
}
inline std::uint64_t translation_control() { return ARCH_READ(tcr_el1); }
inline void set_translation_control(std::uint64_t value) {
    ARCH_WRITE(tcr_el1, value);
    asm volatile("isb" ::: "memory");
}
inline std::uint64_t memory_attributes() { return ARCH_READ(mair_el1); }
inline void set_memory_attributes(std::uint64_t value) {
    ARCH_WRITE(mair_el1, value);
    asm volatile("isb" ::: "memory");
}
inline std::uint64_t system_control() { return ARCH_READ(sctlr_el1); }
inline void set_system_control(std::uint64_t value) {
    ARCH_WRITE(sctlr_el1, value);
    asm volatile("isb" ::: "memory");
}

inline void translation_invalidate(std::uintptr_t address) {
    // Bits 0-43 name the page in 4 KB units whatever the granule is.
    const std::uint64_t page = address >> 12 & 0xfffffffffff;
    // The first dsb makes the changed entry visible to table walks, the second waits until the
    // other processors have dropped the old one too. vaae1is matches the page under every ASID.
    asm volatile("dsb ishst\n\ttlbi vaae1is, %0\n\tdsb ish\n\tisb" ::"r"(page) : "memory");
}
inline void translation_invalidate_all() {
    asm volatile("dsb ishst\n\ttlbi vmalle1is\n\tdsb ish\n\tisb" ::: "memory");
}

inline std::uint64_t physical_address_size() {
    constexpr std::uint64_t largest = 5; // 48 bits: more needs other descriptors
    const std::uint64_t size = ARCH_READ(id_aa64mmfr0_el1) & 0xf;
    return size < largest ? size : largest;
}

inline std::uint64_t translate(std::uintptr_t address) {
    // A handler that translates as well would replace the answer: nothing may come in between.
    const std::uint64_t masks = ARCH_READ(daif);
    // The isb is needed before PAR_EL1 holds the answer.
    asm volatile("msr daifset, #3\n\tat s1e1r, %0\n\tisb" ::"r"(address) : "memory");
    const std::uint64_t answer = ARCH_READ(par_el1);
    ARCH_WRITE(daif, masks);
    // Bit 0 reports that the translation failed; the other bits then hold no address.
    if (answer & 1) return not_mapped;
    // The frame comes from the answer, the offset from the address: frame 0x40001000 and an
    // address ending in 0xabc give 0x40001abc.
    return (answer & 0x0000fffffffff000) | (address & 0xfff);
}

} // namespace arch
