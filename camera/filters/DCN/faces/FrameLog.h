#pragma once
// What has become of each of a channel's frames, for the host to print.

#include <cstdint>
#include <memory>

struct sMetaData;

class FrameLog {
  public:
    static constexpr std::size_t capacity = 500;

    enum Flag : std::uint32_t {
        faces = 0xF, ///< how many
        bracketed = 1 << 4,
        done = 1 << 5,
        invalidInput = 1 << 6,
        noContext = 1 << 8,
        drained = 1 << 9, ///< the channel has stopped, or the accelerator has gone
        submitted = 1 << 10,
        judging = 1 << 12,
        infrared = 1 << 13,
        depth = 1 << 14,
    };
    struct Entry {
        std::uint32_t frame, previous;
        std::uint32_t flags;
        std::uint32_t contexts; ///< in use when it came
        std::uint32_t strobePattern;
        std::uint8_t bracket, projectorMode, bracketIndex;
        std::uint64_t timestamp, arrival; ///< time codes, as are all that follow
        std::uint64_t submission, networkDone, judgementStart, judgementEnd, release;
    };

    FrameLog();
    void Clear() { count_ = 0, last_ = 0; }
    /// A full log has room for the last frame only.
    Entry& Open(std::uint32_t frame, const sMetaData& meta, std::uint32_t contexts);
    /// `withPacing` gives the host time to read along. -1: too many frames for it to be whole.
    int Show(bool withPacing) const;

  private:
    const std::unique_ptr<Entry[]> entries_;
    std::size_t count_ = 0;
    std::uint32_t last_ = 0;
};
