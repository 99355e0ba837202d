#pragma once

namespace ltm {

/// A value that follows the previews. A still has its own, and leaves no trace.
class Smoothed {
  public:
    constexpr explicit Smoothed(float value = 0) : kept_(value) {}

    /// `inertia` is the share of the value so far.
    constexpr float Next(float value, float inertia, bool still) {
        return still ? value : kept_ = inertia * kept_ + (1 - inertia) * value;
    }
    constexpr float Last() const { return kept_; }

  private:
    float kept_;
};

} // namespace ltm
