// Copies between pages and FIFOs, as much at a time as the FIFO has data or room for.

#include "dmaio/clock.h"
#include "dmaio/fifo_copy.h"
#include "dmaio/shim.h"
#include "dmaio/statistics.h"
#include "dmaio/work.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <utility>

namespace dmaio {

namespace {

/// Counted over all shims since the start, for those who read the firmware's memory.
[[gnu::used]] std::uint64_t bytes_moved;

std::uint32_t read_level(shim& self) {
    const std::uint32_t level = shim_read(self, shim_register::status) & shim_register::level;
    self.highest_level = std::max(self.highest_level, level);
    if (level == self.fifo_size) ++self.whole_fifos;
    return level;
}

/// The slower devices' pages were brought in step when they were queued.
bool maintains_cache(const shim& self, const dma_page& page) {
    constexpr std::uint8_t last_slow_type = 1;
    return self.device_type > last_slow_type && !page.without_memory &&
           page.style != page_style::partial_lines;
}

/// How much may come before anybody has to know: a buffer shall be reported as soon as it is full.
std::uint32_t next_threshold(const shim& self) {
    const dma_page& page = *self.current;
    const auto& queued = self.pages->queued;
    std::uint32_t bytes = page.left();
    for (std::uint32_t i = 0; bytes < self.threshold && i < queued.size(); ++i) {
        if (queued[i]->buffer != page.buffer) break;
        bytes += queued[i]->length;
    }
    return std::min(bytes, self.threshold);
}

std::uintptr_t data_window(const shim& self) { return self.block->registers + self.data; }

} // namespace

void shim_page_done(dma_pages& pages, dma_page* page) {
    pages.completed.push(page);
    work.signal();
}

std::uint32_t shim_service_m2d(shim& self) {
    const std::uint32_t level = read_level(self);
    std::uint32_t space = level > self.reserve ? level - self.reserve : 0;
    std::uint32_t moved = 0;
    for (bool is_first = true;; is_first = false) {
        if (!self.current) {
            dma_page* const next = self.pages->queued.pop();
            if (!next && !is_first) {
                // The last page counts as sent when the FIFO is empty.
                shim_write(self, shim_register::threshold, self.fifo_size);
                self.drains = true;
                return moved;
            }
            if (dma_page* const sent = std::exchange(self.finished, nullptr))
                shim_page_done(*self.pages, sent);
            if (!next) {
                shim_pause(self);
                return moved;
            }
            self.current = next;
            shim_end_draining(self); // the page may have been taken before the kick for it
        }
        if (space == 0) return moved;

        dma_page& page = *self.current;
        const std::uint32_t size = std::min(page.left(), space);
        std::byte* const from = page.data + page.done;
        if (maintains_cache(self, page)) KOR_cache_clean_invalidate(from, size);
        fifo_copy<Direction::to_device>(data_window(self), from, size);
        page.done += size;
        space -= size;
        moved += size;
        if (page.left() == 0) {
            page.completion_time = now();
            self.finished = std::exchange(self.current, nullptr);
        }
    }
}

std::uint32_t shim_service_d2m(shim& self) {
    std::uint32_t available = read_level(self);
    std::uint32_t moved = 0;
    for (;;) {
        if (!self.current) self.current = self.pages->queued.pop();
        if (!self.current) {
            self.starved = true;
            shim_pause(self);
            return moved;
        }
        dma_page& page = *self.current;
        if (available == 0) {
            shim_write(self, shim_register::threshold, next_threshold(self));
            return moved;
        }

        const std::uint32_t size = std::min(page.left(), available);
        std::byte* const to = page.data + page.done;
        fifo_copy<Direction::from_device>(data_window(self), to, size);
        if (maintains_cache(self, page)) KOR_cache_clean(to, size);
        page.done += size;
        available -= size;
        moved += size;
        if (page.left() == 0) {
            page.completion_time = now();
            shim_page_done(*self.pages, std::exchange(self.current, nullptr));
        }
    }
}

void shim_service(shim& self) {
    const std::uint64_t start = stats_slot_begin(self.index, self.direction);
    const std::uint32_t bytes =
        self.direction == Direction::to_device ? shim_service_m2d(self) : shim_service_d2m(self);
    const std::uint64_t end = stats_slot_end(self.index, self.direction);
    self.runs.add({start, end - start, bytes});
    bytes_moved += bytes;
}

void shim_flush(shim& self) {
    if (self.direction == Direction::to_device) return;
    if (shim_read(self, shim_register::status) & shim_register::level) shim_service_d2m(self);
    if (const dma_page* const page = self.current; page && !page->without_memory)
        KOR_cache_clean_invalidate(page->data, page->done);
}

} // namespace dmaio
