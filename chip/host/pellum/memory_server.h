#pragma once
// Lends memory to a firmware that asks for it, block by block, on its channel "SHAREDMALLOC". Every
// block has a handle. Firmwares tell it to each other, and who has heard of it can have the block
// too.

#include "chip/coprocessor.h"
#include "chip/host/pellum/ring_end.h"

#include <vector>

namespace chip {

class MemoryServer {
  public:
    struct Block {
        SharedMemory memory;
        std::uint32_t handle;
        std::uint32_t tag;  ///< what the firmware wants it for: up to four characters
        unsigned users = 1; ///< it goes with the last one
    };

    explicit MemoryServer(Coprocessor& coprocessor) : coprocessor_(coprocessor) {}
    ~MemoryServer() { take_back_all(); }
    MemoryServer(const MemoryServer&) = delete;
    MemoryServer& operator=(const MemoryServer&) = delete;

    RingMessage answer(const RingMessage& request);
    /// A block for the host's own use, which firmwares may ask for by its handle. Empty when there
    /// is no memory.
    Block lend(std::size_t size, std::uint32_t tag = 0);
    /// The host doesn't need the block any more.
    void release(std::uint64_t address);

    /// What is on loan, in the order of the requests.
    std::span<const Block> blocks() const { return blocks_; }
    /// When the firmware that had it is gone.
    void take_back_all();

    bool repeats_handles = true; ///< when a firmware asks for a block that it has heard of
    unsigned refuses = 0; ///< every so many requests of firmwares; 0: as long as there is memory

  private:
    std::optional<Block> map(std::uint32_t handle);
    void take_back(const Block& block);

    Coprocessor& coprocessor_;
    std::vector<Block> blocks_;
    unsigned asked_ = 0;
};

} // namespace chip
