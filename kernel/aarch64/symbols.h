#pragma once
// What the linker script and the assembler files name.

#include <cstddef>

extern "C" {
extern std::byte __image_start[], __image_end[];
extern std::byte _kor_text_end[];
extern std::byte _kor_data_segment[];
extern std::byte _kor_data_source[], _kor_data_start[], _kor_data_end[];
extern std::byte _kor_zerofill_start[], _kor_zerofill_end[];
extern std::byte _kor_thread_pointer[]; ///< where the compiler looks for thread-local variables
extern std::byte _kor_boot[], _kor_page_tables[];
extern std::byte _kor_patchbay_end[];
extern std::byte _kor_init_stack_start[], _kor_init_stack_end[];
extern std::byte _kor_irq_stack_start[], _kor_irq_stack_end[];
extern void (*const _kor_initialisers_start[])();
extern void (*const _kor_initialisers_end[])();

extern const std::byte _kor_arrival_vectors[], _kor_arch_vectors[];
extern const std::byte _kor_boot_header[];
}
