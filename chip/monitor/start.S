// Where every core of the machine enters the monitor, its translation, and the exits of guests.

#include "arch/aarch64/registers.inc"

#define DEVICE (0x441 | 1 << 54) // block, device memory, never executable
#define MEMORY 0x745             // block, write-back, inner shareable

    .section .text.start, "ax"
    .global _start
_start:                          // core 0, the host's
    ldr x9, =host_stack_end
    ldr x10, =host_main
    b 1f
    .global monitor_start_processor
monitor_start_processor:         // x0: a stack; on top lies the Guest to run
    mov x9, x0
    ldr x0, [x9]
    ldr x10, =monitor_run_guest
1:  mov sp, x9
    ldr x9, =vectors
    msr vbar_el2, x9
    mov x9, #0x33ff              // floating point isn't trapped
    msr cptr_el2, x9
    mov x9, #0xff00              // index 0 device, index 1 write-back
    msr mair_el2, x9
    ldr x9, =0x80823519          // 39 address bits, 4 KiB granule, cacheable table walks
    msr tcr_el2, x9
    ldr x9, =identity_map
    msr ttbr0_el2, x9
    dsb sy
    tlbi alle2
    dsb sy
    isb
    ldr x9, =0x30c51835          // translation and caches on, unaligned accesses allowed
    msr sctlr_el2, x9
    isb
    ldr x9, =__thread_pointer
    msr tpidr_el0, x9
    mov x29, #0
    mov x30, #0
    br x10

// The first 128 MiB stay unmapped, so that a null pointer faults.
    .section .rodata.translation, "a"
    .balign 4096
interrupt_controller_map:
    .fill 64, 8, 0
    .set address, 0x08000000
    .rept 8
    .quad address + DEVICE
    .set address, address + 0x200000
    .endr
    .fill 440, 8, 0
identity_map:
    .quad interrupt_controller_map + 3
    .quad 0x40000000 + MEMORY
    .quad 0x80000000 + MEMORY
    .fill 509, 8, 0

// A guest's registers while the monitor works for it: struct Frame in guest.h.
#define FRAME 784
    .macro guest_exit handler
    sub sp, sp, #FRAME
    stp x0, x1, [sp, #0]
    general_registers stp, sp
    mrs x0, fpcr
    mrs x1, fpsr
    stp x30, x0, [sp, #240]
    mrs x2, tpidr_el0
    stp x1, x2, [sp, #256]
    // Only who holds the world uses the C library (world.h), so that its state exists once.
    ldr x0, =__thread_pointer
    msr tpidr_el0, x0
    add x9, sp, #272
    vector_registers stp, x9
    msr fpcr, xzr
    mov x0, sp
    bl \handler
    b enter_guest
    .endm

    .section .text.exits, "ax"
guest_trapped:
    guest_exit monitor_guest_trapped
guest_interrupted:
    guest_exit monitor_guest_interrupted

    .global monitor_enter_guest
monitor_enter_guest:             // x0: the guest's frame
    mov sp, x0
enter_guest:
    add x9, sp, #272
    vector_registers ldp, x9
    ldp x30, x0, [sp, #240]
    ldp x1, x2, [sp, #256]
    msr fpcr, x0
    msr fpsr, x1
    msr tpidr_el0, x2
    ldp x0, x1, [sp, #0]
    general_registers ldp, sp
    add sp, sp, #FRAME
    eret

monitor_failed:                  // an exception in the monitor itself
    mrs x0, esr_el2
    mrs x1, elr_el2
    mrs x2, far_el2
    mov x3, x30
    b monitor_fault

    .macro vector target
    .balign 128
    b \target
    .endm

    .balign 2048
vectors:
    .rept 8
    vector monitor_failed
    .endr
    vector guest_trapped         // synchronous
    vector guest_interrupted     // IRQ
    vector monitor_failed        // FIQ: the machine has none
    vector monitor_failed        // SError
    .rept 4
    vector monitor_failed        // 32-bit guests
    .endr

    .section .bss.stack, "aw", %nobits
    .balign 16
    .fill 0x40000
host_stack_end:
