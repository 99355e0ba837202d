/*
 * Describes the firmware image to the kernel: the standard devices and a table of endpoints, where
 * number 6 is the one that mailbox_endpoint names.
 */
#include "kernel/image.h"

namespace {

constexpr kor_endpoint endpoints[] = {
    {0, 32, "management"}, {1, 8, "crashlog"},    {2, 256, "syslog"},
    {3, 8, "kdebug"},      {4, 8, "ioreporting"}, {6, 64, "vardo_msg"},
};
constexpr kor_image image{.client_version = "dmaio-fw",
                          .platform = {.devices = kor_standard_devices},
                          .endpoints = endpoints};

} // namespace
KOR_IMAGE(image)
