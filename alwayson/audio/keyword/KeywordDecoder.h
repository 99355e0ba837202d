#pragma once
// A Viterbi recursion in which a chain of keyword states competes with one looping filler state.
// Scores are log-likelihood ratios against leaving the filler now.

#include "alwayson/audio/keyword/FrameStacker.h"
#include "alwayson/audio/keyword/KeywordNetwork.h"

namespace nde {

class KeywordDecoder {
  public:
    struct Path {
        float score;
        std::uint32_t start; ///< the frame at which it left the filler
    };
    struct Input {
        std::size_t dimension; ///< of the frames
        std::uint64_t cepstra; ///< what the network takes for a whole frame
        float framesPerSecond;
    };

    [[nodiscard]] bool setup(const ModelParameters& model, Bytes network, Bytes keywords,
                             const Input& input, Arena& arena);
    void reset();
    void step(const float* frame);

    /// The best paths out of the last state and into the early one.
    Path exit() const { return scaled(states_.back().path); }
    Path early() const { return scaled(states_[earlyState_].path); }
    /// The frames that the steps so far stand for, and those that were handed in.
    std::uint32_t frameIndex() const { return frameIndex_; }
    std::uint32_t framesSeen() const { return framesSeen_; }

  private:
    struct State {
        std::int32_t output; ///< of the network; -1 is the largest
        float stay, move;    ///< logarithms
        Path path;
    };

    bool setupStates(const ModelParameters& model, Bytes keywords, float framesPerSecond,
                     Arena& arena);
    bool setupInput(const Input& input, Arena& arena);
    void advance();
    Path scaled(const Path& path) const { return {path.score * (skip_ + 1.0f), path.start}; }

    KeywordNetwork network_;
    FrameStacker stacker_;
    std::span<float> stacked_; ///< empty without stacking
    std::span<float> outputs_;
    std::span<State> states_; ///< the filler, the keyword's, and the exit
    std::uint32_t earlyState_ = 0;
    std::uint32_t skip_ = 0, toSkip_ = 0;
    std::uint32_t frameIndex_ = 0, framesSeen_ = 0;
};

} // namespace nde
