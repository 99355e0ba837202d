#include "graphics/work/parameter_buffers.h"

#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"
#include "graphics/work/execution.h"
#include "graphics/work/handshake.h"
#include "graphics/work/page_array.h"
#include "kernel/memory/cache.h"

#include <utility>

namespace graphics {

namespace {

using wire::BufferDescriptor, wire::no_buffer, wire::ParameterBuffer;

std::array<ParameterBuffer*, no_buffer> buffers;
/// The index of the buffer that each vertex and each pixel slot has used last.
constexpr std::array<std::uint32_t, slots_per_data_master> none = {no_buffer, no_buffer, no_buffer};
std::array slot_buffers = {none, none};

ParameterBuffer* buffer_at(std::uint32_t index) {
    return index < no_buffer ? buffers[index] : nullptr;
}

// --- descriptors --------------------------------------------------------------------------------

// How long the GPU may take.
constexpr std::uint32_t grant_microseconds = 30, transfer_microseconds = 28;

constexpr std::uint32_t order_for(std::uint32_t descriptor, bool asks) {
    return descriptor << 8 | asks;
}

/// The GPU leaves the descriptor alone from the grant to the end of the request.
void request(std::uint32_t descriptor) {
    write(gpu::descriptor_request, order_for(descriptor, true));
    wait_or_force(gpu::descriptor_granted, true, grant_microseconds);
}
void end_request(std::uint32_t descriptor) {
    write(gpu::descriptor_request, order_for(descriptor, false));
}

void transfer(Register32 direction, std::uint32_t descriptor) {
    write(direction, order_for(descriptor, true));
    wait_or_force(direction, false, transfer_microseconds);
}

void write_descriptor(ParameterBuffer& buffer, std::uint32_t number) {
    constexpr std::uint32_t position = BufferDescriptor::position_mask, high_address = 0xfu << 28;
    const auto replace = [](wire::u32& word, std::uint32_t mask, std::uint32_t value) {
        word = (word & ~mask) | (value & mask);
    };
    BufferDescriptor& descriptor = kqoInitRecord->parameter_descriptors[number];
    const std::uint64_t address = buffer.array;
    descriptor.array = static_cast<std::uint32_t>(address >> 4);
    replace(descriptor.pages, position, buffer.page_count);
    replace(descriptor.pages, high_address, static_cast<std::uint32_t>(address >> 36 << 28));
    replace(descriptor.allocation, position, buffer.allocation);
    replace(descriptor.release, position, buffer.release);
    replace(descriptor.release, BufferDescriptor::wrapped, buffer.wrapped ? ~0u : 0);
    arch::barrier();
    buffer.descriptor = number;
}

void quiesce(ParameterBuffer& buffer, std::uint32_t descriptor) {
    request(descriptor);
    end_request(descriptor);
    kqoSyncParameterBuffer(buffer);
    end_request(descriptor);
}

void unbind(ParameterBuffer* buffer) {
    const std::uint32_t descriptor = buffer ? std::uint32_t{buffer->descriptor} : no_buffer;
    if (descriptor >= no_buffer) return;
    quiesce(*buffer, descriptor);
    buffer->descriptor = no_buffer;
}

// --- pages --------------------------------------------------------------------------------------

bool check(const ParameterBuffer* buffer, std::uint32_t index) {
    if (buffer && index < no_buffer) return true;
    kqoLogPrintf("ERROR: no parameter buffer %u", index);
    return false;
}

std::uint32_t grow(ParameterBuffer& buffer, std::uint32_t context, std::uint32_t ring_end) {
    const std::uint32_t index = buffer.index;
    if (!check(&buffer, index)) return 0;
    const bool is_in_use = buffer.descriptor == index;
    if (is_in_use) {
        request(index);
        kqoSyncParameterBuffer(buffer);
    }
    // The free pages are those from the allocation position to the release position. Where they go
    // round the array's end, new ones can only be put in there.
    const std::uint32_t release = buffer.release;
    const bool at_release = buffer.allocation < release || buffer.wrapped;
    const std::uint32_t appended =
        append_pages(buffer, context, at_release ? release : buffer.page_count, ring_end);
    buffer.page_count += appended;
    if (at_release && appended) {
        buffer.release = release + appended;
        buffer.wrapped = 0;
    }
    write_descriptor(buffer, index);
    if (is_in_use) {
        transfer(gpu::descriptor_reload, index);
        end_request(index);
    }
    return appended;
}

void rebuild(ParameterBuffer& buffer, std::uint32_t index, std::uint32_t context,
             std::uint32_t ring_position) {
    if (buffer.descriptor == index) quiesce(buffer, index);
    if (ring_position != buffer.ring_size) buffer.read_position = ring_position;
    buffer.page_count = 0;
    buffer.page_count = append_pages(buffer, context, 0, buffer.ring_state->write_position);
    buffer.allocation = 0;
    buffer.release = 0;
    buffer.wrapped = 0;
    write_descriptor(buffer, index);
}

} // namespace

void kqoSetUpParameterBuffer(const wire::ParameterBufferUpdate& update) {
    KOR_cache_clean_invalidate(&update, sizeof update);
    ParameterBuffer* const buffer = update.set_up;
    const std::uint32_t index = update.index, context = update.context;
    const std::uint32_t start = update.ring_position, end = update.write_position;
    if (!check(buffer, index)) return;
    trace(TraceCode::buffer_set_up, buffer, start, end, buffer->page_count);
    refresh_context(context);
    {
        const kor_lock_guard guard(kqoInterruptLock);
        buffer->index = index;
        buffer->set_up_position = start;
        if (end == 0) {
            rebuild(*buffer, index, context, start);
        } else {
            buffer->read_position = start;
            grow(*buffer, context, end);
        }
    }
    trace(TraceCode::buffer_set_up, buffer, start, end, buffer->page_count);
}

void kqoUpdateParameterBuffer(const wire::ParameterBufferUpdate& update) {
    ParameterBuffer* const buffer = update.updated;
    const std::uint32_t index = update.index, context = update.context;
    if (!check(buffer, index)) return;
    trace(TraceCode::buffer_updated, buffer);
    refresh_context(context);
    {
        const kor_lock_guard guard(kqoInterruptLock);
        buffer->index = index;
        kqoGrowParameterBuffer(*buffer, context);
    }
    trace(TraceCode::buffer_updated, buffer, buffer->page_count);
}

void kqoBindParameterBuffer(ParameterBuffer& buffer, std::uint32_t index) {
    if (buffer.descriptor != index) write_descriptor(buffer, index);
    buffers[index] = &buffer;
}

void kqoSyncParameterBuffer(ParameterBuffer& buffer) {
    const std::uint32_t number = buffer.descriptor;
    if (number >= no_buffer) return;
    transfer(gpu::descriptor_write_back, number);
    const BufferDescriptor& descriptor = kqoInitRecord->parameter_descriptors[number];
    const std::uint32_t allocation = descriptor.allocation & BufferDescriptor::position_mask;
    const std::uint32_t last_word = descriptor.release, pages = buffer.page_count;
    const std::uint32_t release = last_word & BufferDescriptor::position_mask;
    const bool wrapped = last_word & BufferDescriptor::wrapped;
    const std::uint32_t distance = allocation + pages - release;
    buffer.allocation = allocation;
    buffer.release = release;
    buffer.wrapped = wrapped;
    buffer.pages_in_use = wrapped ? pages : pages ? distance % pages : distance;
}

std::uint32_t kqoGrowParameterBuffer(ParameterBuffer& buffer, std::uint32_t context) {
    return grow(buffer, context, buffer.ring_state->write_position);
}

void KQOParameterBufferCleanup(ParameterBuffer* buffer) {
    if (buffer) {
        for (auto& state : vertex_record().out_of_memory)
            if (state.parameter_buffer == as_word(buffer)) state.parameter_buffer = 0;
        unbind(buffer);
    } else {
        constexpr std::uint32_t all_descriptors = 3, microseconds = 32;
        write(gpu::descriptor_write_back, all_descriptors);
        wait_for_bit(gpu::descriptor_write_back, false, microseconds);
    }
    for (auto& of_kind : slot_buffers)
        for (std::uint32_t& index : of_kind)
            if (!buffer || index == buffer->index)
                unbind(buffer_at(std::exchange(index, no_buffer)));
    if (buffer && kqoHostConfig.check_page_leaks && buffer->allocation != buffer->release)
        fatal_error("KQOParameterBufferCleanup", "Parameter buffer pages leaked!");
}

void use_parameter_buffer(DataMaster kind, std::uint32_t slot, std::uint32_t index) {
    ParameterBuffer* const buffer = buffer_at(index);
    const bool is_there = index != no_buffer && check(buffer, index);
    // It may have been taken back since its work was submitted: the GPU was off in between.
    if (is_there && buffer->descriptor >= no_buffer) write_descriptor(*buffer, index);
    write(kind == DataMaster::vertex ? gpu::vertex_parameter_buffer : gpu::pixel_parameter_buffer,
          is_there ? std::uint32_t{buffer->descriptor} : no_buffer);
    slot_buffers[index_of(kind)][slot] = is_there ? index : no_buffer;
}

void use_no_parameter_buffer(DataMaster kind, std::uint32_t slot) {
    slot_buffers[index_of(kind)][slot] = no_buffer;
}

ParameterBuffer* parameter_buffer_of(std::uint32_t vertex_slot) {
    return buffer_at(slot_buffers[index_of(DataMaster::vertex)][vertex_slot]);
}

void forget_parameter_buffers() { slot_buffers = {none, none}; }

Flow bind_parameter_buffer(Execution& run) {
    const DataMaster kind = run.bit(25) ? DataMaster::vertex : DataMaster::pixel;
    const std::uint32_t index = run.bits(17, 24), slot = run.bits(26, 29);
    if (slot >= slots_per_data_master) {
        kqoLogPrintf("ERROR: no slot %u for parameter buffer %u", slot, index);
    } else if (run.bit(30)) {
        use_parameter_buffer(kind, slot, index);
    } else {
        unbind(buffer_at(index));
        if (run.bit(31) && (index == no_buffer || index == slot_buffers[index_of(kind)][slot]))
            use_no_parameter_buffer(kind, slot);
    }
    return run.skip(sizeof run.header);
}

} // namespace graphics
