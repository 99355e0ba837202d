#pragma once

#include <cstdint>

/// What the low-resolution search reports of one reference.
struct GlobalMotionSummary {
    std::uint32_t sumX; ///< of all block vectors
    std::uint32_t sumY;
    std::uint32_t count;
    std::uint32_t candidate[8]; ///< the commonest vectors, with their blocks
};

/// Decides whether the picture moves as a whole, and where the search starts then.
struct _globalMotionDetector_t {
    std::int32_t picWidth; ///< whole macroblocks
    std::int32_t picHeight;
    std::int32_t searchRangeMode;
    std::int32_t sumMvX;
    std::int32_t sumMvY;
    std::uint32_t mvCount;
    struct {
        std::int16_t mvX;
        std::int16_t mvY;
        std::uint32_t count;
    } cand[8];
    std::int16_t gmvFineY; ///< what the encoder's units take
    std::int16_t gmvFineX;
    std::int16_t gmvCoarseY;
    std::int16_t gmvCoarseX;
};
static_assert(sizeof(_globalMotionDetector_t) == 96);

void load_parameters(_globalMotionDetector_t& detector, const GlobalMotionSummary& summary);
void get_global_mv_params(_globalMotionDetector_t& detector);
