/*
 * Describes the firmware to the kernel: a table of endpoints and a constant record with the
 * address space layout and the platform's hooks, which is handed to KOR_IMAGE.
 */
#include "kernel/image.h"
#include "graphics/board.h"
#include "graphics/power/local_power.h"
#include "graphics/wire/host_queue.h"

namespace {

constexpr kor_endpoint endpoints[] = {
    {0, 32, "management"},
    {1, 8, "crashlog"},
    {graphics::wire::message_endpoint, 64, "gfx_msgs"},
    {graphics::wire::host_endpoint, 1024, "gfx_ints"},
};
// A page_shift of 14 makes pages of 16 KiB, and 31 bits span 2 GiB.
constexpr kor_image image{
    .client_version = "graphics-fw",
    // The lower half has room for what the host maps.
    .layout = {.page_shift = 14, .lower_bits = 31, .upper_bits = 31, .page_tables = 32},
    .platform = {.wrapper = graphics::board::wrapper,
                 .core = graphics::board::core,
                 .devices = kor_standard_devices,
                 .set_minimum_power_state = KOR_platform_set_minimum_power_state},
    .endpoints = endpoints,
};

} // namespace
KOR_IMAGE(image)
