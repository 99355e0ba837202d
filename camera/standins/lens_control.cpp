// No motion is captured.

#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"

CMotionCaptureZeph::CMotionCaptureZeph(const char* name, CObject* parent, int priority,
                                       std::size_t outputs, bool)
    : StandIn(name, parent, priority, 1, outputs, 1) {
    instance = this;
}
