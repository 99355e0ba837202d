#pragma once
// Chooses the regions in which key points are looked for.

#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eCKeypointOutput : std::uint32_t {
    CKEYPOINT_OUTPUT,
};
enum eCKeypointPool : std::uint32_t {
    CKEYPOINT_POOL_0,
};

class CKeypointFiske final : public camera::StandIn<CMultiFilter> {
  public:
    CKeypointFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                   std::size_t channels);
};
