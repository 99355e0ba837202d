#pragma once
// A picture of 32 x 24 lumas, and how it moves from frame to frame.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

/// Lumas are 64 times those of tiles.
class Thumbnail {
  public:
    static constexpr int columns = 32, rows = 24;

    Thumbnail() = default;
    /// A sample takes `stride` words. There is no picture unless all are there.
    Thumbnail(std::span<const u16> words, u32 stride) : stride_(stride) {
        if (stride != 0 && words.size() > firstLuma + u64{stride} * (columns * rows - 1))
            first_ = words.data() + firstLuma;
    }

    explicit operator bool() const { return first_ != nullptr; }
    u16 at(int row, int column) const { return first_[(row * columns + column) * stride_]; }

  private:
    static constexpr std::size_t firstLuma = 3;

    const u16* first_ = nullptr;
    std::size_t stride_ = 0;
};

/// In samples; positive to the right and downwards.
struct Shift {
    float x = 0, y = 0;
};

class Motion {
  public:
    /// `age` counts the frames of face metering. Without any, nothing moves.
    void computeMotionParameters(const Thumbnail& picture, u16 age);

    s32 motionParam0 = 0, motionParam1 = 0; ///< a frame's shift, with 8 fraction bits

  private:
    using Picture = u16[Thumbnail::rows][Thumbnail::columns];
    static Shift computeLKOF(const Picture& previous, const Picture& current);

    Picture pictures_[2] = {};
    bool newer_ = false; ///< which of them
    u16 lastMotionAge = 0;
};

} // namespace aaa::exposure
