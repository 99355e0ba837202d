#pragma once

#include <array>
#include <cstdint>

#include "encoder/blockqp/flag_queue.h"

// Finds the macroblocks that stay still. A macroblock without residual counts one; after three
// frames those whose neighbourhood has counted enough get a lower QP.
class StaticAreas {
  public:
    static constexpr uint32_t maxWords = _CavlcCbp0FlagBufQueueType::bufferBytes / sizeof(uint32_t);
    static constexpr uint32_t framesToCount = 3;
    // Selectors of a session: counted on a task, or when the host says so. 1 counts at once.
    static constexpr uint32_t kOnTask = 2, kByHost = 3;

    // One bit for each macroblock of the map, in rows of whole words.
    struct Flags {
        std::array<uint32_t, maxWords> words;
        uint32_t count;
    };

    // The map's size in macroblocks, or in pairs of them for large pictures. `selector`, 1 to 3, is
    // the count that makes a macroblock still. False if the map is too large.
    bool Start(uint32_t width, uint32_t height, uint32_t selector);

    // Takes the frames that wait in the queue. True when they have completed the flags of a frame.
    bool Take(_CavlcCbp0FlagBufQueueType& queue);
    uint32_t FlaggedFrame() const { return flaggedFrame; }
    const Flags& LowerMbQpFlags() const { return lowered; }

    void AccumulateCbp0Cnts(const uint32_t* flags, bool add);
    // How many macroblocks have counted enough.
    uint32_t CalcAccumCPB0CntNMbs() const;
    void CalculateLowerMbQpFlag(Flags& flags, uint32_t threshold) const;

  private:
    uint32_t WordsOfRow() const { return (width + 31) / 32; }
    uint64_t Inside(uint32_t word) const;

    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t selector = 0;
    std::array<uint64_t, maxWords> counts = {}; // two bits for each macroblock

    uint32_t framesCounted = 0;
    uint32_t firstFrame = 0;
    uint32_t flaggedFrame = 0;
    Flags lowered = {};
};
