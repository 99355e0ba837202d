#pragma once
// The host's end of one of the hub's rings, which the firmware has laid out.

#include "alwayson/wire.h"

#include <optional>
#include <span>
#include <vector>

namespace chip::hub {

using Bytes = std::vector<std::byte>;

class Ring {
  public:
    struct Entry {
        std::uint32_t channel = 0;
        Bytes payload{};
    };

    Ring() = default;
    explicit Ring(std::span<std::byte> memory) : memory_(memory) {}
    explicit operator bool() const { return !memory_.empty(); }

    /// False when there is no room.
    bool write(const Entry& entry);
    /// Nothing when the ring is empty, or holds no sound entry.
    std::optional<Entry> read();
    /// Bytes between the two indices.
    std::uint32_t used() const;
    std::span<std::byte> memory() const { return memory_; }

  private:
    static constexpr zeph::RingLayout layout = zeph::wide_ring;

    std::uint32_t capacity() const {
        return static_cast<std::uint32_t>(memory_.size()) - layout.entries;
    }
    std::byte* at(std::uint32_t position) const { return &memory_[layout.entries + position]; }
    std::uint32_t load(std::uint32_t offset) const;
    void store(std::uint32_t offset, std::uint32_t value) const;

    std::span<std::byte> memory_;
};

} // namespace chip::hub
