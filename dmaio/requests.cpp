// What the host asks of an endpoint that moves data.

#include "dmaio/clock.h"
#include "dmaio/dma_endpoint.h"
#include "dmaio/interrupts.h"

#include <algorithm>
#include <utility>

namespace dmaio {

namespace {

using State = dma_state;

void refuse(dma_endpoint& self, const dma_ep_msg& request, dma_error error) {
    ep_send_error(self, request, error);
}
void refuse_state(dma_endpoint& self, const dma_ep_msg& request) {
    ep_send_error(self, request, dma_error::wrong_state, static_cast<std::uint32_t>(self.state));
}

/// Some devices get their settings only when there is something to move: until then their block may
/// be without power.
bool is_configured_late(const dma_endpoint& self) {
    constexpr std::uint8_t first_late_type = 5;
    return self.channel.device_type >= first_late_type;
}

bool is_valid(const dma_configuration& wanted) {
    return wanted.fifo_size != 0 && wanted.limit != 0 && wanted.limit <= wanted.fifo_size &&
           wanted.trigger <= wanted.fifo_size;
}

void configure(dma_endpoint& self, const dma_ep_msg& request) {
    if (self.state == State::active || self.state == State::paused)
        return refuse_state(self, request);
    if (!segment_list.data) return refuse(self, request, dma_error::no_segment_list);
    const dma_configuration wanted = read_configuration(request.data);
    if (!is_valid(wanted) || !is_given(*self.channel.block))
        return refuse(self, request, dma_error::invalid_configuration);

    self.configuration = wanted;
    ep_send_ack(self, request);
    if (!is_configured_late(self)) shim_configure(self.channel, wanted);
    self.state = State::inactive;
}

void queue_buffer(dma_endpoint& self, const dma_ep_msg& request) {
    if (self.state == State::exception) return refuse_state(self, request);
    if (request.tag == 0) return refuse(self, request, dma_error::missing_tag);
    if (!segment_list.data) return refuse(self, request, dma_error::no_segment_list);
    if (request.parameter & accept_again) self.refuses = false;
    self.refuses |= self.free.empty();
    if (self.refuses) return refuse(self, request, dma_error::no_buffer_slot);

    dma_buffer& buffer = *self.free.pop();
    ep_send_ack(self, request);
    buffer = {.unit = request.data,
              .tag = request.tag,
              .loops = (request.parameter & loop) != 0,
              .response = find_response(self.index, request.tag),
              .header = find_buffer(request.data),
              .completed = 0,
              .length = 0,
              .queue_time = now(),
              .completion_time = never};
    self.pending.push(&buffer);

    const State before = std::exchange(self.state, State::active);
    if (before == State::inactive) {
        if (is_configured_late(self)) shim_configure(self.channel, self.configuration);
        ep_activate(self);
    } else if (before == State::paused) {
        shim_kick(self.channel);
    }
}

// --- how far it is ----------------------------------------------------------------------------

/// Counts what has gone through so far. Answers with the progress in the page after that.
std::int32_t catch_up(dma_endpoint& self) {
    const bool was_running = shim_pause(self.channel);
    shim_flush(self.channel);
    const std::int32_t progress = shim_progress(self.channel);
    const std::uint32_t pages = self.pages.completed.size();
    if (was_running) shim_resume(self.channel);
    ep_retire_pages(self, pages); // those that come from now on aren't part of the progress
    return progress;
}

/// The oldest buffer that has not gone through as a whole.
const dma_buffer* find_in_progress(const dma_endpoint& self) {
    const auto is_in_progress = [](const dma_buffer* buffer) {
        return buffer && !buffer->is_complete();
    };
    if (is_in_progress(self.retiring)) return self.retiring;
    for (std::uint32_t i = 0; i < self.segmented.size(); ++i)
        if (is_in_progress(self.segmented[i])) return self.segmented[i];
    if (is_in_progress(self.segmenting.buffer)) return self.segmenting.buffer;
    return nullptr;
}

void query(dma_endpoint& self, const dma_ep_msg& request) {
    if (self.state == State::exception) return refuse_state(self, request);
    dma_ep_msg answer{self.index, request.tag, dma_reply::query_answer, 0, 0};
    if (self.state != State::inactive) {
        const std::int64_t progress = catch_up(self);
        const dma_buffer* buffer = find_in_progress(self);
        if (!buffer && progress > 0)
            KOR_abort("Endpoint: %d Query - Page Offset should be zero but is %08x!", self.index,
                      static_cast<unsigned>(progress));
        if (!buffer && !self.pending.empty()) buffer = self.pending[0];
        if (buffer) {
            // What is still in the FIFO may even belong to the buffers before.
            const std::int64_t bytes = static_cast<std::int64_t>(buffer->completed) + progress;
            answer.parameter = buffer->tag;
            answer.data = static_cast<std::uint32_t>(std::clamp<std::int64_t>(bytes, 0, ~0u));
        }
    }
    ep_send_msg(self, answer);
}

// --- stopping ---------------------------------------------------------------------------------

/// The oldest buffer of those that have been cut into pages, in part at least.
dma_buffer* take_started(dma_endpoint& self) {
    if (self.retiring) return std::exchange(self.retiring, nullptr);
    if (dma_buffer* const buffer = self.segmented.pop()) return buffer;
    return std::exchange(self.segmenting.buffer, nullptr);
}

/// Bytes that never left the FIFO don't count. Those of buffers that have been reported are lost.
void take_back(dma_endpoint& self, std::uint64_t bytes, std::uint64_t time) {
    for (std::uint32_t i = self.completed.size(); i-- != 0 && bytes != 0;) {
        dma_buffer& buffer = *self.completed[i];
        const std::uint64_t part = std::min(buffer.completed, bytes);
        buffer.completed -= part;
        bytes -= part;
        if (part != 0) buffer.completion_time = time;
    }
}

/// Completes all buffers with what has gone through.
void end_buffers(dma_endpoint& self) {
    const std::uint64_t time = now();
    shim_flush(self.channel);
    std::int32_t progress = shim_progress(self.channel);
    ep_retire_pages(self, self.pages.completed.size());
    shim_reset(self.channel);

    while (dma_buffer* const buffer = take_started(self)) {
        if (!buffer->is_complete()) {
            buffer->completion_time = time;
            if (progress > 0)
                buffer->completed += static_cast<std::uint32_t>(std::exchange(progress, 0));
        }
        self.completed.push(buffer);
    }
    if (progress > 0)
        KOR_abort("Endpoint: %d Stop - Page Offset should be zero but is %08x!", self.index,
                  static_cast<unsigned>(progress));
    take_back(self, static_cast<std::uint64_t>(-std::int64_t{progress}), time);
    while (dma_buffer* const buffer = self.pending.pop()) {
        buffer->completion_time = time;
        self.completed.push(buffer);
    }
}

void stop(dma_endpoint& self, const dma_ep_msg& request) {
    ep_send_ack(self, request);
    shim_pause(self.channel);
    if (self.state == State::active || self.state == State::paused) {
        end_buffers(self);
        if (!self.completed.empty()) return; // they report the end
        self.state = State::inactive;
        ep_deactivate(self);
    } else if (is_up(*self.channel.block)) { // the host may have switched it off
        shim_reset(self.channel);
    }
    ep_send_msg(self, {self.index, 0, dma_reply::done, 0, 0});
}

void pause(dma_endpoint& self, const dma_ep_msg& request) {
    if (self.state != State::active) return refuse_state(self, request);
    ep_send_ack(self, request);
    self.state = State::paused;
    shim_pause(self.channel);
}

void resume(dma_endpoint& self, const dma_ep_msg& request) {
    if (self.state != State::paused) return refuse_state(self, request);
    ep_send_ack(self, request);
    self.state = State::active;
    shim_kick(self.channel);
}

} // namespace

void ep_handle_msg(dma_endpoint& self, const dma_ep_msg& message) {
    switch (message.opcode) {
    case dma_request::hello:
        return ep_send_ack(self, message);
    case dma_request::version:
    case dma_request::set_item:
        return; // for Control, and nothing here
    case dma_request::configure:
        return configure(self, message);
    case dma_request::queue_buffer:
        return queue_buffer(self, message);
    case dma_request::query:
        return query(self, message);
    case dma_request::stop:
        return stop(self, message);
    case dma_request::pause:
        return pause(self, message);
    case dma_request::resume:
        return resume(self, message);
    default:
        return refuse(self, message, dma_error::unsupported_opcode);
    }
}

} // namespace dmaio
