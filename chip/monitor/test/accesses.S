// Reaches registers in every way that arch/mmio.h has, and stops.
    .section .text.start, "ax"
    .global start
start:
    ldr x1, =0x236000000
    ldr x2, =0x8899aabbccddeeff
    strb w2, [x1]
    add x3, x1, #8
    strh w2, [x3]
    add x3, x1, #16
    str w2, [x3]
    add x3, x1, #24
    str x2, [x3]
    str wzr, [x1]                // the zero register is one too
    ldr x4, [x3]
    ldp x5, x6, [x3]
    stp x4, x5, [x1]
    ldrb w7, [x3]                // narrow reads clear the rest
    strh w7, [x1]
    msr daifset, #15
1:  wfi
    b 1b
