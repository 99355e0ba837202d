#pragma once
// The configuration blob of the keyword detector, and the state that a trigger's report carries.
// Little-endian; a section's offset counts from the start of the blob.

#include <cstddef>
#include <cstdint>

namespace nde {

struct BlobHeader {
    static constexpr std::uint32_t right_magic = 0x4f4c4243, right_tag = 0x0a317642;
    static constexpr std::uint32_t right_version = 2;

    std::uint32_t magic = right_magic, tag = right_tag, version = right_version;
    std::uint32_t offModel = 0, offFrontEnd = 0, offNorm = 0;
    std::uint32_t offNet = 0, sizeNet = 0;
    std::uint32_t offKeyword = 0, sizeKeyword = 0;
    /// Where the detector builds its tables. It may lie behind the blob's end.
    std::uint32_t offWork = 0, sizeWork = 0;
};
static_assert(sizeof(BlobHeader) == 48);

struct ModelParameters {
    std::uint32_t sampleRate = 16000;
    std::uint32_t keywordModel = 0;
    std::int32_t fillerModel = -1; ///< negative: the filler scores with the largest output
    std::uint32_t fillerSeconds = 1;
    std::uint32_t latencyFrames = 0;
    std::uint32_t frameSkip = 0;  ///< the network runs on one frame in frameSkip + 1
    std::uint32_t earlyState = 0; ///< 0: none
    float threshold = 0, earlyThreshold = 0;
    float holdOffSeconds = 0;
    std::uint8_t normalises = 0;
    std::uint8_t unused[3] = {};
};
static_assert(sizeof(ModelParameters) == 44);

struct FrontEndParameters {
    float frameShift = 100000, frameLength = 250000; ///< in units of 100 ns
    float preEmphasis = 0.97f;
    std::uint8_t removeDC = 1, hammingWindow = 1, useLogMel = 0, usePower = 0;
    std::uint32_t numFilters = 26;
    float lowFreq = -1, highFreq = 7999; ///< negative: 0 Hz, and the Nyquist frequency
    float warpFactor = 1, minHalfWidth = 0;
    std::uint32_t numCeps = 12, cepLifter = 22;
    std::uint8_t includeC0 = 1, keepC0First = 0;
    std::uint8_t unsupportedOption = 0;
    std::uint8_t unused = 0;
    float floorA = 0, floorB = 1;
    std::uint8_t contextFrames = 0; ///< only 0 is supported
    std::uint8_t unused_2[3] = {};
    std::uint32_t unused_3[2] = {2, 2};

    constexpr std::uint64_t cepstra() const { return std::uint64_t{numCeps} + (includeC0 != 0); }
};
static_assert(sizeof(FrontEndParameters) == 68 && offsetof(FrontEndParameters, floorA) == 48);

struct NormParameters {
    std::uint32_t window = 0; ///< frames
    std::uint32_t unused = 0;
    float decay = 1;
};

/// The comment, padded to whole words, the layers' table and their data follow.
struct NetworkHeader {
    std::uint8_t unused[28] = {};
    std::uint32_t inputs = 0, outputs = 0, layers = 0;
    std::uint32_t stackedFrames = 0;    ///< below 2: no stacking
    std::uint32_t elementsPerFrame = 0; ///< 0: the whole frame
    std::uint32_t commentLength = 0;
};
static_assert(sizeof(NetworkHeader) == 52);

enum class LayerKind : std::uint32_t {
    affine_sigmoid = 1,
    affine_log_softmax = 2,
    shift_and_scale = 3,
    bias = 4,
    quantised_sigmoid = 8,
    quantised_log_softmax = 9,
    affine = 10,
    clip = 11,
    quantised = 12,
    sigmoid = 13,
    stacking = 14,
    grouped_affine = 17,
    gather = 18,
    scale = 19,
};

struct LayerEntry {
    LayerKind kind;
    std::uint32_t outputs;
    std::uint32_t offset, length; ///< of its data, behind the table
};

/// The 8-bit weights of a row are padded to a multiple of this.
inline constexpr std::uint32_t quantised_row_unit = 16;

/// The keyword section is a count of models, each a count of states and then these.
struct StateEntry {
    std::uint32_t output;
    float duration; ///< the mean stay, in steps of the decoder
};

} // namespace nde

struct VoiceTriggerEngineState {
    std::uint32_t samples = 0;                ///< since the last reset
    std::uint32_t bestStart = 0, bestEnd = 0; ///< samples, of the best candidate
    float bestScore = 0;
    std::uint8_t unused[4] = {};
};
static_assert(sizeof(VoiceTriggerEngineState) == 20);
