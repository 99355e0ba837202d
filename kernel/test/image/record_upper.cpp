/*
 * An image record without a lower half, whose data base lies 1 MB above its image base.
 */
#include "kernel/image.h"

namespace {
constexpr kor_image image{
    .client_version = "upper half, data apart",
    .layout = {.lower_bits = 0,
               .upper_bits = 32,
               .image_base = 0xffffffff00000000,
               .data_base = 0xffffffff00100000,
               .heap_randomisation = 64},
};
}
KOR_IMAGE(image)
