// Exposure, focus and white balance: none has a result.

#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAEVemraIR.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"

namespace {
// By use case: the highest channel that a filter serves, plus one.
constexpr std::size_t ae_channels[AE_MULTICH_TOTAL] = {1, 4, 3, 1, 2, 6};
constexpr std::size_t awb_channels[AWB_MULTICH_TOTAL] = {1, 3, 1, 2, 5};
} // namespace

CAEVemra::CAEVemra(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase)
    : StandIn(name, parent, priority, ae_channels[useCase]) {}

CAEVemraIR::CAEVemraIR(const char* name, CObject* parent, int priority, std::size_t,
                       eAEMultiChUseCase useCase)
    : CAEVemra(name, parent, priority, useCase) {}

CAWBVemra::CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase)
    : StandIn(name, parent, priority, awb_channels[useCase]) {}

CAFVemra::CAFVemra(const char* name, CObject* parent, int priority, std::size_t,
                   std::size_t cafChannelTot)
    : StandIn(name, parent, priority, cafChannelTot) {}
