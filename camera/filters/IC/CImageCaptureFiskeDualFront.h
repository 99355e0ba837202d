#pragma once
// The two front cameras: colour and infrared.

#include "camera/filters/IC/CImageCaptureWrapper.h"

class CImageCaptureFiskeDualFront final : public CImageCaptureWrapper {
  public:
    using CImageCaptureWrapper::CImageCaptureWrapper;
};
