#include "camera/drivers/NVMParser/legacy/focus_sensor.h"

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/blocks/optics.h"

namespace nvm::aps {

namespace {

// The first generation. The tele module's block has six bytes more in its middle.

constexpr Row first_head[] = {
    {0x0C, u8, APS(apsCalibrationOption)},
    {0x0E, u16be, APS(apsCurrentBiasReg)},
    {0x12, u16, APS(afeOffsetReg)},
    {0x14, u16be, APS(afeGainReg)},
    {0x1A, u16, APS(PFL_raw)},
    {0x21, s8_8, APS(EFL_Temp_Delta)},
    {0x21, s16, APS(aps_EFL_Model_T)},
    {0x2C, f24, APS(APS_Delta_C).first(3)},
    {0x69, f24, APS(Cross_AF_emCoupling_C)},
};
constexpr Row first_wide[] = {
    {0x38, s8_8, APS(coilInitialRes_Delta)},
    {0x3A, s8_8, APS(coilInitialTemp_Delta)},
    {0x3A, s8_8, APS(ApsInitialTemp_Delta)},
    {0x102, f24, APS(APS_Lin_C)},
};
constexpr Row first_tele[] = {
    {0x10, u16, APS(afeOffsetRegC)},
    {0x38, f24, APS(APS_Lin_C)},
    {0x3E, s8_8, APS(coilInitialRes_Delta)},
    {0x40, s8_8, APS(ApsInitialTemp_Delta)},
};
constexpr Row first_tail[] = {
    {0x54, f24, APS(alpha_Delta)},
    {0x57, f24, APS(beta_Delta)},
    {0x5A, f24, APS(APS_Delta_A).first(2)},
    {0x60, f24, APS(rho_Delta)},
    {0x6F, u16, APS(linearBottomRaw).run(2)},
    {0x6F, u16, APS(endstop_MI_Delta)},
    {0x75, u16, APS(endstop_coil_res)},
    {0x77, s8_8, APS(endstop_APS_Delta_temp)},
    {0x7B, f24, APS(linearBottomTemp).run(2)},
    {0x93, f24, APS(Bz_emCoupling_p_Delta).run(2)},
    {0xE7, f24, APS(aps_vcm_c_mAum)},
    {0xF6, u16, APS(Bottom_endStop_DAC)},
};
constexpr Row from_first_distortion[] = {
    {0x06, f32_q16, APS(EFL)},         {0x147, f32, APS(SingleModulePFL)},
    {0x17B, f24, APS(AFCalZPos)},      {0x181, f24, APS(PFL_zEstimate)},
    {0x190, f24, APS(PFL_Temp_Delta)}, {0x199, f32, APS(dynamicDistortionFactor_m).run(2)},
};

constexpr Row revisions_3_and_4[] = {
    {0x82, u16, APS(linearBottomRaw).run(2)},       {0x88, f16, APS(endstop_APS_Delta_temp)},
    {0x8A, f16, APS(linearBottomTemp).run(2)},      {0x90, u16, APS(Bottom_endStop_DAC)},
    {0x98, f24, APS(Bz_emCoupling_p_Delta).run(2)}, {0xF2, f24, APS(aps_vcm_c_mAum)},
};
constexpr std::size_t revision_3_interaction = 0x9E, revision_3_sensitivity = 0xFE;
constexpr Row revision_5_only[] = {{0xA2, s16.times(256), APS(linear_zLaser_BottomLin).run(2)}};
/// Between the interaction's two terms and its sets.
constexpr Row cross_coupling[] = {{6, f24, APS(Cross_AF_emCoupling_C)}};

struct LegacyProject {
    int project;
    Camera camera;
    float macro_distance;
    std::uint8_t early_controller, controller; ///< up to revision 4, and from 5 on
    unsigned only_generation = 0;
};
constexpr LegacyProject legacy_projects[] = {
    {23, Camera::wide, 100, 8, 8},    {24, Camera::tele, 400, 9, 9},
    {25, Camera::wide, 100, 4, 10},   {26, Camera::tele, 400, 4, 11},
    {35, Camera::wide, 100, 0, 8, 4}, {36, Camera::tele, 400, 0, 9, 6},
};

class LegacyReader {
  public:
    LegacyReader(const LegacyBlocks& blocks, Bytes image, const Module& module, sApsCalData& record)
        : blocks_(blocks), image_(image), module_(module), record_(record) {
        const LegacyBlocks::Generation* const all[] = {&blocks.v1, &blocks.v2, &blocks.v3,
                                                       &blocks.v4, nullptr,    &blocks.v6};
        for (unsigned each = 1; each <= std::size(all); ++each)
            if (all[each - 1] != nullptr && all[each - 1]->apsCal) {
                generation_ = each;
                block_ = all[each - 1]->apsCal;
            }
        distortion_ = all[std::min(generation_, 3u) - 1]->distCal;
        project_ = row_of(legacy_projects, module);
        if (project_ && project_->only_generation != 0 && project_->only_generation != generation_)
            project_ = nullptr;
    }

    bool run() {
        const std::uint8_t config = record_.ConfigNumber;
        set_identity(module_, record_);
        record_.macroLimitDistance = project_ ? project_->macro_distance : 0;
        if (generation_ == 1) {
            record_.ConfigNumber = config;
            read_first_generation();
        } else {
            read_block();
            if (project_) read_by_project();
            read_optics();
            GetAPSCalFromColorAFCal();
        }
        return static_cast<bool>(distortion_);
    }

  private:
    void read_first_generation() {
        if (block_ && module_.is_of({23, 24})) {
            const bool tele = project_->camera == Camera::tele;
            const Bytes tail = block_.from(tele ? 6 : 0);
            decode(first_head, block_, record_);
            decode(tele ? first_tele : first_wide, block_, record_);
            decode(first_tail, tail, record_);
            decode(stabiliser_bias, blocks_.v1.galdrinCal, record_);
            read_interaction(tail.from(0x99), Camera::wide, record_, 6);
            set_sensitivity(single(f24, tail, 0xF3), record_);
            record_.ApsControllerVersion = project_->early_controller;
        }
        record_.AFResFrequency = single(s16, block_, 0x16);
        if (distortion_) decode(from_first_distortion, distortion_, record_);
        std::ranges::copy(distortionChartDistances, record_.AFCalDistance);
    }

    Bytes interaction() const {
        return block_.from(generation_ == 2 ? revision_3_interaction : interaction_place);
    }

    void read_block() {
        decode(cross_coupling, interaction(), record_);
        if (generation_ >= 4) {
            const bool in_image = module_.is({.project = 25, .build = 0x30}) ||
                                  (generation_ == 4 && module_.is({.project = 35, .build = 0x50}));
            const bool exchanged = module_.is_of({23, 24, generation_ == 6 ? 36 : 24});
            return read_revision_6(block_, image_, module_, {in_image, exchanged}, record_);
        }
        const bool early = generation_ == 2;
        decode(lens, block_, record_);
        decode(from_revision_3, block_, record_);
        decode(early ? Layout(revisions_3_and_4) : from_revision_5, block_, record_);
        decode(early ? Layout(chart_conditions) : revision_5_only, block_, record_);
        set_sensitivity(single(f24, block_, early ? revision_3_sensitivity : coil_place), record_);
    }

    void read_by_project() {
        const Bytes stabiliser = generation_ >= 4 ? blocks_.v4.galdrinCal : blocks_.v2.galdrinCal;
        if (module_.project == 26) {
            decode(registers_short, block_, record_);
        } else if (stabiliser) {
            decode(registers_full, block_, record_);
            decode(stabiliser_bias, stabiliser, record_);
        }
        const bool reversed = generation_ == 6 && module_.is(reversed_interaction);
        read_interaction(interaction(), reversed ? Camera::tele : project_->camera, record_);
        record_.ApsControllerVersion =
            generation_ == 2 ? project_->early_controller : project_->controller;
    }

    void read_optics() {
        if (generation_ == 2) {
            if (distortion_) read_focus_from_distortion(distortion_, record_);
            std::ranges::copy(std::array{400.0f, 700.0f, 1000.0f, 2000.0f}, record_.AFCalDistance);
        } else {
            if (distortion_) read_focus_from_distortion_v5(distortion_, record_);
            if (distortion_ && generation_ == 6 && module_.is({.project = 25, .version = 14}))
                decode(focal_drift_from_distortion, distortion_, record_);
            set_chart_distances(record_);
        }

        const Bytes extrinsic = blocks_.extBaseCal;
        if (!extrinsic || !project_ || project_->camera != Camera::tele) return;
        sExtBaseCalData parsed = {};
        decode(extrinsic_v2, extrinsic, parsed);
        set_measured_distances(parsed.single, record_);
        record_.aps_EFL_Model_T = record_.EFL_Temp_Delta = single(f16, extrinsic, 0x3C);
        record_.EFL_Model_Temp_COE = single(f24, extrinsic, 0x2F) * 1000;
    }

    void GetAPSCalFromColorAFCal() {
        const bool centred = module_.project == 26;
        const bool fits = centred && charts_tell_sag(record_);
        const float fitted = fit_sag(record_, centred ? focus_code_middle : 0);
        if (const Bytes colour = blocks_.v4.colorAFCal; colour && generation_ >= 3) {
            record_.VCMSag_um_Stereo = fitted;
            record_.VCMSag_um = fits ? fitted : single(f16, colour, 0x3C);
            return;
        }

        constexpr std::size_t sag_in_image = 0x7BA;
        const bool is_measured =
            module_.build < 0x40 || (module_.build >= 0x42 && module_.build < 0x50);
        record_.VCMSag_um = fits ? fitted : is_measured ? single(f16, image_, sag_in_image) : 0;
        if (generation_ == 2) return;
        record_.AFCalTempInf = single(s8_8, blocks_.v2.colorAFCal, 0x20);
        record_.AFCalTempMacro = single(s8_8, blocks_.v2.colorAFCal, 0x22);
        if (generation_ != 3) return;
        record_.AFCalDistanceInf = single(s16, block_, 0x12);
        record_.AFCalDistanceMacro = single(s16, block_, 0x22);
    }

    const LegacyBlocks& blocks_;
    const Bytes image_;
    const Module& module_;
    sApsCalData& record_;
    unsigned generation_ = 1; ///< the newest that knows the block's revision
    Bytes block_, distortion_;
    const LegacyProject* project_;
};

} // namespace

} // namespace nvm::aps

std::size_t nvm::legacy_aps_length(unsigned generation) {
    const std::size_t lengths[] = {length(aps::first_wide), aps::revision_3_sensitivity + f24.bytes,
                                   aps::coil_place + f24.bytes};
    return lengths[generation - 1];
}

bool nvm::read_legacy_aps(const LegacyBlocks& blocks, Bytes image, const Module& module,
                          sApsCalData& record) {
    return aps::LegacyReader(blocks, image, module, record).run();
}
