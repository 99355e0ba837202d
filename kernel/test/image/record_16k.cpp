/*
 * An image record with pages of 1 << 14 bytes and no upper half.
 */
#include "kernel/image.h"

namespace {
constexpr kor_image image{
    .client_version = "16 KB pages, lower half",
    .layout = {.page_shift = 14, .lower_bits = 36, .upper_bits = 0, .page_tables = 12},
};
}
KOR_IMAGE(image)
