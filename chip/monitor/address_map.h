#pragma once
// What lies where in a coprocessor's physical address space: memory, and devices.

#include "chip/coprocessor.h"
#include "chip/monitor/translation.h"
#include "chip/windows.h"

#include <vector>

namespace chip::monitor {

class AddressMap {
  public:
    /// Memory lent by the host appears from `lent_memory` on.
    explicit AddressMap(std::uint64_t lent_memory) : lent_memory_(lent_memory) {}
    ~AddressMap();
    AddressMap(const AddressMap&) = delete;
    AddressMap& operator=(const AddressMap&) = delete;

    /// Memory of the coprocessor's own. Its contents are left from whoever had it before.
    std::span<std::byte> add_memory(std::uint64_t address, std::size_t size);
    SharedMemory lend(std::size_t size);
    /// What another map has lent. The memory is freed when no map has it any more.
    SharedMemory share(const SharedMemory& memory);
    void take_back(std::uint64_t address);
    /// The host's view; empty where there is no such memory.
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) const;

    /// All its memory, in bytes.
    std::size_t size() const;

    /// A device may come again where it is already.
    void attach(std::uint64_t address, std::uint64_t size, Device& device);
    const Window* device_at(std::uint64_t address) { return windows_.find(address); }

    /// The calling processor sees this map from now on.
    void activate() const { translation_.activate(); }

  private:
    struct Memory {
        std::uint64_t address;
        std::span<std::byte> bytes;
    };
    static std::span<std::byte> allocate(std::size_t size);
    static void let_go(std::span<std::byte> bytes);
    void map(std::uint64_t address, std::span<std::byte> bytes);
    /// The host's memory appears as one window, so each piece has its address already.
    std::uint64_t address_of(const std::byte* lent) const;

    const std::uint64_t lent_memory_;
    Translation translation_;
    std::vector<Memory> memories_;
    Windows windows_;
};

} // namespace chip::monitor
