// The block of the focus actuator's position sensor, which has had many layouts.

#include "chip/devices/calibration/blocks.h"

namespace chip::calibration {

namespace {

// The factor leads from the stored number to the field's value, so writing divides by it: 1.5 as
// s8_8 is stored as 384, and a position of 512 as f16_times_256 is stored as 2.
constexpr Code s8_8 = scaled(i16, 1.0 / 256), f16_times_256 = scaled(f16, 256);

// The answer picks the tele offsets of the first generation and, in most later layouts, the camera
// whose interaction set comes first. Project 26 is tele; project 25 is not.
bool is_tele_module(const Identity& identity) {
    return is_among(identity.project, {24, 26, 36, 54});
}

/// How one camera's stabiliser shows in the sensor: at the neutral focus, then at macro.
void write_interaction(const Sheet& set, sApsCalData& it, bool tele) {
    // The two arrays together take 36 bytes as f24, the distance at which write_both_interactions
    // starts the second set.
    if (tele)
        set.put(0, f24, it.ois_inter_tele_c, it.ois_inter_tele_c_M);
    else
        set.put(0, f24, it.ois_inter_c, it.ois_inter_c_M);
}

// The second set takes the opposite camera, so both cameras' fields are written whatever the flag
// says; it only swaps the order. With false, the wide set is at 0 and the tele set at 36.
void write_both_interactions(const Sheet& sets, sApsCalData& it, bool tele_first) {
    write_interaction(sets, it, tele_first);
    write_interaction(sets.from(36), it, !tele_first);
}

void write_sensitivity(const Sheet& at, sApsCalData& it) {
    at.put(0, f24, it.vcmSensitivity);
    // Both fields stand for the same three bytes, hence also and not a second put at a new offset.
    at.also(0, f24, it.vcmSensitivityHighPrecision);
}

/// For the layouts that don't store its inverse.
void write_lone_sensitivity(const Sheet& at, sApsCalData& it) {
    write_sensitivity(at, it);
    // Taken after the write, which may have rounded or made up the sensitivity. Computed earlier,
    // the inverse would belong to a number the image doesn't hold.
    it.vcmSensitivityInverse = 1 / it.vcmSensitivity;
}

void write_first_generation(const Sheet& block, sApsCalData& it, bool tele) {
    // Tele modules keep APS_Lin_C in the six bytes at 0x38, which pushes most of what follows six
    // bytes back. Wide ones keep it at 0x102, behind the rest, so their offsets are mostly six
    // lower.
    const auto at = [tele](std::size_t in_tele, std::size_t in_wide) {
        return tele ? in_tele : in_wide;
    };
    block.put(0x0C, u8, it.apsCalibrationOption);
    block.put(0x0E, u16be, it.apsCurrentBiasReg);
    if (tele) block.put(0x10, u16, it.afeOffsetRegC);
    block.put(0x12, u16, it.afeOffsetReg);
    block.put(0x14, u16be, it.afeGainReg);
    block.put(0x16, i16, it.AFResFrequency);
    block.put(0x1A, u16, it.PFL_raw);
    block.put(0x21, s8_8, it.EFL_Temp_Delta);
    block.also(0x21, i16, it.aps_EFL_Model_T);
    block.put(0x2C, f24, some(it.APS_Delta_C, 3));
    block.put(at(0x38, 0x102), f24, it.APS_Lin_C);
    block.put(at(0x3E, 0x38), s8_8, it.coilInitialRes_Delta, it.ApsInitialTemp_Delta);
    // In the wide layout 0x3A already holds ApsInitialTemp_Delta, the second value put from 0x38,
    // and the coil's temperature shares it. In the tele layout 0x3A is part of APS_Lin_C, so the
    // coil's temperature is left alone.
    if (!tele) block.also(0x3A, s8_8, it.coilInitialTemp_Delta);
    block.put(at(0x5A, 0x54), f24, it.alpha_Delta, it.beta_Delta, some(it.APS_Delta_A, 2),
              it.rho_Delta);
    // This offset doesn't move with the camera. In the tele layout it follows rho_Delta directly,
    // as 0x5A + 5 * 3 = 0x69; in the wide one six bytes lie between.
    block.put(0x69, f24, it.Cross_AF_emCoupling_C);
    block.put(at(0x75, 0x6F), u16, it.linearBottomRaw, it.linearTopRaw);
    // The end stop's reading begins at the same bytes as linearBottomRaw here; the later layouts
    // give each its own place.
    block.also(at(0x75, 0x6F), u16, it.endstop_MI_Delta);
    block.put(at(0x7B, 0x75), u16, it.endstop_coil_res);
    block.put(at(0x7D, 0x77), s8_8, it.endstop_APS_Delta_temp);
    block.put(at(0x81, 0x7B), f24, it.linearBottomTemp, it.linearTopTemp);
    block.put(at(0x99, 0x93), f24, it.Bz_emCoupling_p_Delta, it.Bz_emCoupling_n_Delta,
              it.ois_inter_b1, it.ois_inter_b2);
    // The wide set comes first here for both kinds of module, so the flag is a plain false.
    write_both_interactions(block.from(at(0xA5, 0x9F)), it, false);
    block.put(at(0xED, 0xE7), f24, it.aps_vcm_c_mAum);
    write_lone_sensitivity(block.from(at(0xF9, 0xF3)), it);
    block.put(at(0xFC, 0xF6), u16, it.Bottom_endStop_DAC);
}

/// What all layouts but the first begin with.
void write_head(const Sheet& block, sApsCalData& it, bool short_registers) {
    block.put(0x02, u8, it.apsCalibrationOption);
    // Both forms end at 0x12, so what follows has the same offsets in either. The short one saves
    // a byte on the bias and fits three u16 from 0x0C; the long one has room for two from 0x0E and
    // leaves afeOffsetRegC unwritten.
    block.put(0x0A, short_registers ? u8 : u16be, it.apsCurrentBiasReg);
    if (short_registers)
        block.put(0x0C, u16, it.afeOffsetReg, it.afeOffsetRegC, it.afeGainReg);
    else
        block.put(0x0E, u16, it.afeOffsetReg, it.afeGainReg);
    block.put(0x12, i16, it.PFL_chart_distance);
    block.also(0x12, i16, it.AFCalDistanceInf);
    block.put(0x14, f32, it.SingleModulePFL);
    block.put(0x18, f16, it.EFL_Temp_Delta);
    block.also(0x18, f16, it.aps_EFL_Model_T);
    block.put(0x1A, u16, it.PFL_raw);
    block.put(0x1C, f16, it.PFL_Temp_Delta);
    block.put(0x1E, f16_times_256, it.pflInfinityPosition);
}

// Call it after write_head, whose put fills the bytes at 0x18 that are shared here. The offset of
// the macro temperature differs by series, and `whole` ties the Int fields to the same two places.
void write_chart_temperatures(const Sheet& block, std::size_t macro, sApsCalData& it, bool whole) {
    block.also(0x18, f16, it.AFCalTempInf);
    block.put(macro, f16, it.AFCalTempMacro);
    if (!whole) return;
    block.also(0x18, f16, it.AFCalTempInfInt);
    block.also(macro, f16, it.AFCalTempMacroInt);
}

// Five f24 take 15 bytes and the shared temperature two, 17 in all; callers place the next field
// by that, as in 0x6D + 17 = 0x7E. Beta stands before alpha, the reverse of the first generation.
void write_model(const Sheet& from, sApsCalData& it) {
    from.put(0, f24, it.beta_Delta, it.alpha_Delta, some(it.APS_Delta_A, 2), it.rho_Delta);
    from.put(15, f16, it.ApsInitialTemp_Delta);
    from.also(15, f16, it.coilInitialTemp_Delta);
}

/// From the first reading at an end stop to the coupling of the coil's field.
void write_end_stops(const Sheet& from, sApsCalData& it) {
    from.put(0, u16, it.endstop_MI_Delta);
    from.put(6, u16, it.linearBottomRaw, it.linearTopRaw, it.topEndStopRaw);
    from.put(16, f16, it.endstop_APS_Delta_temp, it.linearBottomTemp, it.linearTopTemp,
             it.topEndStopTemp);
    from.put(24, u16, it.Bottom_endStop_DAC, it.linear_Bottom_Delta_DAC, it.linear_Top_Delta_DAC,
             it.Top_endStop_DAC);
    from.put(32, f16, it.aps_bottomEndStop_zPos);
    // These two are stored divided by 256, while the end stop positions on either side are plain
    // f16.
    from.put(34, f16_times_256, it.linear_zLaser_BottomLin, it.linear_zLaser_TopLin);
    from.put(38, f16, it.aps_topEndStop_zPos);
    // The last six bytes bring the group to 46, and the coupling words follow at once: 0x80 + 46 =
    // 0xAE in the first series, 122 + 46 = 168 in the second.
    from.put(40, f24, it.Bz_emCoupling_p_Delta, it.Bz_emCoupling_n_Delta);
}

// The group takes 30 bytes either way. `exchanged` only swaps the places of the sensitivity and
// its inverse, 12 and 27; the two coefficient arrays stay put.
void write_coil(const Sheet& from, sApsCalData& it, bool exchanged = false) {
    from.put(0, f24, it.aps_vcm_c_mAum);
    from.put(exchanged ? 27 : 12, f24, it.vcmSensitivityInverse);
    from.put(15, f24, it.aps_vcm_c_ummA);
    write_sensitivity(from.from(exchanged ? 12 : 27), it);
}

/// Behind the coil's values stand so many of: the linear region, the saddle, the creep.
void write_appendices(const Sheet& from, sApsCalData& it, unsigned count) {
    // The length grows with the count: 12 bytes for one, 16 for two, 58 for three. Each larger
    // count includes the smaller ones, so the offsets never move.
    from.put(0, u16, it.aps_topFullLinearRegionDAC, it.aps_bottomFullLinearRegionDAC,
             it.aps_topFullLinearRegionADC, it.aps_bottomFullLinearRegionADC);
    from.put(8, f16_times_256, it.aps_topFullLinearRegionZPos, it.aps_bottomFullLinearRegionZPos);
    if (count >= 2) from.put(12, f16, it.AFResFrequencyQSaddle, it.AFResFrequencyPhaseSaddle);
    if (count < 3) return;
    // One creep record takes four f32 and an f16, 18 bytes, so the low one starts at 16, the high
    // one at 34, and the loop ends at 52, where the next values stand.
    for (std::size_t at = 16; auto* creep : {&it.ViscoElasticLowTemp, &it.ViscoElasticHighTemp}) {
        from.put(at, f32, creep->Tau1, creep->Tau2, creep->Rho1, creep->Rho2);
        from.put(at + 16, f16, creep->Temp);
        at += 18;
    }
    from.put(52, f16, it.AFResFrequencyHTemp, it.AFResFrequencyQHTemp,
             it.AFResFrequencyQSaddleHTemp);
}

void write_revisions_3_and_4(const Sheet& block, sApsCalData& it, bool tele) {
    write_chart_temperatures(block, 0x28, it, false);
    block.put(0x80, u16, it.endstop_MI_Delta, it.linearBottomRaw, it.linearTopRaw);
    block.put(0x88, f16, it.endstop_APS_Delta_temp, it.linearBottomTemp, it.linearTopTemp);
    block.put(0x90, u16, it.Bottom_endStop_DAC);
    block.put(0x98, f24, it.Bz_emCoupling_p_Delta, it.Bz_emCoupling_n_Delta, it.ois_inter_b1,
              it.ois_inter_b2, it.Cross_AF_emCoupling_C);
    // A module's own camera comes first here, unlike in the first generation. The two sets fill 72
    // bytes, from 0xAA up to 0xF2.
    write_both_interactions(block.from(0xAA), it, tele);
    block.put(0xF2, f24, it.aps_vcm_c_mAum);
    write_lone_sensitivity(block.from(0xFE), it);
}

void write_revision_5(const Sheet& block, sApsCalData& it) {
    block.put(0x80, u16, it.endstop_MI_Delta);
    block.put(0x86, u16, it.linearBottomRaw, it.linearTopRaw);
    block.put(0x90, f16, it.endstop_APS_Delta_temp, it.linearBottomTemp, it.linearTopTemp);
    block.put(0x98, u16, it.Bottom_endStop_DAC);
    // Whole multiples of 256, where later revisions use f16 in the same unit: a position of 1000
    // becomes 4 and reads back as 1024.
    block.put(0xA2, scaled(i16, 256), it.linear_zLaser_BottomLin, it.linear_zLaser_TopLin);
    block.put(0xA8, f24, it.Bz_emCoupling_p_Delta, it.Bz_emCoupling_n_Delta);
    block.put(0x10C, f24, it.aps_vcm_c_mAum);
    write_lone_sensitivity(block.from(0x118), it);
}

void write_first_series(const Sheet& block, Module& module, unsigned revision) {
    sApsCalData& it = module.focus_sensor;
    const Identity& identity = module.identity;
    const bool tele = is_tele_module(identity);
    // Project 26 alone has the short registers.
    write_head(block, it, identity.project == 26);
    block.put(0x22, i16, it.AFCalDistanceMacro);
    block.put(0x32, f16, it.AFResFrequency);
    block.put(0x3E, f24, some(it.APS_Delta_C, 3), it.APS_Lin_C);
    write_model(block.from(0x6D), it);
    block.put(0x7E, f16, it.coilInitialRes_Delta);
    // One build gave the next layout this one's number.
    if (revision == 3 || (revision == 4 && identity.build != 0x42))
        return write_revisions_3_and_4(block, it, tele);

    // Project 25 isn't a tele module, yet this one version of one build has the tele set first
    // from revision 7 on.
    const bool reversed =
        revision >= 7 && identity.project == 25 && identity.build == 0x31 && identity.version == 14;
    block.put(0x34, f16, it.AFResFrequencyQ);
    block.put(0xB8, f24, it.ois_inter_b1, it.ois_inter_b2, it.Cross_AF_emCoupling_C);
    write_both_interactions(block.from(0xC4), it, tele || reversed);
    // Revision 4 of build 0x42 also arrives here, having passed the branch above, which is why the
    // test isn't for 5 alone.
    if (revision <= 5) return write_revision_5(block, it);

    // Written with set, since one of these flags decides the layout: noSensitivitySwap keeps
    // write_coil below from exchanging its two places.
    block.set(0x03, u8, it.ApsSectionFlags);
    write_chart_temperatures(block, 0x28, it, true);
    block.put(0x67, f16, it.pAps_B_zPos);
    write_end_stops(block.from(0x80), it);
    write_coil(block.from(0x10C), it,
               is_among(identity.project, {23, 24}) && identity.build == 0x30 &&
                   identity.plant == 2 && !(it.ApsSectionFlags & it.noSensitivitySwap));
    if (revision == 6) return;
    block.put(0xAE, u16, it.ApsCouplingWord0, it.ApsCouplingWord1);
    // The coil's 30 bytes from 0x10C end here. Revision 7 has the linear region alone, 16 all
    // three groups, and the others from 8 on the first two.
    write_appendices(block.from(0x12A), it, revision == 7 ? 1 : revision == 16 ? 3 : 2);
}

void write_second_series(const Sheet& block, Module& module, unsigned revision) {
    sApsCalData& it = module.focus_sensor;
    const bool tele = is_tele_module(module.identity);
    // Revisions 2 and 7 have the fields from pAps_B_zPos to the interactions eight bytes earlier
    // than the others. Together with 19 they get a single interaction set.
    const bool is_shortest = is_among(revision, {2, 7});
    // The two writers chosen between below share a signature, but the last argument differs in
    // meaning: with one set it names the camera, with two the camera that comes first.
    const bool has_both_sets = !is_shortest && revision != 19;
    write_head(block, it, false);
    block.set(3, u8, it.ApsSectionFlags);
    block.put(32, i16, it.AFCalDistanceMacro);
    write_chart_temperatures(block, 38, it, true);
    block.put(46, f16, it.AFResFrequency, it.AFResFrequencyQ);
    block.put(58, f24, some(it.APS_Delta_C, 3), it.APS_Lin_C);
    block.put(is_shortest ? 91 : 99, f16, it.pAps_B_zPos);
    write_model(block.from(is_shortest ? 97 : 105), it);
    write_end_stops(block.from(is_shortest ? 114 : 122), it);
    block.put(is_shortest ? 160 : 168, u16, it.ApsCouplingWord0, it.ApsCouplingWord1);
    block.put(is_shortest ? 170 : 178, f24, it.ois_inter_b1, it.ois_inter_b2);
    (has_both_sets ? write_both_interactions
                   : write_interaction)(block.from(is_shortest ? 182 : 190), it, tele);
    // Both sets move the coil to 190 + 72 = 262, and the single one of revision 19 to 190 + 36 =
    // 226. Revisions 2 and 7 have it 72 bytes past 182, although one set is written.
    write_coil(block.from(is_shortest ? 254 : has_both_sets ? 262 : 226), it);
    write_appendices(block.from(is_shortest ? 284 : has_both_sets ? 292 : 256), it, 3);
    // Right behind the 58 bytes of the appendices: 284 + 58 = 342 here, and 292 + 58 = 350 for the
    // revisions below.
    if (revision == 7 && tele) block.put(342, u16, it.bottomStopRawAlt);
    if (is_among(revision, {16, 17, 18})) block.put(350, u16, it.bottomStopRawAlt);
}

} // namespace

// The header's revision picks the family before the block's own number does, so the same number
// means different layouts: 7 is in the first series under header 1 and in the second under a later
// one. A later header with revision 1 gets just the number.
void write_focus_sensor(const Sheet& block, Module& module, const Revisions& revisions) {
    const unsigned revision = revisions.focus_sensor;
    block.set(0, u8, revision);
    if (revisions.header > 1) {
        if (revision > 1) write_second_series(block, module, revision);
    } else if (revision < 3) {
        write_first_generation(block, module.focus_sensor, is_tele_module(module.identity));
    } else {
        write_first_series(block, module, revision);
    }
}

void write_coil_apart(const Sheet& image, Module& module, const Revisions& revisions) {
    const Identity& it = module.identity;
    // Project 25 qualifies from revision 6 on, by the test below, and project 35 with 6 exactly.
    // The offsets count from the start of the image, and the values repeat what write_coil put
    // into the block.
    const bool is_apart = (it.project == 25 && it.build == 0x30) ||
                          (it.project == 35 && it.build == 0x50 && revisions.focus_sensor == 6);
    if (!is_apart || revisions.focus_sensor < 6) return;
    image.put(0x4C8, f24, module.focus_sensor.aps_vcm_c_ummA);
    write_sensitivity(image.from(0x4D4), module.focus_sensor);
}

void write_wide_focus_sensor(const Sheet& image, sApsCalData& it) {
    const Code q16 = scaled(f32, 65536);
    image.put(130, f16, it.InfDownPeakZPos, it.MacroUpZPos);
    image.put(158, i16, it.AFCalDistanceInf, it.AFCalDistanceMacro);
    image.also(158, i16, it.PFL_chart_distance);
    image.put(162, f32, it.SingleModulePFL);
    // The same four bytes serve two units: 4.0 is 4 as SingleModulePFL and 262144 as EFL.
    image.also(162, q16, it.EFL);
    image.put(166, q16, it.aps_EFL);
    image.put(170, f16, it.EFL_Temp_Delta);
    image.also(170, f16, it.aps_EFL_Model_T, it.AFCalTempInfInt);
    image.put(172, f16, it.AFCalTempMacroInt);
    image.put(174, f16, it.AFResFrequency, it.AFResFrequencyQ);

    // Offsets from here on count from 976, those above from the start of the image.
    const Sheet block = image.from(976);
    block.put(2, u16, it.Bottom_endStop_DAC, it.linear_Bottom_Delta_DAC, it.linear_Top_Delta_DAC,
              it.Top_endStop_DAC);
    block.put(14, f16, it.aps_bottomEndStop_zPos);
    block.put(18, f16_times_256, it.linear_zLaser_BottomLin, it.linear_zLaser_TopLin);
    block.put(24, f16, it.aps_topEndStop_zPos);
    block.put(26, f24, it.aps_vcm_c_ummA, it.vcmSensitivityHighPrecision, it.aps_vcm_c_mAum,
              it.vcmSensitivityInverse);
    block.put(58, u16, it.ApsDownWord0, it.ApsDownWord1);
    block.put(68, f16, it.aps_down_bottomEndStop_zPos);
    block.put(78, f16, it.aps_down_topEndStop_zPos);
    block.put(80, f24, it.aps_vcm_down_c_ummA);
    block.put(95, f24, it.aps_vcm_down_c_mAum);
}

} // namespace chip::calibration
