#pragma once
// The frames of the touch link, in and out of a stream of bytes.

#include "alwayson/touch/wire.h"

#include <array>
#include <optional>
#include <span>

struct TouchFrame {
    zeph::touch::Kind kind{};
    bool solicited = false;
    std::uint8_t sequence = 0;
    std::uint8_t operation = 0, status = 0;
    std::span<const std::byte> data{};

    /// Answers the part of the buffer that it takes; nothing when it doesn't fit.
    std::span<const std::byte> write(std::span<std::byte> buffer) const;
};

/// Finds frames among whatever else the line brings.
class TouchFrameParser {
  public:
    static constexpr std::size_t ring_size = 256;
    struct Counts {
        std::uint32_t bad_frames = 0, resets = 0;
    };

    std::size_t room() const { return ring_size - count_; }
    /// More than there is room for resets the parser.
    void take(std::span<const std::byte> bytes);
    /// The frame's data last until the next call.
    std::optional<TouchFrame> next();
    /// Whether the start of a frame waits for its rest.
    bool isWaiting() const { return count_ != 0; }
    /// That rest won't come: what looked like a start was none, and a frame may lie behind it.
    void giveUp();
    void reset();

    Counts counts;

  private:
    std::uint8_t at(std::size_t offset) const {
        return static_cast<std::uint8_t>(ring_[(first_ + offset) % ring_size]);
    }
    bool sumsToZero(std::size_t from, std::size_t to) const;
    void drop(std::size_t count);

    std::array<std::byte, ring_size> ring_{}, data_{};
    std::size_t first_ = 0, count_ = 0;
};
