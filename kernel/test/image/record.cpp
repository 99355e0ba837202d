/*
 * An image record with the default layout and the standard devices.
 */
#include "kernel/image.h"

namespace {
constexpr kor_image image{.client_version = "4 KB pages, both halves",
                          .platform = {.devices = kor_standard_devices}};
}
KOR_IMAGE(image)
