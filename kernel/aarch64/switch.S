#include "kernel/aarch64/frame_layout.h"

// A thread gives up the processor by a call, so its caller has saved what calls may change: only
// the registers that outlive a call are kept. A thread that was interrupted has nothing saved and
// gets all its registers back by an exception return. A bit in the frame tells which it was.

    .section .text._kor_frame_switch, "ax"

// void _kor_frame_switch(kor_frame* next)
    .global _kor_frame_switch
    .type _kor_frame_switch, %function
_kor_frame_switch:
    mrs x1, tpidrro_el0
    stp x19, x20, [x1, #FRAME_X(19)]
    stp x21, x22, [x1, #FRAME_X(21)]
    stp x23, x24, [x1, #FRAME_X(23)]
    stp x25, x26, [x1, #FRAME_X(25)]
    stp x27, x28, [x1, #FRAME_X(27)]
    str x29, [x1, #FRAME_X(29)]
    mov x2, sp
    stp x2, x30, [x1, #FRAME_SP]
    mov x3, #(1 << FRAME_SWITCHED_BIT)
    mrs x4, fpcr
    stp x3, x4, [x1, #FRAME_FPSR]
    stp d8, d9, [x1, #FRAME_Q(8)]
    stp d10, d11, [x1, #FRAME_Q(8) + 16]
    stp d12, d13, [x1, #FRAME_Q(8) + 32]
    stp d14, d15, [x1, #FRAME_Q(8) + 48]

    msr tpidrro_el0, x0
    ldp x3, x4, [x0, #FRAME_FPSR]
    tbz x3, #FRAME_SWITCHED_BIT, 2f
1:  msr fpcr, x4
    ldp d8, d9, [x0, #FRAME_Q(8)]
    ldp d10, d11, [x0, #FRAME_Q(8) + 16]
    ldp d12, d13, [x0, #FRAME_Q(8) + 32]
    ldp d14, d15, [x0, #FRAME_Q(8) + 48]
    ldp x2, x30, [x0, #FRAME_SP]
    mov sp, x2
    ldp x19, x20, [x0, #FRAME_X(19)]
    ldp x21, x22, [x0, #FRAME_X(21)]
    ldp x23, x24, [x0, #FRAME_X(23)]
    ldp x25, x26, [x0, #FRAME_X(25)]
    ldp x27, x28, [x0, #FRAME_X(27)]
    ldr x29, [x0, #FRAME_X(29)]
    ret

    // Nothing may come between loading the exception return registers and using them.
2:  msr daifset, #15
    msr spsel, #1
    b _kor_frame_resume_interrupted

// void _kor_frame_resume(kor_frame* frame): leaves an exception to go on with a stopped thread. On
// the empty exception stack, everything masked.
    .global _kor_frame_resume
_kor_frame_resume:
    ldp x3, x4, [x0, #FRAME_FPSR]
    tbz x3, #FRAME_SWITCHED_BIT, 3f
    msr spsel, #0
    msr daifclr, #13 // all but IRQ, which was masked when the thread left
    b 1b
3:  b _kor_frame_resume_interrupted
    .size _kor_frame_switch, . - _kor_frame_switch
