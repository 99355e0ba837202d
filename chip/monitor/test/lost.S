// Writes where neither memory nor a device is.
    .section .text.start, "ax"
    .global start
start:
    mov x1, #0x40000000
    str x1, [x1, #8]
