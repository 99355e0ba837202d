#include "graphics/test/host.h"

#include "graphics/core/mapping.h"
#include "graphics/core/start.h"
#include "kernel/native/start.h"

namespace graphics_test {

std::uint64_t RegisterBlock::read(std::uint64_t offset, unsigned bytes) {
    // Halves of a long register are found where they are.
    if (bytes == 4 && offset % 8 == 4 && !values_.contains(offset))
        return values_[offset - 4] >> 32;
    const std::uint64_t value = values_[offset];
    return bytes == 8 ? value : value & ((std::uint64_t{1} << 8 * bytes) - 1);
}

void RegisterBlock::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    writes.emplace_back(offset, value);
    values_[offset] = value;
    if (const auto found = actions_.find(offset); found != actions_.end()) found->second(value);
}

namespace {

constexpr std::size_t memory_size = 4 << 20;
constexpr std::uint64_t gpu_registers = 0x206c00000, other_registers = 0x207000000;
constexpr std::uint64_t block_size = 0x40000;

} // namespace

Graphics::Graphics() : Graphics(std::function<void()>{}) {}

Graphics::Graphics(std::function<void()> body)
    : machine(
          [this, test = std::move(body)](std::uint64_t) {
              _kor_native_start(); // after a sleep it doesn't return
              if (!test) kqoFirmwareInit();
              meet_host();
              kqoMapRegisterWindows();
              test();
              is_done_ = true;
              for (;;)
                  arch::relax();
          },
          chip::Starts::again),
      wrapper(machine, {.wrapper = board::wrapper, .core = board::core}),
      host(machine, wrapper.mailbox()), memory(machine.lend(memory_size)) {
    host.handle(wire::message_endpoint, [this](std::uint64_t message) {
        notifications += message == wire::ring_notification;
    });
    header = make<wire::InitHeader>();
    auto* const descriptor = reinterpret_cast<wire::MemoryDescriptor*>(make_page());
    record = make<wire::InitRecord>();
    area = make<wire::FirmwareArea>();
    map_requests = make<wire::MapRequestRing>();
    header->init_sequence = physical_of(make_page());
    header->init_record = address_of(record);
    header->firmware_area = address_of(area);
    header->map_requests = address_of(map_requests);
    header->page_size = 0x4000;
    header->descriptors = physical_of(descriptor);
    header->descriptor_count = 1;
    descriptor->address = board::host_space;
    descriptor->physical = static_cast<std::uint32_t>(memory.address >> 12);
    descriptor->page_count = memory_size / wire::host_page;
    set_up_config();
    set_up_record();
}

void Graphics::set_up_config() {
    config = make<wire::HostConfig>();
    record->host_config.address = address_of(config);
    const auto attach = [&](wire::Window window, RegisterBlock& block, std::uint64_t physical) {
        auto& description = config->windows[static_cast<std::size_t>(window)];
        description.physical = physical;
        description.size = block_size;
        machine.attach(physical, block_size, block);
    };
    std::uint64_t next = other_registers;
    attach(wire::Window::gpu, gpu, gpu_registers);
    attach(wire::Window::power_manager, power_manager, next);
    attach(wire::Window::temperature, temperature, next += block_size);
    attach(wire::Window::power_block, power_block, next += block_size);
    attach(wire::Window::initialisation, initialisation, next += block_size);
    attach(wire::Window::interrupt_controller, interrupt_block, next += block_size);
    for (const auto& reg : {gpu::translation_invalidate, gpu::descriptor_write_back,
                            gpu::descriptor_reload, gpu::compute_resume})
        gpu.clears_itself(reg.offset);
    gpu[gpu::flush_done.offset] = 1;
    // Performance states are reached at once.
    const std::uint64_t state = power_manager::performance_state.offset;
    power_manager.on_write(
        state, [this, state](std::uint64_t value) { power_manager[state] = value & 0xf; });
    power_block.clears_itself(0);
}

void Graphics::set_up_record() {
    for (auto& queue : record->work_queues)
        make_ring(queue);
    make_ring(record->control_queue);
    make_ring(record->events);
    make_ring(record->log, wire::context_count * wire::ring_size);
    record->log.control.address = address_of(make<wire::RingControl>(wire::context_count));
    record->log_payloads.address =
        address_of(make<wire::LogPayload>(wire::context_count * wire::ring_size));
    make_ring(record->trace);
    make_ring(record->statistics);
    record->vertex.address = address_of(make<wire::VertexRecord>());
    record->pixel.address = address_of(make<wire::PixelRecord>());
    record->compute.address = address_of(make<wire::ComputeRecord>());
    record->power.address = address_of(power = make<wire::PowerRecord>());
    record->status.address = address_of(status = make<wire::FirmwareStatus>());
    record->utilisation.address = address_of(make<wire::UtilisationRecord>());
    record->translation_words.address = address_of(make<std::array<wire::u32, 64>>());
    area->translation_words.address = address_of(make<std::array<wire::u32, 64>>());
    area->page_tables.address = address_of(make<std::array<wire::u64, 64>>());
    map_requests->control.address = address_of(make<wire::RingControl>());
    map_requests->requests.address = address_of(make<wire::MemoryDescriptor>(wire::ring_size));
}

void* Graphics::allocate(std::size_t size) {
    // Whole pages are page-aligned, as the firmware wants them.
    const std::size_t unit = size >= wire::host_page || used_ == 0 ? wire::host_page : 64;
    used_ = (used_ + unit - 1) & ~(unit - 1);
    std::byte* const data = memory.data + used_;
    used_ += size;
    if (used_ > memory.size) throw std::runtime_error("no more shared memory");
    return data;
}

std::uint64_t Graphics::address_of(const void* data) const {
    return board::host_space +
           static_cast<std::uint64_t>(static_cast<const std::byte*>(data) - memory.data);
}
std::uint64_t Graphics::physical_of(const void* data) const {
    return memory.address +
           static_cast<std::uint64_t>(static_cast<const std::byte*>(data) - memory.data);
}
std::byte* Graphics::view(std::uint64_t address) const {
    return memory.data + (address - board::host_space);
}

void Graphics::send_init_message() {
    machine.start();
    if (!host.greet()) throw std::runtime_error("the firmware doesn't start");
    host.send(wire::message_endpoint, wire::InitMessage::make(physical_of(header)).value);
}

void Graphics::boot() {
    send_init_message();
    if (!host.wait([&] { return area->ready == 1; }))
        throw std::runtime_error("the firmware doesn't get ready: " + machine.stop_text());
}

void Graphics::run() {
    send_init_message();
    if (!host.wait([&] { return is_done_; }))
        throw std::runtime_error("the test's code doesn't end: " + machine.stop_text());
}

void Graphics::send(wire::HostMessage::Type type, std::uint64_t content) {
    host.send(wire::host_endpoint, wire::HostMessage::make(type, content).value);
}

void Graphics::run_for(std::uint64_t microseconds) {
    const std::uint64_t end = machine.now() + microseconds * ticks_per_microsecond;
    host.wait([&] { return machine.now() >= end; });
}

std::vector<std::string> Graphics::log() {
    std::vector<std::string> lines;
    for (std::size_t context = 0; context < wire::context_count; ++context) {
        wire::RingControl& control = view(record->log.control)[context];
        for (; control.read != control.write; control.read = wire::next_index(control.read)) {
            const std::size_t first = context * wire::ring_size;
            const auto& descriptor = view(record->log.records)[first + control.read];
            lines.emplace_back(view(record->log_payloads)[first + descriptor.sequence].text.data());
        }
    }
    return lines;
}

std::string Graphics::last_words() {
    while (!machine.stopped()) {
        host.poll();
        machine.pause();
    }
    return machine.stop_text();
}

} // namespace graphics_test
