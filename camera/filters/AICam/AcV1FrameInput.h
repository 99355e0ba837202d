#pragma once
// A frame as the detector gets it: a pyramid of small pictures, and how large the frame counts.

#include "camera/filters/AICam/nodes/results.h"

class CBuffer;

inline constexpr std::uint32_t kAICamV1DetInputWidth = 597, kAICamV1DetInputHeight = 448;
inline constexpr std::size_t kAICamV1MaxInputBufferNbr = 8;

enum eAICamBuffer : std::size_t {
    AICAM_BUF_META,
    AICAM_BUF_HOSTMETA,
    AICAM_BUF_PYRY,
    AICAM_BUF_PYRUV,
    AICAM_BUF_TOT,
};

struct AcV1FrameInput {
    static constexpr std::uint32_t numLevels = 3;

    struct Plane {
        std::uint64_t address = 0, size = 0;
    };

    /// The size is the frame's that the pyramid was made of. -1: there are no such pictures.
    int Initialize(const CBuffer& luma, const CBuffer& chroma, bool twoBytes,
                   std::uint32_t frameWidth, std::uint32_t frameHeight, int level);
    void Info(int level) const;

    /// What follows from the pictures. Faces are told in pixels of the frame as it fits into the
    /// network's input.
    void Complete();
    /// Wider than the network's input, as a shape.
    bool IsWide() const;
    /// The first level that is at most twice as large as the network's input; numLevels: none.
    std::uint32_t DetectionLevel() const;

    AcV1InputPyramidInfo pyr = {};
    std::uint32_t pyrInputFrameWidth = 0, pyrInputFrameHeight = 0;
    std::uint32_t detWidth = 0, detHeight = 0;
    Plane luma[numLevels] = {}, chroma[numLevels] = {};
};
