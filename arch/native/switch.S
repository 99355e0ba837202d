// arch_native_switch(void** keep, void* go_on): leaves the callee-saved registers and the modes of
// both floating-point units on the stack, whose address goes to *keep, and takes up those at go_on.

    .intel_syntax noprefix
    .text
    .globl arch_native_switch
    .type arch_native_switch, @function
arch_native_switch:
    push rbp
    push rbx
    push r12
    push r13
    push r14
    push r15
    sub rsp, 8
    stmxcsr [rsp]
    fnstcw [rsp + 4]
    mov [rdi], rsp
    mov rsp, rsi
    ldmxcsr [rsp]
    fldcw [rsp + 4]
    add rsp, 8
    pop r15
    pop r14
    pop r13
    pop r12
    pop rbx
    pop rbp
    ret
    .size arch_native_switch, . - arch_native_switch
    .section .note.GNU-stack, "", @progbits
