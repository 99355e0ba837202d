#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"
#include "camera/drivers/FOCUS/report.h"

int CAutoFocusStabilised::Info() const {
    const PellumPrinter print = Outputter();
    const focus::Report report(print);
    const float perCode = vcmSensitivity_um_per_mA_ * afDriverSensitivity_mA_per_hwdac_;
    COisDevice::Info();

    report("Revision", chipRevision_);
    report("minHWPos, maxHWPos", minPosition_, maxPosition_);
    report("MAX limits", window_.infinity, window_.macro,
           (window_.macro - window_.infinity) * perCode);
    report("Limits for gravity", window_.gravityInfinity, window_.gravityMacro,
           (window_.gravityMacro - window_.gravityInfinity) * perCode);
    report("bEnableFocusDACLimiting", bEnableFocusDACLimiting_);
    report("Gravity", currentGravityZ_, gravityReceived_);
    report("Gravity's override, on", gravityZOverrideValue_, gravityZOverride_);
    report("Focus enabled, fixed DAC", focusEnabled_, fixedDac_);
    report("Last code, requested DAC", lastCode_, requestedDac_);
    if (!chip_.stabilises) return 0;
    report("PWM modes, stabiliser and focus", oisPwmMode_, afPwmMode_);

    print("%s::Ois Calibration Data: \n", chip_.driver);
    report("Using new calculation", (oisData_.flags & OIS_CAL_NEW_CALCULATION) != 0);
    report("hToMicrons", oisData_.hToMicrons);
    report("emCoupling", oisData_.emCoupling);
    report("neutralHallPosition", oisData_.neutralHallPosition);
    report("micronsToB", oisData_.micronsToB);
    report("radiansFromXtoH", oisData_.radiansFromXtoH);
    report("radiansFromXtoB", oisData_.radiansFromXtoB);
    report("hardStop", oisData_.hardStop);
    report("hallOffsetTrim", oisData_.hallOffsetTrim);
    report("gld_BzH_emCoupling_n", oisData_.gld_BzH_emCoupling_n);
    report("gld_BzH_emCoupling_p", oisData_.gld_BzH_emCoupling_p);
    report.Title(oisData_.autofocusDampingGel != 0 ? "  Damping gel:    PRESENT\n"
                                                   : "  Damping gel:NOT PRESENT\n");
    report("gld_H0_quad_y", oisData_.gld_H0_quad_y);
    report("gld_H1_quad_x", oisData_.gld_H1_quad_x);
    report("gld_B1_quad_y", oisData_.gld_B1_quad_y);
    report("gld_B2_quad_x", oisData_.gld_B2_quad_x);
    report("galdrinDampingGel", oisData_.galdrinDampingGel);
    report("vcmSensitivity, vcmStartStepDAC, valid", oisData_.vcmSensitivity,
           oisData_.vcmStartStepDAC, oisData_.vcmStartStepValid);
    report("Cal fudge factor", oisData_.calFudgeFactor);
    report("Focus Actuator ID", oisData_.focusActuatorID);
    report("Stops, µm times 256", stops_[0], stops_[1], stops_[2], stops_[3]);
    report("GaldrinVideo stops", videoStops_[0], videoStops_[1], videoStops_[2], videoStops_[3]);
    report("galdrin drive limit in DAC counts", driveBudget_);
    report("Drive codes", drives_.x, drives_.y);
    return 0;
}
