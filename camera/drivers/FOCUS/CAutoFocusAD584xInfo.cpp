// What an engineer sees of it.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

#include "pellum/port/port.h"

#include <initializer_list>

namespace {

/// Lines, slowly enough for the log to keep up.
class Report {
  public:
    explicit Report(PellumPrinter print) : print_(print) {}

    void Title(const char* text) const { print_("%s", text), pellum::port::sleep(1); }
    template <typename... Numbers>
    void operator()(const char* label, Numbers... numbers) const {
        print_("  %s:", label);
        (print_(" %f", static_cast<double>(numbers)), ...);
        print_("\n");
        pellum::port::sleep(1);
    }
    template <typename T, std::size_t count>
    void operator()(const char* label, const T (&numbers)[count]) const {
        print_("  %s:", label);
        for (const T number : numbers)
            print_(" %f", static_cast<double>(number));
        print_("\n");
        pellum::port::sleep(1);
    }

  private:
    PellumPrinter print_;
};

} // namespace

int CAutoFocusAD584x::Info() const {
    const PellumPrinter print = Outputter();
    const Report report(print);
    const sApsCalData& aps = model_.Data();
    const float perCode = aps.vcmSensitivity / row_.position.codesPerMilliampere;
    const auto um = [](std::uint32_t z) { return static_cast<float>(static_cast<int>(z)) / 256; };
    COisDevice::Info();

    report("Revision", chipRevision_);
    report("Peaks, infinity down and macro up", aps.infdPeak, aps.mcupPeak);
    report("minHWPos, maxHWPos", minPosition_, maxPosition_);
    report("MAX limits", window_.infinity, window_.macro,
           (window_.macro - window_.infinity) * perCode);
    report("Limits for gravity", window_.gravityInfinity, window_.gravityMacro,
           (window_.gravityMacro - window_.gravityInfinity) * perCode);
    report("bEnableFocusDACLimiting", bEnableFocusDACLimiting_);
    report("Gravity", currentGravityZ_, gravityReceived_);
    report("Focus enabled, fixed DAC", focusEnabled_, fixedDac_);
    report("Last code, requested DAC", lastCode_, requestedDac_);
    report("ARC register, mode, on", arcRegister_, arcMode_, arcEnabled_);
    report("PWM modes, stabiliser and focus", oisPwmMode_, afPwmMode_);
    report("Sensor supplies, stabiliser and focus", oisBiasOn_, apsBiasOn_);

    print("%s::Ois Calibration Data: \n", row_.driver);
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
    report("Cal fudge factor", oisData_.calFudgeFactor);
    report("Focus Actuator ID", oisData_.focusActuatorID);
    report("Drive codes", drives_.x, drives_.y);

    print("%s::APS Calibration Data: \n", row_.driver);
    report("Camera Module, Ver, Build, Config", aps.CameraProject, aps.ProjectVersion,
           aps.CameraBuild, aps.ConfigNumber);
    report("vcmSensitivity", aps.vcmSensitivity);
    report("VCM higher precision", aps.vcmSensitivityHighPrecision);
    report("VCM sensitivity (mA/um)", aps.vcmSensitivityInverse);
    report("AF res frequency", aps.AFResFrequency);
    report("End stops, DAC", aps.Bottom_endStop_DAC, aps.Top_endStop_DAC);
    report("End stops, zPos", aps.aps_bottomEndStop_zPos, aps.aps_topEndStop_zPos);
    report("pAps_B_zPos", aps.pAps_B_zPos);
    report("APS_Delta_C", aps.APS_Delta_C);
    report("APS_Delta_A", aps.APS_Delta_A);
    report("alpha, beta, rho Delta", aps.alpha_Delta, aps.beta_Delta, aps.rho_Delta);
    report("ApsInitialTemp_Delta", aps.ApsInitialTemp_Delta);
    report("coilInitialRes_Delta, coil_init_temp", aps.coilInitialRes_Delta,
           aps.coilInitialTemp_Delta);
    report("APS_Lin_C", aps.APS_Lin_C);
    report("ois_inter_c", aps.ois_inter_c);
    report("ois_inter_c_M", aps.ois_inter_c_M);
    report("ois_inter_tele_c", aps.ois_inter_tele_c);
    report("ois_inter_tele_c_M", aps.ois_inter_tele_c_M);
    report("ois_inter_b", aps.ois_inter_b1, aps.ois_inter_b2);
    report("Bz_emCoupling_Delta, p and n", aps.Bz_emCoupling_p_Delta, aps.Bz_emCoupling_n_Delta);
    report("Cross_AF_emCoupling_C", aps.Cross_AF_emCoupling_C);
    report("aps_vcm_c_mAum", aps.aps_vcm_c_mAum);
    report("aps_vcm_c_ummA", aps.aps_vcm_c_ummA);
    report("EFL", aps.EFL / 65536.0);
    report("EFL Temperature Coefficient", eflTemperatureCoe_);
    report("VCM sag in um, and stereo", aps.VCMSag_um, aps.VCMSag_um_Stereo);
    report("dual height N and M", um(apsControl.dualHeightN), um(apsControl.dualHeightM));
    report("neutral pos", um(neutralPosition_));
    report("gravity sag", um(gravitySag_));
    report("Bottom endstop", um(apsControl.bottomEndstop));
    report("linearTop, linearBottom", um(linearTop_), um(linearBottom_));
    report("linearGCOLTop, linearGCOLBottom", um(linearGCOLTop_), um(linearGCOLBottom_));
    report("focusOffset", um(optics_.offset()));
    report("z_offset", um(z_offset_));
    report("PFL_Correction from sys", um(optics_.correction()));
    report("endstop offset, sysCfg offset", apsControl.endstopOffset, sysCfgOffset_);
    report("Offset estimate from OE, from BESC", apsControl.offsetEstimate, offsetEstimateBESC_);
    report("Offset estimate used", apsControl.useOffsetEstimate);

    report.Title(" ************ Endstop Clamp ************ \n");
    report("Top End-Stop", um(clamp_.Top()));
    report("Bottom End-Stop", um(clamp_.Bottom()));
    return 0;
}
