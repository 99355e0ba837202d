#pragma once
// Makes depth maps, from a projector's pattern or from two cameras.

#include "camera/records/channels.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eCPDEProcOutput : std::uint32_t {
    CPDEPROC_OUTPUT_FRAME,
    CPDEPROC_OUTPUT_IC,
    CPDEPROC_OUTPUT_DEPTH,
    CPDEPROC_OUTPUT_DEPTH_NORMALIZED,
    CPDEPROC_OUTPUT_AEIR,
};
enum eCPDEProcPool : std::uint32_t {
    CPDEPROC_POOL_KVZ = 5,
    CPDEPROC_POOL_GMS_INTERNAL = 11,
};

class CPDEProc final : public camera::StandIn<CMultiFilter> {
  public:
    CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t word);
};
