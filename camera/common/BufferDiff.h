/*
 * Walks two byte pictures of the same layout row by row, gathers the number and size of their
 * differences in one record, and logs averages for each pixel.
 */
#pragma once
// Compares two pictures of bytes, for self-tests.

#include "pellum/objects/CLogger.h"

#include <cstdlib>

struct sBufferDiffStat {
    std::uint64_t numDiff = 0, sumAbsDiff = 0, sumRef = 0;
};

/// From a debug level of 50 on it logs the first ten differences and a summary.
inline void BufferDiff(const void* buffer, const void* reference, std::size_t width,
                       std::size_t height, std::size_t stride, sBufferDiffStat& stat, int level) {
    constexpr std::uint64_t shown = 10;
    stat = {};
    for (std::size_t y = 0; y < height; ++y)
        for (std::size_t x = 0; x < width; ++x) {
            // One stride serves both pictures; bytes of a row beyond `width` are not compared.
            const int mine = static_cast<const std::uint8_t*>(buffer)[y * stride + x];
            const int theirs = static_cast<const std::uint8_t*>(reference)[y * stride + x];
            stat.sumRef += theirs;
            if (mine == theirs) continue;
            stat.sumAbsDiff += std::abs(mine - theirs);
            // The count goes on after the tenth difference, and only the messages stop.
            if (stat.numDiff++ < shown)
                PELLUM_MESSAGE(level, "mismatch %d vs. %d (Ref) at (%d %d)", mine, theirs,
                               static_cast<int>(x), static_cast<int>(y));
        }
    // The sums are divided by all pixels, not just the differing ones: a sum of 16 over 4 by 2
    // pixels gives 2.000.
    const auto count = static_cast<double>(width * height);
    PELLUM_MESSAGE(level, "%s %d out of %d, ave (%.3f vs. %.3f)",
                   stat.numDiff != 0 ? "\033[33mDiff\033[39m" : "\033[32mPass\033[39m",
                   static_cast<int>(stat.numDiff), static_cast<int>(width * height),
                   static_cast<double>(stat.sumAbsDiff) / count,
                   static_cast<double>(stat.sumRef) / count);
}
