ENTRY(start)
SECTIONS
{
    . = 0;
    __image_start = .;
    .text : { KEEP(*(.text.start)) *(.text .text.*) *(.rodata .rodata.*) }
    .data : { *(.data .data.*) }
    .bss : { *(.bss .bss.*) }
    __image_end = .;
}
