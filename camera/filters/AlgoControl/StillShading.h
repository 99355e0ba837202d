#pragma once
// A still shows the whole sensor, whatever the preview's crop, so it gets a shading table of its
// own.

#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "pellum/buffers/CBufferPoolStatic.h"

namespace algo {

struct StillShading {
    static constexpr std::size_t table_size = LSC_TABLE_SIZE, alignment = 64;

    lsc::Shader shader;
    /// For a still at work, one that waits and one in preparation.
    CBufferPoolStatic tables{"StillShading", nullptr, 3, 1, &table_size, &alignment};
};

} // namespace algo
