// What the environment tells about the firmware and where it runs.

#include "pellum/link/report.h"

#include "arch/cache.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mmu.h"
#include "pellum/version.h"
#include "platform/korvo/CPlatformEnvironment.h"
#include "platform/korvo/CPlatformTimerManager.h"
#include "platform/korvo/port.h"

void CPlatformEnvironment::LocalInfo(PellumPrinter print) const {
    const auto memory = [print](const char* format, std::uint64_t base, std::uint64_t size) {
        print(format, reinterpret_cast<void*>(base));
        pellum::print_size(print, size);
    };
    print("  Restart count : %d\n", static_cast<int>(RestartCounter()));
    print("  Platform : mode = %s, ID = %#08x, HW = %08x.%08x\n", hostMode_ ? "HOST" : "TARGET",
          platformId_, 0, 0);
    print("  System Clock : %zu Hz\n", static_cast<std::size_t>(CPlatformTimerManager::clock));
    const std::size_t line = KOR_cache_get_line_size();
    print("  Data Cache Line Size: %zu [%#zx]\n", line, line);
    print("  Instruction Cache Line Size: %zu \n", KOR_cache_get_instruction_line_size());
    print("  MMU Page Size: %zu bytes\n", KOR_mmu_get_page_size());
    pellum::print_boot_words(print, bootArgs_, 0);

    memory("  Main memory :   base : %p\n", KOR_image.layout.image_base, korvo::platform.ram_size);
    if (grant_.extra_heap_size != 0)
        memory("  Extra heap :    base : %p\n", grant_.extra_heap_base, grant_.extra_heap_size);
    memory("  Shared memory : base : %p \n", grant_.shared_base, grant_.shared_size);
    pellum::print_sections(print, korvo::image_sections());
    pellum::print_heap(print, KOR_heap_free(), HeapUsed());

    print("  Disclaimer : %s\n", GetDisclaimer());
    print("  Application : %s [%s]\n", GetApplication(), GetCompileMode());
    print("  Linked on : %s - %s\n", GetLinkDate(), GetLinkTime());
    print("  Release : %s\n", GetRelease());
    pellum::print_sources(print);
}
