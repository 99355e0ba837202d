// The exception vectors. Every exception leaves a frame (rtxc/exception.h) on the stack of what it
// interrupts; going on with another frame is a task switch. Handlers run on the exception stack, so
// that tasks need no room for them.

#include "arch/aarch64/registers.inc"

#define FRAME_LR 16
#define FRAME_ESR 32
#define FRAME_ELR 48
#define FRAME_X 64
#define FRAME_FPSR 304
#define FRAME_Q 320
#define FRAME_SIZE 832

#define FRAME_FLAGS 8
#define ONLY_WHAT_A_CALL_KEEPS 1 // in the flags

#define ON_EXCEPTION_STACK 0 // bit of the saved processor state
#define KERNEL_SERVICE 0x56000010 // the syndrome of svc #0x10

// x0 is where the frame goes. The interrupted x0 and x1 are on the stack and leave it.
.macro save_frame
    general_registers stp, x0, FRAME_X
    ldp x2, x3, [sp], #16
    stp x2, x3, [x0, #FRAME_X]
    mrs x2, elr_el1
    mrs x3, spsr_el1
    stp x2, x3, [x0, #FRAME_ELR]
    mrs x2, esr_el1
    mrs x3, far_el1
    stp x2, x3, [x0, #FRAME_ESR]
    sub x3, x0, #16
    stp x30, x3, [x0, #FRAME_LR]
    adr x2, resume
    stp x2, xzr, [x0]
    mrs x2, fpsr
    mrs x3, fpcr
    stp x2, x3, [x0, #FRAME_FPSR]
    vector_registers stp, x0, FRAME_Q
.endm

// A kernel service is called as a function is, so the caller doesn't expect to find the rest again.
.macro call_registers op
    \op x18, x19, [x0, #FRAME_X + 144]
    \op x20, x21, [x0, #FRAME_X + 160]
    \op x22, x23, [x0, #FRAME_X + 176]
    \op x24, x25, [x0, #FRAME_X + 192]
    \op x26, x27, [x0, #FRAME_X + 208]
    \op x28, x29, [x0, #FRAME_X + 224]
    \op d8, d9, [x0, #FRAME_Q]
    \op d10, d11, [x0, #FRAME_Q + 16]
    \op d12, d13, [x0, #FRAME_Q + 32]
    \op d14, d15, [x0, #FRAME_Q + 48]
.endm

.macro change_nesting by
    adrp x2, isrcnt
    ldr w3, [x2, #:lo12:isrcnt]
    add w3, w3, #\by
    str w3, [x2, #:lo12:isrcnt]
.endm

// --- the table ----------------------------------------------------------------------------------

.macro vector handler
    .balign 128
    stp x0, x1, [sp, #-16]!
    b \handler
.endm

    .section .text.vectors, "ax"
    .balign 2048
    .global rtxc_vectors
rtxc_vectors:
    vector ARM64_synchronous_from_current_EL_SP0
    vector ARM64_irq_from_current_EL_SP0
    vector ARM64_fiq_from_current_EL_SP0
    vector ARM64_SError_from_current_EL_SP0

    vector ARM64_synchronous_from_current_EL_SPx
    vector ARM64_irq_from_current_EL_SPx
    vector ARM64_fiq_from_current_EL_SPx
    vector ARM64_SError_from_current_EL_SPx

    vector ARM64_synchronous_from_lower_EL_SP0
    vector ARM64_irq_from_lower_EL_SP0
    vector ARM64_fiq_from_lower_EL_SP0
    vector ARM64_SError_from_lower_EL_SP0

    .rept 4
    vector ARM64_empty
    .endr

// --- handlers -----------------------------------------------------------------------------------

// Of a task: the frame goes to its stack.
.macro from_task name, path
\name:
    mrs x0, sp_el0
    sub x0, x0, #FRAME_SIZE
    msr sp_el0, x0
    save_frame
    b \path
.endm

// Of the kernel or a handler: the frame goes to the exception stack, over the two registers there.
.macro from_handler name, path
\name:
    sub x0, sp, #FRAME_SIZE - 16
    save_frame
    mov sp, x0
    b \path
.endm

ARM64_synchronous_from_current_EL_SP0:
    mrs x0, esr_el1
    ldr w1, =KERNEL_SERVICE
    cmp w0, w1
    b.eq kernel_service
from_task fault_of_task, fault
from_task ARM64_irq_from_current_EL_SP0, interrupt
from_task ARM64_fiq_from_current_EL_SP0, fast_interrupt
from_task ARM64_SError_from_current_EL_SP0, system_error

from_handler ARM64_synchronous_from_current_EL_SPx, fault
from_handler ARM64_irq_from_current_EL_SPx, interrupt
from_handler ARM64_fiq_from_current_EL_SPx, fast_interrupt
from_handler ARM64_SError_from_current_EL_SPx, system_error

// Nothing runs below this level.
from_task ARM64_synchronous_from_lower_EL_SP0, fault
from_task ARM64_irq_from_lower_EL_SP0, interrupt
from_task ARM64_fiq_from_lower_EL_SP0, fast_interrupt
from_task ARM64_SError_from_lower_EL_SP0, system_error

ARM64_empty:
    brk #0

kernel_service:
    add sp, sp, #16 // x0 and x1 don't come back
    mrs x0, sp_el0
    sub x0, x0, #FRAME_SIZE
    msr sp_el0, x0
    call_registers stp
    adr x1, resume
    mov x2, #ONLY_WHAT_A_CALL_KEEPS
    stp x1, x2, [x0]
    str x30, [x0, #FRAME_LR]
    mrs x1, elr_el1
    mrs x2, spsr_el1
    stp x1, x2, [x0, #FRAME_ELR]
    mrs x1, fpcr
    str x1, [x0, #FRAME_FPSR + 8]
    change_nesting 1
    bl RTXCHandler
    b resume

fault:
    mov x1, x0
    mov w0, #0
    b CommonCExceptionHandler
fast_interrupt:
    mov x1, x0
    mov w0, #2
    b CommonCExceptionHandler
system_error:
    mov x1, x0
    mov w0, #3
    b CommonCExceptionHandler

interrupt:
    change_nesting 1
    bl irqc

// Goes on with the frame in x0, of whatever it is.
resume:
    change_nesting -1
    ldp x2, x3, [x0, #FRAME_ELR]
    msr elr_el1, x2
    msr spsr_el1, x3
    add x1, x0, #FRAME_SIZE
    ldr x2, [x0, #FRAME_FLAGS]
    cbnz x2, return_from_call
    tbnz x3, #ON_EXCEPTION_STACK, 1f
    msr sp_el0, x1
    b 2f
1:  mov sp, x0 // until the last register is back
2:  ldp x2, x3, [x0, #FRAME_ESR]
    msr esr_el1, x2
    msr far_el1, x3
    ldp x2, x3, [x0, #FRAME_FPSR]
    msr fpsr, x2
    msr fpcr, x3
    vector_registers ldp, x0, FRAME_Q
    ldr x30, [x0, #FRAME_LR]
    general_registers ldp, x0, FRAME_X
    ldr x1, [x0, #FRAME_ELR + 8]
    tbz x1, #ON_EXCEPTION_STACK, 3f
    add sp, sp, #FRAME_SIZE
3:  ldp x0, x1, [x0, #FRAME_X]
    eret

return_from_call:
    msr sp_el0, x1
    ldr x2, [x0, #FRAME_FPSR + 8]
    msr fpcr, x2
    ldr x30, [x0, #FRAME_LR]
    call_registers ldp
    eret

// void rtxc_enter_thread_context(void* exception_stack_top): the caller goes on where it is, on the
// stack pointer of tasks, and exceptions get a stack of their own.
    .section .text.enter, "ax"
    .global rtxc_enter_thread_context
rtxc_enter_thread_context:
    mov x1, sp
    msr spsel, #1
    mov sp, x0
    msr sp_el0, x1
    msr spsel, #0
    ret
