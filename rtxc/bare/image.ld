/* An image for tests and benchmarks: everything from address 0 on, then the heap. */
ENTRY(start)
SECTIONS
{
    . = 0;
    __image_start = .;
    .text : { KEEP(*(.text.start)) *(.text .text.*) }
    .rodata : { *(.rodata .rodata.*) }
    .init_array : ALIGN(8) {
        __init_array_start = .;
        KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*)))
        KEEP(*(.init_array))
        __init_array_end = .;
    }
    .data : ALIGN(16) { *(.data .data.*) *(.got .got.*) }
    /* One set of thread-local variables serves everybody: the C library keeps errno there. */
    .tdata : ALIGN(16) { *(.tdata .tdata.*) }
    __thread_pointer = ADDR(.tdata) - 16;
    .tbss (NOLOAD) : { *(.tbss .tbss.*) }
    .bss (NOLOAD) : ALIGN(16) {
        __bss_start = .;
        . += SIZEOF(.tbss) + 16;
        *(.bss .bss.*) *(COMMON)
        . = ALIGN(16);
        __bss_end = .;
    }
    __image_end = .;
    __heap_start = ALIGN(64);
    __heap_end = __image_window;
    /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame*) }
}
