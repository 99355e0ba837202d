// The exception vectors. Every exception leaves a frame (rtxc/exception.h) on the stack of what it
// interrupts; going on with another frame is a task switch. Handlers run on the exception stack, so
// that tasks need no room for them.

#define FRAME_LR 16
#define FRAME_ESR 32
#define FRAME_ELR 48
#define FRAME_X(n) (64 + (n)*8)
#define FRAME_FPSR 304
#define FRAME_Q(n) (320 + (n)*16)
#define FRAME_SIZE 832

#define ON_EXCEPTION_STACK 0 // bit of the saved processor state
#define SYSTEM_CALL 0x15
#define KERNEL_SERVICE 0x10

// x0 is where the frame goes. The interrupted x0 and x1 are on the stack and leave it.
.macro save_frame
    stp x2, x3, [x0, #FRAME_X(2)]
    stp x4, x5, [x0, #FRAME_X(4)]
    stp x6, x7, [x0, #FRAME_X(6)]
    stp x8, x9, [x0, #FRAME_X(8)]
    stp x10, x11, [x0, #FRAME_X(10)]
    stp x12, x13, [x0, #FRAME_X(12)]
    stp x14, x15, [x0, #FRAME_X(14)]
    stp x16, x17, [x0, #FRAME_X(16)]
    stp x18, x19, [x0, #FRAME_X(18)]
    stp x20, x21, [x0, #FRAME_X(20)]
    stp x22, x23, [x0, #FRAME_X(22)]
    stp x24, x25, [x0, #FRAME_X(24)]
    stp x26, x27, [x0, #FRAME_X(26)]
    stp x28, x29, [x0, #FRAME_X(28)]
    ldp x2, x3, [sp], #16
    stp x2, x3, [x0, #FRAME_X(0)]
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
    stp q0, q1, [x0, #FRAME_Q(0)]
    stp q2, q3, [x0, #FRAME_Q(2)]
    stp q4, q5, [x0, #FRAME_Q(4)]
    stp q6, q7, [x0, #FRAME_Q(6)]
    stp q8, q9, [x0, #FRAME_Q(8)]
    stp q10, q11, [x0, #FRAME_Q(10)]
    stp q12, q13, [x0, #FRAME_Q(12)]
    stp q14, q15, [x0, #FRAME_Q(14)]
    stp q16, q17, [x0, #FRAME_Q(16)]
    stp q18, q19, [x0, #FRAME_Q(18)]
    stp q20, q21, [x0, #FRAME_Q(20)]
    stp q22, q23, [x0, #FRAME_Q(22)]
    stp q24, q25, [x0, #FRAME_Q(24)]
    stp q26, q27, [x0, #FRAME_Q(26)]
    stp q28, q29, [x0, #FRAME_Q(28)]
    stp q30, q31, [x0, #FRAME_Q(30)]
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

from_task ARM64_synchronous_from_current_EL_SP0, synchronous
from_task ARM64_irq_from_current_EL_SP0, interrupt
from_task ARM64_fiq_from_current_EL_SP0, fast_interrupt
from_task ARM64_SError_from_current_EL_SP0, system_error

from_handler ARM64_synchronous_from_current_EL_SPx, synchronous
from_handler ARM64_irq_from_current_EL_SPx, interrupt
from_handler ARM64_fiq_from_current_EL_SPx, fast_interrupt
from_handler ARM64_SError_from_current_EL_SPx, system_error

// Nothing runs below this level.
from_task ARM64_synchronous_from_lower_EL_SP0, synchronous
from_task ARM64_irq_from_lower_EL_SP0, interrupt
from_task ARM64_fiq_from_lower_EL_SP0, fast_interrupt
from_task ARM64_SError_from_lower_EL_SP0, system_error

ARM64_empty:
    brk #0

synchronous:
    ldr x1, [x0, #FRAME_ESR]
    ubfx x2, x1, #26, #6
    and x1, x1, #0xffff
    cmp x2, #SYSTEM_CALL
    ccmp x1, #KERNEL_SERVICE, #0, eq
    b.ne fault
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
    ldp q0, q1, [x0, #FRAME_Q(0)]
    ldp q2, q3, [x0, #FRAME_Q(2)]
    ldp q4, q5, [x0, #FRAME_Q(4)]
    ldp q6, q7, [x0, #FRAME_Q(6)]
    ldp q8, q9, [x0, #FRAME_Q(8)]
    ldp q10, q11, [x0, #FRAME_Q(10)]
    ldp q12, q13, [x0, #FRAME_Q(12)]
    ldp q14, q15, [x0, #FRAME_Q(14)]
    ldp q16, q17, [x0, #FRAME_Q(16)]
    ldp q18, q19, [x0, #FRAME_Q(18)]
    ldp q20, q21, [x0, #FRAME_Q(20)]
    ldp q22, q23, [x0, #FRAME_Q(22)]
    ldp q24, q25, [x0, #FRAME_Q(24)]
    ldp q26, q27, [x0, #FRAME_Q(26)]
    ldp q28, q29, [x0, #FRAME_Q(28)]
    ldp q30, q31, [x0, #FRAME_Q(30)]
    ldr x30, [x0, #FRAME_LR]
    ldp x28, x29, [x0, #FRAME_X(28)]
    ldp x26, x27, [x0, #FRAME_X(26)]
    ldp x24, x25, [x0, #FRAME_X(24)]
    ldp x22, x23, [x0, #FRAME_X(22)]
    ldp x20, x21, [x0, #FRAME_X(20)]
    ldp x18, x19, [x0, #FRAME_X(18)]
    ldp x16, x17, [x0, #FRAME_X(16)]
    ldp x14, x15, [x0, #FRAME_X(14)]
    ldp x12, x13, [x0, #FRAME_X(12)]
    ldp x10, x11, [x0, #FRAME_X(10)]
    ldp x8, x9, [x0, #FRAME_X(8)]
    ldp x6, x7, [x0, #FRAME_X(6)]
    ldp x4, x5, [x0, #FRAME_X(4)]
    ldp x2, x3, [x0, #FRAME_X(2)]
    ldr x1, [x0, #FRAME_ELR + 8]
    tbz x1, #ON_EXCEPTION_STACK, 3f
    add sp, sp, #FRAME_SIZE
3:  ldp x0, x1, [x0, #FRAME_X(0)]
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
