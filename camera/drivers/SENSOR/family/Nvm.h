#pragma once
// The copy of a module's memory, for reading.

#include "arch/round_up.h"
#include "camera/drivers/NVMParser/layout/bytes.h"

namespace imx {

/// Bytes beyond its end read as zeros.
struct Nvm : nvm::Bytes {
    explicit Nvm(std::span<const std::uint8_t> bytes) : Bytes(bytes) {}

    bool bit(std::size_t at, unsigned bit) const { return ((*this)[at] >> bit & 1) != 0; }
    std::uint16_t be16(std::size_t at) const { return static_cast<std::uint16_t>(big(at, 2)); }
    std::uint16_t le16(std::size_t at) const { return word(at); }
    std::int16_t s16(std::size_t at) const { return static_cast<std::int16_t>(be16(at)); }
};

/// Fields that are packed without gaps, most significant bit first.
class BitReader {
  public:
    explicit BitReader(Nvm nvm) : nvm_(nvm) {}

    /// Bit 7 is a byte's first.
    void MoveTo(std::size_t byte, unsigned bit) { position_ = 8 * byte + 7 - bit; }
    void MoveToNextByte() { position_ = arch::round_up(position_, 8); }
    bool Has(unsigned bits) const { return position_ + bits <= 8 * nvm_.size(); }

    /// At most 32.
    std::uint32_t GetNBitsFromNVM(unsigned bitCnt);

  private:
    Nvm nvm_;
    std::size_t position_ = 0;
};

} // namespace imx
