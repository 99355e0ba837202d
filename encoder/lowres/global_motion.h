#pragma once

#include <cstdint>

// What the low-resolution search reports of one reference.
struct GlobalMotionSummary {
    uint32_t sumX; // of all block vectors
    uint32_t sumY;
    uint32_t count;
    uint32_t candidate[8]; // the commonest vectors, with their blocks
};

// Decides whether the picture moves as a whole, and where the search starts then.
struct _globalMotionDetector_t {
    int32_t picWidth; // whole macroblocks
    int32_t picHeight;
    int32_t searchRangeMode;
    int32_t sumMvX;
    int32_t sumMvY;
    uint32_t mvCount;
    struct {
        int16_t mvX;
        int16_t mvY;
        uint32_t count;
    } cand[8];
    int16_t gmvFineY; // what the encoder's units take
    int16_t gmvFineX;
    int16_t gmvCoarseY;
    int16_t gmvCoarseX;
};
static_assert(sizeof(_globalMotionDetector_t) == 96);

void load_parameters(_globalMotionDetector_t& detector, const GlobalMotionSummary& summary);
void get_global_mv_params(_globalMotionDetector_t& detector);
