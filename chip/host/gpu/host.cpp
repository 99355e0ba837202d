#include "chip/host/gpu/host.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace chip {

namespace wire = graphics::wire;

GpuHost::GpuHost(Coprocessor& its_coprocessor, KorvoHost& its_link)
    : coprocessor(its_coprocessor), link(its_link), memory(its_coprocessor), shared(memory) {
    link.handle(wire::message_endpoint, [this](std::uint64_t message) {
        if (message != wire::ring_notification) return;
        ++notifications_;
        read_rings();
    });
    memory.grown = [this](const GpuSharedMemory::Block& block) {
        if (has_booted_ && !request_mapping(block.description()))
            refuse("GPU driver", block.address, "the firmware takes no more memory");
    };
}

wire::InitMessage GpuHost::prepare_init_message() {
    shared.describe_memory(memory);
    has_booted_ = true;
    return wire::InitMessage::make(memory.physical_of(shared.header));
}

bool GpuHost::boot() {
    return link.greet() && link.send(wire::message_endpoint, prepare_init_message().value) &&
           link.wait([this] { return shared.area->ready == 1; });
}

bool GpuHost::shut_down() {
    if (!link.set_firmware_power(KorvoHost::Power::off)) return false;
    link.wait([this] { return coprocessor.stopped(); });
    if (!coprocessor.stopped()) return false;
    read_rings();
    shared.forget_work(memory);
    has_booted_ = false;
    return true;
}

// --- to the firmware ----------------------------------------------------------------------------

void GpuHost::post(Message type, std::uint64_t content) {
    link.post(wire::host_endpoint, wire::HostMessage::make(type, content).value);
}

template <typename Record>
bool GpuHost::put(const wire::Ring<Record>& ring, const Record& record) {
    wire::RingControl& indices = *memory.view(ring.control);
    const std::uint32_t next = wire::next_index(indices.write);
    if (next == indices.read) return false;
    memory.view(ring.records)[indices.write] = record;
    std::atomic_thread_fence(std::memory_order_release);
    indices.write = next;
    return true;
}

bool GpuHost::submit(const wire::WorkEntry& entry) {
    if (!put(shared.record->work_queues[entry.kind], entry)) return false;
    post(Message::kick, entry.kind);
    return true;
}

bool GpuHost::control(wire::Control type, wire::ControlEntry entry) {
    entry.type = static_cast<std::uint32_t>(type);
    if (!put(shared.record->control_queue, entry)) return false;
    constexpr std::uint32_t any_queue = 0;
    post(Message::kick, any_queue);
    return true;
}

bool GpuHost::request_mapping(const wire::MemoryDescriptor& request) {
    if (!put({shared.map_requests->control, shared.map_requests->requests}, request)) return false;
    post(Message::wake);
    return true;
}

bool GpuHost::is_all_taken() const {
    const auto is_empty = [this](const auto& ring) {
        return memory.view(ring.control)->read == memory.view(ring.control)->write;
    };
    return is_empty(*shared.map_requests) && is_empty(shared.record->control_queue) &&
           std::ranges::all_of(shared.record->work_queues, is_empty);
}

bool GpuHost::acknowledge_reset() {
    wire::MapRequestRing& ring = *shared.map_requests;
    if (!link.wait([&] { return ring.reset_request != 0; })) return false;
    ring.reset_request = 0;
    ring.reset_acknowledge = 1;
    return link.wait([&] { return ring.reset_acknowledge == 0; });
}

// --- from the firmware --------------------------------------------------------------------------

template <typename Record, typename Listener>
void GpuHost::drain(const wire::Ring<Record>& ring, std::size_t number, Listener listener) {
    wire::RingControl& indices = memory.view(ring.control)[number];
    const Record* const records = memory.view(ring.records) + number * wire::ring_size;
    while (indices.read != indices.write % wire::ring_size) {
        std::atomic_thread_fence(std::memory_order_acquire);
        listener(records[indices.read]);
        indices.read = wire::next_index(indices.read);
    }
}

void GpuHost::read_rings() {
    if (listeners.log) std::ranges::for_each(read_log(), listeners.log);
    if (listeners.trace) drain(shared.record->trace, 0, listeners.trace);
    if (listeners.statistics) drain(shared.record->statistics, 0, listeners.statistics);
    if (listeners.event) drain(shared.record->events, 0, listeners.event);
}

std::vector<GpuLogLine> GpuHost::read_log() {
    std::vector<GpuLogLine> lines;
    for (std::size_t context = 0; context < wire::context_count; ++context)
        drain(shared.record->log, context, [&](const wire::LogDescriptor& descriptor) {
            const wire::LogPayload& payload =
                memory.view(shared.record->log_payloads)[context * wire::ring_size +
                                                         descriptor.sequence % wire::ring_size];
            const char* const text = payload.text.data();
            const GpuLogLine line{static_cast<wire::Context>(context),
                                  payload.serial,
                                  payload.time,
                                  {text, strnlen(text, payload.text.size())}};
            lines.insert(std::ranges::upper_bound(lines, line.time, {}, &GpuLogLine::time), line);
        });
    return lines;
}

} // namespace chip
