#pragma once
// What has become of each of a channel's frames, and how long each step has taken, for the host to
// print.

#include <cstdint>
#include <memory>

struct sMetaData;

/// Counts the frames since a channel has started. Times are time codes.
struct FDStatistics {
    std::uint64_t firstFrameTime = 0;
    std::uint32_t frames = 0, completions = 0;
    std::uint64_t postProcessingSum = 0, latencySum = 0, networkSum = 0;
};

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
        std::uint32_t frame;
        std::uint32_t flags;
        std::uint32_t contexts; ///< in use when it came
        std::uint8_t bracket, projectorMode, bracketIndex;
        std::uint64_t timestamp, arrival; ///< time codes, as are all that follow
        std::uint64_t submission, networkDone, judgementStart, judgementEnd, release;
    };

    FrameLog();
    void Clear() { count_ = 0; }
    /// In a full log the newest frame takes the last one's place.
    Entry& Open(std::uint32_t frame, const sMetaData& meta, std::uint32_t contexts);
    /// `withPacing` gives the host time to read along. -1: there hasn't been a frame.
    int Show(bool withPacing) const;

  private:
    const std::unique_ptr<Entry[]> entries_;
    std::size_t count_ = 0;
};

/// One frame's way, and the means of all.
void LogFDFrameProfile(const FrameLog::Entry& frame, const FDStatistics& statistics, int level);
