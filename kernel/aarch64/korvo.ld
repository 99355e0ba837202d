/* Every Korvo image. What differs from image to image comes from its record (kernel/image.h), as the
   symbols _kor_image_base, _kor_page_size and _kor_data_base (0: the data follow the text). */
ENTRY(_kor_start)
EXTERN(_kor_version_string)

SECTIONS
{
    . = _kor_image_base;
    __image_start = .;

    /* The first page holds nothing but the entry and is never mapped when it lies at address 0. The
       second starts with the vectors that end the start code; the boot header lies between them, at
       a place that the host's loader knows. */
    __text : {
        KEEP(*(.text._kor_entry))
        . = _kor_page_size;
        KEEP(*(.text._kor_start))
        *(.text .text.*)
    }
    /* Code that an image keeps in the host's memory, and maps by itself: whole pages, or nothing. */
    . = ALIGN(SIZEOF(_kor_dram) != 0 ? _kor_page_size : 1);
    _kor_dram_start = .;
    _kor_dram : { *(_kor_dram) }
    . = ALIGN(SIZEOF(_kor_dram) != 0 ? _kor_page_size : 1);
    _kor_dram_end = .;
    __const : {
        KEEP(*(.rodata._kor_image))
        *(.rodata .rodata.*) *(.got .got.plt)
    }
    _kor_mtab : { KEEP(*(_kor_mtab)) }
    __mod_init_func : ALIGN(8) {
        _kor_initialisers_start = .;
        KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*)))
        KEEP(*(.init_array))
        _kor_initialisers_end = .;
    }
    /* Initialised data start from this copy at every cold start, so that a restart needs no loader. */
    _kor_data_source = ALIGN(16);
    _kor_text_end = ALIGN(_kor_data_source + _kor_data_end - _kor_data_start, _kor_page_size);

    . = _kor_data_base != 0 ? _kor_data_base : _kor_text_end;
    _kor_data_segment = .;

    /* What the loader writes, and what outlives a sleep. */
    _kor_patchbay : AT(ADDR(_kor_patchbay)) {
        _kor_patchbay_start = .;
        KEEP(*(._kor_patchbay))
        KEEP(*(._kor_patchbay.image))
        _kor_patchbay_end = .;
    }
    _kor_power ALIGN(16) : AT(ADDR(_kor_power)) { KEEP(*(_kor_power)) BYTE(0) }

    /* Room without content. */
    _kor_boot ALIGN(_kor_page_size) (NOLOAD) : {
        _kor_boot_start = .;
        KEEP(*(.bss._kor_boot))
        _kor_boot_end = .;
    }
    _kor_page_tables ALIGN(_kor_page_size) (NOLOAD) : {
        _kor_page_tables_start = .;
        KEEP(*(.bss._kor_page_tables))
        _kor_page_tables_end = .;
    }
    _kor_init_stack ALIGN(16) (NOLOAD) : {
        _kor_init_stack_start = .;
        KEEP(*(.bss._kor_init_stack))
        _kor_init_stack_end = .;
    }
    _kor_irq_stack ALIGN(16) (NOLOAD) : {
        _kor_irq_stack_start = .;
        KEEP(*(.bss._kor_irq_stack))
        _kor_irq_stack_end = .;
    }
    _kor_exc_stack (NOLOAD) : {
        KEEP(*(.bss._kor_exc_stack))
        _kor_exc_stack_end = .;
    }

    /* Data as C and C++ know them. All threads share one set of thread-local variables: the C
       library keeps errno there. */
    __data ALIGN(16) : AT(_kor_data_source) {
        _kor_data_start = .;
        *(.data .data.*)
        . = ALIGN(16);
    }
    .tdata : AT(_kor_data_source + SIZEOF(__data)) { *(.tdata .tdata.*) }
    _kor_data_end = .;
    _kor_thread_pointer = ADDR(.tdata) - 16; /* after a head of that size, which nobody uses */
    .tbss (NOLOAD) : { *(.tbss .tbss.*) }
    __zerofill (NOLOAD) : {
        _kor_zerofill_start = .;
        . += SIZEOF(.tbss) + 16;
        . = ALIGN(64);
        KEEP(*(.bss._kor_heap))
        *(.bss .bss.*) *(COMMON)
        . = ALIGN(16);
        _kor_zerofill_end = .;
    }
    __image_end = .;
    _kor_runtime_size = __image_end - __image_start;

    /* The start code's notes, at the end of the stack that nothing else uses. */
    _kor_start_record = _kor_exc_stack_end - 512;

    /* For the boot header, which counts from the start of the image. */
    _kor_version_offset = _kor_version_string - __image_start;
    _kor_client_version_offset = KOR_image - __image_start;
    _kor_patchbay_offset = _kor_patchbay_start - __image_start;
    _kor_patchbay_size = _kor_patchbay_end - _kor_patchbay_start;
    _kor_data_segment_offset = _kor_data_segment - __image_start;

    /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame*) *(.ARM.*) *(.gnu*) }
}
