// No depth is measured.

#include "camera/filters/PDE/CPDEProc.h"

CPDEProc::CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t)
    : StandIn(name, parent, priority, ISP_CAMERA_CHANNEL_TOT, ISP_CAMERA_CHANNEL_TOT, 1, 1, 6, 7,
              12) {}
