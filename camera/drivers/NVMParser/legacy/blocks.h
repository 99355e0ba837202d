#pragma once
// The blocks that the legacy parser has found in an image. Each generation of the layout keeps
// those whose revision it knows; a question goes to the newest generation that has the block.

#include "camera/drivers/NVMParser/layout/bytes.h"

namespace nvm {

/// The first dual header has its offsets in another order.
namespace first_dual {
enum : std::uint8_t { GaldrinReCal = 6, Extrinsic = 8, Distortion = 10 };
}

struct LegacyBlocks {
    struct Generation {
        Bytes buildInfo, colorAFCal, galdrinCal, apsCal;
        Bytes dualHeader, dualColorReCal, galdrinReCal, distCal;
    };
    unsigned newest = 1;           ///< the last generation that the parser knows
    Generation v1, v2, v3, v4, v6; ///< the fifth has no block of its own

    Bytes overrideColorAFCal, colorShading, defectMap, fpcGainTable, fpcXTalkMap;
    Bytes dualCamera, extBaseCal;
};

} // namespace nvm
