#pragma once
// The base of the block drivers. A driver turns calls into settings of the register image that it
// was built on, and never touches the hardware. It belongs to the task that owns the image.

#include "pellum/objects/CObject.h"

class CISPDriver : public CObject {
  public:
    /// Brings the block's registers in the image to their defaults.
    virtual int Reset() = 0;

  protected:
    using CObject::CObject;
};
