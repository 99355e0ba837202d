#pragma once
// One direction of a peripheral's channel: buffers are queued, move, and are reported.

#include "chip/host/dma/dma_host.h"

#include <bitset>

namespace chip {

class DmaStream {
  public:
    /// A buffer that the firmware has given back.
    struct Done {
        std::uint32_t tag;
        std::uint32_t bytes;
        std::uint64_t queue_time, completion_time; ///< ticks
    };
    struct Progress {
        std::uint32_t tag; ///< of the buffer in progress; 0: none
        std::uint32_t bytes;
    };

    DmaStream(DmaHost& dma, std::uint8_t endpoint);
    ~DmaStream() { dma_.handle_done(endpoint_, {}); }
    DmaStream(const DmaStream&) = delete;
    DmaStream& operator=(const DmaStream&) = delete;

    DmaAnswer configure(const dmaio::dma_configuration& configuration);
    /// The answer's tag is the buffer's from now on. With dmaio::loop it starts anew at its end and
    /// is given back by a stop only.
    DmaAnswer queue(std::span<const dmaio::dma_segment> segments, std::uint8_t parameter = 0);
    DmaAnswer queue(const SharedMemory& memory) {
        return queue(std::array{
            dmaio::dma_segment{memory.address, static_cast<std::uint32_t>(memory.size)}});
    }
    DmaAnswer pause() { return request(dmaio::dma_request::pause); }
    DmaAnswer resume() { return request(dmaio::dma_request::resume); }
    /// Waits until the firmware has given all buffers back.
    bool stop();
    std::optional<Progress> query();

    std::size_t outstanding() const { return outstanding_.count(); }
    /// The next buffer that comes back, in their order.
    std::optional<Done> wait();

  private:
    static constexpr std::size_t tags = dmaio::buffers_per_endpoint;

    DmaAnswer request(std::uint8_t opcode) { return dma_.request(endpoint_, opcode); }
    void take(const dmaio::dma_ep_msg& message);
    void release(std::uint32_t tag);

    DmaHost& dma_;
    const std::uint8_t endpoint_;
    std::bitset<tags + 1> outstanding_;
    std::array<std::uint32_t, tags + 1> units_{}; ///< of the buffers' records
    std::deque<Done> done_;
    bool refused_ = false;   ///< the firmware takes no more until it is told to
    bool gave_back_ = false; ///< something since the latest stop
};

} // namespace chip
