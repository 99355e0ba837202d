// From the reset to C++, cold or back from sleep. Addresses aren't translated here.

#define SCRATCH_REGISTER_7 0x22baa411c
#define STACK_SIZE 8192

// Where suspend() keeps the processor's state.
#define SAVED_X(n) (((n) - 2) * 8)
#define SAVED_LR 224
#define SAVED_SP 248
#define SAVED_D(n) (256 + ((n) - 8) * 8)
#define SAVED_SP_EL0 320
#define SAVED_SP_EL1 328
#define SAVED_SPSEL 336
#define SAVED_DAIF 344
#define SAVED_FPCR 352
#define SAVED_THREAD 360
#define SAVED_SYSTEM 1024

    .section .text.entry, "ax"
    .global start
start:
    b synchronous_exception

    .section .text.stub, "ax"
synchronous_exception:
    mrs x0, esr_el1
    mrs x1, CurrentEL
    mrs x2, far_el1
    b reset

    .section .text.reset, "ax"
reset:
    mrs x0, CurrentEL
    cmp x0, #3 << 2
    b.ne 1f
    adr x0, 1f
    msr elr_el3, x0
    mov x0, #0x3c5 // level 1 on its own stack pointer, everything masked
    msr spsr_el3, x0
    eret

1:  msr daifset, #3
    mrs x0, sctlr_el1
    bic x0, x0, #1 << 2
    msr sctlr_el1, x0
    dsb sy
    isb
    ic iallu
    mov x0, #3 << 20 // floating point
    msr cpacr_el1, x0
    isb
    ldr x0, =0xf0f404ff
    msr mair_el1, x0
    ldr x0, =0x00804327 // 32 MiB in pages of 64 KiB
    mrs x1, id_aa64mmfr0_el1
    bfi x0, x1, #32, #3
    msr tcr_el1, x0
    isb

    ldr x0, =SCRATCH_REGISTER_7
    ldr w0, [x0]
    cbz w0, cold
    ldr x0, =suspended
    ldr x0, [x0]
    cbnz x0, resume

cold:
    ldr x0, =lindu_boot_stacks
    add x1, x0, #STACK_SIZE
    add x2, x0, #2 * STACK_SIZE
    msr sp_el0, x1
    msr spsel, #1
    mov sp, x2
    mov x29, #0
    mov x30, #0
    bl low_level_init
    b cstartup

resume:
    ldr x0, =lindu_boot_stacks
    add x1, x0, #STACK_SIZE
    add x2, x0, #3 * STACK_SIZE
    msr sp_el0, x1
    msr spsel, #1
    mov sp, x2
    bl low_level_init
    ldr x0, =lindu_saved + SAVED_SYSTEM
    ldp x1, x2, [x0, #16]
    ldp x3, x4, [x0, #32]
    ldr x5, [x0, #48]
    msr vbar_el1, x5
    msr ttbr0_el1, x3
    msr ttbr1_el1, x4
    msr tcr_el1, x1
    msr mair_el1, x2
    ldp w1, w2, [x0]
    ldr w3, [x0, #8]
    msr cpacr_el1, x3
    msr actlr_el1, x2
    tlbi vmalle1
    dsb sy
    msr sctlr_el1, x1
    isb

    ldr x0, =lindu_saved
    ldp x1, x2, [x0, #SAVED_SP_EL0]
    msr sp_el0, x1
    mov sp, x2
    ldp x1, x2, [x0, #SAVED_SPSEL]
    msr spsel, x1
    msr daif, x2
    ldp x1, x2, [x0, #SAVED_FPCR]
    msr fpcr, x1
    msr tpidr_el0, x2
    ldp d8, d9, [x0, #SAVED_D(8)]
    ldp d10, d11, [x0, #SAVED_D(10)]
    ldp d12, d13, [x0, #SAVED_D(12)]
    ldp d14, d15, [x0, #SAVED_D(14)]
    ldp x2, x3, [x0, #SAVED_X(2)]
    ldp x4, x5, [x0, #SAVED_X(4)]
    ldp x6, x7, [x0, #SAVED_X(6)]
    ldp x8, x9, [x0, #SAVED_X(8)]
    ldp x10, x11, [x0, #SAVED_X(10)]
    ldp x12, x13, [x0, #SAVED_X(12)]
    ldp x14, x15, [x0, #SAVED_X(14)]
    ldp x16, x17, [x0, #SAVED_X(16)]
    ldp x18, x19, [x0, #SAVED_X(18)]
    ldp x20, x21, [x0, #SAVED_X(20)]
    ldp x22, x23, [x0, #SAVED_X(22)]
    ldp x24, x25, [x0, #SAVED_X(24)]
    ldp x26, x27, [x0, #SAVED_X(26)]
    ldp x28, x29, [x0, #SAVED_X(28)]
    ldr x30, [x0, #SAVED_LR]
    cbz x30, .
    mov x0, #0
    ret

// int suspend(): 1 at once, 0 when the firmware goes on.
    .section .text.suspend, "ax"
    .global suspend
suspend:
    ldr x0, =lindu_saved
    stp x2, x3, [x0, #SAVED_X(2)]
    stp x4, x5, [x0, #SAVED_X(4)]
    stp x6, x7, [x0, #SAVED_X(6)]
    stp x8, x9, [x0, #SAVED_X(8)]
    stp x10, x11, [x0, #SAVED_X(10)]
    stp x12, x13, [x0, #SAVED_X(12)]
    stp x14, x15, [x0, #SAVED_X(14)]
    stp x16, x17, [x0, #SAVED_X(16)]
    stp x18, x19, [x0, #SAVED_X(18)]
    stp x20, x21, [x0, #SAVED_X(20)]
    stp x22, x23, [x0, #SAVED_X(22)]
    stp x24, x25, [x0, #SAVED_X(24)]
    stp x26, x27, [x0, #SAVED_X(26)]
    stp x28, x29, [x0, #SAVED_X(28)]
    stp x30, xzr, [x0, #SAVED_LR]
    mov x1, sp
    str x1, [x0, #SAVED_SP]
    stp d8, d9, [x0, #SAVED_D(8)]
    stp d10, d11, [x0, #SAVED_D(10)]
    stp d12, d13, [x0, #SAVED_D(12)]
    stp d14, d15, [x0, #SAVED_D(14)]
    mrs x1, spsel
    mrs x2, daif
    stp x1, x2, [x0, #SAVED_SPSEL]
    msr spsel, #1
    mrs x2, sp_el0
    mov x3, sp
    msr spsel, x1
    stp x2, x3, [x0, #SAVED_SP_EL0]
    mrs x1, fpcr
    mrs x2, tpidr_el0
    stp x1, x2, [x0, #SAVED_FPCR]

    add x0, x0, #SAVED_SYSTEM
    mrs x1, sctlr_el1
    mrs x2, actlr_el1
    mrs x3, cpacr_el1
    stp w1, w2, [x0]
    stp w3, wzr, [x0, #8]
    mrs x1, tcr_el1
    mrs x2, mair_el1
    stp x1, x2, [x0, #16]
    mrs x1, ttbr0_el1
    mrs x2, ttbr1_el1
    stp x1, x2, [x0, #32]
    mrs x1, vbar_el1
    str x1, [x0, #48]
    dsb sy
    ldr x0, =lindu_saved
    ldp x2, x3, [x0, #SAVED_X(2)]
    mov x0, #1
    ret

// void lindu::end_on_low_stack(void (*function)()). The resume stack is free while the firmware
// runs.
    .section .text.end_on_low_stack, "ax"
    .global _ZN5lindu16end_on_low_stackEPFvvE
_ZN5lindu16end_on_low_stackEPFvvE:
    ldr x1, =lindu_boot_stacks + 3 * STACK_SIZE
    mov sp, x1
    br x0

    .section .noinit, "aw", %nobits
    .balign 64
lindu_saved:
    .space 8192
    .global lindu_boot_stacks
lindu_boot_stacks: // of threads, of handlers, of the way back from sleep
    .space 3 * STACK_SIZE
