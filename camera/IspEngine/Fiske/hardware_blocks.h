#pragma once

#include "camera/system/CSystemConfigurator.h"

namespace isp {

/// Some chips lack it, and nothing answers at its registers.
inline bool has_face_detector() {
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    return system == nullptr || system->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
}

} // namespace isp
