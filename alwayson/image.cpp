/*
 * Describes at compile time the image that the kernel runs: memory sizes, platform hooks, log
 * settings and endpoints. The endpoint table joins four of the kernel's own with the hub's list in
 * zeph::host_endpoints, and KOR_IMAGE takes the result.
 */
#include "kernel/image.h"

#include "alwayson/kernel/platform.h"
#include "alwayson/wire.h"

#include <algorithm>

namespace {

constexpr auto kernel_endpoints = [] {
    constexpr kor_endpoint own[] = {
        {0, 32, "management"}, {1, 8, "crashlog"}, {2, 256, "syslog"}, {4, 8, "ioreporting"}};
    // The size comes from both lists, so a new entry in either needs no change here.
    std::array<kor_endpoint, std::size(own) + std::size(zeph::host_endpoints)> all{};
    // copy() returns the place behind the last element it wrote, here index 4, and the hub's
    // endpoints go on from there.
    std::ranges::transform(zeph::host_endpoints, std::ranges::copy(own, all.begin()).out,
                           [](const zeph::EndpointName& each) {
                               return kor_endpoint{each.number, 64, each.name};
                           });
    return all;
}();

constexpr kor_image image{.client_version = "always-on-fw",
                          .layout = {.init_stack_size = 8192, .heap_size = 0x40000},
                          .platform = {.wrapper = zeph::board::wrapper,
                                       .core = zeph::board::core,
                                       .devices = kor_standard_devices,
                                       .set_minimum_power_state = OSPRY_psm_request},
                          .endpoints = kernel_endpoints,
                          .diagnostics = {.syslog = {.message_size = 128}}};

} // namespace
KOR_IMAGE(image)
