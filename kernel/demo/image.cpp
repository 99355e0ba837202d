/*
 * Describes the image at compile time and hands control to the demonstration's endless loop.
 */
#include "kernel/image.h"
#include "kernel/demo/demo.h"

namespace {
constexpr kor_image image{.client_version = "demonstration",
                          .platform = {.devices = kor_standard_devices},
                          .endpoints = korvo_demo::endpoints};
}
KOR_IMAGE(image)

int main() {
    korvo_demo::main();
    return 0;
}
