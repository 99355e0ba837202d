/*
 * Sets up one direction of a channel with its page and buffer records, and prints its state into
 * the log. The records live inside the endpoint, and the queues pass around pointers to them. The
 * virtual methods forward to ep_ functions that take the endpoint as an argument. The dump follows
 * a buffer's path from pending to completed, so a stuck one shows where it stopped.
 */
#include "dmaio/dma_endpoint.h"

#include "dmaio/channels.h"
#include "dmaio/clock.h"
#include "dmaio/log.h"
#include "dmaio/reports.h"
#include "kernel/memory/vm.h"

namespace dmaio {

dma_endpoint::dma_endpoint(std::uint8_t endpoint_index, Direction direction,
                           std::uint32_t shim_index, std::uint32_t device_type)
    : ep_object(endpoint_index), channel(*shim_create(shim_index, direction, device_type,
                                                      endpoint_name(endpoint_index), pages)) {
    const std::size_t page_size = KOR_mmu_get_page_size();
    // One range of addresses is reserved for all pages, and each record keeps its own slot in it.
    // With pages of 0x4000 bytes the slots lie at the base, base + 0x4000 and so on. There must be
    // at least as many slots as records.
    std::uintptr_t slot =
        KOR_vm_allocate_virtual_space(kor_vm::space_2, dma_pages::slots * page_size);
    KOR_ASSERT("endpoint", slot != 0);
    for (dma_page& page : page_records_) {
        page.slot = slot;
        // Marks a page that hasn't been moved yet; 0 would be a valid time.
        page.completion_time = never;
        pages.free.push(&page);
        slot += page_size;
    }
    for (dma_buffer& buffer : buffer_records_)
        free.push(&buffer);
}

void dma_endpoint::dump() { ep_state_dump(*this); }
void dma_endpoint::retire() { ep_retire(*this); }
void dma_endpoint::handle_msg(const dma_ep_msg& message) { ep_handle_msg(*this, message); }
void dma_endpoint::process() {
    // Cutting comes first, so the shim has new pages before time is spent on reports to the host.
    ep_process_buffers(*this);
    ep_send_completions(*this);
}

namespace {

void print(const dma_buffer& buffer) {
    // The format needs unsigned long long, and std::uint64_t may be a different type of the same
    // size.
    const auto value = [](std::uint64_t number) { return static_cast<unsigned long long>(number); };
    dma_log_printf("\tSegmentLoc: 0x%08llx\n",
                   value(reinterpret_cast<std::uintptr_t>(buffer.header)));
    dma_log_printf("\tCompleted: 0x%08llx\n", value(buffer.completed));
    dma_log_printf("\tLength: 0x%08llx\n", value(buffer.length));
    dma_log_printf("\tCompTime: 0x%016llx\n", value(buffer.completion_time));
    dma_log_printf("\tTag: %d\n", buffer.tag);
}

void print_one(const char* title, const dma_buffer* buffer) {
    dma_log_printf("%s\n", title);
    if (buffer)
        print(*buffer);
    else
        dma_log_printf("Empty\n");
}

template <typename Queue, typename Print>
void print_all(const char* title, const Queue& queue, Print print_item) {
    // Read once, so the number in the title agrees with the items printed.
    const std::uint32_t count = queue.size();
    dma_log_printf("%s: %d\n", title, static_cast<int>(count));
    for (std::uint32_t i = 0; i < count; ++i)
        print_item(*queue[i]);
}

const char* name(dma_state state) {
    switch (state) {
    case dma_state::uninitialized:
        return "kStateUninitialized";
    case dma_state::exception:
        return "kStateException";
    case dma_state::inactive:
        return "kStateInactive";
    case dma_state::active:
        return "kStateActive";
    case dma_state::paused:
        return "kStatePaused";
    }
    // Reached only by a value outside the enumeration, so that a damaged state still gives the log
    // a string to print.
    return "";
}

} // namespace

void ep_state_dump(const dma_endpoint& self) {
    dma_log_printf("Endpoint State %s\n", name(self.state));
    print_all("Pending Buffers", self.pending, print);
    print_one("Segmenting Buffer", self.segmenting.buffer);
    print_all("Segmenting Buffers", self.segmented, print);
    print_one("Retiring Buffer", self.retiring);
    print_all("Completed Buffers", self.completed, print);
    print_all("Completed Pages", self.pages.completed, print_page);
}

} // namespace dmaio
