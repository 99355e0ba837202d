#pragma once
// The two front cameras: colour and infrared.

#include "camera/filters/IC/CImageCaptureFiskePair.h"

class CImageCaptureFiskeDualFront final : public CImageCaptureFiskePair {
  public:
    CImageCaptureFiskeDualFront(const char* name, CObject* parent, int priority,
                                std::size_t channelBase, std::size_t chTot)
        : CImageCaptureFiskePair(name, parent, priority, channelBase, chTot,
                                 {"FrontRGB", "FrontIR"}, false) {}
};
