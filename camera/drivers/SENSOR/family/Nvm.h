#pragma once
// The copy of a module's memory, for reading.

#include <cstdint>
#include <numeric>
#include <span>

namespace imx {

/// Bytes beyond its end read as zeros.
class Nvm {
  public:
    explicit Nvm(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}

    std::size_t size() const { return bytes_.size(); }
    std::span<const std::uint8_t> bytes() const { return bytes_; }

    std::uint8_t operator[](std::size_t at) const { return at < size() ? bytes_[at] : 0; }
    bool bit(std::size_t at, unsigned bit) const { return ((*this)[at] >> bit & 1) != 0; }
    std::uint16_t be16(std::size_t at) const { return join(at, at + 1); }
    std::uint16_t le16(std::size_t at) const { return join(at + 1, at); }
    std::int16_t s16(std::size_t at) const { return static_cast<std::int16_t>(be16(at)); }

  private:
    std::uint16_t join(std::size_t high, std::size_t low) const {
        return static_cast<std::uint16_t>((*this)[high] << 8 | (*this)[low]);
    }

    std::span<const std::uint8_t> bytes_;
};

/// Fields that are packed without gaps, most significant bit first.
class BitReader {
  public:
    explicit BitReader(Nvm nvm) : nvm_(nvm) {}

    /// Bit 7 is a byte's first.
    void MoveTo(std::size_t byte, unsigned bit) { position_ = 8 * byte + 7 - bit; }
    void MoveToNextByte() { position_ = (position_ + 7) / 8 * 8; }
    bool Has(unsigned bits) const { return position_ + bits <= 8 * nvm_.size(); }

    /// At most 32.
    std::uint32_t GetNBitsFromNVM(unsigned bitCnt);

  private:
    Nvm nvm_;
    std::size_t position_ = 0;
};

} // namespace imx
