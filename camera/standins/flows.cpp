// Visual-inertial odometry: no frame is processed.

#include "camera/filters/Vio/CVioProcFiske.h"

CVioProcFiske::CVioProcFiske(const char* name, CObject* parent, int priority, std::uint32_t,
                             std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {}
