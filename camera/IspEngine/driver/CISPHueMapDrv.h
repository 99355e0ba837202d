#pragma once
// The block that makes a small map of a frame's hues, from which clipped highlights get theirs.

#include "pellum/objects/CObject.h"

class CISPHueMapDrv : public CObject {
  public:
    virtual int Reset() = 0;
    virtual void Enable(bool on) = 0;
    virtual void SetSrcSize(std::uint32_t width, std::uint32_t height) = 0;
    /// `clips`: where red, green and blue clip, as fractions of white.
    virtual void Config(float ratio, const float* clips, std::int32_t offset, std::int32_t gain, std::int32_t firstPixel) = 0;
    /// Motion compensation.
    virtual void MCConfig(bool on) = 0;

  protected:
    using CObject::CObject;
};
