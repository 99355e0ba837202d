// Lambdas, weights and presets of the H.265 pipe's stages: mode decision, motion estimation,
// reconstruction and loop filters. The constants tune the hardware.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/hevc/cost_tables.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <array>

namespace reg = encoder_reg;

namespace {

// Mode decision and reconstruction both fill their cost tables with this one value, so no entry
// differs from another.
constexpr std::uint32_t kNeutralCost = 0x100000;

/// Masks of the block shapes that mode decision may choose.
constexpr std::uint32_t kAllShapes = 0x1FFFFF, kLargeShapes = 0x1F0000;

/// A picture's codingMode. Any other is the full search.
enum CodingMode : std::uint32_t { kFast = 1, kFaster = 2, kFastest = 3 };

} // namespace

/// The weights that a decoder takes, where the firmware has written the lists or left them out.
std::uint32_t CHEVCController::ScalingWeightMode(const Run& run) const {
    constexpr std::uint32_t flat = 0, byDefault = 1, ownLists = 2;
    // The picture's own request stands when the firmware doesn't write the headers, and also
    // wherever the checks below find nothing more exact.
    const std::uint32_t asked = run.picture->scalingWeightMode;
    if (!sps.bFWCreatesHeader) return asked;
    if (!sps.scaling_list_enabled_flag) return flat;
    const std::uint32_t set = run.slice->slice_pic_parameter_set_id;
    // The first parameter set has no lists of its own here, so the answer depends on whether the
    // sequence carries list data.
    if (set == video.pps_ids[0]) return sps.sps_scaling_list_data_present_flag ? asked : byDefault;
    // The ids after the first: with num_pps of 3, the second and third are searched. Raising a
    // count of 0 to 1 keeps subspan(1) valid, and the search then finds nothing.
    const std::span others = std::span(video.pps_ids).first(std::max(video.num_pps, 1u)).subspan(1);
    return std::ranges::count(others, set) ? ownLists : asked;
}

/// What follows from the QP, which rate control may change with every frame.
void CHEVCController::SetQpWords(const Run& run) const {
    constexpr std::uint32_t rowOfType[] = {1, 2, 0}; // P, B, I
    // The QP words are left alone when both enable_qp_mod and bUseMcpuController are on. If either
    // is off, they are written here.
    if (!switches.enable_qp_mod || !bUseMcpuController) {
        hw::write(reg::decision::qp, run.qp);
        // The multiplication copies the QP into all four bytes: 30, or 0x1E, becomes 0x1E1E1E1E.
        hw::fill(reg::decision::blockQps, 5, run.qp * 0x01010101);
    }
    // With modulated lambdas, none of the words below may be written from the frame's QP.
    // SetBefFwParams makes the same check for the loop filter.
    if (ModulatesLambdas()) return;
    const auto decision = hevc_cost::kDecisionLambdas[rowOfType[run.slice->slice_type]][run.qp];
    hw::fill(reg::decision::squaredLambdas, 21, decision.squared);
    hw::fill(reg::decision::lambdas, 21, decision.absolute);
    hw::fill(reg::decision::chromaLambdas, 5, decision.squared);

    const auto scaled = [&](std::uint32_t lambda) {
        // Adding 512 before the shift by 10 rounds to the nearest: a scale times lambda of 100
        // gives 1600, then 2112, then 2.
        return (16 * hevc_cost::searchScale(run.qp) * lambda + 512) >> 10;
    };
    setVectorLambdas(scaled(video.rc.ME_FullPelLambda), scaled(video.rc.ME_SubPelLambda));
    // The table's first entry serves intra pictures, the second all others.
    hw::fill(reg::residual::lambdas, 2,
             (*hevc_cost::kReconstructionLambdas[!run.IsIntra()])[run.qp].squared);
}

// --- mode decision ---

void CHEVCController::SetMdFwParams(const Run& run) const {
    encoderDebug("HEVC COMMON:: +SetMdFwParams\n");
    // Settings that the pipe already holds aren't written again, except with a sub-window, which
    // forces the whole set. The other stages in this group test holdsSettings alone.
    if (!run.holdsSettings || HasSubWindow()) {
        const std::uint32_t usual = run.IsIntra() ? 0x2AC : 0x154,
                            option = video.MdSearchOption & 0xFFFF;
        // Options 1 and 2 fix both weights whatever the picture's type: 0x400 for both, or 0x2AA
        // and 0x156. Any other option gives both the usual weight of the type. The multiplication
        // below puts a weight in each half of the word, so 0x2AA becomes 0x02AA02AA.
        const std::uint32_t intra = option == 1 ? 0x400 : option == 2 ? 0x2AA : usual;
        const std::uint32_t inter = option == 1 ? 0x400 : option == 2 ? 0x156 : usual;
        for (std::uint32_t size = 0; size < 4; ++size) // what chroma weighs
            hw::writeWords(reg::decision::chromaWeights[size],
                           std::array{intra * 0x10001, inter * 0x10001});

        const auto& [small, large] = *hevc_cost::scalingWeights(weightMode);
        for (const std::uint32_t kind : {0, 1}) {
            hw::writeWords(reg::decision::scaling4x4[kind], small[kind]);
            hw::writeWords(reg::decision::scaling8x8[kind], large[kind]);
            // The DC weight has a register of its own and repeats the first entry of the 8x8 list,
            // so the two must change together.
            hw::write(reg::decision::scalingOfDc[kind], large[kind][0]);
        }
        SetDecisionModes(run);
        SetDecisionPresets(run);
    }
    encoderDebug("HEVC COMMON:: -SetMdFwParams\n");
}

// First the coding mode picks a full set of choices, then the picture type, disable_intra_mode and
// skip_mode write some of the same registers again. The later writes must stay later, or the
// mode's choice would replace them.
void CHEVCController::SetDecisionModes(const Run& run) const {
    const std::uint32_t mode = run.picture->codingMode, merge = run.picture->mergeOption;
    // Bit 24 lies above the 21 shape bits, so it can be joined to any shape mask without changing
    // the shapes.
    const std::uint32_t pcm = std::uint32_t{sps.pcm_enabled_flag != 0} << 24;
    hw::write(reg::decision::skipShapes, mode == kFaster || mode == kFastest ? pcm | kLargeShapes
                                         : pps.transquant_bypass_enabled_flag && !run.IsIntra()
                                             ? 0
                                             : pcm | kAllShapes);
    const bool isB = run.slice->slice_type == SLICE_TYPE_B;
    // The three branches below go through this one helper, so a mode can't leave out a register
    // and run with the value of an earlier picture.
    const auto set = [&](std::uint32_t sizes, std::uint32_t shapes,
                         std::array<std::uint32_t, 2> candidates, std::uint32_t predictions,
                         std::uint32_t options) {
        hw::write(reg::decision::blockSizes, sizes);
        hw::fill(reg::decision::intraShapes, 2, pcm | shapes);
        hw::writeWords(reg::decision::mergeCandidates, candidates);
        hw::write(reg::decision::predictions, predictions);
        hw::write(reg::decision::options, options);
    };
    if (mode == kFaster) {
        hw::writeWords(reg::decision::intraModes, std::array{~0u, ~0u, 0u, 0u, 7u, 7u, 0u, 0u});
        set(3, kLargeShapes, {0x22200000, 0x2222222}, 0xFC7E3F, merge > 1 ? 8 : 0);
    } else if (mode == kFastest) {
        hw::writeWords(reg::decision::intraModes,
                       std::array{~0u, ~0u, 0x55555557u, 0u, 7u, 7u, 5u, 0u});
        set(7, kAllShapes, {0, 0x2222210},
            isB             ? 0x3CFE7F
            : run.IsIntra() ? 0
                            : 0x7F,
            run.IsIntra() ? 0x10 : 0x13);
    } else {
        // The count is repeated in every hex digit of the candidate words. A count of 3 gives
        // 0x33333333 and 0x3333333. The digit at bit 16 is left out of the multiplication and
        // added apart, because a count of 2 puts 1 there: 0x22212222.
        const std::uint32_t count = (5 - run.slice->five_minus_max_num_merge_cand) & 7;
        hw::writeWords(reg::decision::intraModes, std::array{~0u, ~0u, ~0u, ~0u, 7u, 7u, 7u, 7u});
        set(0x1F, kAllShapes,
            {count * 0x11101111 | (count == 2 ? 1 : count) << 16, count * 0x1111111},
            mode == kFast            ? 0xFCFE7F
            : isB && video.no_bipred ? 0x3FFFF
                                     : 0x1FFFFFF,
            (merge & 1) << 2 | (merge > 1 ? 8 : 0));
    }
    if (run.IsIntra()) hw::fill(reg::decision::interShapes, 2, 0);

    for (const reg::Array& costs : reg::decision::costTables)
        hw::fill(costs.first, costs.count, kNeutralCost);
    // An intra picture is exempt, since it has no other kind of prediction to fall back on.
    if (video.disable_intra_mode && !run.IsIntra()) {
        hw::fill(reg::decision::intraModes, 8, 0);
        hw::write(reg::decision::intraShapes, 0);
    }

    constexpr std::uint32_t naturalSkip = 1, adaptiveSkip = 2;
    // Replaces the skip shapes chosen from the coding mode at the top.
    if (video.skip_mode == naturalSkip) hw::write(reg::decision::skipShapes, 0);
    if (video.skip_mode != adaptiveSkip || run.IsIntra()) return;
    // Unlike the first choice of skip shapes, this one gives kFast the large shapes too and leaves
    // out the PCM bit. The intra shapes are emptied next, so blocks of a picture that isn't intra
    // can't choose them.
    hw::write(reg::decision::skipShapes,
              mode >= kFast && mode <= kFastest ? kLargeShapes : kAllShapes);
    hw::fill(reg::decision::intraShapes, 2, 0);
    hw::write(reg::decision::mergeCandidates, 0x20000);
}

void CHEVCController::SetDecisionPresets(const Run& run) const {
    // clang-format off
    static constexpr std::uint32_t presets[2][32] = { // without and with bQPModOption
        {0x183, 0x17F, 0x1BE, 0x00F, 0x030, 0x04B, 0x10B, 0x0FA, 0x027, 0x4FD, 0x7E6,
         0x00C, 0x17D, 0x19B, 0x001, 0x017, 0x177, 0x0CE, 0x003, 0x040, 0x040, 0x040,
         0x040, 0x040, 0x040, 0x040, 0x040, 0x3AC, 0x001, 0x658, 0x2FC, 0x754},
        {0x040, 0x0C0, 0x0C0, 0x040, 0x080, 0x080, 0x080, 0x080, 0x040, 0x040, 0x040,
         0x040, 0x080, 0x080, 0x040, 0x040, 0x0C0, 0x0C0, 0x001, 0x040, 0x040, 0x040,
         0x040, 0x040, 0x040, 0x040, 0x040, 0x040, 0x040, 0x080, 0x080, 0x040}};
    // clang-format on
    const bool hasOption = video.rc.bQPModOption != 0;
    // With bLrmeEnabled the scaling words are left as they are, so this default can't overwrite
    // them.
    if (!bLrmeEnabled) hw::fill(reg::decision::satdScaling, kSlots, 0x100);
    hw::writeWords(reg::decision::presets, presets[hasOption]);
    if (hasOption && run.slice->num_ref_idx_l0_active_minus1 == 1)
        hw::write(reg::decision::singleReferencePreset, 0x40);
    hw::write(reg::decision::bypassShapes, pps.transquant_bypass_enabled_flag ? kAllShapes : 0);
    // The option needs all three: MdOption set, a picture that isn't intra, and a sequence without
    // PCM. Otherwise 0 is written, which also removes an earlier 4.
    hw::write(reg::decision::pcmOption,
              video.MdOption && !run.IsIntra() && !sps.pcm_enabled_flag ? 4 : 0);
}

// --- motion estimation ---

void CHEVCController::SetMeFwParams(const Run& run) const {
    namespace format = reg::common::format;
    encoderDebug("HEVC COMMON:: +SetMeFwParams\n");
    if (!run.holdsSettings) {
        const std::uint32_t mode = run.picture->codingMode;
        // The arguments come in the order faster, fastest, other. kFast has no value of its own
        // and takes the last one, like the full search.
        const auto byMode = [mode](std::uint32_t faster, std::uint32_t fastest,
                                   std::uint32_t other) {
            return mode == kFaster ? faster : mode == kFastest ? fastest : other;
        };
        const bool isWide = run.searchRange == 4 || run.searchRange == 5;
        // A wide range overrides the coding mode for this word, though not for the second argument
        // of setSearchWindows. In the last case the low four bits of numFPCPUCand fill two hex
        // digits: 3 gives 0x331126.
        const std::uint32_t window =
            isWide ? 0x222C : byMode(0x114, 0x12, (video.numFPCPUCand & 0xF) * 0x110000 | 0x1126);
        setSearchWindows(window, byMode(0x310004, 0x310003, 0x340005));
        for (std::uint32_t lane = 0; lane < reg::motion::lanes.count; ++lane) {
            // Written for wide ranges alone. The two words after it are cleared in the first two
            // lanes, whatever the range.
            if (isWide) hw::write(reg::motion::lanes[lane] + 0xD8, byMode(0x86, 0x25, 0xC6));
            if (lane < 2) hw::fill(reg::motion::lanes[lane] + 0xDC, 2, 0);
        }
        encoderDebug("hevc_slice_header_params[%d].slice_type = %d \n", pipeContext,
                     run.slice->slice_type);
        for (const std::uint32_t unit : MotionUnits())
            hw::write(unit, (IsDeep() ? 0x56 : 0x50) | format::hevc(1) |
                                format::chromaFormat(sps.chroma_format_idc) |
                                format::sliceType(run.slice->slice_type) |
                                format::searchRange(run.WindowCode()));
    }
    encoderDebug("HEVC COMMON:: -SetMeFwParams\n");
}

// --- reconstruction ---

void CHEVCController::SetRcrFwParams(const Run& run) const {
    encoderDebug("HEVC COMMON:: +SetRcrFwParams\n");
    if (!run.holdsSettings) {
        // A chroma_format_idc of 3 means 4:4:4 sampling. Bit 2 of the options needs both this and
        // the fastest mode.
        const bool isFastest444 = run.picture->codingMode == kFastest && sps.chroma_format_idc == 3;
        hw::write(reg::residual::options, std::uint32_t{pps.transform_skip_enabled_flag == 2} |
                                              std::uint32_t{sps.pcm_enabled_flag != 0} << 1 |
                                              std::uint32_t{isFastest444} << 2);
        hw::fill(reg::residual::costs, 4 * 35, kNeutralCost);
        hw::fill(reg::residual::blockMasks, 4, ~0u);
        hw::fill(reg::residual::blockSizes, 4, 7);
        // Luma and chroma have the same weights.
        const auto& [small, large] = *hevc_cost::scalingWeights(weightMode);
        // Neighbouring lists share weights: lists 0 and 1 take entry 0, lists 2 and 3 take entry
        // 1.
        for (std::uint32_t list = 0; list < reg::hevc::scaling4x4.count; ++list) {
            hw::writeWords(reg::hevc::scaling4x4[list], small[list / 2]);
            hw::writeWords(reg::hevc::scaling8x8[list], large[list / 2]);
        }
    }
    encoderDebug("HEVC COMMON:: -SetRcrFwParams\n");
}

// --- loop filters ---

void CHEVCController::SetBefFwParams(const Run& run) const {
    constexpr std::uint32_t offsetFields = 0x31F031F;
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    encoderDebug("HEVC COMMON:: +SetBefFwParams\n");
    hw::write(reg::loop_filter::enable, 1);
    if (!ModulatesLambdas()) {
        const std::uint32_t lambda = hevc_cost::kDecisionLambdas[0][run.qp].squared;
        encoderDebug("HEVC COMMON:: QPY %d LAMBDA %d\n", run.qp, lambda);
        hw::fill(reg::loop_filter::lambdas, 6, lambda);
    }
    // Written on every run, even when the pipe holds its settings, because these values come from
    // the slice header and may differ from slice to slice.
    hw::write(reg::hevc::deblocking,
              reg::hevc::deblockingOff(slice.slice_deblocking_filter_disabled_flag != 0) |
                  reg::hevc::deblockingAcrossSlices(
                      slice.slice_loop_filter_across_slices_enabled_flag != 0) |
                  reg::hevc::tcOffset(asWord(slice.slice_tc_offset_div2)) |
                  reg::hevc::betaOffset(asWord(slice.slice_beta_offset_div2)));
    if (!run.holdsSettings) {
        hw::write(reg::loop_filter::blockMask, ~0u);
        const std::uint32_t offsets = video.sao_eo_bo_offset_config;
        // All ones stands for no choice. It gives 0x3070307, or with deep samples the full mask
        // 0x31F031F. Any other value is cut to the bits of the mask.
        hw::write(reg::loop_filter::offsetLimits,
                  offsets == ~0u && !IsDeep() ? 0x3070307 : offsets & offsetFields);
        // All costs are cleared before SetSaoRDDOffsetParams writes the chosen ones. In the other
        // order the overrides would be lost.
        hw::fill(reg::loop_filter::offsetCosts, 12, 0);
        hw::writeWords(reg::loop_filter::offsetSwitches,
                       std::array{video.sao_rdd_off_offset_luma, video.sao_rdd_off_offset_chroma,
                                  video.sao_enb_config & 0x3FFF});
        hw::fill(reg::loop_filter::typeMasks, 4, ~0u);
        SetSaoRDDOffsetParams();
    }
    encoderDebug("HEVC COMMON:: -SetBefFwParams\n");
}

void CHEVCController::SetSaoRDDOffsetParams() const {
    // Element 0 says which overrides count, and the values follow it. Bit 2 sends the low 24 bits
    // of element 3 to the third cost word. A cost whose bit is clear keeps what it had, and mask
    // bits beyond the array are ignored.
    const std::uint32_t mask = video.SaoRddOverrides[0];
    for (std::uint32_t k = 0; k + 1 < std::size(video.SaoRddOverrides); ++k)
        if (mask >> k & 1)
            hw::write(reg::loop_filter::offsetCosts + 4 * k,
                      video.SaoRddOverrides[k + 1] & 0xFFFFFF);
}
