#pragma once
// What the firmware's front end makes of many takes, and which part of the phrase each frame is.

#include "alwayson/audio/trainer/Studio.h"
#include "alwayson/audio/trainer/blob_writer.h"

#include <array>

namespace trainer {

inline constexpr std::uint32_t cepstra = 13;
/// The network sees every second of the frames around one.
inline constexpr std::uint32_t stacked = 25, stride = 2,
                               inputs = cepstra * ((stacked + 1) / stride);
/// The phrase is cut into so many states.
inline constexpr std::size_t states = 12, classes = states + 1, filler = states;
inline constexpr std::uint32_t frame_skip = 2;
/// The deviations of a feature that fit into a byte.
inline constexpr float input_span = 8;

inline constexpr nde::FrontEndParameters front_end{.usePower = 1, .lowFreq = 60, .highFreq = 7600};
/// Takes out what a voice and a microphone always do to the spectrum.
inline constexpr nde::NormParameters normalisation{.window = 81};

/// The features around a frame.
using Input = std::array<float, inputs>;

enum class Said { phrase, near_miss, sentence };

/// All takes' frames, one after another.
struct Corpus {
    struct Range {
        std::size_t first, end;
    };
    struct Heard {
        Range frames;
        Said said;
    };

    void add(const Take& take, Said said);
    void append(const Corpus& more);
    /// To a mean of 0 and a deviation of 1.
    void normalise();

    Input around(std::size_t frame) const;
    /// The phrase's states, which last as long as the labels say.
    std::vector<nde::StateEntry> keyword() const;

    std::vector<float> features;
    std::vector<std::uint8_t> labels;
    std::vector<Range> phrases;
    std::vector<Heard> takes;
    std::array<float, cepstra> mean{}, deviation{};
};

} // namespace trainer
