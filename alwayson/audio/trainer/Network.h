#pragma once
// Tells the phrase's states from each other and from all other sound.

#include "alwayson/audio/trainer/Corpus.h"
#include "alwayson/audio/trainer/Dense.h"

namespace trainer {

inline constexpr std::size_t hidden = 64;
/// The range of a hidden unit that fits into a byte.
inline constexpr float hidden_span = 6;
/// Examples that are learned from together, which is faster.
inline constexpr std::size_t group = 32;

struct Network {
    using Hidden = std::array<float, hidden>;
    using Scores = std::array<float, classes>;

    explicit Network(Random& random) : first(random), second(random), last(random) {}

    template <std::size_t Count>
    static std::array<Hidden, Count> clipped(std::array<Hidden, Count> examples) {
        for (Hidden& values : examples)
            for (float& value : values)
                value = std::clamp(value, 0.0f, hidden_span);
        return examples;
    }
    template <std::size_t Count>
    static std::array<Hidden, Count> unless_clipped(std::array<Hidden, Count> errors,
                                                    const std::array<Hidden, Count>& examples) {
        for (std::size_t i = 0; i < Count; ++i)
            for (std::size_t j = 0; j < hidden; ++j)
                if (examples[i][j] <= 0 || examples[i][j] >= hidden_span) errors[i][j] = 0;
        return errors;
    }
    static Scores softmax(Scores values) {
        const float largest = std::ranges::max(values);
        float sum = 0;
        for (float& value : values)
            sum += value = std::exp(std::max(value - largest, -30.0f));
        for (float& value : values)
            value /= sum;
        return values;
    }

    template <std::size_t Count>
    std::array<Scores, Count> scores(const std::array<Input, Count>& x) const {
        return last.forward(clipped(second.forward(clipped(first.forward(x)))));
    }

    /// `to_errors` turns the examples' scores into errors.
    void learn(const std::array<Input, group>& x, const auto& to_errors) {
        const auto a = clipped(first.forward(x)), b = clipped(second.forward(a));
        auto error = last.forward(b);
        to_errors(error);
        const auto error_b = unless_clipped(last.backward(error), b);
        last.learn(b, error);
        second.learn(a, error_b);
        first.learn(x, unless_clipped(second.backward(error_b), a));
    }
    void update(float rate) {
        constexpr float decay = 0.02f;
        first.update(rate, decay);
        second.update(rate, decay);
        last.update(rate, decay);
    }

    void average(const std::vector<Network>& all) {
        first.average(all, &Network::first);
        second.average(all, &Network::second);
        last.average(all, &Network::last);
    }

    Dense<inputs, hidden> first;
    Dense<hidden, hidden> second;
    Dense<hidden, classes> last;
};

/// First on single frames, then on whole takes, scored as the detector scores them. Forgets the
/// takes that teach nothing more.
void train(Network& network, Corpus& corpus, Random& random);

} // namespace trainer
