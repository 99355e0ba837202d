#pragma once
// What engineers set by properties while they look at depth.

#include <cstdint>

struct DepthProperties {
    static constexpr std::uint32_t none = 0xFFFFFFFF;

    std::uint32_t regAddr = none;     ///< for the next write to a register
    std::uint32_t rfcDebug = 0;       ///< 1: the reference stays
    std::uint32_t enableAllTypes = 0; ///< frames without dots are measured, too
    std::uint32_t regsTweak = 0;
    std::uint32_t gmcDebug = 0;
    std::uint32_t faceTimeout = 333333; ///< µs
    std::uint32_t ppdDebug = 1;         ///< 0: probing frames' patterns are looked for
    std::uint32_t useCase = none;       ///< 0, 1: as without, or with, a face to be recognised
    std::uint32_t frameDump = 0, frameDumpRatio = 4, stillDump = 0, inputDumpRatio = 4;
    std::uint32_t rgbIrGmcDebug = 0;
    std::uint32_t forceDepth = 0; ///< also for frames that are only for recognition
    std::uint32_t forceSplitPD = 0, disableGMS = 0;
    std::uint32_t attentionRetry = 0;

    /// Whether something of this frame goes into a file: one in `ratio` does, or with 0 the first.
    bool Dumps(std::uint32_t frame, std::uint32_t ratio) const {
        return frameDump != 0 && (ratio != 0 ? frame % ratio == 0 : frame == 0);
    }
};
