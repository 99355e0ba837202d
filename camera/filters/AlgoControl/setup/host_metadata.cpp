// Tells the host how the pipeline was set up for a frame: enough to replay it. Sections that its
// block lacks are skipped.

#include "arch/saturate.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/filters/AlgoControl/setup/host_tables.h"
#include "camera/records/host/sections_3a.h"

#include "pellum/link/CEnvironment.h"

#include <cmath>

namespace algo {
namespace {

// Scaled in double and saturated on the way to an integer: 1.5 becomes 98304.
u32 fixed_16_16(float value) { return arch::saturate<u32>(double{value} * 65536); }
// The saturation is to 32 bits, and the low 16 of those are kept: 1.5 becomes 384 and -0.5 becomes
// -128.
s16 fixed_8_8(float value) { return static_cast<s16>(arch::saturate<s32>(value * 256)); }

/// Takes four gains, and leaves out the second green.
void copy_rgb(const u16* gains, u16 (&to)[3]) {
    to[0] = gains[0];
    to[1] = gains[1];
    // Index 2 is the one left out, so gains must point to at least four values although three are
    // written.
    to[2] = gains[3];
}

/// For a block that came to the frame behind the lens's driver, which fills it otherwise.
void LensWordsReport(const sLensMeta& lens, sCIspMetaDataSharedInput& to) {
    // A non-zero oisMode marks the section as already filled, and those values win. A zero mode in
    // the frame's own lens data means there is nothing to add. Once the mode is set here, a second
    // call changes nothing.
    if (to.oisMode != 0 || lens.oisMode == 0) return;
    to.oisMode = lens.oisMode;
    to.lensMotionStatus = lens.motionStatus;
    to.lensOisStatus = lens.oisStatus;
    to.lensOisBoost = lens.oisBoost;
    to.lensOisCoilCurrent = lens.oisCoilCurrent;
    std::ranges::copy(lens.oisTrackingError, to.lensOisTrackingError);
    std::ranges::copy(lens.oisGravityOffset, to.lensOisGravityOffset);
    std::ranges::copy(lens.oisPosition, to.lensOisMeanPosition);
}

/// What stabilisation leaves of a rectangle.
sBTRect without_margin(sBTRect rect) {
    // Divides by 1.1 and rounds to the nearest whole number: 1920 gives 1745 and 1080 gives 982.
    const auto shrunk = [](u32 length) { return static_cast<u32>(length / double{1.1f} + 0.5); };
    const u32 width = shrunk(rect.width), height = shrunk(rect.height);
    // Half of the removed length goes to each side, so the rectangle stays centred. {0, 0, 1920,
    // 1080} becomes {87, 49, 1745, 982}; the odd pixel of the width falls on the right.
    return {rect.x + s32(rect.width - width) / 2, rect.y + s32(rect.height - height) / 2, width,
            height};
}

// Only the size is capped. The origin is kept, so this is not an intersection, and a rectangle
// with an offset may still reach past the bound's far edge.
sBTRect no_larger_than(sBTRect rect, const sBTRect& bound) {
    return {rect.x, rect.y, std::min(rect.width, bound.width), std::min(rect.height, bound.height)};
}

// Describes the tone grid and copies its cells, either from the manual parameters or from the
// frame's tables. The layout fields are written even when no tables follow, so a reader has to
// look at valid before using the cells.
void GridReport(const sAlgoControlChDescr& d, const sLTMMetaDataBuffer& tables,
                sCIspMetaDataSharedLTMLuts& to) {
    const ManualParams& manual = d.paramManual;
    const sLTMMetaData& header = tables.meta;
    // Manual control alone is not enough: with a zero stride there is no manual grid, and the
    // header's counts, stride and cell type are used instead. A manual grid is taken as 8 by 6.
    const bool by_hand = manual.is_manual(CONTROL_TYPE_LTM) && manual.ltmStride != 0;
    const u16 columns = by_hand ? 8 : header.lutsCountX, rows = by_hand ? 6 : header.lutsCountY;
    const u16 stride = by_hand ? manual.ltmStride : u16(header.stride);
    // A cell holds either the curve alone or the curve with a matrix behind it. matrixEntries
    // below is the difference, hence zero for a cell with the curve alone.
    const u16 entries =
        (by_hand ? manual.ltmCcm : header.lutCcm) ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    const bool padded = d.paramNoiClr.ltmMetaDataPadded;
    to.valid = by_hand || header.valid;
    to.lutsCountX = columns;
    to.lutsCountY = rows;
    to.lutsCountXPadded = u16(columns + LTM_BORDER);
    to.lutsCountYPadded = u16(rows + LTM_BORDER);
    to.padded = padded;
    to.stride = stride;
    to.cellEntries = entries;
    to.curveEntries = LTM_CURVE_ENTRIES;
    to.matrixEntries = u16(entries - LTM_CURVE_ENTRIES);
    std::ranges::copy(std::array<u16, 4>{1, 2, 1, 2}, to.border);
    // These scalars come from the header even when the grid itself is manual.
    to.softGain = fixed_8_8(header.softGain);
    to.exposureProduct = sWordPair::of(header.exposureProduct);
    to.hdrRatio = header.hdrRatio;
    to.exposureRatio = fixed_8_8(header.exposureRatio);
    to.gainDown = header.gainDown;
    // Without a valid source the cells, the global table and ltmFrame keep what the block already
    // held; valid is 0 by now.
    if (!by_hand && !header.valid) return;

    to.ltmFrame = header.frameCount;
    const u16* const cells = by_hand ? manual.pLTMData.get() : tables.luts;
    // The stride counts bytes, and the border rows are included. This is the size of the padded
    // layout, and the check below uses it for the packed layout as well.
    const std::size_t bytes = std::size_t{stride} * (rows + LTM_BORDER);
    PELLUM_CHECK_TEXT(
        ASSERT,
        "sizeof(pLTMLutsHostMeta->lutsMem) >= dataStride * pLTMLutsHostMeta->lutsCountYPadded",
        bytes <= sizeof(to.lutsMem));
    // The padded form is copied as it lies, with borders and stride, so the reader needs stride
    // and the padded counts to find a cell.
    if (padded) std::memcpy(to.lutsMem, cells, bytes);
    // The packed form drops the border. stride / 2 turns bytes into 16-bit entries, row + 1 skips
    // the border row on top, and + entries skips the border cell on the left. Rows then follow
    // each other without gaps: with 8 columns, row 2 starts at 16 * entries.
    for (std::size_t row = 0; row < rows && !padded; ++row)
        std::copy_n(cells + stride / 2 * (row + 1) + entries, columns * entries,
                    to.lutsMem + row * columns * entries);
    // The global table has a manual control of its own, so a manual grid can go out with the
    // frame's global table, and the reverse.
    std::ranges::copy(manual.is_manual(CONTROL_TYPE_LTM_GTC) ? manual.ltmGtc : tables.ltmGlobalLUT,
                      to.globalLut);
}

} // namespace

// Spreads one table buffer over the sections that want parts of it. withGrid holds back only the
// bulky grid; scene brightness, gamut ratio and the global curve are reported without it.
void LtmTablesReport(const sAlgoControlChDescr& d, const HostBlock& host,
                     const sLTMMetaDataBuffer& tables, bool withGrid) {
    const sLTMMetaData& header = tables.meta;
    // The limits are checked on the header's counts, also when a manual grid will replace them.
    PELLUM_CHECK_TEXT(ASSERT, "pLTMLuts->meta.lutsCountX <= 16", header.lutsCountX <= 16);
    PELLUM_CHECK_TEXT(ASSERT, "pLTMLuts->meta.lutsCountY <= 12", header.lutsCountY <= 12);
    if (auto* const luts = host.section<sCIspMetaDataSharedLTMLuts>(); luts != nullptr && withGrid)
        GridReport(d, tables, *luts);
    if (auto* const place = host.section<sCIspMetaDataSharedLTMRegion>())
        place->sceneBrightness = header.sceneBrightness;
    if (auto* const balance = host.section<sCIspMetaDataSharedAWB>())
        balance->gamutRatio = header.gamutRatio;
    auto* const colour = host.section<sCIspMetaDataSharedRGBProc>();
    // Brightness and gamut ratio above are passed on whatever the header's valid flag says, but
    // the curve needs it. RGBProcReport sets ltmValid to 0 and clears the curve, so this has to
    // run after it or the result would be wiped.
    if (colour == nullptr || !header.valid) return;
    colour->ltmFilterStrength = header.filterStrength;
    colour->ltmValid = 1;
    std::ranges::copy(tables.globalCurve, colour->ltmGlobalCurve);
}

// The order matters: ToneReport fills in tone fields that RGBProcReport has reset, so it must come
// later. Call this once per frame, since InputReport uses up the pending fod result and a second
// call would overwrite it with zeros.
void FrameSetup::UpdateHostMetaData() {
    if (!frame.host) return;
    if (hostRaw != nullptr) RawProcReport(*hostRaw);
    if (hostRgb != nullptr) RGBProcReport(*hostRgb);
    // With bM2MInput the noise section is left as it came with the block, because the values for
    // this run would replace the recorded ones.
    if (hostNoise != nullptr && !d.bM2MInput) {
        const auto& given = noi.nfFrameParams;
        hostNoise->yshKnob = tuning.yshKnobCurr;
        hostNoise->lceKnob = tuning.lceKnobCurr;
        hostNoise->cnfKnob = tuning.cnfKnobCurr;
        hostNoise->nfKnob = noi.nfKnob;
        hostNoise->gainAnalog = given.gainAnalog;
        hostNoise->gainSensor = given.gainSensor;
        hostNoise->gainDigi = given.gainDigi;
        hostNoise->nrLevelWord = given.nrLevelWord;
        hostNoise->reserved = 0;
        std::ranges::copy(given.nrWords, hostNoise->nrWords);
    }
    if (auto* const balance = frame.host.section<sCIspMetaDataSharedAWB>()) {
        balance->manualTags[0] = meta.awb.manualParam;
        balance->manualTags[1] = meta.awb.manualTint;
    }
    // This takes the flag as it is, whereas hrOn in RawProcReport is also off for a pass-through
    // frame.
    if (auto* const sifr = frame.host.section<sCIspMetaDataSharedSifr>()) sifr->active = meta.hr.on;
    if (auto* const keys = frame.host.section<sCIspMetaDataSharedKeypoints>();
        keys != nullptr && !d.bM2MInput)
        KeyPointReport(*keys);
    ToneReport();
    if (hostInput != nullptr) InputReport(*hostInput);
    if (hostOutput != nullptr) OutputReport(*hostOutput);
    if (auto* const lens = frame.host.section<sCIspMetaDataSharedOpticalCenter>())
        LensReport(*lens);
    if (auto* const depth = frame.host.section<sCIspMetaDataSharedDepthInput>())
        DepthInputReport(*depth);
    // No setting is kept in this section's head, but the block may hold an older frame's bytes.
    constexpr std::size_t spare_section = 58, spare_head = 36;
    std::ranges::fill(frame.host.bytes(spare_section, spare_head), std::byte{});
}

void FrameSetup::LensReport(sCIspMetaDataSharedOpticalCenter& to) {
    const sDistortionMeta& lens = meta.distortion;
    // The metadata carries floats as raw 32-bit words, so each is reinterpreted, not converted,
    // and then stored as a scaled integer. With the default factor 0.5 becomes 500000.
    const auto scaled = [](u32 word, float factor = 1e6f) {
        return arch::saturate<s32>(std::bit_cast<float>(word) * factor);
    };
    // The length of the destination decides how many words are read, so changing the size of a
    // field in the section also changes which source words it takes.
    const auto copy = [&](const u32* from, std::span<s32> fields) {
        for (s32& field : fields)
            field = scaled(*from++);
    };
    // The one field scaled by 1000 instead of a million: 1.5 is stored as 1500.
    to.apsPixPFL = scaled(lens.first[0], 1000);
    copy(lens.first + 3, to.optCenter);
    to.pixelSize = scaled(lens.first[5]);
    to.ratio = scaled(lens.first[7]);
    // A plain number, not a float in disguise, so it is copied without scaling.
    to.cfgID = lens.correction;
    copy(lens.second, to.posture);
    copy(lens.second + 2, to.cxyCM);
    copy(lens.second + 4, to.gravity);
    copy(lens.second + 7, to.PPffset);
    to.PFLScale = scaled(lens.second[9]);

    // The log shows the unscaled floats. It also prints first[1] and first[2], which are not
    // stored in the section.
    const auto value = [](u32 word) { return double{std::bit_cast<float>(word)}; };
    const u32 *const first = lens.first, *const second = lens.second;
    PELLUM_ALGO(level, " ch=%ld,frame=%d,optCenter:%fx%f,%fx%f,ratio=%f", d.channel,
                meta.frameCount, value(first[1]), value(first[2]), value(first[3]), value(first[4]),
                value(first[7]));
    PELLUM_ALGO(level, " ch=%ld,frame=%d,gravity:%f,%f,%f cxyCM[2]:%f,%f", d.channel,
                meta.frameCount, value(second[4]), value(second[5]), value(second[6]),
                value(second[2]), value(second[3]));
    PELLUM_ALGO(level, " ch=%ld,frame=%d,apsPixPFL=%f,PFLScale=%f,PPffset:%f %f", d.channel,
                meta.frameCount, value(first[0]), value(second[9]), value(second[7]),
                value(second[8]));
    // Neither crop is written in this method; the log shows what the block already holds.
    PELLUM_ALGO(level, " ch=%ld,frame=%d,pdeCrop:%d %d %d %d, %d %d %d %d", d.channel,
                meta.frameCount, to.pdeCrop.x, to.pdeCrop.y, to.pdeCrop.width, to.pdeCrop.height,
                to.pdeCropAux.x, to.pdeCropAux.y, to.pdeCropAux.width, to.pdeCropAux.height);
}

// Reports the depth input's size for this channel and platform, along with the warp table. Without
// an active warp the table is zeroed, so that an older frame's table cannot be taken for this
// one's.
void FrameSetup::DepthInputReport(sCIspMetaDataSharedDepthInput& to) {
    const sRectSize size =
        DepthInputSize(d.channel, CEnvironment::instance->PlatformIdGet(), DepthView().shape);
    to.size = {u16(size.width), u16(size.height)};
    if (d.paramVision.bPDEWarpActive)
        std::ranges::copy(d.paramVision.gdcTable, to.gdcTable);
    else
        std::ranges::fill(to.gdcTable, 0);
}

// Settings that a replay has to reuse are written only without bM2MInput. The enable flags, black
// levels and colour gains after that block are refreshed for either kind of input.
void FrameSetup::RawProcReport(sCIspMetaDataSharedRawProc& to) {
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    if (!d.bM2MInput) {
        const auto& given = raw.rnfFrameParams;
        to.blcOffsetAdjust = raw.blcOffsetAdjust;
        to.rnfEnabled = !block.IsRNFBypass();
        to.rnfKnob = tuning.rnfKnobCurr;
        to.rnfFirstFlag = to.rnfSecondFlag = 1;
        to.rnfReserved = 0;
        to.totalGain = given.totalGain;
        to.gainAnalog = given.gainAnalog;
        to.gainSensor = given.gainSensor;
        to.gainDigi = given.gainDigi;
        to.ev0Ratio = given.ev0Ratio;
        to.nrLevelWord = given.nrLevelWord;
        std::ranges::copy(given.awbNoiseWords, to.awbNoiseWords);
        // The use case in force takes its entry from the tuning applied now, the others from the
        // stored set. With useCase 1, entry 1 comes from mbnrConfigCurr and entry 0 from
        // raw.mbnr[0]. The bytes are copied raw, so both sources must share the section's layout.
        for (std::size_t use = 0; use < USE_CASE_TOT; ++use)
            std::memcpy(to.mbnr[use],
                        use == tuning.useCase ? &tuning.mbnrConfigCurr : &raw.mbnr[use],
                        sizeof(to.mbnr[use]));
        to.useCase = tuning.useCase;
        to.preservePedestal = tuning.bPreservePedestal;
        to.toneCurveType = u8(tuning.toneCurveType);
        to.zeroBias = raw.zeroBias;
    }
    to.dpcEnabled = block.IsDPCEnabled();
    to.fpcEnabled = block.IsFPCEnabled(0) || block.IsFPCEnabled(1);
    // Path 0 is asked when both are active. With neither active the field keeps its former value.
    if (d.paramStat[0].bActive || d.paramStat[1].bActive)
        to.pdpEnabled = !block.IsPDPBypass(d.paramStat[0].bActive ? 0 : 1);
    to.ctfEnabled = !drv.hNoiDrv.IsCTFBypass();
    to.ctfOffInReplay = 0;
    to.hrOn = meta.hr.on && !frame.pass_through();
    // Four sets go into two fields: the first average into blackAverage, then the second average
    // and both latest sets into blackOthers, in that order.
    std::ranges::copy(meta.blc.average[0], to.blackAverage);
    std::ranges::copy(meta.blc.average[1], to.blackOthers[0]);
    std::ranges::copy(meta.blc.latest[0], to.blackOthers[1]);
    std::ranges::copy(meta.blc.latest[1], to.blackOthers[2]);
    to.cct = meta.awb.cct;
    // wbGains holds what the mode in force uses, so it differs from awbGains, which is taken from
    // the metadata in either mode.
    const bool automatic = WhiteBalanceMode() == CONTROL_MODE_AUTO;
    copy_rgb(automatic ? meta.awb.gains : UsedWbGains().data(), to.wbGains);
    copy_rgb(meta.awb.wbGains, to.awbGains);
    copy_rgb(meta.awb.normGains, to.normGains);
    std::ranges::copy(meta.awb.colorCalGain, to.colorCalGain);
    std::ranges::copy(noi.lastCcm[frame.general()], to.ccm);
}

void FrameSetup::RGBProcReport(sCIspMetaDataSharedRGBProc& to) {
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    to.demosaicKnob = neutral_knob;
    to.totalGain = capped<u16>(tuning.frameTotalGain);
    to.normGain = capped<u16>(tuning.frameNormGain);
    // The cast compiles only while the parameter struct is exactly as large as 18 floats. Without
    // a sensor the default tuning stands in.
    const auto motion = std::bit_cast<std::array<float, 18>>(
        sensor != nullptr ? *sensor->CTFTuningParamGet() : default_tuning::temporal_filter);
    // Skips source entries 5 and 11: targets 0 to 4 read 0 to 4, targets 5 to 9 read 6 to 10, and
    // target 10 reads 12. Target 15 reads 17, the last one, so ctfMotion may have at most 16
    // entries.
    for (std::size_t i = 0; i < std::size(to.ctfMotion); ++i)
        to.ctfMotion[i] = fixed_16_16(motion[i + std::min<std::size_t>(i / 5, 2)]);
    // Explicit parameters replace the whole array. They are copied byte for byte, so they must
    // already be in fixed point.
    if (noi.ctfMotionParams) std::memcpy(to.ctfMotion, &*noi.ctfMotionParams, sizeof(to.ctfMotion));
    std::ranges::copy(noi.colorRangeCurr.matrix, to.csc);
    std::ranges::copy(noi.colorRangeCurr.levels.outputOffset, to.cscOffset);
    // A replay's first frame has no tables yet: the recorded state stays.
    if (!frame.replayed() || meta.frameCount > 1)
        to.ltcEnabled = !block.IsLTMBypass() && block.IsLTCEnable();
    to.clutEnabled = !block.IsCLUTBypass();
    to.ltmCcmOn = noi.ltm.ltmCcmOn;
    to.tnrAverageDone =
        noi.tnrAverageEnable && !noi.bypassTF && noi.tnrAverageCount >= noi.tnrAverageTarget;
    to.sdof = u8(meta.proc.sdofWord);
    // A channel that follows a master leaves its own distance alone and reports the master's, as
    // last stored there, together with the master's lock. Otherwise it is the gap to prevFrame:
    // frame 12 after frame 10 gives 2.
    if (!d.follows(meta)) noi.ltm.frameDistance = meta.frameCount - noi.ltm.prevFrame;
    const sAlgoControlChDescr& source = d.follows(meta) ? shared.master() : d;
    to.ltmLocked = source.paramNoiClr.ltmLocked || source.bBracketTuning;
    to.ltmFrameDistance = source.paramNoiClr.ltm.frameDistance;
    // Reset first, so that a frame without valid tables does not show an older curve.
    // LtmTablesReport sets both again when the tables are there.
    to.ltmValid = 0;
    std::ranges::fill(to.ltmGlobalCurve, 0);
    if (d.bM2MInput) return;
    to.hdrScore = 0; // until the frame's histograms bring one
    // The curve is reported only if one exists and gamma is in use; otherwise zeros replace
    // whatever an older frame left.
    if (drv.toneCurve && !block.IsGammaBypass()) {
        std::ranges::copy(drv.sceneCurve, to.toneCurve);
        PELLUM_ALGO(level, "save ToneCurve, toneFrame=%d, bSqrt=%d", noi.toneCurveFrame,
                    tuning.bSqrtToneCurveCurr);
    } else {
        std::ranges::fill(to.toneCurve, 0);
    }
    to.sqrtToneCurve = tuning.bSqrtToneCurveCurr;
}

// Reports where the tone grid lies, then its tables, then the tone curve with its histogram. It
// runs after RGBProcReport because it completes fields of that section.
void FrameSetup::ToneReport() {
    // These captures report the tables that are made from themselves, when they come.
    const MultiPassInfo& passes = d.currMultiPassInfo;
    // The comparison relies on the order of the mode values: HDR_CAPTURE and every mode numbered
    // above it count.
    const bool own_tables = d.bMultiPassPrep && passes.mpMode >= MULTI_PASS_MODE_HDR_CAPTURE;
    const LtmGrid grid = own_tables ? WholeToneGrid() : noi.ltm.grid;
    if (auto* const place = frame.host.section<sCIspMetaDataSharedLTMRegion>()) {
        place->startX = grid.region.startX;
        place->endX = grid.region.endX;
        place->startY = grid.region.startY;
        place->endY = grid.region.endY;
        place->interval = {grid.intervalX, grid.intervalY};
        place->offset[0] = grid.offsetX;
        place->offset[1] = grid.offsetY;
    }
    if (auto* const luts = frame.host.section<sCIspMetaDataSharedLTMLuts>()) {
        const BESParams::Output& out = bes.output[IMAGE_BE_OUTPUT_STILL];
        const sBTRect& crop = bes.cropRect[IMAGE_BE_OUTPUT_STILL];
        // Cleared before GridReport may set it again. The flag also guards the division by the
        // master's exposure further down, so a stale one would let an older frame's product be
        // divided once more. A replayed frame keeps its recorded flag.
        if (!frame.replayed()) luts->valid = 0;
        // Scales the grid step by the ratio of the still crop to its output. A step of 100 with
        // sbs at 1, a crop 4000 wide and an output 2000 wide gives 200 * 4000 / 2000 = 400.
        // Outside a still capture it is 0.
        luts->stillInterval[0] =
            d.bStillCap ? u16(quotient(u32(grid.intervalX << sbs) * crop.width, out.outWidth))
                        : u16{0};
        luts->stillInterval[1] =
            d.bStillCap ? u16(quotient(u32(grid.intervalY << sbs) * crop.height, out.outHeight))
                        : u16{0};
    }
    // The buffer must be picked by the same condition as the grid above, or the reported region
    // would belong to other tables.
    const HeldBuffer& buffer = own_tables ? passes.ltmBuf : noi.ltm.ltmBufCurr;
    // A replayed frame keeps its recorded tables. For others the full grid is copied only for
    // captures with their own tables, when the host requires it, with bM2MInput, or under manual
    // tone control.
    if (const auto* const tables = buffer.as<sLTMMetaDataBuffer>();
        tables != nullptr && !frame.replayed())
        LtmTablesReport(d, frame.host, *tables,
                        own_tables || d.is_required(CISP_META_DATA_LTM_LUTS, frame.still()) ||
                            d.bM2MInput || d.paramManual.is_manual(CONTROL_TYPE_LTM) ||
                            d.paramManual.is_manual(CONTROL_TYPE_LTM_GTC));
    // The host may send a slave's frame back alone, when nobody knows its master's exposure.
    if (auto* const luts = frame.host.section<sCIspMetaDataSharedLTMLuts>();
        luts != nullptr && luts->valid && !own_tables && !frame.replayed() && mastersExposure_ > 0)
        luts->exposureProduct = sWordPair::of(
            arch::saturate<u64>(double(luts->exposureProduct.value()) / mastersExposure_));
    if (d.bM2MInput) return;

    auto* const curve = frame.host.section<sCIspMetaDataSharedToneCurve>();
    // A following channel reports the shared curve, not its own.
    const auto* const made =
        (d.follows(meta) ? shared.sharedToneBuf : d.tone_curve()).as<sToneCurveMetaData>();
    // In this mode the section is emptied and carries only the lock flag; histogram and
    // toneFrameInfo are not touched.
    if (curve != nullptr && noi.bUseLtmRgbGTC) {
        *curve = {};
        curve->hostFlag = noi.ltmLocked;
    } else if (made != nullptr) {
        sCIspHistMetaData* const histogram = HostHistogram(frame.host);
        // The curve and the histogram each have their own validity mark, so one can be reported
        // without the other.
        if (curve != nullptr && made->hostSectionValid) *curve = made->hostSection;
        if (histogram != nullptr && made->histogram.flags[0] != 0) *histogram = made->histogram;
        if (hostRgb != nullptr) hostRgb->toneFrameInfo = made->frameInfo;
    }
}

void FrameSetup::InputReport(sCIspMetaDataSharedInput& to) {
    LensWordsReport(meta.lens, to);
    // The synchronisation test comes first on purpose: the pending flag is consumed only on a
    // synchronised frame, and otherwise waits for a later one. A result is thus reported once, and
    // other frames get zeros.
    const bool finding = is_synchronised(meta) && std::exchange(d.fodPending, false);
    to.fodValue = finding ? u16(shared.fod.value) : 0;
    to.fodScore = finding ? fixed_16_16(shared.fod.score) : 0;
    to.fodFlag = finding ? shared.fod.flag : u8{0};
    to.sbsEnabled = sbs;
    // Only ever set here; without either prescale channel the block's value stays.
    if (d.dmaEnable[DMA_PRESCALE0] || d.dmaEnable[DMA_PRESCALE1]) to.rawProcessed = 1;

    const sBTRect& delivered = meta.zoom.binningRect;
    const sRect16 all = {0, 0, u16(delivered.width), u16(delivered.height)};
    // The window is relative to the delivered image, so it starts at 0, 0. A video frame keeps the
    // windows it came with.
    if (!frame.video()) {
        to.window = to.rawDMASrcCropRect = all;
        to.windowOutput = {all.width, all.height};
    }
    const auto in_sensor = [&](const sBTRect& rect, bool asStill) {
        const sBTRect mapped = Mapped(DOMAIN_FES, DOMAIN_SENSOR, rect, asStill);
        return sRect16::of(no_larger_than(mapped, delivered));
    };
    // Moves a rectangle from the delivered image to sensor coordinates by adding the image's
    // origin: x 10 in an image that starts at 100 becomes 110. Unlike in_sensor, it does not cap
    // the size.
    const auto shifted = [&](const sBTRect& rect) {
        return sRect16::of({rect.x + delivered.x, rect.y + delivered.y, rect.width, rect.height});
    };
    if (d.camProcMode != CISP_CAM_PROCESSING_MODE_COLOR) {
        to.readOutCrop2 = to.readOutCrop3 = d.camProcMode == CISP_CAM_PROCESSING_MODE_INFRARED
                                                ? shifted(meta.zoom.rawDMASrcCropRect)
                                                : sRect16::of(delivered);
    } else {
        const sBTRect& main = d.bStillCap ? bes.stillCropInIsp : bes.cropRect[0];
        // The margin comes off only for a stabilised stream; a still keeps its full crop.
        to.readOutCrop2 =
            in_sensor(bes.visOn != 0 && !d.bStillCap ? without_margin(main) : main, d.bStillCap);
        to.readOutCrop3 = in_sensor(bes.cropRect[1], false); // the preview's beside a still, too
    }
    const sBTRect& ycc = noi.clrProcCroppedRectCurr;
    // A still's rectangle needs only the shift, while a stream's goes through the domain mapping.
    // Without such an output it is all zeros, and so is yccRect below, which takes its size from
    // here.
    to.yccCrop = !frame.has_ycc_output() ? sRect16{}
                 : d.bStillCap           ? shifted(ycc)
                                         : in_sensor(ycc, false);
    to.yccRect = {0, 0, to.yccCrop.width, to.yccCrop.height};
    to.stillCrop = d.bStillCap ? shifted(bes.stillCropInIsp) : sRect16{};
    to.stillRect = {0, 0, to.stillCrop.width, to.stillCrop.height};
}

void FrameSetup::OutputReport(sCIspMetaDataSharedOutput& to) {
    if (!d.bM2MInput) {
        // Both start at zero, so the section gets a defined value even if the controller writes
        // nothing.
        u16 lux = 0;
        eLuxScale scale = {};
        d.pLuxAdaptiveController->GetLuxLevel(&lux);
        d.pLuxAdaptiveController->GetLuxScale(&scale);
        to.luxLevel = lux;
        to.luxScale = scale;
        std::ranges::copy(noi.luxSuspended, to.luxSuspended);
        to.bStillCap = d.bStillCap;
        for (int i = 0; i < 2; ++i) {
            const sBTRect& valid = to.validRectYuv[i];
            PELLUM_ALGO(level, " ch=%ld,frame=%d,validRectYuv[%d]:%d %d %d %d", d.channel,
                        meta.frameCount, i, valid.x, valid.y, valid.width, valid.height);
        }
    }
    const sBTRect mapped = Mapped(DOMAIN_SBS, DOMAIN_SENSOR, noi.ltm.grid.region.rect());
    // The same choice as for readOutCrop2 in colour mode; keep the two in step so that the
    // reported crops agree.
    const sBTRect first = d.bStillCap      ? bes.stillCropInIsp
                          : bes.visOn != 0 ? without_margin(bes.cropRect[0])
                                           : bes.cropRect[0];
    // The order fixes the index in validRectRaw: the main or still output, the second output, then
    // the ycc tap.
    const std::tuple<bool, sBTRect, bool> outputs[] = {
        {bes.outEnable[0] || d.bStillCap, first, d.bStillCap},
        {bes.outEnable[1], bes.cropRect[1], false},
        {noi.ycc_tap(d.bStillCap), noi.clrProcCroppedRectCurr, d.bStillCap}};
    // An enabled output reports the part of its crop that the tone grid's region covers. A
    // disabled one still takes its slot, as an empty rectangle: with only the ycc tap on, entries
    // 0 and 1 are zero and entry 2 is filled.
    for (std::size_t i = 0; const auto& [on, crop, asStill] : outputs)
        to.validRectRaw[i++] =
            on ? no_larger_than(
                     Intersection(mapped, Mapped(DOMAIN_FES, DOMAIN_SENSOR, crop, asStill)),
                     meta.zoom.binningRect)
               : sBTRect{};
}

} // namespace algo
