#pragma once

#include <cstdint>

/// What the host's classifier takes the scene for.
struct sCIspCmdSceneClassifierSet {
    std::uint8_t head[12];
    float confidences[13]; ///< 0 to 1
    std::uint32_t more[4];
};
static_assert(sizeof(sCIspCmdSceneClassifierSet) == 80);
