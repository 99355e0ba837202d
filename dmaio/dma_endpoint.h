#pragma once
// One direction of a channel, as the host uses it: buffers are queued, cut into pages, moved by the
// shim, and reported in the order in which they came.
//
//   free -> pending -> segmenting -> segmented -> retiring -> completed -> free
//                      (being cut)                (being counted)

#include "dmaio/endpoint.h"
#include "dmaio/segment_list.h"
#include "dmaio/shim.h"

namespace dmaio {

struct dma_buffer {
    std::uint32_t unit; ///< of its description
    std::uint8_t tag;
    bool loops; ///< starts again instead of being reported
    dma_response* response;
    const std::byte* header;
    std::uint64_t completed; ///< bytes that have gone through
    std::uint64_t length;    ///< 0 until it is being cut
    std::uint64_t queue_time;
    std::uint64_t completion_time;

    bool is_complete() const { return completed >= length; }
};

enum class dma_state : std::uint32_t {
    uninitialized,
    exception, ///< not configured yet
    inactive,  ///< without buffers
    active,
    paused,
};

class dma_endpoint final : public ep_object {
  public:
    using Buffers = Ring<dma_buffer, buffers_per_endpoint>;

    /// With its shim.
    dma_endpoint(std::uint8_t endpoint_index, Direction direction, std::uint32_t shim_index,
                 std::uint32_t device_type);

    void dump() override;
    void retire() override;
    void handle_msg(const dma_ep_msg& message) override;
    void process() override;

    dma_state state = dma_state::exception;
    bool refuses = false; ///< buffers, until the host has seen that one was refused
    dma_configuration configuration{};
    shim& channel;

    dma_pages pages;
    Buffers free, pending, segmented, completed;
    dma_buffer* retiring = nullptr;

    /// What of a buffer is being cut into pages.
    struct {
        dma_buffer* buffer;
        Segments left;
        dma_segment segment; ///< the part that isn't cut yet
        std::uint64_t cut;   ///< bytes
    } segmenting{};

    // For those who read the firmware's memory.
    Recent<const dma_buffer*, 8> recently_segmented, recently_retired;

  private:
    std::array<dma_buffer, Buffers::capacity> buffer_records_{};
    std::array<dma_page, dma_pages::Queue::capacity> page_records_{};
};

void ep_handle_msg(dma_endpoint& self, const dma_ep_msg& message);

/// Counts completed pages, and ends buffers whose last one that was.
void ep_retire(dma_endpoint& self);
/// The first part of that, for so many pages.
void ep_retire_pages(dma_endpoint& self, std::uint32_t count);
/// Cuts buffers into pages, as many as there are free ones, and queues them to the shim.
void ep_process_buffers(dma_endpoint& self);
/// Starts with the next pending buffer; false when there is none.
bool ep_segment_next(dma_endpoint& self);
/// Reports completed buffers while the host takes messages.
void ep_send_completions(dma_endpoint& self);
void ep_send_completion(dma_endpoint& self, dma_buffer& buffer);

void ep_state_dump(const dma_endpoint& self);

/// The next page of a segment.
struct PageChunk {
    std::uint32_t size;
    std::uint32_t style;
};
PageChunk ep_page_chunk(const dma_segment& segment, Direction direction, std::size_t cache_line);

} // namespace dmaio
