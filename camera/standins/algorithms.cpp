// Focus and white balance: none has a result.

#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"

namespace {
// By use case: the highest channel that a filter serves, plus one.
constexpr std::size_t awb_channels[AWB_MULTICH_TOTAL] = {1, 3, 1, 2, 5};
} // namespace

CAWBVemra::CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase)
    : StandIn(name, parent, priority, awb_channels[useCase]) {}

CAFVemra::CAFVemra(const char* name, CObject* parent, int priority, std::size_t,
                   std::size_t cafChannelTot)
    : StandIn(name, parent, priority, cafChannelTot) {}
