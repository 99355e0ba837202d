#pragma once
// The two rear cameras: wide and tele.

#include "camera/filters/IC/CImageCaptureFiskePair.h"

class CDistDrv;

class CImageCaptureFiskeDualPrime final : public CImageCaptureFiskePair {
  public:
    CImageCaptureFiskeDualPrime(const char* name, CObject* parent, int priority,
                                std::size_t channelBase, std::size_t chTot)
        : CImageCaptureFiskePair(name, parent, priority, channelBase, chTot,
                                 {"BackWide", "BackTele"}, true) {}

    CDistDrv* DistortionDriverGet() const { return nullptr; }
};
