#pragma once
// The hub's power manager, and the block with which it keeps other power domains awake.

#include "alwayson/board.h"
#include "chip/coprocessor.h"

#include <functional>
#include <map>

namespace chip::hub {

/// Every change is done at once.
class PowerManager final : public Device {
  public:
    PowerManager(Coprocessor& coprocessor, std::uint64_t address,
                 std::span<const zeph::board::PowerEntry> table);

    /// Hears whether the block has power and is out of reset.
    void connect(std::uint32_t key, std::function<void(bool works)> block) {
        blocks_[key] = std::move(block);
    }
    /// 0, 4 or 15.
    std::uint32_t state(std::uint32_t key);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    std::uint32_t& at(std::uint64_t offset);

    const std::span<const zeph::board::PowerEntry> table_;
    std::map<std::uint64_t, std::uint32_t> registers_;
    std::map<std::uint32_t, std::function<void(bool)>> blocks_;
};

class ForceWake final : public Device {
  public:
    struct Domain {
        const zeph::board::Domain& registers;
        std::uint64_t wake_time = 24 * 300; ///< ticks from the request until it is awake
        bool is_held = false;
        std::uint64_t held_since = 0;
        unsigned requests = 0; ///< so far
    };

    explicit ForceWake(Coprocessor& coprocessor);

    Domain host{zeph::board::host_domain}, dram{zeph::board::dram_domain};

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    Clock& clock_;
};

} // namespace chip::hub
