#pragma once
// The flash with a warm and a cool LED.

#include "camera/devices/CStrobeDriver.h"

class CStrobeLM3566 : public CStrobeDriver {
  public:
    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
};
