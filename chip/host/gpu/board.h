#pragma once
// All that stands around the graphics coprocessor, in one line: the models and the host's drivers.

#include "chip/devices/gpu/gpu.h"
#include "chip/host/gpu/driver.h"
#include "chip/host/korvo/korvo_services.h"

namespace chip {

struct GpuBoard {
    /// A place for the image. Not 0, where the firmware looks when the GPU's page tables have
    /// nothing.
    static constexpr std::uint64_t image_address = 0x10000000;

    explicit GpuBoard(Coprocessor& coprocessor)
        : wrapper(coprocessor,
                  {.wrapper = graphics::board::wrapper, .core = graphics::board::core}),
          gpu(coprocessor, wrapper), link(coprocessor, wrapper.mailbox()),
          services(coprocessor, link), host(coprocessor, link), driver(host) {}

    /// Lets the firmware run for so many microseconds.
    void run_for(std::uint64_t microseconds) {
        const std::uint64_t end = host.coprocessor.now() + 24 * microseconds;
        link.wait([&] { return host.coprocessor.now() >= end; });
    }
    /// The same with a host that is busy: it takes no messages and reads no rings.
    void ignore_for(std::uint64_t microseconds) {
        const std::uint64_t end = host.coprocessor.now() + 24 * microseconds;
        while (host.coprocessor.now() < end && !host.coprocessor.stopped())
            host.coprocessor.pause();
    }
    bool wait_for_gpu_to_go_off() {
        return link.wait([this] { return gpu.power_manager().state() == 0; });
    }

    Wrapper wrapper;
    Gpu gpu;
    KorvoHost link;
    KorvoServices services;
    GpuHost host;
    GpuDriver driver;
};

} // namespace chip
