// From the reset to C++: floating point, a stack, zeroed data.
    .section .text.start, "ax"
    .global start
start:
    mov x20, x0 // the host's argument
    mov x1, #3 << 20
    msr cpacr_el1, x1
    isb
    adrp x1, boot_stack_top
    add sp, x1, #:lo12:boot_stack_top
    ldr x1, =__thread_pointer
    msr tpidr_el0, x1
    ldr x1, =__bss_start
    ldr x2, =__bss_end
1:  cmp x1, x2
    b.hs 2f
    stp xzr, xzr, [x1], #16
    b 1b
2:  mov x29, #0
    mov x0, x20
    bl rtxc_bare_start

    .section .bss.boot_stack, "aw", %nobits
    .balign 16
    .space 16384
boot_stack_top:
