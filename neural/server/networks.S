// What chip/host/neural/builtin/tool.cpp has written. The engine reads the weights from here.

    .section .rodata.builtin_networks, "a"
    .balign 256
    .globl builtin_networks
builtin_networks:
    .incbin NETWORKS_FILE

    .section .note.GNU-stack, "", %progbits
