#pragma once
// A front camera's light, switched by a pin.

#include "camera/devices/CStrobeDriver.h"

class CStrobeBosk : public CStrobeDriver {
  public:
    /// A new driver, or null when the board has none.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
};

/// The display as that light: every board has it.
class CStrobeDisplay : public CStrobeBosk {
  public:
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
};
