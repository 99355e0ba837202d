// Saves the processor's state before its power goes, and restores it when the start code finds that
// this was no cold start. Both walk through the areas of power_context.h in order.

#include "arch/aarch64/registers.inc"

    .macro address register, symbol
    adrp \register, \symbol
    add \register, \register, :lo12:\symbol
    .endm

    .section .text._arm_arch_hibernate, "ax"
    .global _arm_arch_hibernate
    .type _arm_arch_hibernate, %function
_arm_arch_hibernate: // x0: the area for registers, x1: for floating point, or null
    address x2, arm_hb_context
    str x0, [x2]
    address x2, arm_fp_context
    str x1, [x2]
    cbz x1, 1f
    mrs x2, fpcr
    mrs x3, fpsr
    stp w2, w3, [x1], #8
    vector_registers stp, x1
1:
    mrs x2, daif
    mrs x3, spsel
    orr x2, x2, x3
    orr x2, x2, #4 // level 1
    stp x30, x2, [x0], #16
    stp x8, x9, [x0], #16
    stp x10, x11, [x0], #16
    stp x12, x13, [x0], #16
    stp x14, x15, [x0], #16
    stp x16, x17, [x0], #16
    stp x18, x19, [x0], #16
    stp x20, x21, [x0], #16
    stp x22, x23, [x0], #16
    stp x24, x25, [x0], #16
    stp x26, x27, [x0], #16
    stp x28, x29, [x0], #16
    msr spsel, #0
    mov x4, sp
    msr spsel, #1
    mov x5, sp
    msr spsel, x3
    stp x30, x4, [x0], #16
    mrs x2, tpidrro_el0
    stp x5, x2, [x0], #16
    mrs x2, sctlr_el1
    mrs x3, actlr_el1
    stp w2, w3, [x0], #8
    mrs x2, cpacr_el1
    stp w2, wzr, [x0], #8
    mrs x2, tcr_el1
    mrs x3, mair_el1
    stp x2, x3, [x0], #16
    mrs x2, ttbr0_el1
    mrs x3, ttbr1_el1
    stp x2, x3, [x0], #16
    mrs x2, vbar_el1
    str x2, [x0]

    address x2, arm_hb_sleep_count
    ldr w3, [x2]
    add w3, w3, #1
    str w3, [x2]
    address x2, arm_resume_address
    address x3, _arm_arch_resume
    str x3, [x2]
    address x2, arm_resume_flag
    movz x3, #0x4b0b
    movk x3, #0xcafe, lsl #16
    str x3, [x2]
    dsb sy
    mov w0, #1
    ret

// Translation is on, with the tables that the start code remembers.
_arm_arch_resume:
    address x2, arm_fp_context
    ldr x1, [x2]
    cbz x1, 1f
    ldp w2, w3, [x1], #8
    msr fpcr, x2
    msr fpsr, x3
    vector_registers ldp, x1
1:  address x2, arm_hb_context
    ldr x0, [x2]
    ldp x1, x2, [x0], #16
    msr elr_el1, x1
    msr spsr_el1, x2
    ldp x8, x9, [x0], #16
    ldp x10, x11, [x0], #16
    ldp x12, x13, [x0], #16
    ldp x14, x15, [x0], #16
    ldp x16, x17, [x0], #16
    ldp x18, x19, [x0], #16
    ldp x20, x21, [x0], #16
    ldp x22, x23, [x0], #16
    ldp x24, x25, [x0], #16
    ldp x26, x27, [x0], #16
    ldp x28, x29, [x0], #16
    ldp x30, x1, [x0], #16
    msr sp_el0, x1
    ldp x1, x2, [x0], #16
    mov sp, x1
    msr tpidrro_el0, x2
    address x2, _kor_thread_pointer
    msr tpidr_el0, x2
    ldp w1, w2, [x0], #8
    ldp w3, w4, [x0], #8
    msr cpacr_el1, x3
    ldp x3, x4, [x0], #16
    msr tcr_el1, x3
    msr mair_el1, x4
    ldp x3, x4, [x0], #16
    msr ttbr0_el1, x3
    msr ttbr1_el1, x4
    ldr x3, [x0]
    msr vbar_el1, x3
    msr actlr_el1, x2
    msr sctlr_el1, x1
    isb
    tlbi vmalle1
    dsb sy
    isb

    address x2, arm_resume_address
    str xzr, [x2]
    address x2, arm_resume_flag
    str xzr, [x2]
    dc cvac, x2 // the start code reads it in memory
    dsb sy
    address x2, arm_hb_wake_count
    ldr w3, [x2]
    add w3, w3, #1
    str w3, [x2]
    mov w0, #0
    eret

    .section _kor_power, "aw"
    .balign 8
    .macro word name, directive
    .global \name
\name:
    \directive 0
    .endm
    word arm_hb_context, .quad
    word arm_fp_context, .quad
    word arm_hb_wake_count, .long
    word arm_hb_sleep_count, .long
    word arm_resume_flag, .quad
    word arm_resume_address, .quad
