#pragma once
// Everything that the kernel knows about the image that it is linked into: one constant record, in
// a source file of the image that ends with KOR_IMAGE(record). Nothing in the kernel asks which
// image it serves.

#include "kernel/devices/platform.h"
#include "kernel/diagnostics/diagnostics.h"
#include "kernel/link/endpoint.h"

#include <cstddef>
#include <cstdint>
#include <span>

/// One range of the address space that the kernel may hand out, {kind, first byte, end}.
struct kor_vm_range {
    std::uint32_t kind;
    std::uintptr_t start;
    std::uintptr_t end;
};

/// A thread that _kor_scheduler_init creates.
struct kor_static_thread {
    const char* name;
    void (*entry)(void*);
    void* argument;
    std::byte* stack_base; ///< null: the kernel allocates it
    std::size_t stack_size;
    std::uint8_t priority;
};

struct kor_layout {
    // Stacks, in bytes.
    std::uint32_t init_stack_size = 4096; ///< the boot context's, later the first thread's
    std::uint32_t irq_stack_size = 4096;  ///< interrupts and faults
    std::uint32_t exc_stack_size = 4096;  ///< the start code's

    // Address space. Each half spans two to the power of its bits; zero bits: not used.
    std::uint32_t page_shift = 12; ///< 12 or 14
    std::uint32_t lower_bits = 30;
    std::uint32_t upper_bits = 30;
    std::uint32_t page_tables = 33; ///< pages for translation tables

    std::uintptr_t image_base = 0; ///< where the image runs; the page at address 0 is never mapped
    std::uintptr_t data_base = 0;  ///< of a data segment that lies apart; 0: it follows the text
    std::span<const kor_vm_range> memory_map{}; ///< empty: the kernel divides the space by itself

    std::size_t heap_size = 0xc0000;
    std::uint32_t heap_randomisation = 0; ///< up to so many pages lie before the heap; 0: none

    constexpr std::uint32_t page_size() const { return 1u << page_shift; }
};

struct kor_image {
    char client_version[64] = "not set"; ///< first: the boot header points to it
    kor_layout layout{};
    kor_platform platform{};
    std::span<const kor_static_thread> static_threads{};
    std::span<const kor_endpoint> endpoints{}; ///< of the host link; none: there is no link
    kor_diagnostics diagnostics{};
};

extern "C" const kor_image KOR_image;
extern "C" std::byte _kor_heap[];       ///< layout.heap_size bytes
extern "C" std::byte _kor_init_stack[]; ///< layout.init_stack_size bytes

/// Pages for the tables that translation is switched on with: one for each level, and the other
/// half's.
inline constexpr std::uint32_t kor_boot_tables = 5;

#define KOR_IMAGE_ROOM(section_name, name, size, alignment)                                        \
    extern "C" {                                                                                   \
    [[gnu::used, gnu::section(".bss." section_name)]] alignas(alignment) std::byte name[size];     \
    }

/// Makes `record`, a constexpr kor_image, the image's record, and the room that it asks for.
#define KOR_IMAGE(record)                                                                          \
    [[gnu::used, gnu::section(".rodata._kor_image")]] const kor_image KOR_image = record;          \
    KOR_IMAGE_ROOM("_kor_init_stack", _kor_init_stack, (record).layout.init_stack_size, 16)        \
    KOR_IMAGE_ROOM("_kor_irq_stack", _kor_irq_stack, (record).layout.irq_stack_size, 16)           \
    KOR_IMAGE_ROOM("_kor_exc_stack", _kor_exc_stack, (record).layout.exc_stack_size, 16)           \
    KOR_IMAGE_ROOM("_kor_heap", _kor_heap, (record).layout.heap_size, 64)                          \
    KOR_IMAGE_ROOM("_kor_boot", _kor_boot, kor_boot_tables* record.layout.page_size(),             \
                   (record).layout.page_size())                                                    \
    KOR_IMAGE_ROOM("_kor_page_tables", _kor_page_tables,                                           \
                   (record).layout.page_tables* record.layout.page_size(),                         \
                   (record).layout.page_size())                                                    \
    /* For the linker script. */                                                                   \
    [[gnu::used]] static void _kor_image_symbols() {                                               \
        asm volatile(".globl _kor_image_base, _kor_data_base, _kor_page_size\n"                    \
                     ".set _kor_image_base, %c0\n"                                                 \
                     ".set _kor_data_base, %c1\n"                                                  \
                     ".set _kor_page_size, %c2" ::"i"((record).layout.image_base),                 \
                     "i"((record).layout.data_base), "i"((record).layout.page_size()));            \
    }
