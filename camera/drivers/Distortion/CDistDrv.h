#pragma once
// Keeps the pictures of a pair's two lenses aligned. Lens 0, "src", is the tele camera's and lens
// 1, "dst", the wide camera's. An int result is 0 for success.
//
// The capture filter's task calls it, and for the tables algorithm control's. Without the
// calibration of both modules nothing is corrected.

#include "camera/drivers/Distortion/lens_model.h"
#include "camera/drivers/Distortion/pair_geometry.h"
#include "camera/records/lens/distortion.h"
#include "pellum/objects/CObject.h"

#include <array>
#include <atomic>

struct _sVector3d;

/// LENS_PAIR_PROJECTED: the windows are matched through both lenses' distortion. No board has
/// such a pair yet.
enum eLensPair : std::uint32_t { LENS_PAIR_WIDE_TELE = 0, LENS_PAIR_PROJECTED = 1 };

/// How far the stabiliser has moved a lens.
struct sCenterCorrection {
    float x, y;        ///< µm
    float temperature; ///< degrees Celsius
};

class CDistDrv : public CObject {
  public:
    CDistDrv(const char* name, CObject* parent, eLensPair lensPair);

    virtual void Reset();
    /// The first calibration of each lens counts. `ext` may be null.
    virtual void SetCalibrationData(unsigned lens, const sDistortionCalData* cal,
                                    const sExtBaseCalData* ext);
    /// What the sensor sends. `binned`: two pixels of its array become one.
    virtual void SetSensorSize(unsigned lens, unsigned short width, unsigned short height,
                               bool binned = false);
    /// `shown`: the size of what the image shows, in the sensor's pixels; 0: all. Where lines are
    /// halved the image has another shape.
    virtual void SetImageSize(unsigned lens, unsigned short width, unsigned short height,
                              sRectSize shown = {});
    virtual void UpdatePrincipalOffsetAndPFLScale(float offsetX, float offsetY, float pflScale,
                                                  unsigned short cfgID);
    /// Each may be null. Without `gravity` it is the motion service's.
    virtual void CenterXYAdjust(const sCenterCorrection* srcOis, const sCenterCorrection* dstOis,
                                const _sVector3d* gravity);
    /// The windows come back in the lenses' parameters, too. `apsDst` and `apsSrc` are the image
    /// distances in µm with 8 fraction bits; 0: as for an object at one metre. The last two are for
    /// zoom, and for a projection with another focal length in mm; both may be 0.
    virtual void GetCropWindow(sBTRect* dstCrop, sBTRect* srcCrop, int apsDst, int apsSrc,
                               sBTRect* srcFOVInRaw, float focalOverride);
    /// A window for debugging: x and y, width and height, each in halves of a word. All ones leave
    /// a word as it was; no size switches it off.
    void DbgFixedCropWindow(unsigned xy, unsigned wh);

    /// 256 radial offsets, up to `maxRadius` pixels of the sensor, for that image distance.
    virtual int GetGDCMemTable(short* table, unsigned lens, int apsPFL, unsigned* maxRadius,
                               bool useCorrectedCentre);
    /// The same for an object at one metre. A table is new until it is called done.
    virtual int GetStaticGDCMemTable(short* table, unsigned lens, unsigned* maxRadius);
    virtual bool NewStaticGDCTable(unsigned lens);
    virtual void StaticGDCTableDone(unsigned lens);

    virtual int GetDistortionStatic(unsigned lens, sDistStatic* out);
    virtual int GetDistortionParams(unsigned lens, sDistortion* out);

    std::uint64_t SpecialFn(std::uint64_t p1, std::uint64_t p2, std::uint64_t p3,
                            std::uint64_t p4) override;

  protected:
    std::array<sDistStatic, 2> static_ = {};
    std::array<sDistortion, 2> params_ = {};

  private:
    enum : unsigned { SRC, DST, LENSES };
    struct Lens {
        std::optional<LensModel> model;
        sRectSize sensor = {}, image = {}, shown = {};
        float pixSizeMM = 0; ///< of the array
        float binning = 1;   ///< pixels of the array in a row that make one of the sensor's picture
        std::int32_t apsPFL = 0;
        unsigned maxRadius = 0; ///< of the table; 0: there is none
        std::array<std::int16_t, gdc_entries> table = {};
        std::atomic<bool> tableIsNew = false;
    };
    struct Windows {
        sRectSize dst, src;
    };

    // --- calibration ---
    void ExtrinsicsTake(unsigned lens, const sExtBaseCalData& ext);
    void DistortionTake(unsigned lens, const sDistortionCalData& cal);
    void CentresFind(unsigned lens);
    void UpdateOutputSize(float aspect);
    Windows BoardWindows(bool wide) const;
    bool IsReady() const;
    bool IsLens(unsigned lens, const char* operation) const;

    // --- centres and windows ---
    void CentreCorrect(unsigned lens, const sCenterCorrection* ois, const _sVector3d* gravity);
    CameraView ViewOf(unsigned lens) const;
    void CalcDstROINew2(sBTRect& dstCrop, sBTRect& srcCrop);
    PixelPoint ApplyHomgraphyBetweenCams(PixelPoint at, float distance, float focalOverride) const;
    sBTRect AdjustCropForZoom(PixelPoint centre, const sBTRect& srcFOVInRaw) const;

    const eLensPair lensPair;
    std::array<Lens, LENSES> lenses_;
    std::uint32_t extrinsicVersion = 0; ///< 0: there are none
    PairPose pose_ = {};
    bool calibratedAlongAxis = false; ///< gravity lay along the lens
    float gdcStep = 16;               ///< pixels of the image
    Windows windows = {};
    bool bCropWinDeNoise = true; ///< the window doesn't follow each pixel up and down
    float lastCropY = 0;
    sBTRect debugCrop = {};
};
