#pragma once
// Lays recent frames side by side, the oldest first. The history starts as copies of the first
// frame.

#include "alwayson/audio/keyword/memory.h"

namespace nde {

class FrameStacker {
  public:
    struct Shape {
        std::uint32_t frames;
        std::uint32_t elements; ///< taken from the start of each frame
        bool centred;           ///< on a frame that is then late; otherwise all is history
        std::uint32_t gap = 0;  ///< frames left out between two that are used
        std::uint32_t skipNewest = 0;
    };

    [[nodiscard]] bool setup(const Shape& shape, Arena& arena);
    void reset();

    /// Answers whether an output is due: from the frame that fills the delay on.
    bool push(const float* frame);
    void output(float* stacked) const;
    std::size_t outputSize() const { return std::size_t{shape_.frames} * shape_.elements; }

  private:
    void append(const float* frame);

    Shape shape_{};
    std::uint32_t lead_ = 0, delay_ = 0; ///< frames
    std::span<float> ring_;
    std::size_t write_ = 0;
    std::uint32_t pushed_ = 0; ///< counts up to the delay and one more
};

} // namespace nde
