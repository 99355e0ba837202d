#pragma once
// The two rear cameras.

#include "camera/filters/IC/CImageCaptureWrapper.h"

class CDistDrv;

class CImageCaptureFiskeDualPrime final : public CImageCaptureWrapper {
  public:
    using CImageCaptureWrapper::CImageCaptureWrapper;
    CDistDrv* DistortionDriverGet() const { return nullptr; }
};
