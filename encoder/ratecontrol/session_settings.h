#pragma once

#include <cstdint>

#include "encoder/records/rate_control.h"

// What a session was asked for, and what follows from it.
struct SessionSettings : sCRCInitParams {
    uint32_t macroblocks; // 16 x 16
    HierarchicalMode hierMode;
    int32_t dropsPerBase; // droppable frames after each one that is not

    bool IsHevc() const { return codec == 1; }
    bool IsAllIntra() const { return idrPeriod == 1; }
    bool IsTwoPass() const { return lookaheadDepth != 0; }
    bool IsTight() const { return tightRateMode && IsHevc(); }
};
