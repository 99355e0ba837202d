// The values that the host's loader may write before the start: entries {tag, length, value} without
// padding. The loader finds them through the boot header and looks for tags, so order and length
// stay. An image adds its own with KOR_PATCH (patchbay.h).

    // The tag's characters count from the top byte of a word: they lie in memory backwards.
    .macro patch name, t, a, g, s, length, value
    .global _kor_patch_\name
_kor_patch_\name:
    .ascii "\s\g\a\t"
    .long \length
    .if \length == 1
    .byte \value
    .elseif \length == 4
    .long \value
    .else
    .quad \value
    .endif
    .endm

    .section ._kor_patchbay, "aw"
    // The terminator-style value holds a zero, a line end and 0xff: string functions stop at it.
    patch _kor_stack_guard,               S, T, K, G, 8, 0x00000aff0d000000
    patch KOR_soc,                        S, O, C, _, 4, 0xffffffff // not given
    patch KOR_soc_revision,               S, O, C, R, 4, 0xffffffff
    patch KOR_cpu_physical_address,       C, p, A, d, 8, 0
    patch KOR_cpu_wrapper_physical_address, W, r, A, d, 8, 0
    patch armv8_ignorenthint,             I, G, N, T, 1, 0 // an extra tuning bit
    patch _dseg_relocate,                 D, S, R, L, 1, 0 // 1: copy the data segment at start
    patch _dseg_virt_source,              D, S, V, S, 8, 0 // 0: from where it was loaded with the text
    patch _dseg_copy_length,              D, S, C, L, 8, 0
#ifdef FW_IMAGE
    patch _kor_runtime_size,              R, T, S, Z, 4, _kor_runtime_size
#else
    patch _kor_runtime_size,              R, T, S, Z, 4, 0
#endif
    patch armv8_timer_frequency,          v, 8, F, q, 4, 0 // 0: the counter's frequency is right already
    patch _page_table_base,               P, T, P, B, 8, 0 // a pool given by the loader
    patch _page_table_size,               P, T, P, S, 8, 0
    patch page_table_virt_base,           P, T, V, B, 8, 0
    patch mmu_ttbr1_private_space_size,   T, 1, P, s, 8, 0
    patch uat_gptbat_base,                G, p, t, B, 8, 0
    patch uat_gptbat_size,                G, p, t, S, 8, 0x4000
    patch uat_ppl_shared_base,            P, p, l, B, 8, 0
    patch _zerofill_start,                D, S, Z, S, 8, 0 // 0: what the image was linked with
    patch _zerofill_length,               D, S, Z, L, 8, 0
    patch KOR_mc_remote_alignment,        M, c, R, A, 4, 0x4000

    .section .note.GNU-stack, "", %progbits
