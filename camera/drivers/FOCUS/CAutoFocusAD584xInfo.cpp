/*
 * Prints the focus driver's state and calibration for diagnosis. The base's report comes first,
 * then the registers, the calibration record as the model holds it, the working values derived
 * from it, and the end-stop clamp. Fixed-point values are scaled on the way out: heights by 256,
 * the focal length by 65536. Nothing is read from the chip or changed, so the figures are as
 * recent as the last calibration, move or reading.
 */
#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"
#include "camera/drivers/FOCUS/report.h"

int CAutoFocusAD584x::Info() const {
    const PellumPrinter print = Outputter();
    const focus::Report report(print);
    const sApsCalData& aps = model_.Data();
    // Goes through a signed int so that negative heights survive: 0xFFFFFF00 is -256 and prints as
    // -1.
    const auto um = [](std::uint32_t z) { return static_cast<float>(static_cast<int>(z)) / 256; };
    CAutoFocusStabilised::Info();
    // The peaks as calibrated, before the division by Step() that makes peakInfDown_ and
    // peakMacroUp_.
    report("Peaks, infinity down and macro up", aps.infdPeak, aps.mcupPeak);
    report("ARC register, mode, on", arcRegister_, arcMode_, arcEnabled_);
    report("Sensor supplies, stabiliser and focus", oisBiasOn_, apsBiasOn_);

    print("%s::APS Calibration Data: \n", chip_.driver);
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
    // The second of these coefficients is the one that turns offsets in counts into heights.
    report("APS_Lin_C", aps.APS_Lin_C);
    report("ois_inter_c", aps.ois_inter_c);
    report("ois_inter_c_M", aps.ois_inter_c_M);
    report("ois_inter_tele_c", aps.ois_inter_tele_c);
    report("ois_inter_tele_c_M", aps.ois_inter_tele_c_M);
    report("ois_inter_b", aps.ois_inter_b1, aps.ois_inter_b2);
    report("Bz_emCoupling_Delta, p and n", aps.Bz_emCoupling_p_Delta, aps.Bz_emCoupling_n_Delta);
    report("Cross_AF_emCoupling_C", aps.Cross_AF_emCoupling_C);
    report("DDF gain, offset", aps.dynamicDistortionFactor_m, aps.dynamicDistortionFactor_b);
    // Shown as signed sixteen-bit readings, so 0xFFF0 prints as -16.
    report("linear raw, bottom and top", static_cast<std::int16_t>(aps.linearBottomRaw),
           static_cast<std::int16_t>(aps.linearTopRaw));
    report("linear zLaser, bottom and top", aps.linear_zLaser_BottomLin / 256.0,
           aps.linear_zLaser_TopLin / 256.0);
    report("linear Delta DAC, bottom and top", aps.linear_Bottom_Delta_DAC,
           aps.linear_Top_Delta_DAC);
    report("useHybridZFeedback", aps.useHybridZFeedback);
    report("aps_vcm_c_mAum", aps.aps_vcm_c_mAum);
    report("aps_vcm_c_ummA", aps.aps_vcm_c_ummA);
    // 16.16 fixed point: 4 << 16, which UseNominalEFL sets, prints as 4.
    report("EFL", aps.EFL / 65536.0);
    // The value in use, which SetEFLTemperatureCoe may have changed since calibration.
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
    // These offsets, and the estimates after them, are in sensor counts, so they aren't scaled as
    // heights.
    report("endstop offset, sysCfg offset", apsControl.endstopOffset, sysCfgOffset_);
    report("Offset estimate from OE, from BESC", apsControl.offsetEstimate, offsetEstimateBESC_);
    report("Offset estimate used", apsControl.useOffsetEstimate);

    report.Title(" ************ Endstop Clamp ************ \n");
    // The clamp's own limits, which it holds apart from the calibrated bottom stop printed above.
    report("Top End-Stop", um(clamp_.Top()));
    report("Bottom End-Stop", um(clamp_.Bottom()));
    return 0;
}
