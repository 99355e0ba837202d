// Phase detection has no result.

#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"

CPDAF::CPDAF(const char* name, CObject* parent, int priority, std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 3, 2, 1) {}
