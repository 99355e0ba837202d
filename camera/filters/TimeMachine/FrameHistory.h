#pragma once
// A channel's most recent frames, the oldest first, and the rules by which one is kept or chosen.

#include "camera/bases/HeldBuffer.h"
#include "camera/records/capture/stills.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"

#include <array>
#include <optional>
#include <span>

inline constexpr std::size_t TIMEMACHINE_MAX_DEPTH = 16;

/// What is kept of a frame. Its buffers go back when the record goes.
struct sFrameDescriptor {
    HeldBuffer raw, meta, hostMeta, hueMap;
    HeldBuffer sifr;                            ///< the image of the second exposure
    HeldBuffer ltm;                             ///< the channel's local tone map at that time
    HeldBuffer shading, thumbnail, statShading; ///< only carried along
    sFrameExtraInfo info = {};
    std::uint32_t keepCount = 0; ///< comparisons that it has won

    explicit operator bool() const { return static_cast<bool>(meta); }
    sMetaData& metadata() const { return *meta.as<sMetaData>(); }
};

class FrameHistory {
  public:
    std::size_t Size() const { return size_; }
    sFrameDescriptor& operator[](std::size_t index) { return frames_[index]; }
    const sFrameDescriptor& operator[](std::size_t index) const { return frames_[index]; }

    /// Files a frame, and answers the one that had to go for it, if any. With a depth of 1 the
    /// better of two stays, unless `forceFifo`; the one that goes may then be the new one.
    sFrameDescriptor File(sFrameDescriptor frame, std::size_t depth, bool forceFifo = false);
    sFrameDescriptor TakeOldest();
    void Flush();

    /// Nothing when the history is empty or the kind of selection is unknown.
    std::optional<std::size_t> Pick(std::uint32_t frameSelectionType,
                                    std::uint64_t timestamp) const;

  private:
    std::array<sFrameDescriptor, TIMEMACHINE_MAX_DEPTH> frames_;
    std::size_t size_ = 0;
};

/// The index of the sharpest of up to seven frames, the oldest first; older ones count for less.
std::size_t PickBestTimeMachineFrame(std::span<const sFrameDescriptor* const> frames,
                                     std::size_t depth);
