#pragma once
// The host's driver for the DMA-I/O firmware: requests and answers, and everything that concerns
// the firmware as a whole. DmaStream is for one direction of a channel.

#include "chip/host/dma/segment_list.h"
#include "chip/host/korvo/korvo_host.h"

#include <string>

namespace chip {

/// What the firmware says to a request.
struct DmaAnswer {
    dmaio::dma_ep_msg message{}; ///< all zero: nothing, within a second

    bool is_error() const { return message.opcode == dmaio::dma_reply::error; }
    explicit operator bool() const { return message.opcode != 0 && !is_error(); }
    bool is(dmaio::dma_error error) const {
        return is_error() && dmaio::dma_error{message.parameter} == error;
    }
};

class DmaHost {
  public:
    using Handler = std::function<void(const dmaio::dma_ep_msg&)>;

    DmaHost(Coprocessor& coprocessor, KorvoHost& host);

    /// Greets the firmware, and lends it the memory that it needs to move anything. False when it
    /// speaks another version.
    bool open();
    /// Says where the blocks of hardware lie that only the host knows, then which peripherals the
    /// board has. Once after each start of the firmware, like all memory that is given to it.
    bool describe_board(const dmaio::dma_device_table& devices,
                        const dmaio::dma_register_windows& windows);
    /// Registers to adjust now and whenever power comes back, of the coprocessor's wrapper or of
    /// what the shims share.
    bool tune_wrapper(std::span<const dmaio::dma_tunable> tunables);
    bool tune_shims(std::span<const dmaio::dma_tunable> tunables);

    /// Lends memory for the firmware's own log.
    bool open_log(std::size_t size);
    /// What stands in it.
    std::string log() const;

    bool reset_statistics();
    std::optional<dmaio::dma_perf_stats> statistics();

    /// Sends a request and waits for its answer.
    DmaAnswer request(const dmaio::dma_ep_msg& message);
    /// The same with a fresh tag.
    DmaAnswer request(std::uint8_t endpoint, std::uint8_t opcode, std::uint8_t parameter = 0,
                      std::uint32_t data = 0);
    /// Sets an item of the firmware's configuration.
    DmaAnswer set_item(std::uint8_t endpoint, std::uint8_t item, std::uint32_t value);
    /// Gives memory in the two items of its page and its size.
    bool give(std::uint8_t endpoint, std::uint8_t item, const SharedMemory& memory);

    // --- for streams ---
    KorvoHost& host() { return host_; }
    SegmentList& segment_list() { return segment_list_; }
    dmaio::dma_response response(std::uint32_t endpoint, std::uint32_t tag) const;
    /// Who hears that something is done, of one endpoint.
    void handle_done(std::uint8_t endpoint, Handler handler) {
        handlers_.at(endpoint) = std::move(handler);
    }
    /// The latest request has its answer already.
    bool is_answered() const { return answer_.message.opcode != 0; }

  private:
    void take(const dmaio::dma_ep_msg& message);
    bool give_copy(std::uint8_t item, std::span<const std::byte> data);

    Coprocessor& coprocessor_;
    KorvoHost& host_;
    SegmentList segment_list_;
    SharedMemory responses_, log_, statistics_;
    DmaAnswer answer_;
    std::uint8_t tag_ = 0;
    std::array<Handler, dmaio::endpoint_count> handlers_;
};

/// "UART0_TX" and so on.
std::string dma_endpoint_name(std::uint32_t endpoint);
/// One readable line.
void print_dma_message(Sender sender, const dmaio::dma_ep_msg& message);

} // namespace chip
