#pragma once
// The block of the focus actuator's position sensor (APS), as far as several revisions share it.

#include "camera/drivers/NVMParser/blocks/build_info.h"
#include "camera/drivers/NVMParser/layout/fields.h"

namespace nvm::aps {

inline constexpr Encoding f16_q8 = f16.times(256);

/// From revision 3 on, and under header revisions 2 and 3.
inline constexpr Row lens[] = {
    {0x02, u8, APS(apsCalibrationOption)}, {0x12, s16, APS(PFL_chart_distance)},
    {0x14, f32, APS(SingleModulePFL)},     {0x18, f16, APS(aps_EFL_Model_T)},
    {0x18, f16, APS(EFL_Temp_Delta)},      {0x1A, u16, APS(PFL_raw)},
    {0x1C, f16, APS(PFL_Temp_Delta)},      {0x1E, f16_q8, APS(pflInfinityPosition)},
};

// Header revision 1. Each revision reads the tables of those before it, too, unless it has moved
// their fields.

inline constexpr Row from_revision_3[] = {
    {0x32, f16, APS(AFResFrequency)},
    {0x3E, f24, APS(APS_Delta_C).first(3)},
    {0x47, f24, APS(APS_Lin_C)},
    {0x6D, f24, APS(beta_Delta)},
    {0x70, f24, APS(alpha_Delta)},
    {0x73, f24, APS(APS_Delta_A).first(2)},
    {0x79, f24, APS(rho_Delta)},
    {0x7C, f16, APS(coilInitialTemp_Delta)},
    {0x7C, f16, APS(ApsInitialTemp_Delta)},
    {0x7E, f16, APS(coilInitialRes_Delta)},
    {0x80, u16, APS(endstop_MI_Delta)},
};
/// Revision 5 lacks these.
inline constexpr Row chart_conditions[] = {
    {0x12, s16, APS(AFCalDistanceInf)},
    {0x18, f16, APS(AFCalTempInf)},
    {0x22, s16, APS(AFCalDistanceMacro)},
    {0x28, f16, APS(AFCalTempMacro)},
};
inline constexpr Row from_revision_5[] = {
    {0x34, f16, APS(AFResFrequencyQ)},        {0x86, u16, APS(linearBottomRaw).run(2)},
    {0x90, f16, APS(endstop_APS_Delta_temp)}, {0x92, f16, APS(linearBottomTemp).run(2)},
    {0x98, u16, APS(Bottom_endStop_DAC)},     {0xA8, f24, APS(Bz_emCoupling_p_Delta).run(2)},
    {0x10C, f24, APS(aps_vcm_c_mAum)},
};
inline constexpr Row from_revision_6[] = {
    {0x03, u8, APS(ApsSectionFlags)},
    {0x18, f16, APS(AFCalTempInfInt)},
    {0x28, f16, APS(AFCalTempMacroInt)},
    {0x67, f16, APS(pAps_B_zPos)},
    {0x8A, u16, APS(topEndStopRaw)},
    {0x96, f16, APS(topEndStopTemp)},
    {0x9A, u16, APS(linear_Bottom_Delta_DAC).run(2)},
    {0x9E, u16, APS(Top_endStop_DAC)},
    {0xA0, f16, APS(aps_bottomEndStop_zPos)},
    {0xA2, f16_q8, APS(linear_zLaser_BottomLin).run(2)},
    {0xA6, f16, APS(aps_topEndStop_zPos)},
};

/// The coil's way from current to position, with a sensitivity before and behind it.
inline constexpr Row coil[] = {
    {0, f24, APS(vcmSensitivityInverse)},
    {3, f24, APS(aps_vcm_c_ummA)},
    {15, f24, APS(vcmSensitivityHighPrecision)},
    {15, f24, APS(vcmSensitivity)},
};
inline constexpr std::size_t coil_place = 0x118;
inline constexpr std::size_t revision_6_length = coil_place + length(coil);

// The analogue front end's registers. Project 26 has another actuator driver, and the short form.
inline constexpr Row registers_full[] = {
    {0x0A, u16be, APS(apsCurrentBiasReg)},
    {0x0E, u16, APS(afeOffsetReg)},
    {0x10, u16, APS(afeGainReg)},
};
inline constexpr Row registers_short[] = {
    {0x0A, u8, APS(apsCurrentBiasReg)},
    {0x0C, u16, APS(afeOffsetReg).run(3)},
};
/// In the stabiliser's block.
inline constexpr Row stabiliser_bias[] = {{2, u16be, APS(oisBiasReg)}};

/// Also clears the reserved words.
void set_identity(const Module& module, sApsCalData& record);
/// The charts' nominal distances where the third chart fills two slots.
void set_chart_distances(sApsCalData& record);
/// Where the charts really stood. A chart may fill two slots, and one isn't in every record.
void set_measured_distances(const sExtSinglePair& pair, sApsCalData& record);
/// For the revisions that store one sensitivity.
void set_sensitivity(float sensitivity, sApsCalData& record);

/// How the stabilisers' positions show in the focus sensor: six coefficients at the neutral focus,
/// six at macro. A block has a set for the module's own stabiliser, and may have the other camera's
/// behind it.
enum class Camera : bool { wide, tele };
inline constexpr std::size_t interaction_set_length = 36;
void read_interaction_set(Bytes set, Camera camera, sApsCalData& record);
/// Two terms, then at `gap` bytes from them both sets, of which `own` comes first.
void read_interaction(Bytes terms, Camera own, sApsCalData& record, std::size_t gap = 12);
inline constexpr std::size_t interaction_place = 0xB8;
/// A wide module whose block of revision 7 has the tele camera's set first.
inline constexpr Module reversed_interaction = {.project = 25, .version = 14, .build = 0x31};

/// Which builds of a revision 6 or 7 keep their coil's values elsewhere, or in the other order.
struct CoilRule {
    bool in_image;
    bool may_be_exchanged;
};
/// All of revision 6 that doesn't depend on the project.
void read_revision_6(Bytes block, Bytes image, const Module& module, CoilRule rule,
                     sApsCalData& record);

} // namespace nvm::aps
