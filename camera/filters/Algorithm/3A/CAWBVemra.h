#pragma once
// White balance for a group of channels.

#include "camera/bases/CAWBBase.h"
#include "camera/standins/StandIn.h"

enum eCAWBPool : std::uint32_t {
    CAWB_POOL_0,
};

/// Which channels a filter serves.
enum eAWBMultiChUseCase : std::uint32_t {
    AWB_MULTICH_DEFAULT,
    AWB_MULTICH_FRONT,
    AWB_MULTICH_BACK_SINGLE,
    AWB_MULTICH_BACK_DUAL,
    AWB_MULTICH_BACK_ALL,
    AWB_MULTICH_TOTAL,
};

class CAWBVemra final : public camera::StandIn<CAWBBase> {
  public:
    CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase);
};
