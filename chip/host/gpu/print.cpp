#include "chip/host/gpu/print.h"

#include <cstdio>

namespace chip {

namespace wire = graphics::wire;

const char* gpu_data_master_name(GpuDataMaster data_master) {
    constexpr const char* names[] = {"vertex", "pixel", "compute"};
    const auto number = static_cast<std::size_t>(data_master);
    return number < std::size(names) ? names[number] : "unknown";
}

void print_gpu_event(const wire::EventRecord& event) {
    const auto number = [](std::uint64_t field) { return static_cast<unsigned>(field); };
    std::printf("event %u: ", number(event.type));
    switch (static_cast<wire::Event>(std::uint32_t{event.type})) {
    case wire::Event::stamps:
        std::printf("new stamp of channel");
        for (unsigned row = 0; row < 32 * event.stamps.size(); ++row)
            if (event.stamps[row / 32] >> row % 32 & 1) std::printf(" %u", row);
        return;
    case wire::Event::failure:
        std::printf("the GPU has failed");
        if (event.failed_work != ~0u) std::printf(" over channel %u", number(event.failed_work));
        return;
    case wire::Event::out_of_memory:
        std::printf("parameter buffer %u is full, vertex slot %u waits",
                    number(event.parameter_buffer), number(event.slot));
        return;
    case wire::Event::request:
        std::printf("command %u of channel %u waits for the host", number(event.tag >> 32),
                    number(event.tag));
        return;
    }
}

} // namespace chip
