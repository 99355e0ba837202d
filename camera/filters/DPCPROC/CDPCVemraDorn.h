#pragma once
// Chooses the settings with which defective pixels are corrected.

#include "camera/standins/StandIn.h"
#include "pellum/filters/CFilter.h"

enum eCDPCVemraOutputPin : std::uint32_t {
    CDPCVEMRA_OUTPUT_PIN_DPC_SETTINGS,
};
enum eCDPCVemraBuffPool : std::uint32_t {
    CDPCVEMRA_BUFFPOOL_PARAMS,
};

class CDPCVemraDorn final : public camera::StandIn<CFilter> {
  public:
    CDPCVemraDorn(const char* name, CObject* parent, int priority, std::size_t channel);
};
