// What the build's own networks make of a picture, for self-tests.

    .macro sample name, file
    .balign 64
    .globl sample_\name
    .globl sample_\name\()_end
sample_\name:
    .incbin "\file"
sample_\name\()_end:
    .endm

    .section .rodata.network_samples, "a"
    sample face_input, z415_fd.input
    sample face_output, z415_fd.output
    sample attention_input, z415_ad.input
    sample attention_output, z415_ad.output
    sample landmarks_output, z415_lo.output
    sample obstruction_input, z415_od.input
    sample obstruction_output, z415_od.output

    .section .note.GNU-stack, "", %progbits
