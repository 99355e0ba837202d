#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace chip::video {

using Bytes = std::vector<std::uint8_t>;

/// The payload of a NAL unit, most significant bit first, with emulation prevention.
class BitWriter {
  public:
    /// Up to 32 bits.
    void put(std::uint32_t value, unsigned count) {
        pending_ = pending_ << count | (value & ((std::uint64_t{1} << count) - 1));
        unsigned waiting = bits_ % 8 + count;
        bits_ += count;
        for (; waiting >= 8; waiting -= 8)
            put_byte(static_cast<std::uint8_t>(pending_ >> (waiting - 8)));
    }
    void put_golomb(std::uint32_t value) {
        const unsigned length = std::bit_width(value + 1);
        put(0, length - 1);
        put(value + 1, length);
    }
    void align(bool with_ones = false) { put(with_ones ? 0xFF : 0, -bits_ % 8); }
    /// Between two NAL units.
    void put_start_code() {
        bytes_.insert(bytes_.end(), {0, 0, 0, 1});
        bits_ += 32;
        zeros_ = 0;
    }

    /// So far, without the bytes that prevent emulation.
    std::uint32_t bits() const { return bits_; }
    /// The whole bytes since the last call.
    Bytes take() {
        Bytes taken;
        taken.swap(bytes_);
        return taken;
    }

  private:
    void put_byte(std::uint8_t byte) {
        if (zeros_ >= 2 && byte <= 3) {
            bytes_.push_back(3);
            zeros_ = 0;
        }
        bytes_.push_back(byte);
        zeros_ = byte == 0 ? zeros_ + 1 : 0;
    }

    Bytes bytes_;
    std::uint64_t pending_ = 0;
    std::uint32_t bits_ = 0;
    unsigned zeros_ = 0;
};

} // namespace chip::video
