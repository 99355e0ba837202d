#pragma once
// The memory in which the host describes its DMA buffers: records in units of 12 bytes, each of
// which lasts as long as the firmware may read it.

#include "chip/coprocessor.h"
#include "dmaio/protocol.h"

#include <map>
#include <optional>

namespace chip {

class SegmentList {
  public:
    explicit SegmentList(Coprocessor& coprocessor)
        : memory_(coprocessor.lend(dmaio::most_segment_units * dmaio::segment_unit)) {}

    const SharedMemory& memory() const { return memory_; }

    /// The record's first unit; nothing when there is no room.
    std::optional<std::uint32_t> add(std::span<const std::byte> record);
    void remove(std::uint32_t unit) { ends_.erase(unit); }

  private:
    SharedMemory memory_;
    std::map<std::uint32_t, std::uint32_t> ends_; ///< of the records, by their first units
};

} // namespace chip
