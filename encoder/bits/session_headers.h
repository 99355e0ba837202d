#pragma once

#include "encoder/records/status.h"

#include <array>
#include <cstdint>
#include <span>

/// The parameter sets of a session on their way to the host, which gets them back to back.
class SessionHeaders {
  public:
    /// Takes a header of so many bits that stands in the area; the area stays where it is until
    /// copy. The length may be the host's own word, so it is checked.
    MirelStatus add(std::span<const std::uint8_t> area, std::uint32_t header_len);
    void clear() { *this = {}; }

    std::uint32_t bits() const { return bits_; }
    /// All but the last, which is the pictures'.
    std::span<const std::span<const std::uint8_t>> ofSequence() const {
        return std::span(headers_).first(count_ - (count_ != 0));
    }
    MirelStatus fits(std::uint32_t bufferSize) const;
    /// Into a buffer that they fit in.
    void copy(std::span<std::uint8_t> buffer) const;

  private:
    std::array<std::span<const std::uint8_t>, 3> headers_{};
    std::uint32_t count_ = 0;
    std::uint32_t bits_ = 0;
};
