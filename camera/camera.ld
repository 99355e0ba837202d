/* The camera's image: linked for address 0, where the host puts it. Its first pages are for whoever
   looks at the file; the firmware itself can't reach the very first one. */
ENTRY(start)
/* The first library that has it wins, and that is the firmware's own. */
EXTERN(malloc)
SECTIONS
{
    . = 0;
    __image_start = .;
    .entry : { KEEP(*(.text.entry)) }
    .text 0x4000 : {
        __text_start = .;
        KEEP(*(.text.stub))
        ASSERT(. == 0x10, "the version record has a fixed place");
        KEEP(*(.version))
        ASSERT(. == 0x118, "so has what follows it");
        *(.text.firmware_main)
        *(.text .text.*)
        __text_end = .;
    }
    main = firmware_main;
    .cstring : { __cstring_start = .; *(.rodata.str* .rodata.*.str*) __cstring_end = .; }
    .rodata : { __const_start = .; *(.rodata .rodata.*) }
    .init_array : ALIGN(8) {
        __init_array_start = .;
        KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*)))
        KEEP(*(.init_array))
        __init_array_end = .;
        __const_end = .;
    }
    /* Counts the starts of what has been loaded. */
    .restart : ALIGN(8) { KEEP(*(.restart)) }
    .data : ALIGN(16) { __data_start = .; *(.data .data.*) *(.got .got.*) }
    /* One set of thread-local variables serves everybody: the C library keeps errno there. */
    .tdata : ALIGN(16) { *(.tdata .tdata.*) . = ALIGN(16); __data_end = .; }
    __thread_pointer = ADDR(.tdata) - 16;
    .tbss (NOLOAD) : { *(.tbss .tbss.*) }
    .bss (NOLOAD) : ALIGN(16) {
        __bss_start = .;
        . += SIZEOF(.tbss) + 16;
        *(.bss .bss.*)
        __common_start = .;
        *(COMMON)
        . = ALIGN(16);
        __common_end = .;
        __bss_end = .;
    }
    /* What no start clears. */
    .noinit (NOLOAD) : ALIGN(64) {
        __noinit_start = .;
        *(.noinit)
        __noinit_end = .;
        /* The data as they were loaded, for the next start. */
        __data_copy = .;
        . += __data_end - __data_start;
    }
    __image_end = .;
    __heap_start = ALIGN(64);
    /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame*) }
}
