/*
 * Holds the weights with a row for each input, so the inner loops of forward and learn run along
 * the outputs in contiguous memory. In training, forward gives the outputs, backward carries their
 * error to the inputs, and learn sums the gradient that update then spends. backward has to run
 * before update, as it needs the weights that made the outputs. Copies trained apart are merged by
 * average, and quantised exports the result.
 */
#pragma once
// An affine layer that learns by Adam, and its 8-bit form.

#include "alwayson/audio/trainer/blob_writer.h"
#include "alwayson/audio/trainer/speech.h"
#include "arch/round_up.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

namespace trainer {

template <std::size_t Inputs, std::size_t Outputs>
class Dense {
  public:
    using Input = std::array<float, Inputs>;
    using Output = std::array<float, Outputs>;

    explicit Dense(Random& random) {
        // Dividing by the root of Inputs keeps the outputs from growing with the number of inputs.
        // The biases stay at zero.
        for (std::size_t k = 0; k < Inputs; ++k)
            for (float& weight : weights_[k])
                weight = random.normal() / std::sqrt(Inputs);
    }

    template <std::size_t Count>
    std::array<Output, Count> forward(const std::array<Input, Count>& x) const {
        std::array<Output, Count> y;
        constexpr std::size_t together = std::min<std::size_t>(Count, 4); // share a weight's load
        // 32 examples go through in eight blocks of 4, and a single one in a block of its own; a
        // Count of 6 would not compile.
        static_assert(Count % together == 0);
        for (std::size_t at = 0; at < Count; at += together) {
            std::array<Output, together> sums;
            sums.fill(weights_[Inputs]);
            for (std::size_t k = 0; k < Inputs; ++k)
                for (std::size_t i = 0; i < together; ++i)
                    add(sums[i], weights_[k], x[at + i][k]);
            std::ranges::copy(sums, &y[at]);
        }
        return y;
    }

    /// Adds the examples' gradient to the batch's.
    template <std::size_t Count>
    void learn(const std::array<Input, Count>& x, const std::array<Output, Count>& error) {
        // The gradient is a sum and not a mean. That hardly matters, as update divides by the
        // gradient's own size.
        for (std::size_t k = 0; k < Inputs; ++k) {
            Output sum{};
            for (std::size_t i = 0; i < Count; ++i)
                add(sum, error[i], x[i][k]);
            add(gradient_[k], sum, 1);
        }
        for (const Output& each : error)
            add(gradient_[Inputs], each, 1);
    }
    template <std::size_t Count>
    std::array<Input, Count> backward(const std::array<Output, Count>& error) const {
        // The bias row is left out, since no input feeds it.
        std::array<Input, Count> back;
        for (std::size_t i = 0; i < Count; ++i)
            for (std::size_t k = 0; k < Inputs; ++k)
                back[i][k] =
                    std::inner_product(error[i].begin(), error[i].end(), weights_[k].begin(), 0.0f);
        return back;
    }

    /// Ends a batch. The decay keeps the weights within reach of one 8-bit scale.
    void update(float rate, float decay) {
        for (std::size_t k = 0; k <= Inputs; ++k)
            for (std::size_t j = 0; j < Outputs; ++j) {
                // Emptied here, so that the next batch starts from zero.
                const float g = std::exchange(gradient_[k][j], 0);
                float &mean = mean_[k][j], &square = square_[k][j], &weight = weights_[k][j];
                // Both averages start at zero and are not corrected for it: a first gradient g
                // gives 0.1g / sqrt(0.002g²), a step of about 2.2 rates whatever its size.
                mean += 0.1f * (g - mean);
                // The tiny constant keeps the root above zero for a weight whose gradient has
                // always been zero.
                square += 0.002f * (g * g + 1e-12f - square);
                weight -= rate * (mean / std::sqrt(square) + decay * weight);
            }
    }

    /// Becomes the mean of its counterparts in some networks.
    template <class Network>
    void average(const std::vector<Network>& networks, Dense Network::*layer) {
        // Adam's averages are merged too, so that learning goes on smoothly from the mean.
        // gradient_ is not, so the networks should come here straight after an update.
        for (const auto member : {&Dense::weights_, &Dense::mean_, &Dense::square_})
            for (std::size_t k = 0; k <= Inputs; ++k)
                for (std::size_t j = 0; j < Outputs; ++j) {
                    float sum = 0;
                    for (const Network& network : networks)
                        sum += (network.*layer.*member)[k][j];
                    (this->*member)[k][j] = sum / networks.size();
                }
    }

    /// For inputs u from 0 to 1 that stand for x = (u - zero) × span, and outputs divided by
    /// `output_span`.
    Blob quantised(float zero, float span, float output_span) const {
        // The biases do not count towards the largest weight, as they are stored in 32 bits.
        float largest = 0;
        for (std::size_t k = 0; k < Inputs; ++k)
            for (const float weight : weights_[k])
                largest = std::max(largest, std::abs(weight));
        const float step = largest / 127;
        constexpr std::size_t unit = nde::quantised_row_unit, row = arch::round_up(Inputs, unit);
        // Rows are padded to a multiple of the unit, and the padding stays zero.
        std::vector<std::int8_t> bytes(row * Outputs);
        std::vector<std::int32_t> biases;
        for (std::size_t j = 0; j < Outputs; ++j) {
            float sum = 0;
            // Sums the rounded weights, not the exact ones, so that the shift by zero matches the
            // bytes that are stored.
            for (std::size_t k = 0; k < Inputs; ++k)
                sum += bytes[j * row + k] =
                    static_cast<std::int8_t>(std::lrint(weights_[k][j] / step));
            // The bias takes in the shift by zero, in units of step * span / 255. With a step of
            // 0.01, a span of 8, a bias of 0.8, a zero of 0.5 and a sum of 10 it is 255 * (10 - 5)
            // = 1275.
            biases.push_back(std::lrint(255 * (weights_[Inputs][j] / (step * span) - zero * sum)));
        }
        return bytes_of(bytes, biases, step * span / output_span);
    }

  private:
    static void add(Output& to, const Output& from, float factor) {
        for (std::size_t j = 0; j < Outputs; ++j)
            to[j] += from[j] * factor;
    }

    /// A row for each input, and then the biases.
    std::array<Output, Inputs + 1> weights_{}, gradient_{}, mean_{}, square_{};
};

} // namespace trainer
