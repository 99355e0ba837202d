#pragma once
// The white of a picture that a flash with two LEDs lights. What the LEDs can give at their ratio
// is an ellipse in CIE xy; the flash's white is taken to be its point next to the ambient white.

#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/matrix.h"
#include "camera/records/devices/strobe.h"
#include "camera/records/white_balance/tables.h"

struct sDualLEDsWhitePointProjectionConfig {
    awb::Matrix rgbToXYZ = {}, xyzToRGB = {};
    /// The factors of 1, 1 / x, x, 1 / y and y, for the two entries of each row that are free.
    float ccmModel[6][5] = {};
    /// Centre, axes, cosine and sine as polynomials of the LEDs' ratio, the highest power first.
    float ellipsePoly[6][6] = {};
    // Each has three nodes.
    awb::Curve luxRatioCurve; ///< the ambient share of the light -> a factor of the flash's weight
    awb::Curve distanceCurve; ///< the squared way to the ellipse -> the base of that weight
    awb::Curve exponentCurve; ///< the ambient share -> its exponent
    awb::Curve ratioCurve;    ///< has no effect
    bool useLuxRange = false; ///< the darker and brighter parts of the scene count, too
    bool blendCCM = false;

    /// Nodes that the entry doesn't bring stay as they are.
    void Load(const sCIspCmdVemraChAWBFlashProjectionConfigSetEntry& entry);
};

namespace awb {

struct FlashWhite {
    Gains mixed;  ///< for the picture
    Gains flash;  ///< for what the flash alone lights
    float weight; ///< of the flash in the mix
};

} // namespace awb

class CDualLEDsWhitePointProjector {
  public:
    CDualLEDsWhitePointProjector();

    /// Fixes the ellipse for the projections that follow. `ratio` is the share of the second LED.
    /// `custom` serves the types 9 to 11, and has to outlive its use. False: no such type of flash.
    [[nodiscard]] bool ParamInit(float weight, float ratio, eFlashLEDType type,
                                 const sPerModuleLEDCalibData& calib,
                                 const sDualLEDsWhitePointProjectionConfig& custom);

    /// Moves `ccm` towards the flash's if the configuration says so.
    awb::FlashWhite WhitePointProject(awb::LuxLevels ambient, awb::LuxLevels scene,
                                      awb::Gains ambientGains, awb::Matrix& ccm) const;

  private:
    awb::Point OntoEllipse(awb::Point xy) const;
    float AmbientShare(awb::LuxLevels ambient, awb::LuxLevels scene) const;
    awb::Matrix FlashCCM(awb::Point xy) const;

    const sDualLEDsWhitePointProjectionConfig* config;
    float wpCenterX = 0, wpCenterY = 0;
    float wpAxisA = 0, wpAxisB = 0; ///< from end to end
    float wpCos = 1, wpSin = 0;
    float ledRatio = 0, flashWeight = 0;
};
