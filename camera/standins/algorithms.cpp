// Focus has no result.

#include "camera/filters/Algorithm/3A/CAFVemra.h"

CAFVemra::CAFVemra(const char* name, CObject* parent, int priority, std::size_t,
                   std::size_t cafChannelTot)
    : StandIn(name, parent, priority, cafChannelTot) {}
