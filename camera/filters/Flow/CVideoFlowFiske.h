#pragma once
// The flow of this generation: there is one for video and one for stills.

#include "camera/filters/Flow/CFlowBase.h"
#include "camera/standins/StandIn.h"

enum eVFlowFiskeOutput : std::uint32_t {
    VFLOWFISKE_OUTPUT_PYR = 4,
    VFLOWFISKE_OUTPUT_VIO,
    VFLOWFISKE_OUTPUT_BLURM,
};
enum eVFlowFiskeBufferPool : std::uint32_t {
    VFLOWFISKE_BUFFER_POOL_HITH = 8,
    VFLOWFISKE_BUFFER_POOL_FPC = 9,
    VFLOWFISKE_BUFFER_POOL_AFE = 10,
    VFLOWFISKE_BUFFER_POOL_DPC_STAT = 11,
    VFLOWFISKE_BUFFER_POOL_CTF = 12,
    VFLOWFISKE_BUFFER_POOL_STATS = 13,
    VFLOWFISKE_BUFFER_POOL_FDMAP = 14,
    VFLOWFISKE_BUFFER_POOL_PDE = 16,
    VFLOWFISKE_BUFFER_POOL_RAW_RES = 17,
    VFLOWFISKE_BUFFER_POOL_VISSDET_KEY = 18,
    VFLOWFISKE_BUFFER_POOL_IR_PDE = 20,
    VFLOWFISKE_BUFFER_POOL_SBS_LOW = 21,
    VFLOWFISKE_BUFFER_POOL_SBS_HIGH = 22,
    VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y = 23,
    VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_UV = 24,
};

class CVideoFlowFiske final : public camera::StandIn<CFlowBase> {
  public:
    CVideoFlowFiske(const char* name, CObject* parent, int priority, std::size_t inChannels,
                    std::size_t outChannels);
};
