#pragma once
// A chip on a bus, as its driver sees it whichever controller serves the bus. Calls wait for the
// bus, so they are for threads.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/kernel/i2c_registers.h"

/// Command words (i2c_word) in the caller's memory.
struct I2CCommandList {
    std::span<std::uint32_t> room;
    std::size_t count = 0;

    /// A word for which there is no room is dropped.
    void append(std::uint32_t word) {
        if (count < room.size()) room[count++] = word;
    }
    std::span<const std::uint32_t> words() const { return room.first(count); }
};

class BusDevice {
  public:
    enum class Kind : std::uint32_t { spi_script = 1, i2c = 2, i2c_script = 3 };
    using Buffer = std::span<std::byte>;
    struct Statistics {
        struct Count {
            std::uint32_t calls, errors;
        };
        Count reads, writes, transfers;
    };

    virtual Kind kind() const = 0;
    virtual OSPRYResult open() = 0;
    virtual OSPRYResult readRegister(std::uint32_t address, Buffer data) = 0;
    virtual OSPRYResult writeRegister(std::uint32_t address, OSPRYBytes data) = 0;
    /// Writes, then reads after a repeated start.
    virtual OSPRYResult transfer(OSPRYBytes /*sent*/, Buffer /*received*/) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult execute(const I2CCommandList& commands, Buffer received) = 0;
    /// Runs the steps that have been queued.
    virtual OSPRYResult runStepList(Buffer /*received*/) { return OSPRY_ERR_UNSUPPORTED; }
    virtual Statistics getStatistics() { return {}; }
    virtual void clearStatistics() {}

  protected:
    ~BusDevice() = default;
};
