#pragma once

#include "encoder/blockqp/flag_queue.h"

#include <array>
#include <cstdint>

/// Finds the macroblocks that stay still. A macroblock without residual counts one; after three
/// frames those whose neighbourhood has counted enough get a lower QP.
class StaticAreas {
  public:
    static constexpr std::uint32_t maxWords =
        _CavlcCbp0FlagBufQueueType::bufferBytes / sizeof(std::uint32_t);
    static constexpr std::uint32_t framesToCount = 3;
    /// Selectors of a session: counted on a task, or when the host says so. 1 counts at once.
    static constexpr std::uint32_t kOnTask = 2, kByHost = 3;

    /// One bit for each macroblock of the map, in rows of whole words.
    struct Flags {
        std::array<std::uint32_t, maxWords> words;
        std::uint32_t count;
    };

    /// The map's size in macroblocks, or in pairs of them for large pictures. `selector`, 1 to 3,
    /// is the count that makes a macroblock still. False if the map is too large.
    bool Start(std::uint32_t width, std::uint32_t height, std::uint32_t selector);

    /// Takes the frames that wait in the queue. True when they have completed the flags of a frame.
    bool Take(_CavlcCbp0FlagBufQueueType& queue);
    std::uint32_t FlaggedFrame() const { return flaggedFrame; }
    const Flags& LowerMbQpFlags() const { return lowered; }

    void AccumulateCbp0Cnts(const std::uint32_t* flags, bool add);
    /// How many macroblocks have counted enough.
    std::uint32_t CalcAccumCPB0CntNMbs() const;
    void CalculateLowerMbQpFlag(Flags& flags, std::uint32_t threshold) const;

  private:
    std::uint32_t WordsOfRow() const { return (width + 31) / 32; }
    std::uint64_t Inside(std::uint32_t word) const;

    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t selector = 0;
    std::array<std::uint64_t, maxWords> counts = {}; ///< two bits for each macroblock

    std::uint32_t framesCounted = 0;
    std::uint32_t firstFrame = 0;
    std::uint32_t flaggedFrame = 0;
    Flags lowered = {};
};
