#pragma once
// Autofocus for all channels.

#include "camera/bases/CAFBase.h"
#include "camera/standins/StandIn.h"

enum eCAFOutput : std::uint32_t {
    CAF_OUTPUT_0,
    CAF_OUTPUT_LC,
};
enum eCAFPool : std::uint32_t {
    CAF_POOL_0,
};

class CAFVemra final : public camera::StandIn<CAFBase> {
  public:
    CAFVemra(const char* name, CObject* parent, int priority, std::size_t channelBaseNumber,
             std::size_t cafChannelTot);
};
