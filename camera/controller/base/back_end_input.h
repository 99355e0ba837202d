#pragma once
#include "camera/drivers/FE/CConfigDrv.h"

namespace camera {

/// How the back end takes a camera's pictures from memory.
inline void back_end_input_set(std::size_t ch) {
    constexpr eQispBEIFChromaAlignment alignment{2};
    constexpr eQispBEIFPixFormat format{0};
    constexpr int luma_and_chroma = 1;
    constexpr eQispBEIFConfigInSel input{0};
    CConfigDrv::Instance(nullptr)->BEIFConfig(ch, alignment, format, luma_and_chroma, input);
}

} // namespace camera
