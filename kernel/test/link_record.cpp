/*
 * An image record that offers the demo's endpoints and notes each minimum power state in a vector
 * for the tests to read.
 */
#include "kernel/image.h"
#include "kernel/test/link.h"

namespace {

void note_minimum_power_state(std::uint32_t state) {
    kernel_test::minimum_power_states.push_back(state);
}

constexpr kor_image image{.platform = {.devices = kor_standard_devices,
                                       .set_minimum_power_state = note_minimum_power_state},
                          .endpoints = korvo_demo::endpoints};

} // namespace

KOR_IMAGE(image)
