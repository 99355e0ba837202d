#pragma once
// The tables by which the engine takes a lens's distortion out of a pixel's place, or puts it in.

#include "camera/drivers/PDE/geometry.h"

#include <span>

/// An entry stands for a squared radius, its index, and says by which share of its radius such
/// a pixel moves. The first entries lie closer together.
struct RadialTable {
    unsigned entries;
    unsigned coarseBits;   ///< entries lie 2^this apart
    unsigned fineBits;     ///< the first ones 2^this times closer,
    unsigned segmentBits;  ///< in 2^this steps
    unsigned fractionBits; ///< of the scale
    std::uint32_t last =
        0; ///< the lens's largest radius gets this index; 0: that of the last entry

    constexpr std::uint32_t index(unsigned entry) const {
        const unsigned fine = 1u << (segmentBits + fineBits);
        if (entry < fine) return entry << (coarseBits - fineBits);
        return (entry - fine + (1u << segmentBits)) << coarseBits;
    }
    constexpr std::uint32_t last_index() const { return index(entries - 1); }
};

enum class Lens { undistort, distort };

/// Fills `table`, which has the form's size. Returns the scale that makes an index of a squared
/// radius in pixels.
double RegsUpdate_buildLUTForDUC1100(const RadialTable& form, const CamParams& camera,
                                     double pixelSize, Lens direction, std::span<double> table);
