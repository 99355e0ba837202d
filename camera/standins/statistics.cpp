// No defective pixel is looked for.

#include "camera/filters/DPCPROC/CDPCVemraDorn.h"

CDPCVemraDorn::CDPCVemraDorn(const char* name, CObject* parent, int priority, std::size_t)
    : StandIn(name, parent, priority, 1, 1, 1) {}
