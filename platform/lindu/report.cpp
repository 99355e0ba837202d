// What the environment tells about the firmware and where it runs.

#include "pellum/link/report.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/memory/heap.h"
#include "pellum/version.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/CPlatformTimerManager.h"
#include "platform/lindu/memory.h"
#include "platform/lindu/start.h"
#include "rtxc/arm.h"

namespace {

using pellum::print_size;

void* pointer(std::uint64_t address) { return reinterpret_cast<void*>(address); }

void print_processor(PellumPrinter print) {
    print("  Processor mode : %s\n", BSP_processorMode());
    print("  Cache architecture type : %s\n", BSP_cacheArchitectureType());
    print("  Cache type : %s\n", BSP_cacheType());
    print("  Data Cache Line Size: %zu [%#zx]\n", ArmDataCacheLineLength(),
          ArmDataCacheLineLength());
    print("  Data Cache Size: %zu \n", ArmDataCacheSize());
    print("  Instruction Cache Line Size: %zu \n", ArmInstructionCacheLineLength());
    print("  Instruction Cache Size: %zu \n", ArmInstructionCacheSize());
}

void print_shared(PellumPrinter print, bool alone, std::uint64_t base, std::uint64_t size) {
    const bool wiring = CMMU::Instance()->PageWiring();
    const char* const how = wiring ? "dynamic wiring" : "static wiring";
    if (alone) {
        print("  Shared memory : base : %p [%s]\n", pointer(base), how);
        return print_size(print, size);
    }
    print("  Shared window : base : %p [%s]\n", pointer(lindu::shared_base), how);
    print_size(print, lindu::shared_size);
    if (wiring) return;
    print("  Shared memory : base : %p\n", pointer(base));
    print_size(print, size);
}

void print_version(PellumPrinter print) {
    print("  Disclaimer : %s\n", GetDisclaimer());
    print("  Application : %s [%s]\n", GetApplication(), GetCompileMode());
    print("  Release : %s\n", GetRelease());
    print("  Device : %s\n", GetDeviceName());
    print("  Linked on : %s - %s\n", GetLinkDate(), GetLinkTime());
    pellum::print_sources(print);
}

} // namespace

std::uint32_t CPlatformEnvironment::RestartCounter() const {
    return static_cast<std::uint32_t>(bsp_restart_cntr);
}

void CPlatformEnvironment::LocalInfo(PellumPrinter print) const {
    print("  Restart count : %d\n", static_cast<int>(RestartCounter()));
    print("  Platform : mode = %s, ID = %#08x, HW = %08x.%08x\n", isAlone_ ? "HOST" : "TARGET",
          platformId_, 0, 0);
    print("  System Clock : %zu Hz\n", static_cast<std::size_t>(CPlatformTimerManager::clock));
    print_processor(print);
    pellum::print_boot_words(print, bootArgs_, 1);
    print("  Physical memory base : %p [TLB base %p]\n", pointer(__bsp_physical_base),
          pointer(lindu::translation_base()));
    print("  Main memory :   base : %p\n", pointer(lindu::ram_base));
    print_size(print, lindu::ram_size);
    if (lindu::extra_heap.size != 0) {
        print("  Extra heap :    base : %p [phy = %p]\n",
              pointer(BSP_SHARED_CACHED_VIRTUAL_VP(lindu::extra_heap.base)),
              pointer(lindu::extra_heap.base));
        print_size(print, lindu::extra_heap.size);
    }
    print_shared(print, isAlone_, sharedBase_, sharedSize_);
    pellum::print_sections(print, lindu::image_sections());
    pellum::print_heap(print, heap_space_free(), heap_space_allocated());
    print_version(print);
}
