#pragma once
// Keeps the pictures of a pair's two lenses aligned. Lens 0, "src", is the tele camera's and lens
// 1, "dst", the wide camera's. An int result is 0 for success.

#include "camera/records/distortion.h"
#include "camera/records/geometry.h"
#include "pellum/objects/CObject.h"

#include <array>

struct _sVector3d;
enum eLensPair : std::uint32_t { LENS_PAIR_WIDE_TELE = 0 };

/// How far the stabiliser has moved a lens.
struct sCenterCorrection {
    float x, y;        ///< µm
    float temperature; ///< degrees Celsius
};

class CDistDrv : public CObject {
  public:
    CDistDrv(const char* name, CObject* parent, eLensPair lensPair, bool copyCal);

    virtual void Reset();
    /// `ext` may be null.
    virtual void SetCalibrationData(unsigned lens, const sDistortionCalData* cal,
                                    const sExtBaseCalData* ext);
    virtual void SetSensorSize(unsigned lens, unsigned short width, unsigned short height);
    virtual void SetImageSize(unsigned lens, unsigned short width, unsigned short height);
    virtual void UpdatePrincipalOffsetAndPFLScale(float offsetX, float offsetY, float pflScale,
                                                  unsigned short cfgID);
    /// Each may be null.
    virtual void CenterXYAdjust(const sCenterCorrection* srcOis, const sCenterCorrection* dstOis,
                                const _sVector3d* gravity);
    /// The windows come back in the lenses' parameters.
    virtual void GetCropWindow(sBTRect* dstCrop, sBTRect* srcCrop, int apsDst, int apsSrc,
                               sBTRect* srcFOVInRaw, float focalOverride);

    /// 256 radial offsets, up to `maxRadius` pixels of the sensor, for that image distance.
    virtual int GetGDCMemTable(short* table, unsigned lens, int apsPFL, unsigned* maxRadius,
                               bool useCorrectedCentre);
    /// The same for an object at one metre. A table is new until it is called done.
    virtual int GetStaticGDCMemTable(short* table, unsigned lens, unsigned* maxRadius);
    virtual bool NewStaticGDCTable(unsigned lens);
    virtual void StaticGDCTableDone(unsigned lens);

    virtual int GetDistortionStatic(unsigned lens, sDistStatic* out);
    virtual int GetDistortionParams(unsigned lens, sDistortion* out);

  protected:
    std::array<sDistStatic, 2> static_ = {};
    std::array<sDistortion, 2> params_ = {};
};
