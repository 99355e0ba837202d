#pragma once
// Between full frames and compact ones that hold only some channels. Most frames move several at a
// time, by one table look-up in a vector register.

#include "alwayson/OSPRY/core/request.h"

namespace audio {

class VemraZEPHAudioChannelExtractor {
  public:
    struct Moved {
        std::size_t consumed, produced; ///< bytes, of whole frames
    };

    /// Sizes are bytes, 16 at most. A refusal changes nothing. With compact frames of no bytes
    /// nothing ever moves.
    OSPRYResult init(std::uint32_t fullSize, std::uint32_t compactSize, std::uint32_t channelMask,
                     std::uint32_t bytesPerChannel = 2);

    Moved extract(OSPRYBytes full, std::span<std::byte> compact) const {
        return move(full, fullSize_, compact, compactSize_, gather_);
    }
    /// The other channels become 0.
    Moved expand(OSPRYBytes compact, std::span<std::byte> full) const {
        return move(compact, compactSize_, full, fullSize_, scatter_);
    }
    bool operator==(const VemraZEPHAudioChannelExtractor&) const = default;
    std::uint32_t fullSize() const { return fullSize_; }
    std::uint32_t compactSize() const { return compactSize_; }

  private:
    static constexpr std::uint8_t lanes = 16, none = lanes;
    using Table = std::uint8_t[lanes];

    Moved move(OSPRYBytes from, std::size_t fromSize, std::span<std::byte> to, std::size_t toSize,
               const Table& table) const;

    std::uint32_t fullSize_ = 0, compactSize_ = 0;
    Table gather_{}, scatter_{};
};

} // namespace audio
