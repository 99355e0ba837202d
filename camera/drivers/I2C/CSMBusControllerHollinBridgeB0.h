#pragma once
// For the bridge chip's second revision. Some boards don't use its high priority.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"
#include "camera/system/traits/board_traits.h"

class CSMBusControllerHollinBridgeB0 final : public CSMBusControllerHollinBridge {
  public:
    CSMBusControllerHollinBridgeB0(const char* name, CObject* parent, unsigned char channel,
                                   unsigned char spmiIndex, unsigned int taskPriority)
        : CSMBusControllerHollinBridge(name, parent, channel, spmiIndex, taskPriority, hollin::b0,
                                       camera::board_traits().bridges_have_one_queue) {}
};
