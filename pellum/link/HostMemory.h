#pragma once
// The memory that a message of the host's names, within reach as long as this lives.

#include <cstddef>
#include <cstdint>
#include <span>

namespace pellum {

class HostMemory {
  public:
    HostMemory(std::uint64_t address, std::size_t size);
    ~HostMemory();
    HostMemory(const HostMemory&) = delete;
    HostMemory& operator=(const HostMemory&) = delete;

    /// Empty when the host has named something else than its own memory. It can change them at any
    /// time: copy, then check, then use.
    std::span<std::byte> bytes() const { return bytes_; }

  private:
    std::span<std::byte> bytes_;
};

} // namespace pellum
