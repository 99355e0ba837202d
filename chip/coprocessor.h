#pragma once
// One coprocessor with its surroundings, as its host driver and its device models see it. Natively
// the firmware is linked into the test program; in the monitor it runs on a core of its own, behind
// an address map of its own. Host drivers and models are written against this interface alone.

#include "chip/device.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace chip {

/// Memory of the host that the coprocessor can reach: the host's pointer, the coprocessor's
/// address.
struct SharedMemory {
    std::byte* data = nullptr;
    std::uint64_t address = 0;
    std::size_t size = 0;
    explicit operator bool() const { return data != nullptr; }
};

class Coprocessor : public Clock {
  public:
    // --- building the surroundings, before the start ---
    /// The device answers for [address, address + size) of the coprocessor's physical space.
    virtual void attach(std::uint64_t address, std::uint64_t size, Device& device) = 0;
    /// Levels of the processor's interrupt inputs, driven by the model of its interrupt controller.
    virtual Line& irq() = 0;
    virtual Line& fiq() = 0;
    /// Who wants to know when the condition of a generic timer changes (0 physical, 1 virtual).
    virtual void connect_timer(unsigned timer, Line& line) = 0;

    // --- memory ---
    /// Host memory, zeroed, aligned to at least 16 KiB, mapped for the coprocessor. Null data when
    /// there is no more.
    virtual SharedMemory lend(std::size_t size) = 0;
    virtual void take_back(const SharedMemory& memory) = 0;
    /// Memory that another coprocessor was lent, reachable for this one too. It goes when all have
    /// given it back.
    virtual SharedMemory share(const SharedMemory& memory) = 0;
    /// The host's view of any memory that the coprocessor can reach; empty where there is none.
    virtual std::span<std::byte> memory(std::uint64_t address, std::size_t size) = 0;

    // --- running ---
    /// (Re)starts the firmware at its entry with `argument` in the first argument register. Memory
    /// stays as it is.
    virtual void start(std::uint64_t argument = 0) = 0;
    /// True once the firmware has stopped for good: masked everything and sleeps.
    virtual bool stopped() = 0;

    /// Lets the firmware run. Every loop of a host driver that waits for something calls this.
    virtual void pause() = 0;
    /// Such a loop. False after `patience` counter ticks, or when the firmware has stopped.
    template <typename Condition>
    bool run_until(std::uint64_t patience, Condition condition) {
        for (const auto end = now() + patience; !condition(); pause())
            if (now() > end || stopped()) return false;
        return true;
    }
};

} // namespace chip
