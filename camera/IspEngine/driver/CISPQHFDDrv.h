/*
 * Answers the calls of a face-detection set-up without keeping state, so their order makes no
 * difference here. A derived driver overrides what its hardware has, and falls back to these
 * answers for the rest. Queries return constants that don't depend on the arguments.
 */
#pragma once
// The face detector. The defaults are those of a generation that has none: its maps have a token
// size, and settings are ignored.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/records/geometry.h"

class CIspFDRegConfig;

// With a fixed underlying type, any 32-bit value can be cast to this although it names none.
enum eFDInputStreamingMode : std::uint32_t {};
enum eFDInputFormat : std::uint32_t {};

class CISPQHFDDrv : public CISPDriver {
  public:
    using CISPDriver::CISPDriver;

    int Reset() override { return 0; }
    virtual void SetReadRegConfig(CIspFDRegConfig*) {}

    // --- the input picture ---
    virtual void SetInputStreamingMode(eFDInputStreamingMode) {}
    virtual void SetInputPictureFormat(eFDInputFormat) {}
    virtual void SetInputPictureStride(std::uint16_t, std::uint16_t, std::uint16_t) {}
    virtual void SetInputPictureSize(std::uint16_t, std::uint16_t, const sBTRect*) {}
    virtual void ConfigInputPictureSize() {}
    virtual void SetUVAlignment(std::uint8_t, std::uint8_t, std::uint16_t) {}

    // --- the maps that pre-processing makes of it; the last four arguments get their geometry ---
    virtual void SetPREOutputSize(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t,
                                  std::uint16_t* a, std::uint16_t* b, std::uint16_t* c,
                                  std::uint16_t* d) {
        *a = *b = *c = *d = tokenSize;
    }
    virtual void ConfigPREOutputSize() {}
    virtual std::uint32_t GetPREMapSize() { return tokenSize; }
    // Leaves the rectangle as it was; the last four pointers are written without a test for null.
    virtual void GetActualMapSize(std::uint16_t, std::uint16_t, sBTRect*, std::uint16_t,
                                  std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t* a,
                                  std::uint16_t* b, std::uint16_t* c, std::uint16_t* d) {
        *a = *b = *c = *d = tokenSize;
    }
    virtual void PREBlockEnable(bool) {}
    virtual void PREMapEnable(bool, bool, bool) {}
    virtual void SetCoefK(std::uint8_t) {}
    // Writes through none of its pointers, so the caller's variables keep what they held.
    virtual void ComputePREMapsInfo(std::uint32_t*, std::uint32_t*, std::uint16_t*, bool*) {}
    virtual std::uint32_t GetFVAR() { return 0; }
    virtual void PREInit(const void*) {}
    virtual std::uint32_t GetTMEMapSize() { return tokenSize; }
    virtual void ConfigPREAXIGenCache(std::uint8_t) {}

  private:
    // Serves as each dimension and as the whole map size: a size query gives 64, not 64 * 64 =
    // 4096.
    static constexpr std::uint16_t tokenSize = 64;
};
