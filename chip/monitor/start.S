// Where every core of the machine enters the monitor, its translation, and the exits of guests.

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
    stp x2, x3, [sp, #16]
    stp x4, x5, [sp, #32]
    stp x6, x7, [sp, #48]
    stp x8, x9, [sp, #64]
    stp x10, x11, [sp, #80]
    stp x12, x13, [sp, #96]
    stp x14, x15, [sp, #112]
    stp x16, x17, [sp, #128]
    stp x18, x19, [sp, #144]
    stp x20, x21, [sp, #160]
    stp x22, x23, [sp, #176]
    stp x24, x25, [sp, #192]
    stp x26, x27, [sp, #208]
    stp x28, x29, [sp, #224]
    mrs x0, fpcr
    mrs x1, fpsr
    stp x30, x0, [sp, #240]
    mrs x2, tpidr_el0
    stp x1, x2, [sp, #256]
    // Only who holds the world uses the C library (world.h), so that its state exists once.
    ldr x0, =__thread_pointer
    msr tpidr_el0, x0
    add x9, sp, #272
    stp q0, q1, [x9, #0]
    stp q2, q3, [x9, #32]
    stp q4, q5, [x9, #64]
    stp q6, q7, [x9, #96]
    stp q8, q9, [x9, #128]
    stp q10, q11, [x9, #160]
    stp q12, q13, [x9, #192]
    stp q14, q15, [x9, #224]
    stp q16, q17, [x9, #256]
    stp q18, q19, [x9, #288]
    stp q20, q21, [x9, #320]
    stp q22, q23, [x9, #352]
    stp q24, q25, [x9, #384]
    stp q26, q27, [x9, #416]
    stp q28, q29, [x9, #448]
    stp q30, q31, [x9, #480]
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
    ldp q0, q1, [x9, #0]
    ldp q2, q3, [x9, #32]
    ldp q4, q5, [x9, #64]
    ldp q6, q7, [x9, #96]
    ldp q8, q9, [x9, #128]
    ldp q10, q11, [x9, #160]
    ldp q12, q13, [x9, #192]
    ldp q14, q15, [x9, #224]
    ldp q16, q17, [x9, #256]
    ldp q18, q19, [x9, #288]
    ldp q20, q21, [x9, #320]
    ldp q22, q23, [x9, #352]
    ldp q24, q25, [x9, #384]
    ldp q26, q27, [x9, #416]
    ldp q28, q29, [x9, #448]
    ldp q30, q31, [x9, #480]
    ldp x30, x0, [sp, #240]
    ldp x1, x2, [sp, #256]
    msr fpcr, x0
    msr fpsr, x1
    msr tpidr_el0, x2
    ldp x0, x1, [sp, #0]
    ldp x2, x3, [sp, #16]
    ldp x4, x5, [sp, #32]
    ldp x6, x7, [sp, #48]
    ldp x8, x9, [sp, #64]
    ldp x10, x11, [sp, #80]
    ldp x12, x13, [sp, #96]
    ldp x14, x15, [sp, #112]
    ldp x16, x17, [sp, #128]
    ldp x18, x19, [sp, #144]
    ldp x20, x21, [sp, #160]
    ldp x22, x23, [sp, #176]
    ldp x24, x25, [sp, #192]
    ldp x26, x27, [sp, #208]
    ldp x28, x29, [sp, #224]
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
