// The least that a C++ guest needs: a stack, floating point, and its interrupts as calls.
    .section .text.start, "ax"
    .global start
start:
    ldr x1, =guest_stack_end
    mov sp, x1
    ldr x1, =guest_vectors
    msr vbar_el1, x1
    mov x1, #0x300000
    msr cpacr_el1, x1
    isb
    bl guest_main
    msr daifset, #15
1:  wfi
    b 1b

    .balign 2048
guest_vectors:
    .fill 0x280, 1, 0
    sub sp, sp, #176             // IRQ on the stack pointer of level 1
    stp x0, x1, [sp]
    stp x2, x3, [sp, #16]
    stp x4, x5, [sp, #32]
    stp x6, x7, [sp, #48]
    stp x8, x9, [sp, #64]
    stp x10, x11, [sp, #80]
    stp x12, x13, [sp, #96]
    stp x14, x15, [sp, #112]
    stp x16, x17, [sp, #128]
    stp x18, x30, [sp, #144]
    bl guest_interrupt
    ldp x0, x1, [sp]
    ldp x2, x3, [sp, #16]
    ldp x4, x5, [sp, #32]
    ldp x6, x7, [sp, #48]
    ldp x8, x9, [sp, #64]
    ldp x10, x11, [sp, #80]
    ldp x12, x13, [sp, #96]
    ldp x14, x15, [sp, #112]
    ldp x16, x17, [sp, #128]
    ldp x18, x30, [sp, #144]
    add sp, sp, #176
    eret

    .org guest_vectors + 0x300   // FIQ: counts the first and masks the rest
    stp x0, x1, [sp, #-16]!
    ldr x1, =guest_fiqs
    ldr x0, [x1]
    add x0, x0, #1
    str x0, [x1]
    mrs x0, spsr_el1
    orr x0, x0, #0x40
    msr spsr_el1, x0
    ldp x0, x1, [sp], #16
    eret

    .section .bss.fiqs, "aw", %nobits
    .balign 8
    .global guest_fiqs
guest_fiqs:
    .fill 8

    .section .bss.stack, "aw", %nobits
    .balign 16
    .fill 0x4000
guest_stack_end:
