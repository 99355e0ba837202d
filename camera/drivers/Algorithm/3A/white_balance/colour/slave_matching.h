#pragma once
// Two cameras side by side have to show the same colours, so the slave doesn't estimate its white:
// a linear model derives its gains from the master's.

#include "camera/drivers/Algorithm/3A/white_balance/colour/calibration.h"
#include "camera/records/devices/strobe.h"

namespace awb {

/// The model, for one kind of slave camera.
class SlaveModel {
  public:
    using Entry = sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry;
    static constexpr u32 setFileMask = 0xfffff;

    /// A set file that the model doesn't list gets the corrections of its first camera.
    SlaveModel(const Entry& model, u32 setFile);

    std::size_t index() const { return index_; }
    Gains correction() const;

    FixedGains calculateSlaveCameraWBGain(const FixedGains& master) const;
    /// The slave's gains under the lamp that gives the master these ratios, neither of them 0.
    FixedGains slave_gains_for(CalibrationPair masterRatios) const;
    /// The colours of the flash's LEDs as the master would have measured them.
    sPerModuleLEDCalibData calculateSTRBkeyForTeleCamera(sPerModuleLEDCalibData slave) const;

  private:
    const Entry& model_;
    std::size_t index_ = 0;
};

/// The gains that make grey of these ratios to green, neither of them 0.
constexpr FixedGains gains_of_ratios(CalibrationPair ratios) {
    return {(1u << 26) / ratios.red, unityGain, (1u << 26) / ratios.blue};
}

/// What takes the gains that the model predicts to those that a slave module needs, from the ideal
/// ratios of both kinds of camera and the gains against that module's bias.
sCSensorCalGain slave_calibration_by_ideals(const SlaveModel& model,
                                            const sCIspColorCalRatios& masterIdeal,
                                            const sCIspColorCalRatios& slaveIdeal,
                                            const sCSensorCalGain& slaveGains);

/// The same from the module's own ratios; from its bias where they are missing or far off.
sCSensorCalGain slave_calibration_by_module(const SlaveModel& model,
                                            const sCIspColorCalRatios& masterIdeal,
                                            const SensorConfigAWBParams& slave);

} // namespace awb
