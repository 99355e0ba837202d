#include "chip/host/gpu/init_data.h"

#include "chip/devices/gpu/layout.h"

#include <algorithm>

namespace chip {

namespace wire = graphics::wire;

namespace {

constexpr std::uint32_t millisecond = 24'000; // ticks

/// The states of this GPU after "off".
struct PerformanceState {
    std::uint32_t megahertz, millivolts, headroom;
};
constexpr PerformanceState performance_states[] = {{360, 620, 10},  {540, 680, 25},
                                                   {720, 740, 40},  {900, 800, 60},
                                                   {1020, 870, 80}, {1140, 950, 100}};
constexpr std::uint32_t slowest = 100, fastest = std::size(performance_states) * 100; // as limits

void describe_page_tables(wire::InitHeader& header) {
    using namespace gpu_layout;
    header.page_size = page_size;
    header.page_shift = page_shift;
    header.level1_shift_a = first_entry_shift;
    header.level1_shift_b = first_address_shift;
    header.level1_index_shift = first_index_shift;
    header.level1_address_mask = first_address_mask;
    header.level2_entry_size = header.level3_entry_size = std::uint8_t{sizeof(std::uint64_t)};
    header.level2_index_shift = second_index_shift;
    header.level2_index_mask = index_mask << second_index_shift;
    header.level2_valid_mask = valid;
    header.level3_index_shift = page_shift;
    header.level3_index_mask = index_mask << page_shift;
    header.level2_address_mask = header.level3_address_mask = address_mask;
}

void configure(wire::HostConfig& config) {
    for (const gpu_layout::Window& window : gpu_layout::windows) {
        wire::RegisterWindow& entry = config.windows[static_cast<std::size_t>(window.number)];
        entry.physical = window.address;
        entry.size = window.size;
    }
    config.shader_core_pipes = gpu_layout::shader_core_pipes;
    config.second_fault_bit = 1;
    config.wait_for_power_block = 1;
    config.power_management_1 = config.power_management_2 = 1;
    config.progress_period = millisecond;
    config.hang_detection = config.refresh_priorities = config.check_interval = 1;
    config.utilisation_interval = 8;
    config.check_page_leaks = 1;

    std::uint32_t state = 0;
    for (const auto& [megahertz, millivolts, headroom] : performance_states) {
        config.performance[++state] = megahertz;
        config.voltage[state] = config.second_voltage[state] = millivolts;
        config.estimator_ratio[state] = 2;
        config.estimator_scale[state] = 1;
        config.headroom[state] = headroom;
    }
    config.performance_states = state;
}

/// As fast as it takes to have some time left, and no limit on the power.
void configure(wire::PowerRecord& power) {
    power.period = 8;
    power.steps[0] = power.steps[1] = 1;
    power.power_controller.output_base = fastest;
    power.power_controller.result = fastest;

    wire::UtilisationController& control = power.utilisation;
    control.target = 85;
    control.filter_exponent = 1;
    control.alpha.normal = control.beta.normal = 0.5f;
    control.integral_gain.normal = control.proportional_gain.normal = 1;
    control.highest = 100;
    control.output_scale = (fastest - slowest) / 100;
    control.output_maximum = fastest - slowest;
    control.output_base = slowest;
    control.result = slowest;
}

template <typename Record>
void make_rings(GpuSharedMemory& memory, wire::Ring<Record>& ring, std::size_t count = 1) {
    memory.make_for(ring.control, count);
    memory.make_for(ring.records, count * wire::ring_size);
}

void make_records(GpuSharedMemory& memory, wire::InitRecord& record) {
    for (auto& queue : record.work_queues)
        make_rings(memory, queue);
    make_rings(memory, record.control_queue);
    make_rings(memory, record.events);
    make_rings(memory, record.trace);
    make_rings(memory, record.statistics);
    make_rings(memory, record.log, wire::context_count);
    memory.make_for(record.log_payloads, wire::context_count * wire::ring_size);
    memory.make_for(record.vertex);
    memory.make_for(record.pixel);
    memory.make_for(record.compute);
    memory.make_for(record.utilisation);
    memory.make_for(record.translation_words);
    // A page of their own, which the GPU gets to see.
    memory.make_for(record.parameter_descriptors, wire::host_page / sizeof(wire::BufferDescriptor));
}

} // namespace

GpuInitData::GpuInitData(GpuSharedMemory& memory) {
    // The firmware maps these three by themselves.
    const auto page = [&] { return memory.make<std::byte>(wire::host_page); };
    header = reinterpret_cast<wire::InitHeader*>(page());
    descriptors = reinterpret_cast<wire::MemoryDescriptor*>(page());
    sequence = reinterpret_cast<wire::SequenceRecord*>(page());
    header->descriptors = memory.physical_of(descriptors);
    header->init_sequence = memory.physical_of(sequence);
    header->init_record = memory.address_of(record = memory.make<wire::InitRecord>());
    header->firmware_area = memory.address_of(area = memory.make<wire::FirmwareArea>());
    header->map_requests = memory.address_of(map_requests = memory.make<wire::MapRequestRing>());
    describe_page_tables(*header);

    make_records(memory, *record);
    status = memory.make_for(record->status);
    configure(*(config = memory.make_for(record->host_config)));
    configure(*(power = memory.make_for(record->power)));

    memory.make_for(map_requests->control);
    memory.make_for(map_requests->requests, wire::ring_size);

    memory.make_for(area->translation_words);
    memory.make_for(area->page_tables);
    area->options.power_down = 1;
    area->restart_threads = 1;
    area->lowest_performance_state = ~0u;
}

void GpuInitData::describe_memory(const GpuSharedMemory& memory) const {
    std::ranges::transform(memory.blocks(), descriptors, &GpuSharedMemory::Block::description);
    header->descriptor_count = static_cast<std::uint32_t>(memory.blocks().size());
}

void GpuInitData::forget_work(const GpuSharedMemory& memory) const {
    const auto empty = [&](const wire::Pointer<wire::RingControl>& control) {
        memory.view(control)->read = memory.view(control)->write;
    };
    for (const auto& queue : record->work_queues)
        empty(queue.control);
    empty(record->control_queue.control);
    empty(map_requests->control);
    *memory.view(record->vertex) = {};
    *memory.view(record->pixel) = {};
    *memory.view(record->compute) = {};
    record->control_channel = {};
    status->state = wire::FirmwareStatus::normal;
    status->stop_requested = 0;
    area->ready = 0;
    area->busy = 0;
}

} // namespace chip
