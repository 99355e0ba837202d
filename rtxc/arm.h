/*
 * Gives firmware code free functions for the processor's translation, exceptions, interrupts and
 * caches, and passes the work on to arch:: and, for vectors and processor features, to rtxc::port.
 * Switches in the system control register go through change_system_control, which touches one bit
 * and keeps the rest. Cache maintenance comes by line, by set and way, by address range and for
 * the whole data cache; the range and whole-cache forms end with a barrier, while the single-line
 * forms add none here. The cache descriptions near the end are constants for reports and are not
 * read from the processor.
 */
#pragma once
// The processor under the names that the camera firmware knows it by. Each is one step of arch/.

#include "arch/cache.h"
#include "arch/processor.h"
#include "arch/translation.h"
#include "rtxc/port.h"

// --- translation -----------------------------------------------------------------------------
namespace rtxc {
// Reads the register, sets or clears the given bit and writes the result back. This is three
// steps, so a change made to the register between the read and the write would be lost.
inline void change_system_control(std::uint64_t bit, bool on) {
    const std::uint64_t value = arch::system_control();
    arch::set_system_control(on ? value | bit : value & ~bit);
}
} // namespace rtxc

inline void ArmEnableMmu() {
    rtxc::change_system_control(arch::system_control_bits::translation, true);
}
inline void ArmDisableMmu() {
    // Cached translations are dropped while translation is still on; the switch comes last.
    arch::translation_invalidate_all();
    rtxc::change_system_control(arch::system_control_bits::translation, false);
}
inline void ArmInvalidateTlb() {
    // Despite the name, the instruction cache is emptied too. The two barriers come last and in
    // this order: first the invalidations have to finish, then the processor starts afresh with
    // the instructions that follow.
    arch::instruction_cache_invalidate();
    arch::translation_invalidate_all();
    arch::barrier();
    arch::instruction_barrier();
}
inline void SetEL1MAIR(std::uint64_t value) { arch::set_memory_attributes(value); }
inline std::uint64_t ArmGetTranslationControlRegisterEL1() { return arch::translation_control(); }
inline void ArmSetTranslationControlRegisterEL1(std::uint64_t value) {
    arch::set_translation_control(value);
}
// The given table serves the lower half of the address space, and the upper half's base is set to
// 0. Translations cached from an earlier table aren't dropped here; ArmInvalidateTlb does that.
inline void ArmSetTranslationTableBaseAddress(std::uint64_t address) {
    arch::set_translation_table(arch::Half::lower, address);
    arch::set_translation_table(arch::Half::upper, 0);
}
inline std::uint64_t ArmGetTranslationTableBaseAddress() {
    return arch::translation_table(arch::Half::lower);
}

// --- exceptions and interrupts -----------------------------------------------------------------
inline void ArmSetVectorBase(std::uintptr_t address) { rtxc::port::set_vector_base(address); }
inline std::uintptr_t ArmGetVectorBase() { return rtxc::port::vector_base(); }
inline void ArmEnableAsynchExceptions() { arch::serror_enable(); }
inline void ArmDisableAsynchExceptions() { arch::serror_disable(); }
inline void ArmEnableInterrupts() { arch::irq_enable(); }
/// 1 when IRQ was unmasked before.
inline int ArmDisableInterrupts() { return arch::irq_disable(); }
// Asks without changing the mask, unlike ArmDisableInterrupts, whose answer tells the caller
// whether to unmask again afterwards.
inline int ArmGetInterruptState() { return arch::irq_enabled(); }
inline void ArmProcessorFeature(std::uint64_t* value) { *value = rtxc::port::processor_features(); }

// --- caches ----------------------------------------------------------------------------------
inline void ArmEnableInstructionCache() {
    rtxc::change_system_control(arch::system_control_bits::instruction_cache, true);
    arch::barrier();
}
inline void ArmDisableInstructionCache() {
    rtxc::change_system_control(arch::system_control_bits::instruction_cache, false);
    arch::barrier();
}
inline void ArmInvalidateInstructionCache() { arch::instruction_cache_invalidate(); }
inline void ArmEnableDataCache() {
    rtxc::change_system_control(arch::system_control_bits::data_cache, true);
    arch::barrier();
}
// Only clears the bit and writes nothing back. Data that so far stands only in the cache has to be
// cleaned by the caller, for example with arm_do_whole_dcache(1, 0).
inline void ArmDisableDataCache() {
    rtxc::change_system_control(arch::system_control_bits::data_cache, false);
    arch::barrier();
}
inline void ArmEnableBranchPrediction() {} // it can't be switched
inline void ArmDisableBranchPrediction() {}

inline void ArmInvalidateDataCacheEntryByMVA(std::uintptr_t address) {
    arch::data_cache_line_operation(arch::CacheOperation::invalidate, address);
}
inline void ArmCleanDataCacheEntryByMVA(std::uintptr_t address) {
    arch::data_cache_line_operation(arch::CacheOperation::clean, address);
}
inline void ArmCleanInvalidateDataCacheEntryByMVA(std::uintptr_t address) {
    arch::data_cache_line_operation(arch::CacheOperation::clean_invalidate, address);
}
// Cleans only as far as the point where instruction fetches see the data. After writing code this
// comes first, then ArmInvalidateInstructionCache, or old instructions may still run.
inline void ArmCleanDataCachePAUEntryByMVA(std::uintptr_t address) {
    arch::data_cache_line_clean_to_unification(address);
}
// The value is handed on unchanged, so the caller packs set, way and cache level into it.
inline void ArmInvalidateDataCacheEntryBySetWay(std::uint64_t set_way) {
    arch::data_cache_set_way(arch::CacheOperation::invalidate, set_way);
}
inline void ArmCleanDataCacheEntryBySetWay(std::uint64_t set_way) {
    arch::data_cache_set_way(arch::CacheOperation::clean, set_way);
}
inline void ArmCleanInvalidateDataCacheEntryBySetWay(std::uint64_t set_way) {
    arch::data_cache_set_way(arch::CacheOperation::clean_invalidate, set_way);
}

/// Every line that holds a byte of the range; returns the address.
template <arch::CacheOperation operation>
inline void* rtxc_cache_range(const void* address, std::size_t size) {
    // Whole lines are affected. With 64-byte lines, 0x20 bytes from 0x1030 touch the lines at
    // 0x1000 and 0x1040, so invalidating also reaches neighbours that share those lines.
    arch::data_cache_range(operation, reinterpret_cast<std::uintptr_t>(address), size);
    // Waits for the line operations, so that a device started after the return finds them done.
    arch::barrier();
    arch::instruction_barrier();
    return const_cast<void*>(address);
}
// Constants that hold a function's address: they are called like functions, with the operation
// fixed at compile time.
inline constexpr auto WriteBackDataCacheRange = rtxc_cache_range<arch::CacheOperation::clean>;
inline constexpr auto InvalidateDataCacheRange = rtxc_cache_range<arch::CacheOperation::invalidate>;
inline constexpr auto WriteBackInvalidateDataCacheRange =
    rtxc_cache_range<arch::CacheOperation::clean_invalidate>;

/// The whole data cache: 0 or 1 cleans; with `invalidate` it forgets as well, and with operation 0
/// it only forgets.
inline void arm_do_whole_dcache(unsigned operation, unsigned invalidate) {
    // The arguments become two bits: (1, 0) gives 1, clean; (0, 1) gives 2, invalidate; (1, 1)
    // gives 3, both. (0, 0) gives 0, which the next line turns into 1.
    const unsigned bits = operation | invalidate << 1;
    arch::data_cache_all(static_cast<arch::CacheOperation>(bits != 0 ? bits : 1));
    arch::barrier();
}

// --- the caches as reports describe them ---------------------------------------------------------
constexpr int ArmCacheType() { return 0; }
constexpr int ArmCacheArchitecture() { return 1; }
constexpr std::size_t ArmDataCacheSize() { return 32768; }
constexpr std::size_t ArmDataCacheLineLength() { return 64; }
constexpr std::size_t ArmInstructionCacheSize() { return 32768; }
constexpr std::size_t ArmInstructionCacheLineLength() { return 64; }
constexpr const char* BSP_cacheType() { return ArmCacheType() == 0 ? "WRITEBACK" : "UNKNOWN"; }
constexpr const char* BSP_cacheArchitectureType() {
    constexpr const char* names[] = {"UNIFIED", "SEPARATE", "UNKNOWN"};
    // ArmCacheArchitecture() is the index, so 1 yields "SEPARATE"; it has to stay between 0 and 2.
    return names[ArmCacheArchitecture()];
}
constexpr const char* BSP_processorMode() { return ""; }

/// Installs the exception vectors.
inline void BSP_init() { rtxc::port::install_vectors(); }
/// Where the image lies in physical memory, for reports.
inline std::uint64_t __bsp_physical_base = 0;
inline void bsp_physical_base_set(std::uint64_t address) { __bsp_physical_base = address; }
