#pragma once
// An I2C bus behind the bridge chip on SPMI. While SPMI has no driver it reaches nobody, and
// answers as a dummy does.

#include "camera/drivers/I2C/CSMBusControllerDummy.h"

class CSMBusControllerHollinBridge : public CSMBusControllerDummy {
  public:
    CSMBusControllerHollinBridge(const char* name, CObject* parent, unsigned char channel,
                                 unsigned char /*spmiIndex*/, unsigned int /*taskPriority*/)
        : CSMBusControllerDummy(name, parent) {
        id_ = channel;
    }
    std::uint64_t IDGet() const override { return id_; }
};

/// For the chip's second revision.
class CSMBusControllerHollinBridgeB0 final : public CSMBusControllerHollinBridge {
  public:
    using CSMBusControllerHollinBridge::CSMBusControllerHollinBridge;
};
