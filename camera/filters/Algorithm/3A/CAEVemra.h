#pragma once
// Auto-exposure for a group of channels.

#include "camera/bases/CAEBase.h"
#include "camera/standins/StandIn.h"

enum eCAEOutput : std::uint32_t {
    CAE_OUTPUT_0,
};
enum eCAEPool : std::uint32_t {
    CAE_POOL_0,
};

/// Which channels a filter serves.
enum eAEMultiChUseCase : std::uint32_t {
    AE_MULTICH_DEFAULT,
    AE_MULTICH_IR,
    AE_MULTICH_FRONT,
    AE_MULTICH_BACK_SINGLE,
    AE_MULTICH_BACK_DUAL,
    AE_MULTICH_BACK_ALL,
    AE_MULTICH_TOTAL,
};

class CAEVemra : public camera::StandIn<CAEBase> {
  public:
    CAEVemra(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase);
};
