#pragma once
// The DSP's image, read. Once it is open, every segment lies inside it and every memory segment
// inside the DSP's window.

#include "alwayson/OSPRY/core/request.h"
#include "kernel/status.h"

namespace audio {

class DunvoImage {
  public:
    static constexpr std::size_t most_segments = 18;

    struct Segment {
        std::uint64_t address;
        OSPRYBytes bytes;
    };
    /// What the first segment may tell about the program.
    struct Metadata {
        OSPRYBytes names[2]; ///< empty when it has none; 256 characters at most
        std::uint32_t build;
        std::optional<std::uint8_t> flag; ///< of the tag "LRSD"
    };

    /// An image without a footer is one segment of memory, for address 0.
    kor_status open(OSPRYBytes image);

    bool isSegmented() const { return count_ > 1; }
    // Pairs of offset and value, for before and after the memory; only in a segmented image.
    OSPRYBytes regpre() const { return segments_[0].bytes; }
    OSPRYBytes regpost() const { return segments_[count_ - 1].bytes; }
    std::span<const Segment> memory() const {
        return std::span(segments_, count_).subspan(isSegmented(), count_ - 2 * isSegmented());
    }
    std::optional<Metadata> metadata() const;

  private:
    kor_status readTable(OSPRYBytes image, std::uint64_t offset, std::uint32_t count);
    OSPRYBytes nameAt(std::uint32_t offset) const;

    Segment segments_[most_segments];
    std::size_t count_ = 0;
};

} // namespace audio
