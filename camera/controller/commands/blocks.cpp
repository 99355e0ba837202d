// Switches of single blocks, the correction of defective pixels, and that of distortion.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/imageflow/filters.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

// Translates the host's block number into a component of one of the filters. The direction is
// fixed at compile time, so enable and disable share one mapping and can't drift apart. A number
// that isn't listed, such as 2 or 4, reaches no filter: it is logged and gives -1.
template <bool on>
int block_enable(CreskCall& call, const wire::Value<wire::u32>& block) {
    constexpr int band_noise_filter = 44, colour_matrix = 10, tone_curve = 14;
    CDSControllerCresk& it = call.controller;
    const std::size_t ch = call.channel.id;
    const int number = static_cast<int>(block.value);
    // clang-format off
    switch (number) {
    case 0: case 1: case 3: case 5: case 6:
    case 8:           return it.hBayerProc->ComponentEnable(ch, number, on);
    // The host and the filter number these two pairs the other way round: 11 and 12 become 13 and
    // 14, and the next case turns 13 and 14 into 11 and 12.
    case 11: case 12: return it.hBayerProc->ComponentEnable(ch, number + 2, on);
    case 13: case 14: return it.hBayerProc->ComponentEnable(ch, number - 2, on);
    case 15:          return it.hAlgoControl->ComponentEnable(ch, band_noise_filter, on);
    case 103:         return it.hNoiClrProc->ComponentEnable(ch, colour_matrix, on);
    case 106:         return it.hNoiClrProc->ComponentEnable(ch, tone_curve, on);
    // This switch takes no channel, unlike the components above.
    case 300:         return cresk_of(call).hVisionRes->PDPEnable(on);
    }
    // clang-format on
    PELLUM_ERROR(it.DbgLevelGet(), "%s: Unsupported command request; CMD id = 0x%x", it.NameGet(),
                 block.header.id);
    return -1;
}

int luma_histogram_enable(CreskCall& call, const wire::Value<wire::u8>& on) {
    constexpr int component = 18;
    return call.controller.hNoiClrProc->ComponentEnable(call.channel.id, component, on.value != 0);
}

int focus_pixels_enable(CreskCall& call, const wire::Value<wire::u32>& bits) {
    // One flag for each of the low seven bits, lowest first: 0x5 sets flags 0 and 2. Higher bits
    // are dropped.
    std::array<bool, 7> flags;
    for (std::size_t i = 0; i < flags.size(); ++i)
        flags[i] = (bits.value >> i & 1) != 0;
    return call.controller.hAlgoControl->FocusPixelEnable(call.channel.id, flags);
}

// --- defective pixels ----------------------------------------------------------------------------

int defect_control_override(CreskCall& call, const sCIspCmdChDPCOverride& it) {
    return cresk_of(call).hDPC->CtrlValueOverride(it.value, it.enable != 0);
}

int defect_count_override(CreskCall& call, const sCIspCmdChDPCOverride& it) {
    // The limit holds only while the override is switched on, so a record that switches it off
    // passes whatever value it still has. A value equal to the limit is accepted.
    if (it.enable != 0 && it.value > DPC_MAX_DYN_DEFECTS) return call.Refuse("too many defects");
    return cresk_of(call).hDPC->MaxDynCountOverride(it.value, it.enable != 0);
}

// The setter is a template argument, so one body serves all four threshold overrides in the table.
// The values go before the mask here; defect_maxima needs them the other way round.
template <auto set>
int defect_thresholds(CreskCall& call, const sCIspCmdChDPCThresholdOverride& it) {
    return (cresk_of(call).hDPC->*set)({{it.values[0], it.values[1], it.values[2]}, it.mask});
}

template <auto set>
int defect_maxima(CreskCall& call, const sCIspCmdChDPCMaximumOverride& it) {
    // Four names are bound, so this stops compiling if the record's array ever gets another
    // length.
    const auto [a, b, c, d] = it.values;
    return (cresk_of(call).hDPC->*set)({it.mask, {a, b, c, d}});
}

int defect_mode_set(CreskCall& call, const wire::Value<wire::u8>& mode) {
    // Only modes 0 and 1 reach the filter.
    if (mode.value > 1) return call.Refuse("no such mode");
    return cresk_of(call).hDPC->CorrectionModeSet(mode.value);
}

template <bool on>
int defect_filter_run(CreskCall& call) {
    return on ? cresk_of(call).hDPC->Start() : cresk_of(call).hDPC->Stop();
}

// --- distortion and stabilisation ----------------------------------------------------------------

int tiles_enable(CreskCall& call, const sCIspCmdChTileGDCEnable& it) {
    // The flag for stills counts only if the host sent a record of full size. With another size
    // stills follow the preview: preview 1 then switches both on.
    const bool preview = it.preview != 0,
               still = call.insize == sizeof(it) ? it.still != 0 : preview;
    // Set before the filter is asked, and kept whatever the filter answers. Either of the two is
    // enough to turn the check on.
    call.channel.besOutputHeightCheck = preview || still;
    return call.controller.hAlgoControl->TileGDCEnable(call.channel.id, preview, still,
                                                       it.options[0] != 0, it.options[1] != 0);
}

// The record goes both ways: the geometry is read from it and the strength is written back into
// it, which is why it isn't const.
int largest_strength_get(CreskCall& call, sCIspCmdChMaxGDCStrengthGet& it) {
    return call.controller.hAlgoControl->MaxGDCStrengthGet(call.channel.id, it.geometry,
                                                           &it.strength);
}

int valid_rect_get(CreskCall& call, sCIspCmdChBESOutputValidRectGet& it) {
    return call.controller.hAlgoControl->BESOutputValidRectGet(call.channel.id, it.geometry,
                                                               &it.validRect);
}

// Both flags travel in one property, the first as bit 0 and the second as bit 1, so 1 and 7 give
// 3. The channel's bForceM2M follows the first flag alone.
int stabilisation_control(CreskCall& call, const wire::Pair<wire::u32>& it) {
    call.channel.bForceM2M = it.first != 0;
    return call.controller.hAlgoControl->PropertyWrite(call.channel.id, property::stabilisation,
                                                       (it.first != 0 ? 1u : 0) |
                                                           (it.second != 0 ? 2u : 0));
}

// The parameters go to consecutive properties from 0x804 on, so their order in the record decides
// where each one lands: the third goes to 0x806. Values below -1 are raised to -1 and arrive as
// 0xFFFFFFFF. A failed write doesn't stop the later ones, but the result is then not zero.
int stabilisation_tune(CreskCall& call, const wire::Value<sCIspVisAlgParameters>& it) {
    int rc = 0;
    for (std::uint32_t property = 0x804; const wire::s32 value : it.value)
        rc |= call.controller.hAlgoControl->PropertyWrite(
            call.channel.id, property++, static_cast<std::uint32_t>(std::max(value, -1)));
    return rc;
}

using Defects = CDPCVemra;

// Each entry ties a command to its handler. Entries with `passed` name the filter's method
// directly and so have no function above.
constexpr HostHandler<CreskCall> block_handlers[] = {
    on<CISP_CMD_VEMRA_CH_HARDWARE_BLOCK_ENABLE, block_enable<true>>,
    on<CISP_CMD_VEMRA_CH_HARDWARE_BLOCK_DISABLE, block_enable<false>>,
    on<CISP_CMD_CH_YCCHISTOGRAM_ENABLE, luma_histogram_enable>,
    on<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE, focus_pixels_enable>,
    on<CISP_CMD_VEMRA_CH_RAW_PDP_ENABLE, passed<&CAlgoControl::RawPDPEnable>>,

    on<CISP_CMD_VEMRA_CH_DPC_ENABLE, passed<&CAlgoControlBayerProc::DPCEnable>>,
    on<CISP_CMD_VEMRA_CH_DPC_CTRLVALUE_OVERRIDE, defect_control_override>,
    on<CISP_CMD_VEMRA_CH_DPC_MAX_DYN_COUNT_OVERRIDE, defect_count_override>,
    on<CISP_CMD_VEMRA_CH_DPC_DYN_THRESHOLD0_OVERRIDE,
       defect_thresholds<&Defects::DynThreshold0Override>>,
    on<CISP_CMD_VEMRA_CH_DPC_DYN_THRESHOLD1_OVERRIDE,
       defect_thresholds<&Defects::DynThreshold1Override>>,
    on<CISP_CMD_VEMRA_CH_DPC_DESP_THRESHOLD0_OVERRIDE,
       defect_thresholds<&Defects::DespThreshold0Override>>,
    on<CISP_CMD_VEMRA_CH_DPC_DESP_THRESHOLD1_OVERRIDE,
       defect_thresholds<&Defects::DespThreshold1Override>>,
    on<CISP_CMD_VEMRA_CH_DPC_MAX_CORNER_OVERRIDE, defect_maxima<&Defects::MaxCornerOverride>>,
    on<CISP_CMD_VEMRA_CH_DPC_MAX_EDGE_OVERRIDE, defect_maxima<&Defects::MaxEdgeOverride>>,
    on<CISP_CMD_VEMRA_CH_DPC_MAX_CENTER_OVERRIDE, defect_maxima<&Defects::MaxCenterOverride>>,
    on<CISP_CMD_VEMRA_CH_DPC_CORRECTION_MODE_SET, defect_mode_set>,
    on<CISP_CMD_VEMRA_CH_DPC_START, defect_filter_run<true>>,
    on<CISP_CMD_VEMRA_CH_DPC_STOP, defect_filter_run<false>>,

    on<CISP_CMD_CH_TILE_GDC_ENABLE, tiles_enable>,
    on<CISP_CMD_CH_GDC_STRENGTH_SET, passed<&CAlgoControl::TileGDCStrengthSet>>,
    on<CISP_CMD_CH_MAX_GDC_STRENGTH_GET, largest_strength_get>,
    on<CISP_CMD_CH_BES_OUTPUT_VALID_RECT_GET, valid_rect_get>,
    on<CISP_CMD_CH_VIS_CONTROL, stabilisation_control>,
    on<CISP_CMD_CH_VIS_ALG_PARAMETER, stabilisation_tune>,
};

} // namespace

HostHandlers<CreskCall> block_commands() { return block_handlers; }

} // namespace camera
