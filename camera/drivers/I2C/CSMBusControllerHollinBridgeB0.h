#pragma once
// For the bridge chip's second revision. Boards 172, 173 and 175 don't use its high priority.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"
#include "pellum/link/CEnvironment.h"

class CSMBusControllerHollinBridgeB0 final : public CSMBusControllerHollinBridge {
  public:
    CSMBusControllerHollinBridgeB0(const char* name, CObject* parent, unsigned char channel,
                                   unsigned char spmiIndex, unsigned int taskPriority)
        : CSMBusControllerHollinBridge(name, parent, channel, spmiIndex, taskPriority, hollin::b0,
                                       IsLowPriorityOnly(CEnvironment::instance->PlatformIdGet())) {
    }

  private:
    static bool IsLowPriorityOnly(std::uint32_t board) {
        return board == 172 || board == 173 || board == 175;
    }
};
