#pragma once
// What a host reads in the networks' outputs, by the arithmetic of the camera's decoders.

#include "chip/host/neural/builtin/layouts.h"

namespace chip::builtin {

using Result = std::span<const std::byte>;

/// In steps, for 8-bit elements.
float element(Result result, const Tensor& tensor, std::uint32_t x, std::uint32_t y,
              std::uint32_t channel = 0, std::uint32_t object = 0);

struct Peak {
    std::uint32_t column, row;
    float value;
};
/// The first, where several are equal.
Peak peak(Result result, const Tensor& tensor, std::uint32_t channel = 0, std::uint32_t object = 0);

struct Sighting {
    std::uint32_t scale, column, row;
    float score;      ///< 0 to 1
    float x, y, size; ///< its centre and its side, in pixels
};
Sighting strongest_face(Result of_face_detector);
Sighting strongest_detection(Result of_scene_detector);

/// The probability of a channel's logit among all channels'.
float probability(Result result, const Tensor& logits, float scale, std::uint32_t channel,
                  std::uint32_t object = 0);

} // namespace chip::builtin
