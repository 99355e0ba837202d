#pragma once
// The hardware around the firmware, as simple as tests can do with: whatever is sent stays in the
// FIFO until the test takes it, and nothing arrives that the test doesn't feed.

#include "chip/coprocessor.h"
#include "chip/devices/wrapper.h"
#include "dmaio/hardware.h"

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace dmaio_test {

using dmaio::Direction;
using dmaio::ShimBlock;

/// Registers that read back.
class Memory : public chip::Device {
  public:
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    std::uint32_t& operator[](std::uint64_t offset) { return words_[offset]; }
    void lose_power() { words_.clear(); }
    unsigned writes = 0;

  private:
    std::map<std::uint64_t, std::uint32_t> words_;
};

class Block final : public Memory {
  public:
    Block(const ShimBlock& layout, chip::Wrapper& wrapper) : layout_(layout), wrapper_(wrapper) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    // Shims by their index among all.
    /// What was sent.
    std::string take(std::uint32_t shim, std::size_t size = ~std::size_t{0});
    void feed(std::uint32_t shim, const std::string& bytes);
    void time_out(std::uint32_t shim, Direction direction);
    void lose_power();

  private:
    struct Fifo {
        std::deque<std::uint8_t> bytes;
        bool masked = true;
    };
    Fifo& fifo(std::uint32_t shim, Direction direction) {
        return fifos_[+direction].at(shim - layout_.first_shim);
    }
    struct Place {
        std::uint32_t shim; ///< in this block, as everywhere below
        Direction direction;
        std::uint32_t offset; ///< of a register; data: below
        bool is_data;
    };
    static Place place_of(std::uint64_t offset);
    std::uint32_t reg(std::uint32_t shim, Direction direction, std::uint32_t offset);
    std::uint32_t level(std::uint32_t shim, Direction direction);
    std::uint32_t pending(Direction direction);
    void update();

    const ShimBlock& layout_;
    chip::Wrapper& wrapper_;
    std::array<std::array<Fifo, 16>, dmaio::direction_count> fifos_;
};

/// All of it.
class Board {
  public:
    Board(chip::Coprocessor& coprocessor, chip::Wrapper& wrapper);

    Block& block_of(std::uint32_t shim);
    void lose_power();

    Memory control, fabric, power_manager;
    std::vector<std::unique_ptr<Block>> blocks;
};

} // namespace dmaio_test
