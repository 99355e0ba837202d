// The colour matrix, the tone curve, the conversion to luma and chroma, and the merge of a
// side-by-side picture with its fine band.

#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/exposure/plans.h"

namespace algo {
namespace {

// Sets up the colour end of the pipeline for one job: the matrix, the gains, the tone curve, the
// conversion to luma and chroma, and the side-by-side merge. Values come from the host's record,
// manual control, the frame's metadata or what was used last, and go to the channel's drivers. The
// scene's curve is kept in drv.sceneCurve and may be shared with the partner camera. HPPGridMake()
// reads curves, gains and bypasses back and inverts the chosen conversion, so the other steps have
// to be done before SBMSetup().
constexpr ToneCurve sqrtToneCurve = [] {
    ToneCurve curve;
    // The index over 256 is the share of the full range, so entry 64 holds the root of a quarter:
    // 65535 / 2 + 0.5 gives 32768.
    for (std::size_t i = 0; i < curve.size(); ++i)
        curve[i] = static_cast<u16>(65535 * __builtin_sqrt(double(i) / 256) + 0.5);
    return curve;
}();

} // namespace

/// The matrix also stretches the pipeline's white to the full range.
void FrameSetup::CCMSetup() {
    const eControlMode mode = ModeOf(CONTROL_TYPE_CCM);
    const Matrix3 of_frame = std::to_array(meta.awb.ccm);
    // Frames that are general() and the camera's own remember their matrices apart. An all-zero
    // matrix, or a mode that is neither manual nor automatic, changes nothing, so the last matrix
    // stays in use.
    Matrix3& used = noi.lastCcm[frame.general()];
    if (mode == CONTROL_MODE_MANUAL)
        used = d.paramManual.ccm;
    else if (mode == CONTROL_MODE_AUTO && of_frame != Matrix3{})
        used = of_frame;

    Matrix3 stretched;
    // 4096 becomes 4096 * 65535 / 57087 = 4702, or 2351 where ccmHalfScale is 1. The limit applies
    // before the shift, so a coefficient from 28544 on gives 32767 first and is halved then.
    std::ranges::transform(used, stretched.begin(), [&](s32 coefficient) {
        return static_cast<s16>(std::clamp(coefficient * 65535 / 57087, -32768, 32767) >>
                                noi.ccmHalfScale);
    });
    drv.hNoiDrv.CSCCoefficientsSet(NOI_PROC_CSC4, stretched.data());
}

void FrameSetup::GOCSetup() {
    // A goc1Gain of 256 gives 4096, which is a gain of one. lsNormGain has 13 fraction bits, so
    // 12288 would raise that to 6144. The bypass is read from the driver, so tone mapping has to
    // be decided before.
    u64 gain = 16u * noi.ltm.goc1Gain;
    // Tone mapping would have applied the gain that shading has left over.
    if (meta.hr.on && drv.hClrDrv.IsLTMBypass()) gain = gain * meta.lsNormGain >> 13;
    drv.hClrDrv.GOC1GainsSet(filled<u32, 3>(capped<u16>(gain)).data());
}

void FrameSetup::LCESetup() {
    constexpr std::size_t knob = 1;
    drv.hClrDrv.LCEBypass(!d.bCurrFrameMsMBNREnabled);
    if (!d.bCurrFrameMsMBNREnabled) return;
    const auto* const recorded = Recorded(hostNoise);
    // A frame from memory repeats the knob of its record. The result is stored as well as used,
    // and so is the starting value for the next frame.
    tuning.lceKnobCurr = recorded != nullptr ? recorded->lceKnob : Knob(knob, tuning.lceKnobCurr);
    drv.hClrDrv.LCEProcess(tuning.lceKnobCurr, ae.gainAnalog, ae.gainSensor, ae.gainDigi,
                           tuning.fsclScale, 1, tuning.bSqrtToneCurveCurr, false, false);
}

/// The scene's; the square root may take its place in this frame.
const ToneCurve& FrameSetup::ToneCurveChoose() {
    // Such a picture brings its own curve or gets a fixed one, and returns before the state that
    // the two cameras share is read or written.
    if (frame.general()) {
        const bool linear_bracket = ae.bracketingCapture && is_hdr_bracket(ae.bracketMode);
        if (linear_bracket && noi.bSqrtToneCurve) return sqrtToneCurve;
        const auto* const given = record_in<sToneCurveMetaData>(meta.proc.toneCurveBufRef);
        return given != nullptr ? given->curve : noi.toneCurveDefault;
    }
    const auto* const tables = noi.ltm.ltmBufCurr.as<sLTMMetaDataBuffer>();
    const auto* const made = d.tone_curve().as<sToneCurveMetaData>();
    // The first source that applies wins. A following still reads sharedToneCurve, which the
    // leading camera's stills change too; a following preview reads previewToneCurve, which they
    // don't.
    const ToneCurve& curve =
        d.paramManual.is_manual(CONTROL_TYPE_GTC) ? d.paramManual.gtc
        : d.follows(meta) ? (frame.still() ? shared.sharedToneCurve : shared.previewToneCurve)
        : noi.bUseLtmRgbGTC && tables != nullptr && tables->meta.rgbToneCurveValid
            ? tables->rgbToneCurve
        : made != nullptr ? made->curve
        : noi.takenOver   ? *noi.takenOver
                          : noi.toneCurveDefault;
    // The leading camera leaves its choice, a manual curve included, for its follower. A still's
    // curve stays out of previewToneCurve, or the follower's preview would jump to it.
    if (d.bInSync && meta.masterCamPreview) {
        shared.sharedToneCurve = curve;
        if (!frame.still()) shared.previewToneCurve = curve;
        shared.sharedToneBuf = d.tone_curve();
    }
    return curve;
}

void FrameSetup::ToneCurveSetup() {
    SETUP_MESSAGE(level,
                  " ch=%ld,frame=%d,TCFrame=%d,braketingCap=%d,Mode=%d,bUseBCapSqrtTone=%d,"
                  "bLtmRgbGTC=%d",
                  d.channel, meta.frameCount, noi.toneCurveFrame, ae.bracketingCapture,
                  ae.bracketMode, noi.bSqrtToneCurve, noi.bUseLtmRgbGTC);
    // With a recorded curve ToneCurveChoose() isn't called, so the curves shared with the partner
    // stay as they were.
    if (const auto* const recorded = Recorded(hostRgb))
        std::ranges::copy(recorded->toneCurve, drv.sceneCurve.begin());
    else
        drv.sceneCurve = ToneCurveChoose();
    // The partner follows the curve also while this camera applies none.
    if (drv.hClrDrv.IsGammaBypass()) return;
    const ToneCurve& wanted = tuning.bSqrtToneCurveCurr ? sqrtToneCurve : drv.sceneCurve;
    // A table that stays as it is isn't sent to the hardware again.
    if (drv.toneCurve == wanted) return;
    // This copy has to change together with the hardware's table, because the comparison above
    // relies on it.
    drv.toneCurve = wanted;
    drv.hClrDrv.GammaMemAccess(drv.toneCurve->data(), 0, 0, u16(wanted.size()), true);
}

void FrameSetup::ColorRangeSetup() {
    // MapColorRange(0) must yield a value, as it stands in for a mode that has none.
    noi.colorRangeCurr = frame.general()
                             ? MapColorRange(meta.proc.colorRangeMode).value_or(*MapColorRange(0))
                             : noi.colorRange[frame.still()];
    // A copy, because HPPGridMake() inverts the matrix in noi.colorRangeCurr, and a matrix whose
    // two chroma rows are zero has no inverse.
    Matrix3 matrix = noi.colorRangeCurr.matrix;
    if (frame.monochrome()) std::fill(matrix.begin() + 3, matrix.end(), 0);
    const sCLRProcCSCSettings& levels = noi.colorRangeCurr.levels;
    drv.hClrDrv.CSCCoefficientsSet(matrix.data());
    drv.hClrDrv.CSCOffsetSet(levels.inputOffset, levels.outputOffset);
    drv.hClrDrv.CSCClipSet(levels.minimum,
                           std::bit_cast<std::array<u32, 3>>(levels.maximum).data());
}

void FrameSetup::SBMSetup() {
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    const bool multi_scale = d.bCurrFrameMsMBNREnabled;
    SETUP_MESSAGE(level,
                  " ch=%ld,SBSEn=%d,SBMUpdated=%d,LTCEn=%d,LTMGridBufValid=%d,mbnrMode=%d,"
                  "MsMBNREn=%d",
                  d.channel, sbs, noi.sbsUpdate, block.IsLTCEnable(), noi.ltm.table.addr != 0,
                  tuning.mbnrConfigCurr.mode, multi_scale);
    block.SBMBypass(!sbs);
    block.BEConfig(sbs && multi_scale, sbs && !multi_scale);
    // The update flag is cleared only in a side-by-side job, so a request made meanwhile stays
    // pending. If the pool had no buffer, the next such job tries again. In between, the grid is
    // reused with the curves and gains of the job that it was made in.
    if (sbs && (std::exchange(noi.sbsUpdate, false) || !noi.hppGridBuf)) {
        block.SBMConfig(noi.inWidth, noi.inHeight, ae.gainDigi, neutral_knob, true, false);
        // The old buffer is given up before another is asked for, so the channel doesn't need two
        // at once.
        noi.hppGridBuf.Release();
        noi.hppGridBuf = HeldBuffer::From(pools.hppGrids);
        if (noi.hppGridBuf)
            HPPGridMake(*noi.hppGridBuf.get());
        else
            PELLUM_ALGO_ERROR(level, "Can't get HPP Gain grid buffer");
    }
    d.dmaEnable[DMA_HPP_GRID] = sbs && noi.hppGridBuf;
    block.HPPBypass(!d.dmaEnable[DMA_HPP_GRID]);
}

/// The fine band has passed none of the curves and gains, so it gets their slope as a gain.
void FrameSetup::HPPGridMake(CBuffer& grid) {
    constexpr u8 columns = 8, rows = 6;
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    const LtmState& ltm = noi.ltm;
    const Region& region = ltm.grid.region;
    const auto* const tones = reinterpret_cast<const u16*>(ltm.table.addr);
    const u32 entries = ltm.ltmCcmOn ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    // Local curves count while tone mapping applies them and the table has the 7 rows and 9
    // columns of cells that the border and the grid take. Otherwise `blocks` isn't filled, and
    // `local` tells CalcHPPGridLut() so.
    const bool local = ltm.ltmOn && !tuning.bSqrtToneCurveCurr && ltm.table.height > rows &&
                       ltm.table.width >= (columns + 1u) * entries;
    // The grid's first row and column are its border.
    auto& blocks = drv.scratch.tones;
    static_assert(sizeof(blocks) == sizeof(u16) * rows * columns * LTM_CURVE_ENTRIES);
    for (std::size_t i = 0; local && i < std::size_t{rows} * columns; ++i) {
        // Cell 10 lies at row 10 / 8 + 1 = 2 and column 10 % 8 + 1 = 3 of the table. The stride is
        // in bytes, hence its half for 16-bit entries.
        const std::size_t row = i / columns + 1, column = i % columns + 1;
        std::copy_n(tones + row * (ltm.table.stride / 2) + column * entries, LTM_CURVE_ENTRIES,
                    blocks[i]);
    }
    auto& [before, behind] = drv.scratch.curves;
    drv.cfgDb.AccessTable(TABLE_NOISE_GAMMA2, before, 257, 0, 0, false);
    drv.cfgDb.AccessTable(TABLE_GAMMA, behind, 257, 0, 0, false);
    // The 4096 stays if the stage is bypassed. The first of the three gains is enough, as
    // GOCSetup() sets them alike.
    u16 gains_behind[3] = {4096};
    if (!noi.goc1Bypass) block.GOC1GainsGet(gains_behind);
    const float tone_gain = block.IsLTMBypass() ? 1 : ltm.linearGain;
    const AlgoMisc::sCalcHPPGridLutConfig config = {
        .gridWidth = columns,
        .gridHeight = rows,
        .ltmCells = blocks[0],
        .ltmStride = columns * sizeof(blocks[0]),
        .curveA = noi.gamma2Bypass ? nullptr : before,
        .curveB = block.IsGammaBypass() ? nullptr : behind,
        .strength = arch::saturate<u32>(tone_gain * gains_behind[0])};
    SETUP_MESSAGE(level,
                  " HPPGridConfig:ch=%ld, frame=%d, GridSizeX=%d, GridSizeY=%d, ltmGridBuf=%p",
                  d.channel, meta.frameCount, columns, rows, tones);
    SETUP_MESSAGE(level,
                  " HPPGridConfig: goc1Gain=%#x, CCMEn=%d, NPGamma1Bypass=%d, NPGamma2Bypass=%d, "
                  "isLTMenabled=%d",
                  ltm.goc1Gain, ltm.ltmCcmOn, noi.gamma1Bypass, noi.gamma2Bypass, local);
    const AlgoMisc& misc = *AlgoMisc::mpInstance;
    auto* const gains = static_cast<u16*>(grid.DataPointer());
    misc.CalcHPPGridLut(config, u32(grid.Stride()), gains,
                        float(ae.gainAnalog) * float(ae.gainDigi) / 65536, local);
    // With matrices the block reads a curve for each colour of a cell.
    const u32 curves = ltm.ltmCcmOn ? 3 : 1;
    for (u32 row = 0; row < rows && curves > 1; ++row) {
        u16* const cells = gains + row * (grid.Stride() / 2);
        // Spreads the row's 8 curves over 24 places, from the back so that no curve is overwritten
        // before it is read: place 23 takes curve 7, place 3 curve 1, place 1 curve 0, and place 0
        // is right already. The stride has to have room for all 24.
        for (u32 i = columns * curves; --i != 0;)
            std::copy_n(cells + i / curves * LTM_CURVE_ENTRIES, LTM_CURVE_ENTRIES,
                        cells + i * LTM_CURVE_ENTRIES);
    }
    grid.PayloadSet(grid.Stride() * rows);
    // Has to follow the last change to the cells, since the hardware fetches them from memory.
    grid.WriteBack();
    noi.hppTable = {0, 0, 0, 0, 0, u16(columns * LTM_CURVE_ENTRIES * curves), rows};

    const sBTRegion doubled = {u16(2 * region.startX), u16(2 * region.startY), u16(2 * region.endX),
                               u16(2 * region.endY)};
    block.HPPConfig(columns, rows, &doubled, ltm.ltmCcmOn);

    // The merge mixes in RGB, so it undoes the conversion to luma and chroma.
    const auto& [csc, levels] = noi.colorRangeCurr;
    Matrix3 inverse;
    s32 mixIn[3], mixOut[3];
    misc.CalcSBMwMixCSCOffset(levels.inputOffset, levels.outputOffset, mixIn, mixOut);
    misc.CalcSBMwMixCSCCoeffs(csc.data(), inverse.data());
    ToneCurve& mix = drv.scratch.curve;
    // The merge takes over the weights of the other mix: the table is read from one block and
    // written to the other.
    block.WMixMemAccess(mix.data(), 0, u16(mix.size()), false);
    block.SBMWMixMemAccess(mix.data(), 0, u16(mix.size()), true);
    block.SBMwMixCSCOffsetSet(mixIn, mixOut);
    block.SBMwMixCSCCoefficientsSet(inverse.data());
}

} // namespace algo
