#pragma once

#include "encoder/records/rate_control.h"

#include <cstdint>

/// What a session was asked for, and what follows from it.
struct SessionSettings : sCRCInitParams {
    std::uint32_t macroblocks; ///< 16 x 16
    HierarchicalMode hierMode;
    std::int32_t dropsPerBase; ///< droppable frames after each one that is not

    bool IsHevc() const { return codec == 1; }
    bool IsAllIntra() const { return idrPeriod == 1; }
    bool IsTwoPass() const { return lookaheadDepth != 0; }
    bool IsTight() const { return tightRateMode && IsHevc(); }
};
