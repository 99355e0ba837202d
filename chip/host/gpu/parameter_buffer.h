#pragma once
// Memory for the geometry between vertex work and its render. It grows in blocks of 32 pages.

#include "chip/host/gpu/address_space.h"
#include "graphics/wire/command.h"

namespace chip {

class GpuParameterBuffer {
  public:
    static constexpr std::uint32_t pages_per_block =
        graphics::wire::PageRingEntry::bytes / graphics::wire::PageRingEntry::page;

    struct Settings {
        std::uint32_t blocks = 1;
        /// Vertex work that needs more is rendered in parts.
        std::uint32_t most_blocks = 8;
    };
    GpuParameterBuffer(GpuHost& host, GpuAddressSpace& space, std::uint32_t index,
                       const Settings& settings);
    GpuParameterBuffer(const GpuParameterBuffer&) = delete;
    GpuParameterBuffer& operator=(const GpuParameterBuffer&) = delete;

    /// By a block, for the next draw or as the answer to a question. False at its limit.
    bool grow();
    bool can_grow() const { return blocks() < settings_.most_blocks; }
    std::uint32_t blocks() const { return ring_state_->write_position; }

    std::uint32_t index() const { return index_; }
    GpuAddressSpace& space() const { return space_; }
    graphics::wire::ParameterBuffer& record() const { return *record_; }
    graphics::wire::RenderStatistics& statistics() const { return *statistics_; }

    // --- for the driver ---
    /// Counts a draw. True when its vertex work has to bring `news` along.
    bool add_draw(graphics::wire::ParameterBufferUpdate& news, std::uint8_t row);
    /// The firmware that knew it is gone: the next draw sets it up anew.
    void forget();

  private:
    enum class News : std::uint8_t { none, more_pages, everything };

    GpuHost& host_;
    GpuAddressSpace& space_;
    const std::uint32_t index_;
    const Settings settings_;
    graphics::wire::ParameterBuffer* const record_;
    graphics::wire::RenderStatistics* const statistics_;
    graphics::wire::PageRingState* const ring_state_;
    News news_ = News::everything;
};

} // namespace chip
