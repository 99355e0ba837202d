// From the first instruction to the bootstrap. The image may lie anywhere: until translation is on,
// only distances between addresses hold, and the stack is the one that nothing else uses.

#include "kernel/aarch64/start_layout.h"

// The reasons of an early exception stay in registers for a debugger.
    .macro vector_spin
    .balign 128
    mrs x28, esr_el1
    mrs x29, far_el1
    mrs x30, elr_el1
    b .
    .endm

    .section .text._kor_entry, "ax"
    .balign 2048
    .global _kor_start
_kor_start:
early_vectors:
    b start
    .rept 15
    vector_spin
    .endr

    .section .text._kor_start, "ax"
    .balign 2048
    .global _kor_arrival_vectors
_kor_arrival_vectors:
    .rept 4
    vector_spin
    .endr
    // The first instruction with translation on is not mapped where it was, or not defined: either
    // way the processor arrives here, at the address that the image is linked for.
    .balign 128
    b arrived
    .global _kor_boot_header
_kor_boot_header: // offsets count from the start of the image
    .ascii "uuid"
    .long 4 // header version
    .long _kor_version_offset
    .long _kor_client_version_offset
    .zero 16 // the image's UUID (tools/stamp-image)
    .long _kor_patchbay_offset
    .long _kor_patchbay_size
    .quad 0
    .long _kor_data_segment_offset
    .long 0
_kor_data_physical: // of the data segment, written by the loader; 0: it follows the text as linked
    .long 0, 0

arrived:
    // Until now only the first two pages were mapped. These tables have everything.
    msr ttbr0_el1, x19
    msr ttbr1_el1, x20
    isb
    tlbi vmalle1
    dsb sy
    isb
    cbz x21, 1f
    br x21
1:  b cold_start

    .balign 128
    vector_spin
    vector_spin
    .rept 8
    vector_spin
    .endr

start:
    mrs x1, CurrentEL
    cmp x1, #3 << 2
    b.ne 1f
    mrs x1, scr_el3
    orr x1, x1, #1 << 10 // the levels below run 64-bit code
    msr scr_el3, x1
    mov x1, #0x3c5 // level 1 with its own stack pointer, everything masked
    msr spsr_el3, x1
    adr x1, 1f
    msr elr_el3, x1
    eret
1:  msr daifset, #3
    adrp x1, early_vectors
    msr vbar_el1, x1
    mov x1, #0x300000 // floating point at all levels
    msr cpacr_el1, x1
    msr pan, #0 // the kernel uses what other levels may use as well
    isb
    mov x20, x0

    // The stack holds nothing yet that a cache could overwrite, so caches go first.
    mrs x1, sctlr_el1
    tbz x1, #2, 1f
    bic x1, x1, #1 << 2
    msr sctlr_el1, x1
    isb
    bl clean_and_invalidate_caches

1:  adr x1, _kor_data_physical
    ldp w2, w3, [x1]
    orr x1, x2, x3, lsl #32
    adrp x2, _kor_data_segment
    add x2, x2, :lo12:_kor_data_segment
    cmp x1, #0
    csel x1, x2, x1, eq
    adrp x3, _kor_start_record
    add x3, x3, :lo12:_kor_start_record
    sub x3, x3, x2
    add x19, x1, x3 // the record, where it is now
    mov sp, x19

    mov x0, x19
    mov x2, x20
    bl _kor_start_translation

    // The code from here to `arrived` must lie in the upper half of the second page: wherever the
    // image was loaded, nothing executable is mapped at its present address then.
    ldp x1, x2, [x19, #START_VECTORS]
    ldr x21, [x19, #START_RESUME]
    ldp x19, x20, [x19, #START_TABLES]
    msr vbar_el1, x1
    isb
    msr sctlr_el1, x2
    isb
    udf #0

cold_start:
    adrp x1, _kor_irq_stack_end
    add x1, x1, :lo12:_kor_irq_stack_end
    mov sp, x1
    msr spsel, #0
    adrp x1, _kor_init_stack_end
    add x1, x1, :lo12:_kor_init_stack_end
    mov sp, x1
    // Only now can all of this stack be marked, so that its use shows (stack_watermark.h).
    adrp x2, _kor_init_stack_start
    add x2, x2, :lo12:_kor_init_stack_start
    ldr x3, =0x4b43415453524f4b // "KORSTACK"
1:  stp x3, x3, [x2], #16
    cmp x2, x1
    b.lo 1b
    adrp x0, _kor_start_record
    add x0, x0, :lo12:_kor_start_record
    ldr x29, =0x7777777777777700 // backtraces stop here
    mov x30, #0
    b _kor_arm_start_bootstrap_area

// Every level up to the point of coherency, by set and way. Uses no memory.
clean_and_invalidate_caches:
    mrs x0, clidr_el1
    ubfx x1, x0, #24, #3 // levels
    mov x2, #0
1:  cmp x2, x1
    b.hs 4f
    add x3, x2, x2, lsl #1
    lsr x3, x0, x3
    and x3, x3, #7
    cmp x3, #2 // with a data cache
    b.lo 3f
    lsl x3, x2, #1
    msr csselr_el1, x3
    isb
    mrs x4, ccsidr_el1
    and x5, x4, #7
    add x5, x5, #4 // set shift
    ubfx x6, x4, #3, #10 // last way
    ubfx x7, x4, #13, #15 // last set
    clz w8, w6 // way shift
2:  lsl x9, x6, x8
    lsl x10, x7, x5
    orr x9, x9, x10
    orr x9, x9, x3
    dc cisw, x9
    subs x7, x7, #1
    b.hs 2b
    ubfx x7, x4, #13, #15
    subs x6, x6, #1
    b.hs 2b
3:  add x2, x2, #1
    b 1b
4:  msr csselr_el1, xzr
    dsb sy
    ic iallu
    dsb sy
    isb
    ret
