/* The monitor lies low in the machine's memory; its heap is all the rest, and images, lent memory
   and translation tables come from there. tools/qemu gives the machine 2 GiB from 0x40000000. */
ENTRY(_start)
SECTIONS
{
    . = 0x40080000;
    .text : { *(.text.start) *(.text .text.*) }
    .rodata : { *(.rodata .rodata.*) }
    .init_array : {
        __init_array_start = .;
        KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*)))
        KEEP(*(.init_array))
        __init_array_end = .;
    }
    .data : { *(.data .data.*) }
    /* The C library's variables "of each thread": one set is enough, see start.S. */
    . = ALIGN(16);
    __thread_pointer = . - 16;
    .tdata : { *(.tdata .tdata.*) }
    .tbss : { *(.tbss .tbss.*) }
    . = . + SIZEOF(.tbss);
    .bss : { *(.bss .bss.*) *(COMMON) }
    . = ALIGN(64);
    __heap_start = .;
    __heap_end = 0xC0000000;
    /DISCARD/ : { *(.eh_frame) *(.comment) *(.note .note.*) }
}
