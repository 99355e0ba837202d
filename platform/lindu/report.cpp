// What the environment tells about the firmware and where it runs.

#include "pellum/hardware/CMMU.h"
#include "pellum/memory/heap.h"
#include "pellum/version.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/CPlatformTimerManager.h"
#include "platform/lindu/memory.h"
#include "platform/lindu/start.h"
#include "rtxc/arm.h"

#include <cstdio>

namespace {

void print_size(PellumPrinter print, std::uint64_t size) {
    constexpr std::uint64_t mega = 1 << 20;
    print("                  size : %zu [%#08x] [%zu.%zu MB]\n", static_cast<std::size_t>(size),
          static_cast<unsigned>(size), static_cast<std::size_t>(size / mega),
          static_cast<std::size_t>(size % mega * 100 / mega));
}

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

void print_words(PellumPrinter print, std::span<const std::uint32_t> words) {
    constexpr std::size_t a_line = 6;
    std::size_t n = 0;
    for (; words.size() - n > a_line; n += a_line)
        print("    %04zu: %#08x %#08x %#08x %#08x %#08x %#08x\n", n, words[n], words[n + 1],
              words[n + 2], words[n + 3], words[n + 4], words[n + 5]);
    if (n == words.size()) return;
    char line[96];
    int length = std::snprintf(line, sizeof(line), "    %04zu:", n);
    for (; n < words.size(); ++n)
        length += std::snprintf(line + length, sizeof(line) - static_cast<std::size_t>(length),
                                " %#0x", words[n]);
    print("%s\n", line);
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

void print_image(PellumPrinter print) {
    const lindu::ImageSections it = lindu::image_sections();
    const std::size_t text = it.text + it.cstring + it.constant;
    const std::size_t data = it.data + it.bss + it.common + it.noinit;
    print("  TEXT : %zu [%#x] - text %zu, cstring  %zu, const %zu\n", text,
          static_cast<unsigned>(text), it.text, it.cstring, it.constant);
    print("  DATA : %zu [%#x] - data %zu, bss %zu, common %zu, noinit %zu\n", data,
          static_cast<unsigned>(data), it.data, it.bss, it.common, it.noinit);
}

void print_version(PellumPrinter print) {
    print("  Disclaimer : %s\n", GetDisclaimer());
    print("  Application : %s [%s]\n", GetApplication(), GetCompileMode());
    print("  Release : %s\n", GetRelease());
    print("  Device : %s\n", GetDeviceName());
    print("  Linked on : %s - %s\n", GetLinkDate(), GetLinkTime());
    const char *name, *version;
    for (std::size_t i = 0; GetRepositoryInfo(i, &name, &version) == 0; ++i)
        print("  %s : %s\n", name, version);
    print("  Tool-chain : %s - %s [%s]\n", GetToolchainName(), GetToolchainVersion(),
          GetToolchainType());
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
    print("  Boot arguments entries : %zu\n", bootArgs_.size());
    print_words(print, bootArgs_);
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
    print_image(print);
    print("  Heap free space : %zu [%#08x]\n", heap_space_free(),
          static_cast<unsigned>(heap_space_free()));
    print("  Heap allocated space : %zu [%#08x]\n", heap_space_allocated(),
          static_cast<unsigned>(heap_space_allocated()));
    print_version(print);
}
