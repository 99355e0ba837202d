#pragma once
// Images of the face detector's registers.

class CIspFDRegConfigFiske {
  public:
    static void Init(unsigned int depthRegPool);
    static void Destroy();
};
