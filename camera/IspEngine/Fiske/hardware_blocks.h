#pragma once

#include "camera/devices/CBoardServices.h"

namespace isp {

/// Some chips lack it, and nothing answers at its registers.
inline bool has_face_detector() {
    CBoardServices* const board = CBoardServices::Instance();
    return board == nullptr || board->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
}

} // namespace isp
