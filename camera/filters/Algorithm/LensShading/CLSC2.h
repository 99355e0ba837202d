#pragma once
// Lens-shading correction that adapts to the scene.

#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "camera/standins/StandIn.h"

class CLSC2 final : public camera::StandIn<CLSC> {
  public:
    CLSC2(const char* name, CObject* parent, int priority);
};
