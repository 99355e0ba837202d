/* Goes with every image's own linker script. */
ASSERT(__image_end - __image_start <= __image_window, "the image is larger than its memory window")
