/*
 * Builds the controller by handing the base class this generation's first interrupt, 1, and supply
 * table; everything else is inherited.
 */
#include "camera/filters/LensController/CLensControllerFiske.h"

#include "camera/common/trace.h"

CLensControllerFiske::CLensControllerFiske(const char* name, CObject* parent, int priority,
                                           std::size_t, std::size_t channels)
    : CLensControllerEsko(name, parent, priority, channels, {1, lens::fiske_supplies}) {
    TracePoint(KTRACE_EVENT_LC_CREATED);
}
