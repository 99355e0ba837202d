#pragma once
// What the commands of a stream have to do with: one queue in one slot.

#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/wire/stream.h"
#include "graphics/work/scheduler.h"

#include <array>
#include <cstdint>

namespace graphics {

/// What follows a command.
enum class Flow {
    goes_on,
    leaves, ///< the stream waits or has given its slot up: others may run
    stops,  ///< the data master's turn is over
};

struct Execution {
    kqoDataMasterScheduler& slots;
    kqoDataMasterScheduler::Queue& queue;
    std::uint32_t slot;
    std::uint32_t header;
    std::uint64_t position; ///< of the header

    /// A field of the header.
    std::uint32_t bits(unsigned first, unsigned last) const {
        return header >> first & ((2u << (last - first)) - 1);
    }
    bool bit(unsigned number) const { return header >> number & 1; }
    template <typename T>
    const T& at(std::size_t offset = 0) const {
        return *reinterpret_cast<const T*>(position + offset);
    }
    /// The address that follows the header.
    template <typename T>
    T* pointer() const {
        return at<wire::Pointer<T>>(sizeof header);
    }

    Flow skip(std::uint64_t bytes) { return jump(position + bytes); }
    Flow jump(std::uint64_t address) {
        position = address;
        return Flow::goes_on;
    }

    /// Takes one of the events, given as slot 0 has them. Without any the slot waits, and the
    /// command will run again.
    bool take_event(std::uint32_t events) {
        const bool has_come = kqoGPUEvents & events << slot;
        kqoGPUEvents &= ~(events << slot);
        slots.wait_mask[slot] = has_come ? 0 : events;
        slots.waiting_slots = (slots.waiting_slots & ~(1u << slot)) | std::uint32_t{!has_come}
                                                                          << slot;
        return has_come;
    }
    /// The work was stopped: when the queue gets a slot again it goes on so far from here.
    Flow give_slot_up(std::int32_t branch) {
        position += branch;
        slots.release(slot);
        return Flow::leaves;
    }
    /// The work is done, and the main thread will want to know once the stream has retired.
    void complete(const wire::Completion& completion, DataMaster kind) {
        slots.completion_target = completion.target;
        slots.completion_value = completion.value;
        kqoPostEvent(kqoMainEvents, main_event::queue_0 << index_of(kind));
    }
    /// How a kick describes itself in the trace.
    std::uint32_t kick_details(std::uint32_t trace_field, std::uint32_t flag) const {
        return slot << 4 | trace_field << 8 | flag;
    }
};

/// The host's values for the registers of a data master, in their order.
template <typename T, std::size_t count>
void load_registers(const std::array<std::uint32_t, count>& offsets,
                    const std::array<wire::Field<T>, count>* values) {
    const std::uintptr_t base = window(wire::Window::gpu);
#pragma GCC unroll 33
    for (std::size_t i = 0; i < count; ++i)
        arch::write<T>(base + offsets[i], (*values)[i]);
}

inline void set_context(Register32 reg, const wire::KickContext& context) {
    write(reg, (context.identifier & 0x3f) | context.address_space << 8);
}

// --- the commands, by the file that they are in -------------------------------------------------

using StreamHandler = Flow (*)(Execution&);
using StreamHandlers = std::array<StreamHandler, wire::stream_command_mask + 1>;

/// Registers, memory, arithmetic and jumps.
Flow run_machine_command(Execution& run);

Flow mark_time(Execution& run);
Flow write_trace(Execution& run);
Flow mark_work(Execution& run);
/// Closes the mark of the slot's work. Answers whether it was open.
bool forget_mark(const kqoDataMasterScheduler& slots, std::uint32_t slot);

Flow bind_parameter_buffer(Execution& run);
Flow save_context(Execution& run);
Flow restore_context(Execution& run);

Flow kick_vertex(Execution& run);
Flow finish_vertex(Execution& run);

Flow kick_pixel(Execution& run);
Flow finish_pixel(Execution& run);
Flow continue_pixel(Execution& run);
Flow finish_pixel_directly(Execution& run);
Flow set_up_partial_render(Execution& run);

Flow kick_compute(Execution& run);
Flow finish_compute(Execution& run);

Flow stop_slots(Execution& run);
Flow stop_compute_work(Execution& run);

/// What the channel has in the other vertex slot stops, too, and both start again in their order.
void stop_vertex_work_beside(std::uint32_t slot);

} // namespace graphics
