#pragma once
// The block that makes a small map of a frame's hues. The raw-processing driver owns it.

#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPHueMapDrv : public CObject {
  public:
    virtual int Reset() = 0;
    virtual void Enable(bool on) = 0;
    virtual void SetSrcSize(std::uint32_t /*width*/, std::uint32_t /*height*/) {}
    virtual void Config(float, float*, std::int32_t, std::int32_t, std::int32_t) {}
    virtual void MCConfig(bool) {}

  protected:
    CISPHueMapDrv(const char* name, CObject* parent, ImageRegisters registers)
        : CObject(name, parent), registers_(registers) {}

    const ImageRegisters registers_;
};
