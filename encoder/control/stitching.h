#pragma once

#include "pellum/types.h"

#include <atomic>
#include <cstdint>

// Two units transcode an H.265 frame, alternate rows each into a buffer of its own. The stitching
// task joins the rows with PIO DMA while the units still run.

/// Set by interrupts. The controller that starts a transcode run clears them before.
struct _sStitchingFlagsType {
    std::atomic<bool> bTranscodeDone;
    std::atomic<bool> bHalfSizes[2]; ///< the unit has reported the sizes of all its rows
    std::atomic<bool> bDmaError;
    std::atomic<bool> bDmaDone;

    void Clear() { bTranscodeDone = bHalfSizes[0] = bHalfSizes[1] = bDmaError = bDmaDone = false; }
};

struct StitchingJob {
    std::uint64_t output = 0;
    std::uint64_t source[2] = {};
    std::uint32_t slices = 0; ///< pieces of both units together
    /// Nothing is copied to or from beyond these.
    std::uint32_t outputSize = 0;
    std::uint32_t sourceSize[2] = {};
};

struct StitchingArguments {
    SEMA start = 0;       ///< a controller signals it when it has set the job
    SEMA done = 0;        ///< and takes this once for each job
    PELLUMMUTEX lock = 0; ///< guards the next two
    StitchingJob job;
    bool cancelled = false; ///< a DMA error, a piece that doesn't fit, or one that never came
    _sStitchingFlagsType flags = {};
};

/// Owns the task. It is the least urgent one, and waits for the hardware by polling.
class Stitcher {
  public:
    Stitcher();
    ~Stitcher();
    Stitcher(const Stitcher&) = delete;
    Stitcher& operator=(const Stitcher&) = delete;

    StitchingArguments arguments;

  private:
    TASK task = 0;
};
