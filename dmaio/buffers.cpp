// The way of a buffer through its endpoint.

#include "dmaio/clock.h"
#include "dmaio/dma_endpoint.h"
#include "dmaio/work.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace dmaio {

namespace {

constexpr std::uint32_t page_size = 4096;

// What buffers without memory send, and where they leave what they get.
alignas(page_size) constexpr std::byte silence[page_size]{};
alignas(page_size) std::byte sink[page_size];

bool is_to_device(const dma_endpoint& self) {
    return self.channel.direction == Direction::to_device;
}

/// The slot may show the right memory from the time before: buffers come again, and segments share
/// pages.
void map(const dma_endpoint& self, dma_page& page) {
    // The offset within the page is kept in all cases. As a chunk ends at the page's end at the
    // latest, one slot is enough for it.
    const std::uint32_t offset = page.physical % page_size;
    if (page.without_memory) {
        page.data = (is_to_device(self) ? const_cast<std::byte*>(silence) : sink) + offset;
        return;
    }
    page.data = reinterpret_cast<std::byte*>(page.slot + offset);
    const dma_page::Mapping wanted{page.physical / page_size, page.style};
    if (page.mapping == wanted) return;
    page.mapping = wanted;
    if (KOR_ST_IS_ERROR(
            KOR_mmu_map(wanted.frame, KOR_mmu_page_for_address(page.slot), 1, wanted.style)))
        KOR_abort("Endpoint: %d No memory at 0x%016llx", self.index,
                  static_cast<unsigned long long>(page.physical));
}

/// The device reads memory, not the cache. Slow ones find their data in the cache nearest to the
/// processor.
void prepare_to_send(const dma_endpoint& self, const dma_page& page) {
    constexpr std::uint8_t last_slow_type = 1;
    constexpr std::uint32_t step = 64;
    if (page.without_memory) return;
    // Has to come before the prefetch, which it would undo otherwise.
    KOR_cache_clean_invalidate(page.data, page.length);
    if (self.channel.device_type > last_slow_type) return;
    for (std::uint32_t offset = 0; offset < page.length; offset += step)
        __builtin_prefetch(page.data + offset);
}

// Cuts one chunk off the current segment and queues it as a page. The caller makes sure of a free
// page and of a segment with something left; neither is checked here.
void queue_next_page(dma_endpoint& self) {
    auto& [buffer, rest, segment, cut] = self.segmenting;
    const PageChunk chunk =
        ep_page_chunk(segment, self.channel.direction, KOR_cache_get_line_size());
    dma_page& page = *self.pages.free.pop();
    page.buffer = buffer;
    page.style = chunk.style;
    page.physical = segment.address;
    page.done = 0;
    page.length = chunk.size;
    page.without_memory = rest.without_memory;
    map(self, page);
    if (is_to_device(self)) prepare_to_send(self, page);

    // This is the endpoint's own copy of the segment, so the host's list stays as it is.
    segment.address += chunk.size;
    segment.length -= chunk.size;
    cut += chunk.size;
    buffer->length = std::max(buffer->length, cut); // the host may have made a segment longer
    self.pages.queued.push(&page);
}

/// Makes sure that there is something to cut. False when that was all.
bool find_segment(dma_endpoint& self) {
    auto& [buffer, rest, segment, cut] = self.segmenting;
    // The list has moved on by the time the length of the copied segment is tested, so empty
    // segments are skipped. Calling this again while something is left changes nothing.
    for (; segment.length == 0; ++rest.first, --rest.count) {
        if (rest.count == 0) return false;
        std::memcpy(&segment, rest.first, sizeof segment);
    }
    return true;
}

void end_segmenting(dma_endpoint& self) {
    dma_buffer* const buffer = std::exchange(self.segmenting.buffer, nullptr);
    // The first sum came from an earlier reading of the list. If the host has cut a segment from
    // 4096 to 1024 bytes since, only 1024 were queued, and waiting for more would never end.
    buffer->length = self.segmenting.cut; // whatever the host has done to its list meanwhile
    self.segmented.push(buffer);
    if (buffer->is_complete()) work.flag = true; // no page will tell
}

// Received bytes are written back from the cache before they are counted, so no buffer completes
// ahead of its data. The buffer keeps the time of the page counted last.
void count_page(dma_endpoint& self, dma_page& page) {
    if (!page.without_memory && !is_to_device(self))
        KOR_cache_clean_invalidate(page.data, page.length);
    page.buffer->completed += page.length;
    page.buffer->completion_time = page.completion_time;
    // The slot's mapping stays noted, for map to find when the page is used again.
    self.pages.free.push(&page);
}

// A looping buffer goes back to the pending ones with fresh counters, and its segments are read
// anew.
void start_again(dma_endpoint& self, dma_buffer& buffer) {
    buffer.completed = buffer.length = 0;
    buffer.queue_time = now();
    buffer.completion_time = never;
    self.pending.push(&buffer);
}

} // namespace

// With lines of 64 bytes, 5000 bytes at 0x1010 make four chunks: 48 up to the next line, 4032 up
// to the page's end, 896 in whole lines, and the last 24. The first and last only fill part of a
// line and get a style of their own. The line size must not be 0.
PageChunk ep_page_chunk(const dma_segment& segment, Direction direction, std::size_t cache_line) {
    const auto line = static_cast<std::uint32_t>(cache_line);
    const auto before_line = static_cast<std::uint32_t>(segment.address % line);
    if (before_line != 0 || segment.length < line)
        return {std::min(segment.length, line - before_line), page_style::partial_lines};
    const auto to_page_end = page_size - static_cast<std::uint32_t>(segment.address % page_size);
    return {std::min(segment.length / line * line, to_page_end),
            direction == Direction::to_device ? page_style::to_device : page_style::from_device};
}

// Leaves the current segment empty, which makes find_segment fetch the first one. The length is
// provisional until end_segmenting sets it.
bool ep_segment_next(dma_endpoint& self) {
    dma_buffer* const buffer = self.pending.pop();
    if (!buffer) return false;
    self.recently_segmented.add(buffer);
    self.segmenting = {buffer, find_segments(buffer->unit), {}, 0};
    const Segments& all = self.segmenting.left;
    buffer->completed = buffer->length = 0;
    for (std::uint32_t i = 0; i < all.count; ++i)
        buffer->length += all.first[i].length;
    return true;
}

// Stops when pages, room for segmented buffers or pending buffers run out. A half-cut buffer stays
// in segmenting, and the next call goes on from there.
void ep_process_buffers(dma_endpoint& self) {
    while (!self.pages.free.empty() && !self.segmented.full()) {
        if (!self.segmenting.buffer && !ep_segment_next(self)) break;
        if (find_segment(self)) queue_next_page(self);
        // Asked again after the cut, so a buffer ends in the same round as its last page. One
        // without any bytes ends here without a page.
        if (!find_segment(self)) end_segmenting(self);
    }
    // Once for all: each start costs an interrupt.
    if (self.state == dma_state::active && !self.pages.queued.empty()) shim_kick(self.channel);
}

// The count must not exceed the completed pages, as each is taken without a check.
void ep_retire_pages(dma_endpoint& self, std::uint32_t count) {
    for (; count != 0; --count)
        count_page(self, *self.pages.completed.pop());
}

// Buffers leave in the order in which they were cut. The oldest waits in retiring until it is
// complete, and later ones wait behind it even if they are done.
void ep_retire(dma_endpoint& self) {
    ep_retire_pages(self, self.pages.completed.size());
    for (;;) {
        if (!self.retiring) {
            self.retiring = self.segmented.pop();
            if (!self.retiring) return;
            self.recently_retired.add(self.retiring);
        }
        if (!self.retiring->is_complete()) return;
        dma_buffer* const buffer = std::exchange(self.retiring, nullptr);
        // An empty buffer isn't looped: it would be complete again at once, each time round,
        // without moving a byte.
        if (buffer->loops && buffer->length != 0)
            start_again(self, *buffer);
        else
            self.completed.push(buffer);
    }
}

// What can't be sent now stays queued for a later call.
void ep_send_completions(dma_endpoint& self) {
    while (!self.completed.empty() && ep_can_send())
        ep_send_completion(self, *self.completed.pop());
}

void ep_send_completion(dma_endpoint& self, dma_buffer& buffer) {
    // The message has 32 bits for the size, so 5 GB are reported as 4294967295 bytes.
    const auto completed = std::min<std::uint64_t>(buffer.completed, ~0u);
    const dma_ep_msg message{self.index, buffer.tag, dma_reply::done, buffer_done,
                             static_cast<std::uint32_t>(completed)};
    if (dma_response* const response = buffer.response) {
        *response = {buffer.queue_time, buffer.completion_time};
        // Written back before the message goes out, so the times are in memory when the host hears
        // of the buffer.
        KOR_cache_clean(response, sizeof *response);
    }
    self.free.push(&buffer);
    // All buffers are back, so nothing is outstanding and the endpoint can rest.
    if (self.free.full()) {
        self.state = dma_state::inactive;
        ep_deactivate(self);
    }
    // Last, so that the buffer is free and the state settled by the time the host can answer. The
    // message was filled in before the buffer was given back.
    ep_send_msg(self, message);
}

} // namespace dmaio
