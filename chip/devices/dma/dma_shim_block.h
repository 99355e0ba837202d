#pragma once
// A block of DMA-I/O's shims: the channels of some peripherals with their interrupts and errors.

#include "chip/devices/core/registers.h"
#include "chip/devices/dma/dma_channel.h"

#include <array>
#include <deque>

namespace chip {

class DmaShimBlock final : public Device {
  public:
    struct Lines {
        Line& error;
        Line& timeout;
        Line& service;
    };
    DmaShimBlock(const dmaio::ShimBlock& description, Clock& clock, const Lines& lines);

    /// Shims have their numbers through all blocks.
    DmaChannel& channel(std::uint32_t shim, DmaDirection direction);
    /// The peripheral doesn't answer any more.
    void time_out(std::uint32_t shim, DmaDirection direction);
    /// The shim isn't there for a transfer: it has lost its power, say.
    void fail(std::uint32_t shim, DmaDirection direction);
    /// The report of failed accesses to the bus, in block E: see dmaio::bus_error.
    Registers& bus_error() { return bus_error_; }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// As after power was lost.
    void reset();
    /// Without power it loses everything, and firmware must leave it alone.
    void set_power(bool on);

  private:
    /// One bit for each shim, in the order of the registers: to the device, from it.
    using Pair = std::array<std::uint32_t, 2>;

    /// A shim's channel in one direction, and its wish for service.
    struct Way final : Line {
        Way(DmaShimBlock& owner, std::uint32_t number, DmaDirection way, Clock& clock);
        void set(bool level) override;
        DmaShimBlock& block;
        const std::uint32_t bit;
        const DmaDirection direction;
        DmaChannel channel;
    };

    void require_power(std::uint64_t offset) const;
    static std::size_t index(DmaDirection way) { return way == DmaDirection::to_device ? 0 : 1; }
    Way& way(std::uint32_t shim, DmaDirection direction);
    std::uint32_t read_block(std::uint64_t offset);
    void write_block(std::uint64_t offset, std::uint32_t value);
    void write_shim(Way& way, std::uint32_t offset, std::uint32_t value);
    void report();

    const dmaio::ShimBlock description_;
    const Lines lines_;
    bool has_power_ = true;
    std::deque<Way> ways_;
    Pair requests_{}, timeouts_{}, errors_{};
    Pair service_masks_{~0u, ~0u}, error_masks_{~0u, ~0u};
    Registers bus_error_;
};

} // namespace chip
