#pragma once
// The DMA channels, each as its registers stood when it was made. What they can't reach is a fault.

#include "chip/devices/encoder/coding/row_coder.h"
#include "chip/devices/encoder/fabric.h"

#include <bit>
#include <cstring>

namespace chip::video {

/// Lines or rows at a fixed distance.
struct Plane {
    Plane() = default;
    Plane(Fabric& fabric, std::uint32_t control, std::uint32_t address_word,
          std::uint32_t stride_word);
    static Plane plain(Fabric& fabric, std::uint32_t channel) {
        return {fabric, channel, reg::dma::address, reg::dma::stride};
    }
    /// One of a source picture, from its origin on.
    static Plane source(Fabric& fabric, std::uint32_t channel, unsigned bytes_per_sample,
                        Fault& fault);

    std::span<std::uint8_t> line(std::uint32_t number, std::size_t size, Fault& fault) const;

    Fabric* fabric = nullptr;
    std::uint32_t channel = 0;
    bool is_on = false;
    std::uint64_t address = 0;
    std::uint32_t stride = 0;
};

/// A picture in lines, with Cb and Cr in turn.
struct SourcePicture {
    void read(std::uint32_t number, Row& row, Fault& fault) const;

    Plane luma, chroma;
};

/// A picture that lies macroblock by macroblock.
struct TiledPicture {
    void read(std::uint32_t number, Row& row, Fault& fault) const;
    void write(std::uint32_t number, const Row& row, Fault& fault) const;

    Plane luma, chroma;
};

/// Takes bytes as far as its buffer goes, and counts all.
class Output {
  public:
    Output() = default;
    Output(Fabric& fabric, std::uint32_t channel);

    void write(std::span<const std::uint8_t> bytes, Fault& fault);
    std::uint32_t count() const { return count_; }

  private:
    Plane buffer_; ///< its stride is its size
    std::uint32_t count_ = 0;
};

/// The buffers between the pipe and a transcode stage, for writing or for reading. Most of the
/// symbols are zero: every 16 words of a record become a mask and those that aren't.
class EntropyBuffers {
  public:
    EntropyBuffers(Fabric& fabric, reg::Array channels);

    template <typename Record>
    void put(std::uint32_t row, const Record& record, Fault& fault) {
        Words<Record> words;
        std::memcpy(words.data(), &record, sizeof(Record));
        put_words(buffers_[row % buffers_.size()], words, fault);
    }
    template <typename Record>
    Record get(std::uint32_t row, Fault& fault) {
        Words<Record> words{};
        get_words(buffers_[row % buffers_.size()], words, fault);
        return std::bit_cast<Record>(words);
    }

  private:
    template <typename Record>
    using Words = std::array<std::uint16_t, sizeof(Record) / 2>;
    struct Buffer {
        Plane plane; ///< its stride is its size
        std::uint32_t used = 0;
    };

    static std::span<std::uint8_t> advance(Buffer& buffer, std::size_t size, Fault& fault);
    static void put_words(Buffer& buffer, std::span<const std::uint16_t> words, Fault& fault);
    static void get_words(Buffer& buffer, std::span<std::uint16_t> words, Fault& fault);

    std::vector<Buffer> buffers_;
};

} // namespace chip::video
