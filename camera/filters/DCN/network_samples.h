#pragma once
// What the build's own networks make of a picture of a face: inputs and outputs for self-tests.

#include <cstddef>
#include <span>

namespace network_samples {

#define NETWORK_SAMPLE(name)                                                                       \
    extern "C" const std::byte sample_##name[], sample_##name##_end[];                             \
    inline std::span<const std::byte> name() { return {sample_##name, sample_##name##_end}; }

NETWORK_SAMPLE(face_input)
NETWORK_SAMPLE(face_output)
NETWORK_SAMPLE(attention_input) ///< the landmarks' network sees the same
NETWORK_SAMPLE(attention_output)
NETWORK_SAMPLE(landmarks_output)
NETWORK_SAMPLE(obstruction_input)
NETWORK_SAMPLE(obstruction_output)

#undef NETWORK_SAMPLE

} // namespace network_samples
