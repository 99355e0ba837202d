#pragma once
#include "camera/drivers/FE/CConfigDrv.h"

namespace camera {

/// How the back end takes a camera's pictures from memory.
inline void back_end_input_set(std::size_t ch) {
    CConfigDrv::Instance(nullptr)->BEIFConfig(ch, eQispBEIFChromaAlignment{2},
                                              eQispBEIFPixFormat{0}, 1, eQispBEIFConfigInSel{0});
}

} // namespace camera
