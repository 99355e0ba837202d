// Exceptions. A thread that is stopped leaves its registers in the frame that the read-only thread
// pointer names, and whoever goes on is found there: replacing that pointer is a thread switch.
// Before there are threads, and for faults inside the kernel, the frame lies on the exception stack.

#include "arch/aarch64/registers.inc"
#include "kernel/aarch64/frame_layout.h"

#define FRAME_ROOM 832 // on a stack, which stays aligned

// --- registers ----------------------------------------------------------------------------------

// x0 is the frame; the interrupted x0 waits in tpidr_el1. Changes x0 to x4.
.macro save_registers
    general_registers stp, x0
    mrs x2, tpidr_el1
    stp x2, x1, [x0, #FRAME_X(0)]
    mrs x1, sp_el0
    mrs x2, elr_el1
    mrs x3, spsr_el1
    stp x30, x1, [x0, #FRAME_X(30)]
    stp x2, x3, [x0, #FRAME_PC]
    mrs x1, cpacr_el1
    mrs x2, fpsr
    mrs x3, fpcr
    stp x1, x2, [x0, #FRAME_FP_ENABLE]
    str x3, [x0, #FRAME_FPCR]
    add x1, x0, #FRAME_Q(0)
    vector_registers stp, x1
.endm

// x0 is the frame. Leaves the stack pointers to the caller, who ends with eret.
.macro restore_registers
    add x1, x0, #FRAME_Q(0)
    vector_registers ldp, x1
    ldp x1, x2, [x0, #FRAME_FP_ENABLE]
    ldr x3, [x0, #FRAME_FPCR]
    msr cpacr_el1, x1
    msr fpsr, x2
    msr fpcr, x3
    ldp x1, x2, [x0, #FRAME_PC]
    msr elr_el1, x1
    msr spsr_el1, x2
    ldr x30, [x0, #FRAME_X(30)]
    general_registers ldp, x0
    ldp x0, x1, [x0, #FRAME_X(0)]
.endm

// --- the table ----------------------------------------------------------------------------------
// Each entry keeps x0 in tpidr_el1, which nothing else uses.

.macro vector target
    .balign 128
    msr tpidr_el1, x0
    b \target
.endm

// What can't be handled stays where it is, with the reasons in x28 to x30 for a debugger.
.macro vector_spin
    .balign 128
    mrs x28, esr_el1
    mrs x29, far_el1
    mrs x30, elr_el1
    b .
.endm

    .section .text._kor_arch_vectors, "ax"
    .balign 2048
    .global _kor_arch_vectors
_kor_arch_vectors:
    // On the thread stack pointer.
    vector thread_fault
    vector thread_irq
    vector thread_fiq
    vector thread_serror

    // On the exception stack pointer. Interrupts are masked there and never arrive.
    vector kernel_fault
    vector_spin
    vector_spin
    vector kernel_fault

    // Nothing runs below the kernel's level.
    .rept 8
    vector_spin
    .endr

// --- in and out ---------------------------------------------------------------------------------

    .section .text._kor_arch_entries, "ax"

// Where the registers go: into the current thread's frame, or onto the exception stack. The second
// serves the boot context, which has no frame, and whatever may come while a frame is written.
.macro choose_frame
    mrs x0, tpidrro_el0
    cbnz x0, 1f
    push_frame
1:
.endm
.macro push_frame
    sub sp, sp, #FRAME_ROOM
    mov x0, sp
.endm

// Leaves a link to the interrupted code on the stack, for backtraces. The frame stays in x0.
.macro link_backtrace
    ldr x1, [x0, #FRAME_PC]
    stp x29, x1, [sp, #-16]!
    mov x29, sp
.endm

.macro load_exception_class register
    mrs \register, esr_el1
    lsr \register, \register, #26
.endm

// A fault may mean that the exception stack is used up, and then there is no way on.
.macro check_exception_stack
    add sp, sp, x1 // x1 and the stack pointer change places, which frees a second register
    sub x1, sp, x1
    sub sp, sp, x1
    adrp x0, _kor_irq_stack_start
    add x0, x0, :lo12:_kor_irq_stack_start
    cmp x1, x0
    b.lo exception_stack_lost
    adrp x0, _kor_irq_stack_end
    add x0, x0, :lo12:_kor_irq_stack_end
    cmp x1, x0
    b.hi exception_stack_lost
    add sp, sp, x1
    sub x1, sp, x1
    sub sp, sp, x1
.endm

exception_stack_lost:
    b .

thread_irq:
    choose_frame
    save_registers
    link_backtrace
    bl _kor_arch_interrupt
    cbz w0, leave
choose_thread:
    bl _kor_arch_svc_handler
leave: // goes on with the current thread, which may be another one by now
    add sp, sp, #16
    mrs x0, tpidrro_el0
    cbnz x0, _kor_frame_resume
    mov x0, sp
    add sp, sp, #FRAME_ROOM
    b _kor_frame_resume_interrupted

thread_fault:
    choose_frame
    save_registers
    link_backtrace
    load_exception_class x1
    cmp x1, #0x15 // a system call
    b.eq choose_thread
    bl _kor_arch_exception
    b leave

thread_fiq:
    push_frame
    save_registers
    link_backtrace
    bl _kor_arch_fast_interrupt
    b leave_pushed

thread_serror:
    check_exception_stack
    push_frame
    save_registers
    b report_pushed

kernel_fault:
    check_exception_stack
    push_frame
    save_registers
    add x1, sp, #FRAME_ROOM
    str x1, [x0, #FRAME_SP]
report_pushed:
    link_backtrace
    load_exception_class x1
    bl _kor_arch_exception
leave_pushed:
    add x0, sp, #16
    add sp, x0, #FRAME_ROOM
    restore_registers
    eret

// void _kor_frame_resume_interrupted(kor_frame* frame): the exception return into a thread that was
// interrupted. On the empty exception stack, everything masked.
    .global _kor_frame_resume_interrupted
_kor_frame_resume_interrupted:
    ldr x1, [x0, #FRAME_SP]
    msr sp_el0, x1
    restore_registers
    eret
