#include "kernel/aarch64/frame_layout.h"

// void _kor_frame_switch(kor_frame* next)
//
// A thread gives up the processor by a call, so its caller has saved what calls may change: only
// the registers that outlive a call are kept. The frame is complete all the same: an exception
// return can resume it. A thread that was interrupted lost nothing to a call and needs all its
// registers back: that is the exception return's work.
    .section .text._kor_frame_switch, "ax"
    .global _kor_frame_switch
    .type _kor_frame_switch, %function
_kor_frame_switch:
    mrs x1, tpidrro_el0
    stp x19, x20, [x1, #FRAME_X(19)]
    stp x21, x22, [x1, #FRAME_X(21)]
    stp x23, x24, [x1, #FRAME_X(23)]
    stp x25, x26, [x1, #FRAME_X(25)]
    stp x27, x28, [x1, #FRAME_X(27)]
    stp x29, x30, [x1, #FRAME_X(29)]
    mov x2, sp
    stp x2, x30, [x1, #FRAME_SP]
    mov x3, #PSTATE_SWITCHED_AWAY
    str x3, [x1, #FRAME_PSTATE]
    mrs x4, fpcr
    str x4, [x1, #FRAME_FPCR]
    add x1, x1, #FRAME_Q(8)
    stp q8, q9, [x1]
    stp q10, q11, [x1, #32]
    stp q12, q13, [x1, #64]
    stp q14, q15, [x1, #96]

    msr tpidrro_el0, x0
    ldr x3, [x0, #FRAME_PSTATE]
    tbz x3, #PSTATE_IRQ_MASKED_BIT, 1f
    ldr x4, [x0, #FRAME_FPCR]
    msr fpcr, x4
    add x1, x0, #FRAME_Q(8)
    ldp q8, q9, [x1]
    ldp q10, q11, [x1, #32]
    ldp q12, q13, [x1, #64]
    ldp q14, q15, [x1, #96]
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
1:  msr daifset, #15
    msr spsel, #1
    b _kor_frame_resume
    .size _kor_frame_switch, . - _kor_frame_switch
