// The blocks that work on raw pixels: from the two raw scalers to highlight recovery.

#include "arch/saturate.h"
#include "camera/IspEngine/driver/Fiske/highlight_curves.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/filters/AlgoControl/StillShading.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/filters/Algorithm/LensShading/recorded.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/records/pipeline/shading_grid.h"

namespace algo {

// Prepares the raw end of the pipeline for one frame: the raw scalers with black level, defects
// and halving, then raw noise, highlight detection, shading, white balance and highlight recovery.
// FrameSetup::Run() picks the set-ups by group. Most settings have up to three sources: the live
// stream, a request from the host (frame.general()) and the record of a frame that comes back
// (frame.replayed()). Results travel in `meta` and `raw`: shading may leave its gain for white
// balance, which leaves colour scales for highlight recovery, so those three must keep their
// order.
void FrameSetup::RsclCropMergeSetup() {
    const u32 w = raw.inRsmWidth, h = raw.inRsmHeight;
    raw.rsclCrop[0] = {0, 0, w, h};
    // An infrared frame may leave by the second scaler as well, which then needs the whole
    // picture; otherwise its crop is empty.
    raw.rsclCrop[1] = frame.infrared() ? raw.rsclCrop[0] : sBTRect{};
    if (!d.bCurrFrameDualRsclEnabled) return drv.hRawDrv.DualRsclMergeConfig(false, nullptr);

    // The second crop ends flush with the right edge. For an input of 4000 and crops of 2100 it
    // starts at 1900, so both scalers see the 200 columns in the middle.
    raw.rsclCrop[1] = {s32(raw.inWidth - w), 0, w, h};
    // In those numbers, with halving on and an output of 2000, `scaled` is 1050, `half` 1000 and
    // `overlap` 50. The merge keeps columns 0 to 1000 of the first part and 50 to 1050 of the
    // second, which meet without a gap. A `scaled` below `half` would wrap, since all are
    // unsigned.
    const u32 scaled = w >> raw.bFHSEnabled, half = raw.rawOutWidth / 2u, overlap = scaled - half;
    const sDualRsclMergeConfigInfo merge = {{{scaled, h}, {scaled, h}},
                                            {{0, half}, {overlap, overlap + half}}};
    drv.hRawDrv.DualRsclMergeConfig(true, &merge);
}

// Halves only the width, once for each raw scaler in use. LSCSetup() must reckon with it for its
// horizontal start and its table.
void FrameSetup::FHSSetup() {
    for (u32 i = 0; i < Scalers(); ++i) {
        if (Halves())
            drv.hRawDrv.FHSConfig(raw.inRsmWidth, raw.inRsmWidth / 2, i);
        else
            drv.hRawDrv.FHSBypass(true, i);
    }
}

void FrameSetup::BLCSetup() {
    constexpr eColorChannel colours[] = {COLOR_CHANNEL_GR, COLOR_CHANNEL_R, COLOR_CHANNEL_B,
                                         COLOR_CHANNEL_GB};
    // A frame that comes back uses the adjustment stored with it, since the sensor's current
    // answer may belong to other conditions. Without a sensor it is 0.
    raw.blcOffsetAdjust = frame.replayed() && hostRaw != nullptr ? hostRaw->blcOffsetAdjust
                          : sensor != nullptr ? sensor->BLCOffsetAdjustmentGet(&meta)
                                              : s16{0};
    const u16* const black = frame.general() ? meta.proc.gpBlackLevel : raw.rawBlackLevel.data();
    const u16* const after =
        frame.general() ? meta.proc.gpBlcPostOffset : raw.rawBlcPostOffset.data();
    // Such a frame has one black level for all channels, and neither the measured average nor the
    // offset after the gain applies.
    const bool plain = frame.from_memory() && hostRaw != nullptr && hostRaw->plainBlackLevel;
    const bool linearised = meta.slin.isHDR || meta.slin.slinEnable;

    u64 gains[4];
    s32 offset = 0;
    for (const eColorChannel c : colours) {
        const std::int64_t sum =
            std::int64_t{meta.blc.average[0][c]} + black[c] + raw.blcOffsetAdjust;
        offset = plain || linearised ? meta.blackLevel
                                     : s32(std::clamp<std::int64_t>(sum, -65535, 65535));
        gains[c] = BlackLevelGain(plain ? meta.blackLevel : sum);
        // The expansion has 8 fraction bits: a factor of 512 doubles the gain. The result may
        // exceed 16 bits, which is dealt with below.
        if (linearised && !plain) gains[c] = gains[c] * meta.slin.rangeExpansion[0] >> 8;
    }
    // A gain that the stage can't hold goes into the linearisation, and the black level before it.
    const bool overflow = linearised && gains[COLOR_CHANNEL_GB] > 0xFFFF;
    // Lent memory: it holds a curve only while `overflow` is set, and is loaded into the scalers
    // before this method returns.
    u32* const table = drv.scratch.curves[0];
    // The curve takes the part of the gain beyond 65535. For a gain of 131070 entry i is i * 512,
    // twice the 256 * i of a straight line, and the stage adds its largest gain below. There are
    // 257 entries because both ends count.
    for (u32 i = 0; overflow && i < 257; ++i)
        table[i] = capped<u32>(i * (gains[COLOR_CHANNEL_GB] << 8) / 65535);

    for (std::size_t i = 0; i < Scalers(); ++i) {
        drv.hBLC[i]->Enable(frame.general() ? meta.proc.gpBlcEnable : raw.bBLCEnable);
        drv.hRScl[i]->SLINBypass(!overflow);
        if (overflow) drv.hRScl[i]->SLinMemAccess(COLOR_CHANNEL_ALL, table, 0, 257, true);
        for (const eColorChannel c : colours) {
            drv.hBLC[i]->GainSet(c, capped<u16>(gains[c]));
            // The black level must be subtracted exactly once: here, or with `overflow` at the
            // input of the linearisation, ahead of its curve.
            drv.hBLC[i]->OffsetsSet(c, overflow ? 0 : minus(offset), plain ? 0 : minus(after[c]));
            if (overflow) drv.hRScl[i]->SLinOffsetInSet(c, s32(minus(offset)));
        }
    }
}

/// Also which list of static defects goes with them. Null: the settings stay.
const sRawProcDPCCreskSettings*
FrameSetup::DefectSettingsChoose(const RawParams::DefectList*& list) {
    constexpr u32 has_static_list = 2;
    if (frame.general()) {
        // A list from the host is used only if it is marked valid and its id is found; otherwise
        // `list` stays null and no static defects are corrected.
        for (const RawParams::DefectList& each : raw.defectList)
            if (meta.proc.gpDefectListValid && each.id == meta.proc.gpDefectListId) list = &each;
    } else {
        list = &raw.defectList[0];
    }
    if (frame.general() || frame.replayed()) {
        // Those that wait were made for a live frame.
        if (sensor == nullptr || CNoiseModel::instance == nullptr) return nullptr;
        // The result points into the scratch memory, so it has to be used before the next frame's
        // settings are made there.
        sRawProcDPCCreskSettings& own = drv.scratch.defects;
        own = {};
        own.count = frame.general() && list != nullptr ? list->count : 0;
        dpc::fill_settings(own, DefectFrameOf(meta, {raw.inWidth, raw.inHeight}), frame.general());
        return &own;
    }
    const auto* const params = raw.dpcParamsBuf.as<sRawProcDPCCreskParams>();
    // Nothing new is waiting. The scalers keep their settings, while `list` stays chosen for the
    // static table.
    if (params == nullptr) return nullptr;
    PELLUM_CHECK_TEXT(ASSERT, "pDPCParams->dpcSettings.maxDynCount <= DPC_MAX_DYN_DEFECTS",
                      params->dpcSettings.maxDynCount <= DPC_MAX_DYN_DEFECTS);
    // The settings have the last word: without their flag the static list is dropped even though
    // it is there.
    if (!(params->dpcSettings.config.flags & has_static_list)) list = nullptr;
    return &params->dpcSettings;
}

void FrameSetup::PDCSetup() {
    constexpr u32 dynamic_output_size = 0x1000;
    const bool replay = frame.replayed() && hostRaw != nullptr;
    // For a frame that comes back the record decides, and a corrected replay may still switch the
    // stage off. A request from the host always has it on.
    const bool on = replay ? hostRaw->dpcEnabled && !(Corrected() && hostRaw->dpcOffInReplay)
                           : raw.bDPCEnable || frame.general();
    const RawParams::DefectList* list = nullptr;
    const sRawProcDPCCreskSettings* const settings = on ? DefectSettingsChoose(list) : nullptr;
    const bool finds = on && frame.video() && is_due(Slot::dynamic_defects, meta, true);
    if (on && !frame.general()) raw.dynDpcOutputSize = dynamic_output_size;

    for (std::size_t i = 0; i < Scalers(); ++i) {
        CISPRawScaleDrvFiske& scaler = *drv.hRScl[i];
        scaler.PDCBypass(!on);
        // Nothing to undo for the DMA channels: Run() has cleared them all before the set-ups.
        if (!on) continue;
        if (settings != nullptr) {
            scaler.DPCConfigSettings(settings);
            scaler.DPCConfig(&settings->config);
        }
        if (!frame.general()) scaler.DynamicDPCOutputConfig(true, dynamic_output_size);
        // Each scaler has its own block of channels, so the index moves on by DMA_PER_SCALER.
        // Dynamic defects are collected only from video frames, and only when their turn has come.
        d.dmaEnable[i * DMA_PER_SCALER + DMA_DYNAMIC_DPC] = finds;
        PrepareStaticDPCBuffer(i, list);
    }
    FocusPixelCorrectionSet(on);
}

/// The table is kept for as long as its window and its list stay.
void FrameSetup::PrepareStaticDPCBuffer(std::size_t scaler, const RawParams::DefectList* list) {
    RawStream::StaticDefects& table = raw.staticDpc[scaler];
    sBTRect window = raw.rsclCrop[scaler];
    if (!frame.general()) {
        // Moves the window from the coordinates of the delivered picture to those of the defect
        // list. With a binning origin of 100, a crop at 16 and a second scaler at 1900 it starts
        // at x = 2016. For a request from the host the window stays as it is.
        window.x += meta.zoom.binningRect.x + raw.rawDMASrcCropRect.x;
        window.y += meta.zoom.binningRect.y + raw.rawDMASrcCropRect.y;
    }
    const u32* const source = list != nullptr && list->count != 0 ? list->entries.data() : nullptr;
    // The list is recognised by its address, not by its contents. A table without a buffer is
    // tried again with each frame, so a pool that was empty once does no lasting harm.
    if (!table.buffer || source != table.source ||
        std::memcmp(&window, &table.window, sizeof(window)) != 0) {
        // Starts from a count of 0, so that a null list or an empty pool ends with the DMA off
        // rather than with an old table.
        table = {{}, 0, window, source};
        if (source != nullptr) table.buffer = HeldBuffer::From(pools.staticDefects);
        if (table.buffer) {
            // The room is counted in entries, not bytes, and limits how many defects are written.
            const std::span room(table.buffer.as<u32>(), table.buffer->Size() / sizeof(u32));
            table.count = static_cast<u32>(DefectsInWindow({source, list->count}, window, room));
            // The entries have been written by the CPU and must reach memory before the scaler's
            // DMA reads them.
            table.buffer->WriteBack();
        } else if (source != nullptr) {
            PELLUM_ALGO_ERROR(level, "Static DPC buffer unavailable\n");
        }
    }
    d.dmaEnable[scaler * DMA_PER_SCALER + DMA_STATIC_DPC] = table.count != 0;
    // In bytes, with 4 for each entry: 100 defects give 400.
    drv.hRScl[scaler]->DPCInputStaticTableConfig(table.count * 4);
}

void FrameSetup::RNFSetup() {
    constexpr std::size_t knob = 2, apply_strength = 16;
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    // Null for anything but a replay with a record, and from here on the sign of which source
    // applies.
    const auto* const recorded = frame.replayed() ? hostRaw : nullptr;
    const bool on = recorded != nullptr
                        ? recorded->rnfEnabled && !(Corrected() && recorded->rnfOffInReplay)
                        : frame.general() || (raw.rnfEnable && !frame.pass_through());
    block.RNFBypass(!on);
    // Other stages go by its radial gains also while it is off.
    if (!on && (recorded != nullptr || frame.pass_through())) return;

    // The knob changes only while the filter is on; a fixed one from the tuning goes before the
    // current one.
    if (on)
        tuning.rnfKnobCurr =
            recorded != nullptr ? recorded->rnfKnob : Knob(knob, tuning.rnfKnobCurr);
    // An empty rnfBesideTF means that nothing has been applied yet, so the first frame computes
    // even if its slot isn't due.
    const bool computes =
        on && (recorded != nullptr || Recomputes(Slot::raw_noise) || !raw.rnfBesideTF.has_value());
    if (computes) RNFCompute(recorded);
    // The temporal filter may come and go between two computations.
    const bool besideTF = !noi.bypassTF && frame.video();
    // Also true while the stored value is empty. CTFSetup() runs later, so the comparison uses the
    // filter state known so far.
    if (computes || raw.rnfBesideTF != besideTF)
        block.RNFApply(besideTF, Knob(apply_strength, neutral_knob));
    raw.rnfBesideTF = besideTF;
}

/// From the frame's gains, or from those of its record.
void FrameSetup::RNFCompute(const sCIspMetaDataSharedRawProc* recorded) {
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    // Both branches fill it by position. A live hdrRatio goes where a record has its level word,
    // and of the four live white balance gains the one at index 2 is left out.
    auto& given = raw.rnfFrameParams;
    if (recorded != nullptr)
        given = {recorded->totalGain,
                 recorded->gainAnalog,
                 recorded->gainSensor,
                 recorded->gainDigi,
                 std::to_array(recorded->awbNoiseWords),
                 u16(recorded->ev0Ratio),
                 u16(recorded->nrLevelWord)};
    else
        given = {capped<u16>(u32{ae.gainAnalog} * ae.gainSensor >> 8),
                 ae.gainAnalog,
                 ae.gainSensor,
                 ae.gainDigi,
                 {meta.awb.wbGains[0], meta.awb.wbGains[1], meta.awb.wbGains[3]},
                 ae.ev0Ratio,
                 ae.hdrRatio};
    // A live frame has both flags on; a replay repeats those it was first processed with.
    block.RNFConfig(recorded == nullptr || recorded->rnfFirstFlag,
                    recorded == nullptr || recorded->rnfSecondFlag, true, true);
    block.RNFRadiusScaleSet(RadiusScale());
    block.RNFProcess(meta.sensorId, frame.general(), tuning.rnfKnobCurr, given.totalGain,
                     given.gainAnalog, given.gainSensor, given.gainDigi, meta.blc.gain,
                     given.awbNoiseWords.data(), given.nrLevelWord, meta.slin.isHDR, frame.binned(),
                     meta.configIndex, tuning.bSqrtToneCurveCurr);
}

void FrameSetup::RVFSetup() {
    const sRVFConfig* const config = sensor != nullptr ? sensor->RVFSetting() : nullptr;
    // The flag is raised only once there is a config, so a sensor without one doesn't use up the
    // single configuration.
    if (config != nullptr && !std::exchange(raw.rvfConfigured, true)) drv.hRawDrv.RVFConfig(config);
    // The null test comes first and guards the access to the config behind it.
    drv.hRawDrv.RVFBypass(config == nullptr || !raw.rvfEnable || !config->rvfEnable);
}

void FrameSetup::HRDSetup() {
    // Given to binned frames in place of the sensor's coefficients.
    static constexpr sBCFPurpleFringeCoeff no_fringe = {};
    if (sensor != nullptr)
        drv.hRawDrv.HRDConfig(sensor->HRDSetting(frame.binned()),
                              frame.binned() ? &no_fringe : sensor->BCFPurpleFringeCoeffGet(),
                              eFEFirstPixelType{meta.format.firstPixel & 3u}, meta.hr.on, meta.binW,
                              meta.binH);
    // Highlight recovery forces the block on, whatever the stream's own switch says.
    drv.hRawDrv.HRDBypass(!meta.hr.on && !raw.hrdEnable);
    drv.hRawDrv.HRDProcess(&meta, neutral_knob);
}

/// Without a table to spare the still shares the preview's, which may be for halved lines.
uLensShadingConfiguration FrameSetup::StillShadingMake(const sLensShadingMeta& record) {
    if (!d.shading || !d.shading->shader.IsReady()) return record.for_whole_lines();
    raw.lscStillTable = HeldBuffer::From(&d.shading->tables);
    auto* const table = raw.lscStillTable.as<std::byte[LSC_TABLE_SIZE]>();
    if (table == nullptr) return record.for_whole_lines();

    // A copy: the strength for the flash must not alter the record, which other frames may share.
    sLSCState state = record.state;
    if (meta.strobeActive) state.strength = lsc::Shader::FlashStrength(meta.flash.flashValue);
    // A frame that keeps its raw pixels asks for the split form of the table even if the state
    // doesn't.
    const auto [config, normGain] =
        d.shading->shader.MakeStill(state, frame.pass_through() || state.split, *table);
    raw.lscStillTable->WriteBack();
    // Points at the still's own table without holding it; raw.lscStillTable does that until the
    // next LSCSetup().
    raw.lscBuffer = raw.lscStillTable.get();
    meta.lsNormGain = normGain;
    // With highlight recovery the gain goes to HRParamSet() through lsNormGain instead, and white
    // balance gets the unit gain so as not to apply it a second time.
    meta.lsGainForWBG = meta.hr.on ? LSC_UNIT_GAIN : normGain;
    return config;
}

void FrameSetup::LSCSetup() {
    // The last still's table goes back first, so that its place is free if this frame needs one.
    raw.lscStillTable.Release();
    raw.lscBuffer = frame.general() ? meta.proc.lscBufRef : frame.buffer(CIC_BUFFER_LSC);
    const auto* const shading = record_in<sLensShadingMeta>(raw.lscBuffer);
    // The host's picture may have another size than the one the grid was made for. Empty if there
    // is no record.
    const auto stretched = shading != nullptr && frame.general()
                               ? StretchedGrid(*shading, raw.fullImage, {raw.inWidth, raw.inHeight})
                               : std::nullopt;
    const bool on = frame.general()
                        ? stretched && stretched->tableAddress != 0
                        : shading != nullptr && shading->config.tableAddress != 0 && raw.lscEnable;
    drv.hLSC.Enable(on);
    d.dmaEnable[DMA_LSC] = on;
    // For when the frame comes back: there may be shading by then. What it brings stays.
    if (!frame.general() && !frame.replayed())
        lsc::record_state(shading != nullptr ? shading->state
                                             : lsc::initial_state(CISP_ALS_METHOD_POLYNOMIALS),
                          frame.host);
    if (!on) return;

    // From here `shading` can't be null, as `on` has required it. StillShadingMake() also changes
    // the gains that WBGSetup() reads, so it has to run before that.
    const uLensShadingConfiguration config = stretched       ? *stretched
                                             : frame.still() ? StillShadingMake(*shading)
                                             : Halves()      ? shading->config
                                                             : shading->for_whole_lines();
    const sBTRect &delivered = meta.zoom.binningRect, &crop = raw.rawDMASrcCropRect;
    // Where lines are halved, they are so already, and so is the table.
    const ShadingWindow window(config, {(delivered.x + crop.x) >> Halves(), delivered.y + crop.y,
                                        raw.rawOutWidth, raw.rawOutHeight});
    drv.hLSC.GridIntervalSet(window.x.step, window.y.step);
    drv.hLSC.GridOffsetSet(window.x.offset, window.y.offset);
    drv.hLSC.GridSpacingSet(config.spacingX, config.spacingY);
    drv.hLSC.ConfigFirstPix(config.firstPixel);
    raw.lscTable = window.table;
}

eControlMode FrameSetup::WhiteBalanceMode() const {
    return ModeOf(d.bStillFlash ? CONTROL_TYPE_FLASH_WB : CONTROL_TYPE_WB);
}

// One place each for video and stills without flash (0), stills with flash (1) and requests from
// the host (2), so that none spoils the gains that another goes back to. Returns a reference for
// writing, though the method is const.
Gains& FrameSetup::UsedWbGains() const {
    return noi.lastWbGains[frame.general() ? 2 : d.bStillFlash];
}

// Stores its choice through UsedWbGains() and sets meta.hr.colorScale on the way; HueMapSetup()
// calls it for that alone.
const Gains& FrameSetup::WbGainsChoose() {
    const eControlMode mode = WhiteBalanceMode();
    Gains& used = UsedWbGains();
    if (mode == CONTROL_MODE_MANUAL)
        used = d.paramManual.wbGains[d.bStillFlash];
    else if (mode == CONTROL_MODE_AUTO)
        used = std::to_array(d.is_measured_first() || meta.hr.on ? meta.awb.gains : meta.wbGains);
    else
        used = noi.lastWbGains[0];

    // What highlight recovery adds gets the same colours, as far as its map has room for them.
    const float recovery = std::max<float>(meta.hr.gain, 1);
    // Gain and recovery share a unit, so 8192 over 4096 gives 2. The lower bound of 1 above
    // prevents a division by 0, and the limit is just below 4.
    const auto share = [&](float gain) { return std::min(gain / recovery, 65535 / 16384.0f); };
    meta.hr.colorScale[0] = share(used[0]);
    meta.hr.colorScale[1] = share(float(used[1] + used[2]) / 2);
    meta.hr.colorScale[2] = share(used[3]);
    return used;
}

void FrameSetup::WBGSetup() {
    // 57087 is 65535 - 8448: moved up by 8448, white lands on the largest 16-bit value.
    constexpr u32 floor = minus(8448), white = 57087;
    // A frame that keeps its raw pixels gets back the room below black instead.
    const bool raw_only = frame.pass_through();
    drv.hWBG.OffsetsSet(COLOR_CHANNEL_ALL, 0, raw_only ? 8448 : 0);
    drv.hWBG.ClipsSet(COLOR_CHANNEL_ALL, floor, raw_only ? 65535 : white);
    if (raw_only) {
        drv.hWBG.GainShiftSet(COLOR_CHANNEL_ALL, 0);
        // Leaves before WbGainsChoose(), so the stored gains stay as they were.
        return drv.hWBG.GainSet(COLOR_CHANNEL_ALL, 4096);
    }

    std::array<u64, 4> gains;
    // Tone mapping gives back what highlight recovery takes here, whoever has set the gains. The
    // next frame may have no recovery, so whole gains are kept.
    std::ranges::transform(WbGainsChoose(), gains.begin(), [&](u64 gain) {
        // Changes only the lambda's own copy. With a recovery gain of 16384 a gain of 8192 becomes
        // (8192 << 12) / 16384 = 2048.
        if (meta.hr.on) gain = capped<u16>(quotient(gain << 12, meta.hr.gain));
        return gain * meta.lsGainForWBG >> 13;
    });
    // One shift for all channels keeps their ratio. If the largest gain is 300000, then 300000 >>
    // 16 is 4, which has 3 bits, and 300000 >> 3 = 37500 fits; up to 65535 the shift is 0.
    const auto shift = static_cast<u16>(std::bit_width(std::ranges::max(gains) >> 16));
    // The channels must be listed in the order of the gains, as `i` simply runs along with them.
    for (std::size_t i = 0; const eColorChannel c : {COLOR_CHANNEL_R, COLOR_CHANNEL_GR,
                                                     COLOR_CHANNEL_GB, COLOR_CHANNEL_B}) {
        drv.hWBG.GainSet(c, static_cast<u16>(gains[i++] >> shift));
        drv.hWBG.GainShiftSet(c, shift);
    }
}

void FrameSetup::HueMapSetup() {
    const sHighResMeta& hr = meta.hr;
    const bool on = hr.on && frame.buffer(CIC_BUFFER_STAT1) != nullptr;
    drv.hHueMapDrv.Enable(on);
    d.dmaEnable[DMA_HUE_MAP] = on;
    if (!on) return;
    // Called for the colour scales that Config() needs below; the gains themselves are dropped. In
    // the step that makes the map WBGSetup() doesn't run.
    WbGainsChoose();
    drv.hHueMapDrv.SetSrcSize(quotient<u32>(raw.inWidth, hr.downSampleX),
                              quotient<u32>(raw.inHeight, hr.downSampleY));
    // The white gain has 14 fraction bits and a margin of 1/1024: 1.0 becomes 16400. The added 0.5
    // is for rounding.
    drv.hHueMapDrv.Config(hr.exposureRatio, hr.colorScale, -hr.blackLevel,
                          arch::saturate<s32>(double{hr.whiteGain * 1.0009765625f * 16384} + 0.5),
                          meta.format.firstPixel);
    drv.hHueMapDrv.MCConfig(true);
}

void FrameSetup::HRSetup() {
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    const sHighResMeta& hr = meta.hr;
    // The map that was made in the earlier step. Without it there is nothing to recover from, and
    // the block is bypassed.
    const CBuffer* const hues = frame.buffer(CIC_BUFFER_LTM);
    if (!hr.on || frame.pass_through() || hues == nullptr) return block.HRBypass(true);

    const auto recovery = highlight_curves::recovery(hr.blendWeight);
    block.HRrcvLUTSet(recovery.data(), recovery.data(), recovery.data());
    block.HRInBlendLUTSet(highlight_curves::in_blend(hr.blendWeight).data());
    block.HRSoftClipLUTSet(highlight_curves::soft_clip(hr.blendWeight).data());
    sHRout out = {};
    out.enable = 1;
    out.imageWidth = raw.inWidth;
    out.imageHeight = raw.inHeight;
    // Reads the colour scales from WBGSetup() and the shading gain from LSCSetup(), where 8192
    // stands for 1.0. Both precede it in the table of Run().
    block.HRParamSet(&out, hr.exposureRatio, hr.colorScale, float(meta.lsNormGain) / 8192,
                     hr.whiteLevel, hr.blendWeight, hr.downSampleX, hr.downSampleY);
    const sSize16 map = hue_map_size(raw, hr);
    raw.hrTable = {reinterpret_cast<std::uintptr_t>(hues->DataPointer()),
                   u32(hues->Size()),
                   u16(hues->Stride()),
                   0,
                   0,
                   map.width,
                   map.height};
    // Raised only once the table is described; the early return above can leave it alone because
    // Run() has cleared it.
    d.dmaEnable[DMA_HR] = true;
}

} // namespace algo
