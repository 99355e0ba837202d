/*
 * Carries the kernel's trace events to the host through a ring in shared memory, with small
 * messages that tell how far each side has got. Host messages wait in the endpoint's queue until
 * run() takes them on the endpoints' workloop, one per call, and offers a flush before each. A
 * flush needs the host's earlier request, and the host's report of what it has read ends it and
 * uses up that request. KOR_DEV_START must come first, since it sets the ring that the other paths
 * use without a check. Hibernation first waits for the host to finish reading, and only then takes
 * back memory that it lent.
 */
#include "kernel/link/kdebug_endpoint.h"

#include "arch/processor.h"
#include "arch/round_up.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/image.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/host_buffer.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"
#include "kernel/power/power_state.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/workloop.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

// The base holds the method table. The rest is the state of one trace link: ring is null until
// start() has found memory for it.
struct Device : kor_device {
    using kor_device::kor_device;

    kor_kdebug_ring* ring = nullptr;
    kor_event_source loop{};
    // Empty while the firmware's own memory is in use. The swap in use_host_ring() and
    // use_host_filter() relies on that the first time.
    kor_host_buffer host_ring{}, host_filter{};
    kor_kdebug_event* own_events = nullptr;   ///< while the host lends no ring
    const std::uint8_t* own_filter = nullptr; ///< the same for its filter
    std::uint32_t sent_time_type = 0;
    // Set by the host's forward message and cleared by consume(), so one request allows one flush.
    bool forwarding = false; ///< the host has asked for events
    // Set before the events message goes out, and cleared by consume() or at the end of suspend().
    // While it is set no second flush starts.
    bool flushing = false;   ///< the host reads
    bool stopped = false;    ///< the coprocessor is about to sleep
};
Device& self(kor_device* device) { return *static_cast<Device*>(device); }

// --- messages ---------------------------------------------------------------------------------

enum class ToHost : std::uint8_t { slots = 1, ring = 2, filter = 3, events = 4, time_type = 6 };
enum class FromHost : std::uint8_t {
    ring = 1,
    filter = 2,
    consumed = 3,
    reset = 4,
    disable = 5,
    enable = 6,
    forward = 7,
    describe = 8,
    filter_changed = 9,
};
// Bits 0 to 47 hold the fields, 48 to 55 the type and 56 to 63 the endpoint. With endpoint 3, an
// events message for index 10 is 0x030400000000000a.
constexpr unsigned type_shift = 48;
constexpr std::uint64_t content = (std::uint64_t{1} << type_shift) - 1;
constexpr std::uint64_t mark = std::uint64_t{kor_endpoints::kdebug} << 56;

/// Its stop wakes who waits for it.
const kor_mbi_endpoint& endpoint() { return *_mbi_routes[0]->endpoint(kor_endpoints::kdebug); }

// Drops the status, so a caller that depends on the message must check may_send() beforehand, as
// may_flush() does.
void send(ToHost type, std::uint64_t fields) {
    KOR_mbi_endpoint_send_msg(
        kor_endpoints::kdebug,
        mark | static_cast<std::uint64_t>(type) << type_shift | (fields & content), KOR_FOREVER);
}

std::uint64_t physical(const void* memory) {
    std::uint64_t address = 0;
    KOR_vm_virt_to_phys(reinterpret_cast<std::uintptr_t>(memory), &address);
    return address;
}

void describe(const kor_kdebug_ring& ring) {
    // The slot count has the low 24 bits and the page number those above. With 0x1000 slots at
    // physical address 0x80345000 the fields are 0x80345001000. The offset within the page is
    // lost, so the ring has to start on a page boundary.
    constexpr unsigned page_shift = 12, page_number_shift = 24;
    if (!KOR_image.diagnostics.trace.shared) return send(ToHost::slots, ring.slots);
    send(ToHost::ring, ring.slots | physical(ring.events) >> page_shift << page_number_shift);
    send(ToHost::filter, physical(ring.filter));
}

/// The host has read up to here.
void consume(Device& device, std::uint32_t index) {
    kor_kdebug_ring& ring = *device.ring;
    // The loop below only visits 0 to slots - 1, so it would never end for an index outside that
    // range.
    if (index >= ring.slots) return;
    // Clears the slots that were read, around the end if need be: with 8 slots, from 6 up to index
    // 1, these are 6, 7 and 0. Slot 1 is still unread and stays.
    for (std::uint32_t i = ring.read_index; i != index; i = (i + 1) % ring.slots)
        ring.events[i].time = 0;
    ring.read_index = index;
    // The host has to send forward again before the next flush. The wakeup below is for suspend(),
    // which waits until flushing is false.
    device.forwarding = device.flushing = false;
    _kor_thread_wakeup(&endpoint());
}

void reset(kor_kdebug_ring& ring) {
    // Interrupts stay masked so that no handler on this processor adds an event between the
    // clearing of the slots and that of the indices.
    const arch::IrqMask masked;
    std::memset(ring.events, 0, ring.slots * sizeof *ring.events);
    ring.read_index = ring.write_index = 0;
}

// Memory of the host's takes the place of the firmware's own, unless it can't be mapped.

void use_host_ring(Device& device, std::uint64_t address) {
    kor_kdebug_ring& ring = *device.ring;
    kor_host_buffer memory;
    // Mapped before interrupts are masked. On failure nothing has changed yet, and the ring goes
    // on in its present memory.
    if (memory.map(address, ring.slots * sizeof(kor_kdebug_event), kor_mc::shared) != KOR_ST_OK)
        return;
    {
        const arch::IrqMask masked;
        ring.events = reinterpret_cast<kor_kdebug_event*>(memory.data);
        // The indices belong to the old memory. Events there that the host hasn't read are
        // dropped.
        reset(ring);
    }
    // Now memory holds what the host lent before, if anything. It may only be unmapped here, when
    // the ring no longer points into it.
    std::swap(device.host_ring, memory);
    memory.unmap();
}
// Works as use_host_ring() does, but there are no indices to reset: the new filter counts from the
// moment the pointer changes.
void use_host_filter(Device& device, std::uint64_t address) {
    kor_host_buffer memory;
    if (memory.map(address, kor_kdebug_ring::filter_size, kor_mc::shared) != KOR_ST_OK) return;
    {
        const arch::IrqMask masked;
        device.ring->filter = reinterpret_cast<const std::uint8_t*>(memory.data);
    }
    std::swap(device.host_filter, memory);
    memory.unmap();
}

void handle(Device& device, std::uint64_t message) {
    const std::uint64_t fields = message & content;
    // run() has cleared the endpoint's byte, so the shift leaves the bare type. A type without a
    // case is ignored.
    switch (static_cast<FromHost>(message >> type_shift)) {
    case FromHost::ring:
        return use_host_ring(device, fields);
    case FromHost::filter:
        return use_host_filter(device, fields);
    case FromHost::consumed:
        return consume(device, static_cast<std::uint32_t>(fields));
    case FromHost::reset:
        return reset(*device.ring);
    case FromHost::disable:
    case FromHost::enable:
        device.ring->enabled = static_cast<FromHost>(message >> type_shift) == FromHost::enable;
        return;
    case FromHost::forward:
        device.forwarding = true;
        return;
    case FromHost::describe:
        return describe(*device.ring);
    case FromHost::filter_changed:
        // Drops the cached copy, so that the next look at the filter reads what the host has
        // written. For the firmware's own filter nothing is lost by it, as start() has cleaned
        // those lines.
        return KOR_dcache_invalidate(device.ring->filter, kor_kdebug_ring::filter_size);
    }
}

void flush(Device& device) {
    kor_kdebug_ring& ring = *device.ring;
    device.flushing = true;
    // The host hears of the time type before the events that use it, and only when it differs from
    // the one sent last.
    if (ring.time_type != device.sent_time_type) {
        device.sent_time_type = ring.time_type;
        send(ToHost::time_type, device.sent_time_type);
    }
    // Read before the cache is cleaned: events added in the meantime lie beyond this index and are
    // left to a later flush.
    const std::uint32_t written = ring.write_index;
    KOR_cache_clean(ring.events, ring.slots * sizeof *ring.events);
    send(ToHost::events, written);
}

/// Who has read everything hears again when the ring is nearly full, or asks while there is more.
bool may_flush(const Device& device) {
    // The last condition matters because send() hides a refusal: flushing would stay set with no
    // answer from the host to clear it.
    return !device.stopped && device.forwarding && !device.flushing &&
           device.ring->read_index != device.ring->write_index && endpoint().may_send();
}

/// On the endpoints' workloop, again and again until nothing is left to do.
std::uint32_t run(void* argument) {
    Device& device = *static_cast<Device*>(argument);
    // Comes before the receive, so a forward message handled in one call leads to a flush in the
    // next.
    if (may_flush(device)) flush(device);
    std::uint64_t message;
    if (KOR_mbi_endpoint_receive_msg(kor_endpoints::kdebug, &message, 0) != KOR_ST_OK) return 0;
    handle(device, message & ~(std::uint64_t{0xff} << 56));
    return 1;
}

// --- the device -------------------------------------------------------------------------------

/// The image's own memory, or else some from the heap. Null when there isn't enough.
std::byte* provide(std::span<std::byte> own, std::size_t size) {
    // Memory of the image that is too small counts as a failure. The heap isn't tried in its
    // place.
    if (!own.empty()) return own.size() >= size ? own.data() : nullptr;
    // Whole pages, aligned to the larger of both requirements, keep other heap data out of the
    // pages and cache lines that the host shares.
    const std::size_t page = KOR_mmu_get_page_size();
    return static_cast<std::byte*>(
        _kor_aligned_alloc(std::max(_kor_mc_remote_alignment(), page), arch::round_up(size, page)));
}

// The first attach only tests whether the image has the endpoint. The one with the callback comes
// last, when ring and loop are complete, because a message may signal the loop from then on.
kor_status start(Device& device, kor_kdebug_ring* ring) {
    // Without such an endpoint nobody would ever read the events.
    if (KOR_mbi_endpoint_attach(kor_endpoints::kdebug, nullptr, nullptr) != KOR_ST_OK)
        return KOR_ST_NOT_ACTIVE;
    const std::size_t size = ring->slots * sizeof *ring->events;
    const kor_diagnostics::Trace& own = KOR_image.diagnostics.trace;
    std::byte* const events = provide(own.events, size);
    if (!events) return KOR_ST_NO_MEMORY;
    std::byte* const filter = provide(own.filter, kor_kdebug_ring::filter_size);
    if (!filter) {
        // Only heap memory goes back. Events that lie in the image's own memory were never
        // allocated.
        if (own.events.empty()) _kor_free(events);
        return KOR_ST_NO_MEMORY;
    }
    std::memset(events, 0, size);
    std::memset(filter, 0xff, kor_kdebug_ring::filter_size); // everything is of interest
    // The host changes single bytes of it, and has the rest read again.
    KOR_cache_clean(filter, kor_kdebug_ring::filter_size);
    ring->filter = reinterpret_cast<const std::uint8_t*>(filter);
    ring->events = reinterpret_cast<kor_kdebug_event*>(events);
    device.ring = ring;
    // Remembered so that give_memory_back() can return to them after the host's memory has been in
    // use.
    device.own_events = ring->events;
    device.own_filter = ring->filter;
    device.loop.owner = &device;
    device.loop.handler = run;
    device.loop.pending = 1;
    _kor_workloop_add_source(&_kor_endpoint_workloop, &device.loop);
    return KOR_mbi_endpoint_attach(
        kor_endpoints::kdebug,
        [](void* source, std::uint64_t) {
            // Runs in interrupt context and leaves the work to run(). The answer 0 keeps the
            // message in the queue, from which run() receives it.
            _kor_workloop_signal(static_cast<kor_event_source*>(source));
            return 0u;
        },
        &device.loop);
}

/// Waits until the host has read what it was told of, or listens no more.
std::uint32_t suspend(void* argument) {
    Device& device = *static_cast<Device*>(argument);
    // Set before the wait, so that may_flush() refuses and no new flush can begin behind it.
    device.stopped = true;
    _kor_workloop_sleep(&endpoint(), [&] { return !device.flushing || !endpoint().may_send(); });
    // If the endpoint was stopped, no report from the host will come to clear this, and flushes
    // would be blocked after the resume.
    device.flushing = false;
    return 0;
}

/// The host lends some anew when it has woken the firmware.
std::uint32_t give_memory_back(void* argument) {
    Device& device = *static_cast<Device*>(argument);
    {
        const arch::IrqMask masked;
        device.ring->filter = device.own_filter;
        // Only a ring of the host's is replaced by an empty one. If the firmware's own was in use,
        // its events and indices survive.
        if (std::exchange(device.ring->events, device.own_events) != device.own_events)
            reset(*device.ring);
    }
    // Both pointers have left this memory by now, so no event can be written to it once it is
    // unmapped.
    device.host_ring.unmap();
    device.host_filter.unmap();
    return 0;
}

/// A thread that has masked interrupts must not wake others.
kor_status ask_host_to_read(Device& device) {
    // Interrupt handlers pass this test, and so do threads while the scheduler is paused.
    if (arch::in_thread_context() && !arch::irq_enabled() && !_kor_scheduler.paused) return 2;
    // A ring that nobody reads stays full: that must not cost two switches for every event.
    if (may_flush(device)) _kor_workloop_signal(&device.loop);
    return KOR_ST_OK;
}

} // namespace

kor_status KOR_dev_kdebug_mbi_dispatch(kor_device* handle, std::uint32_t operation,
                                       std::uint64_t argument, void* out) {
    Device& device = self(handle);
    switch (operation) {
    case KOR_DEV_START:
        // Here out is an input: the ring that start() provides with memory.
        return start(device, static_cast<kor_kdebug_ring*>(out));
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        // Has to finish before the memory is given back, or the host could still be reading the
        // ring.
        KOR_workloop_run_gated(suspend, &device);
        if (_kor_power_state_loses_buffers(static_cast<std::uint32_t>(argument)))
            KOR_workloop_run_gated(give_memory_back, &device);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        device.stopped = false;
        // Lets run() look at what has gathered while stopped was set.
        _kor_workloop_signal(&device.loop);
        return KOR_ST_OK;
    case KOR_KDEBUG_FLUSH:
        return ask_host_to_read(device);
    default:
        return _kor_dev_common_dispatch(&device, operation, argument, out);
    }
}

namespace {
KOR_METHOD_TABLE kor_method block[] = {KOR_METHOD(KOR_dev_kdebug_mbi_dispatch), _kor_dev_bad_method,
                                       _kor_dev_bad_method};
constinit Device instance(block);
} // namespace

constinit kor_device* const KOR_DEV_KDEBUG = &instance;
