#pragma once
// The factory calibration of a focus actuator with an absolute position sensor (APS). Lengths are
// micrometres, temperatures °C and currents mA unless a field says otherwise. The numbered
// coefficients of a polynomial are one array.

#include <cstddef>
#include <cstdint>

/// One of the two position sensors of the oldest modules, West or East, in raw words.
struct sApsSensorModel {
    std::int16_t C[6];
    std::int16_t spare12;
    std::int16_t A[5]; ///< A1 to A5
    std::int16_t alpha, chi, beta, d2, lambda, rho, ApsInitialTemp;
    std::int16_t spare38;
};

/// How the lens creeps at one temperature.
struct sApsViscoElastic {
    float Tau1, Tau2, Rho1, Rho2;
    float Temp;
};

struct sApsCalData {
    sApsSensorModel APS_West, APS_East;
    std::int16_t ApsAdcWordW0, b_adc_W, ApsAdcWordW2, ApsAdcWordW3;
    std::int16_t ApsAdcWordE0, b_adc_E, ApsAdcWordE2, ApsAdcWordE3;
    // 15 fraction bits.
    std::int16_t W_ois_inter_c[6], W_B1_emCoupling, W_B2_emCoupling;
    std::int16_t E_ois_inter_c[6], E_B1_emCoupling, E_B2_emCoupling;
    std::int16_t W_ois_inter_macro_c[6], unnamed140[2];
    std::int16_t E_ois_inter_macro_c[6], unnamed156[2];
    std::uint16_t ApsAuxWord0, ApsAuxWord1, ApsAuxWord2, ApsAuxWord3;
    /// The outer loop's controller, the inner loop's, and the one for creep. 23: none.
    std::uint32_t ApsControllerVersion, ApsControllerVersionIL, ApsControllerVersionParvo;
    std::uint16_t apsCurrentBiasReg, afeOffsetReg, afeOffsetRegC, afeGainReg, oisBiasReg;
    std::int8_t microsToB;
    float vcmSensitivity; ///< µm/mA
    std::int16_t coil_res, coil_init_temp, unnamed200[4];
    std::int32_t aps_EFL; ///< mm, 16 fraction bits
    float aps_EFL_Model_T, aps_PFL_T, EFL_Model_Temp_COE;
    std::int16_t aps_W_ADC_PFL, aps_E_ADC_PFL;
    float aps_PFL_temp, ApsAuxFloat, unnamed236[2];
    float PFL_zEstimate;
    std::int16_t AFCalTempMacroInt, AFCalTempInfInt, unnamed252[2];
    float vcmSensitivityHighPrecision, vcmSensitivityInverse;
    std::int16_t unnamed264[9];
    std::int16_t endstop_offset_W, endstop_offset_E, endstop_sensor_temp, endstop_coil_res;
    float w_Bz_emCoupling_p, w_Bz_emCoupling_n, e_Bz_emCoupling_p, e_Bz_emCoupling_n;
    float aps_vcm_c[4], aps_vcm_d_Delta[4];

    std::uint8_t CameraProject, ProjectVersion, CameraBuild, ConfigNumber;
    std::uint8_t apsCalibrationOption, IntegratorPlantCode;
    std::uint8_t ApsSectionFlags; ///< see the constants below
    float AFResFrequency, AFResFrequencyQ, AFResFrequencyHTemp, AFResFrequencyQHTemp;
    float dynamicDistortionFactor_m, dynamicDistortionFactor_b;
    /// The codes that pressed the lens onto its bottom stop; A and B count, as signed words.
    std::uint16_t endStopDriveA, ApsAuxWord5, endStopDriveB, ApsAuxWord7;
    std::int16_t Bottom_endStop_DAC, Top_endStop_DAC;
    float aps_bottomEndStop_zPos, aps_topEndStop_zPos, pAps_B_zPos;
    std::int16_t linear_Bottom_Delta_DAC, linear_Top_Delta_DAC;

    // The model of a single position sensor.
    float APS_Delta_C[6];
    float APS_Delta_A[5]; ///< A1 to A5
    float alpha_Delta, unnamed448, beta_Delta, d2_Delta, unnamed460, rho_Delta;
    float ApsInitialTemp_Delta, unnamed472, coilInitialRes_Delta, coilInitialTemp_Delta, unnamed484;
    float APS_Lin_C[2];
    float ois_inter_c[6], ois_inter_b1, ois_inter_b2, ois_inter_c_M[6]; ///< the wide stabiliser
    float ois_inter_tele_c[6], ois_inter_tele_c_M[6];
    float unnamed600[6];
    float Bz_emCoupling_p_Delta, Bz_emCoupling_n_Delta;
    std::uint16_t ApsCouplingWord0, ApsCouplingWord1;
    float AF_emCoupling_Delta, Cross_AF_emCoupling_C[2];
    float aps_vcm_c_mAum[4]; ///< current from position
    float aps_vcm_c_ummA[4]; ///< position from current
    std::uint16_t ApsReservedWord;
    std::uint32_t ApsReservedLong;
    std::uint16_t linearBottomRaw, linearTopRaw;
    float linearBottomTemp, linearTopTemp;
    std::int32_t linear_zLaser_BottomLin, linear_zLaser_TopLin; ///< 8 fraction bits
    std::int16_t endstop_MI_Delta;
    float endstop_APS_Delta_temp;
    std::uint16_t topEndStopRaw;
    float topEndStopTemp;

    std::uint16_t PFL_raw;
    float EFL_Temp_Delta, PFL_Temp_Delta;
    std::int32_t EFL; ///< mm, 16 fraction bits
    float SingleModulePFL, PFL_chart_distance;
    std::int32_t pflInfinityPosition; ///< 8 fraction bits
    std::int16_t bottomEndStopZDAC, topEndStopZDAC;
    // Where the lens was for each of five charts.
    float AFCalZPos[5];
    float AFCalDistance[5];    ///< mm
    float focusOffsetOverride; ///< mm
    std::int16_t AFCalDAC[5];
    std::uint16_t infdPeak, mcupPeak, infUpPeak;
    float macroLimitDistance; ///< mm
    std::uint16_t vcmStartStepDAC;
    std::uint8_t vcmStartStepValid;
    std::uint16_t vcmEndStepDAC;
    std::uint8_t vcmEndStepValid, vcmEndStepFlag;
    float AFCalTempInf, AFCalTempMacro;
    float AFCalDistanceInf, AFCalDistanceMacro; ///< mm
    float VCMSag_um, VCMSag_um_Stereo;

    float AFResFrequencyQSaddle, AFResFrequencyQSaddleHTemp, AFResFrequencyPhaseSaddle;
    std::int8_t focusGainMultiplier;
    std::uint8_t useCalGain;
    float aps_bottomFullLinearRegionZPos, aps_topFullLinearRegionZPos; ///< times 256
    std::int16_t aps_bottomFullLinearRegionADC, aps_topFullLinearRegionADC;
    std::int16_t aps_bottomFullLinearRegionDAC, aps_topFullLinearRegionDAC;
    std::uint8_t useOffsetFeedback, useBescDirect, ApsViscoElasticEnable;
    sApsViscoElastic ViscoElasticLowTemp, ViscoElasticHighTemp;
    std::uint8_t ApsViscoElasticValid;
    float gainClampLow, gainClampHigh, EFL_Temp_Delta_Offset;
    std::uint8_t ApsOptionByte0;
    std::uint16_t bottomStopRawAlt, ApsDistWord;
    float ApsDistValue;
    std::uint8_t useHybridZFeedback, adaptiveGain;
    float calGain;
    std::uint8_t topStopSide, hwSelfInterComp;

    // With the module facing down.
    float aps_vcm_down_c_mAum[4], aps_vcm_down_c_ummA[4];
    std::int16_t ApsDownWord0, ApsDownWord1;
    float InfDownPeakZPos, MacroUpZPos;
    float aps_down_bottomEndStop_zPos, aps_down_topEndStop_zPos;
    std::uint32_t unnamed1020[4];

    // Bits of ApsSectionFlags.
    static constexpr std::uint8_t noSagFit = 1 << 2, noSensitivitySwap = 1 << 7;
};
static_assert(sizeof(sApsCalData) == 1036);
static_assert(offsetof(sApsCalData, ApsControllerVersion) == 168);
static_assert(offsetof(sApsCalData, aps_EFL) == 208);
static_assert(offsetof(sApsCalData, PFL_zEstimate) == 244);
static_assert(offsetof(sApsCalData, endstop_offset_W) == 282);
static_assert(offsetof(sApsCalData, CameraProject) == 340);
static_assert(offsetof(sApsCalData, APS_Delta_C) == 400);
static_assert(offsetof(sApsCalData, beta_Delta) == 452);
static_assert(offsetof(sApsCalData, ois_inter_c) == 496);
static_assert(offsetof(sApsCalData, Bz_emCoupling_p_Delta) == 624);
static_assert(offsetof(sApsCalData, linearBottomRaw) == 688);
static_assert(offsetof(sApsCalData, EFL) == 736);
static_assert(offsetof(sApsCalData, infdPeak) == 810);
static_assert(offsetof(sApsCalData, AFCalDistanceInf) == 836);
