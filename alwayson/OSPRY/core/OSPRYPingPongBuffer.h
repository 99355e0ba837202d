#pragma once
// A region of the host's in which it finds a service's latest sample whenever it looks. One half is
// written while the host may read the other; zeph::PingPongLayout has the layout.

#include "alwayson/OSPRY/core/request.h"
#include "kernel/link/host_buffer.h"

class OSPRYPingPongBuffer {
  public:
    /// Stops the firmware when the region is too small, or can't be mapped.
    void open(std::uint64_t address, std::uint32_t size, std::uint32_t capacity);
    void close() { region_.unmap(); }

    /// From one thread only. A payload that is too long is cut; its length field isn't.
    void write(std::uint64_t value, OSPRYBytes payload);

  private:
    kor_host_buffer region_{};
    std::uint64_t half_size_ = 0;
    std::uint64_t writes_ = 0;
};
