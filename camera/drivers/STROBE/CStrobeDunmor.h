#pragma once
// The projector of the time-of-flight camera.

#include "camera/devices/CStrobeDriver.h"

class CStrobeDunmor : public CStrobeDriver {
  public:
    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
};
