#pragma once
// The distortion of an IMX303's or IMX313's lens, and where the tele camera stands beside the wide
// one. Builds before 0x40 have them in the layout C3, the next in C4, later ones not at all.

#include "camera/drivers/SENSOR/family/legacy_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "pellum/types.h"

namespace imx303 {

inline constexpr std::uint8_t GE = 13, GF = 14; ///< the projects: wide and tele

/// A module's memory, and what its first bytes say of it.
struct Module {
    explicit Module(imx::Nvm image) : nvm(image) {}

    /// Version 10 counts its builds apart, and has all in its first form.
    bool from(std::uint8_t firstBuild) const { return build >= firstBuild && version != 10; }
    /// A wide camera without a tele camera beside it.
    bool is_single() const {
        return project == GE && (version == 10 || version == 12 || version == 22);
    }
    float focal_length() const {
        return project == GF ? imx::tele_focal_length : imx::wide_focal_length;
    }

    imx::Nvm nvm;
    std::uint8_t project = nvm[1], version = nvm[2], plant = nvm[3] >> 3, build = nvm[4];
};

/// Takes a raw reading of the sensor's thermometer.
constexpr double celsius(double reading) { return reading * 0.4111 - 9.7984; }

void DistortionCalDataLoadFromNVM(const Module& module, sDistortionCalData& record);
void GFExtBaseCalDataLoadFromNVM(const Module& module, sExtBaseCalData& record);
void ShowDistortionData(PellumPrinter print, const Module& module,
                        const sDistortionCalData& record);
void ShowExtBaseData(PellumPrinter print, const sExtBaseCalData& record);

} // namespace imx303
