/* The image's layout. The runtime finds the constructors and the exception frames by the names that
   stand around them. */
OUTPUT_FORMAT(pei-i386)
SECTIONS
{
  . = SIZEOF_HEADERS;
  . = ALIGN(__section_alignment__);
  .text __image_base__ + __section_alignment__ : { *(.text .text$* .text.*) }
  .rdata BLOCK(__section_alignment__) : {
    *(.rdata .rdata$* .rodata .rodata.*)
    *(.gcc_except_table .gcc_except_table.* .gcc_except_table$*)
    . = ALIGN(4);
    _constructors_begin = .;
    KEEP(*(.ctors)) KEEP(*(SORT_BY_NAME(.ctors.*)))
    _constructors_end = .;
    _exception_frames = .;
    KEEP(*(.eh_frame .eh_frame.* .eh_frame$*))
    LONG(0)
  }
  .data BLOCK(__section_alignment__) : { *(.data .data$* .data.*) }
  .bss BLOCK(__section_alignment__) : { *(.bss .bss$* .bss.*) *(COMMON) }
  .idata BLOCK(__section_alignment__) : { KEEP(*(.idata$*)) }
  .reloc BLOCK(__section_alignment__) : { *(.reloc) }
  /DISCARD/ : { *(.drectve) *(.comment) *(.note.GNU-stack) }
}
ASSERT(SIZEOF(.idata) == 0, "The image imports functions, but there is nobody to import from.")
