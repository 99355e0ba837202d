#pragma once
// The projector of structured light.

#include "camera/devices/CStrobeDriver.h"

class CStrobeFenwa : public CStrobeDriver {
  public:
    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
};
