// Local tone mapping: the statistics for the next tables, and the newest tables for this frame.
// Tables are some frames old, so the picture is first brought back to the exposure that they were
// made for.

#include "arch/round_up.h"
#include "arch/saturate.h"
#include "camera/drivers/Algorithm/LTM/exposure_ratio.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"

namespace algo {
namespace {
// Sets up one frame's tone mapping in the colour block: it switches on the statistics, picks the
// tables, loads their grid and works out gains that bridge the difference in exposure. A recorded
// grid takes precedence over the held tables, and a still flash uses neither. The steps hand their
// results on through noi.ltm, so the buffer has to be chosen before its tables are loaded, and the
// grid's geometry must be in place before the table's descriptor is built. A camera pair's
// exposure ratio has to be settled first, because the gains multiply it in.
constexpr u16 compensation_gains = 81;

float exposure_of(const sAEMetaData& ae) {
    return float(ae.gainSensor) * float(ae.integrationTimeUs) * float(ae.gainAnalog);
}

/// The engine reads lines that begin at whole blocks, and the host's may not.
u32 line_of(u16 columns, bool matrices) {
    constexpr u32 block = 64;
    const u32 entries = matrices ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    // An entry takes two bytes. A row of 1000 bytes becomes one of 1024.
    return u32(arch::round_up(2u * columns * entries, block));
}
} // namespace

/// Also of a frame whose colours nobody wants, as its metadata tell of the tone tables.
void FrameSetup::PairExposureSet() {
    if (!d.bInSync || frame.general()) return;
    const float product = exposure_of(ae) * ae.gainDigi * ae.ev0Ratio;
    // Previews come between the stills of a pair, and may be exposed otherwise.
    const bool paired = d.bStillCap && shared.stillPair.tag == meta.syncTag.tag;
    const float masters = paired ? shared.stillPair.exposureProduct
                                 : shared.master().paramNoiClr.ltm.msExposureProduct[false];
    // A master at 3,000,000 and this camera at 2,000,000 give 1.5, with which LTMGainsSet turns
    // this camera's exposure into the master's. A zero on either side falls back on the default
    // ratio instead of dividing. A camera with tones of its own keeps the value it has.
    if (d.bMaster)
        noi.ltm.msExposureProduct[d.bStillCap] = product;
    else if (!HasOwnTones())
        mastersExposure_ = masters != 0 && product != 0 ? masters / product : d.msSlaveDefaultRatio;
}

void FrameSetup::LTMSetup() {
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    LtmState& ltm = noi.ltm;
    const bool hith = HITHSetup(), fresh = std::exchange(ltm.bNewLtmBuf, false);
    SETUP_MESSAGE(level,
                  " ch=%ld,frame=%d,HITHEn=%d,bNewLtmBuf=%d,strobStatus=%d,FS=%d,replace=%d,"
                  "msCtrlEn=%d,%d",
                  d.channel, meta.frameCount, hith, fresh, meta.strobeActive, meta.flash.active,
                  frame.extra.bUseRefFrame, shared.bMSControlActive, d.bMaster);
    ltm.ltmBufCurr = LTMBufferChoose();
    const auto* tables = ltm.ltmBufCurr.as<sLTMMetaDataBuffer>();
    if (tables != nullptr)
        SETUP_MESSAGE(level, " ch=%ld,frame=%d, LTM statFrame:%d, %d", d.channel, meta.frameCount,
                      tables->meta.frameCount, tables->meta.valid);
    // A flash's first pass measures the picture as it is.
    if (d.bStillFlash || d.in_pass(MULTI_PASS_MODE_FLASH_CAPTURE, 1) ||
        (tables != nullptr && !tables->meta.valid))
        tables = nullptr;

    // Cleared up front, because LTMReplay and LTMTablesSet fill these in only when they succeed. A
    // refused grid thus leaves no table of an earlier frame behind.
    ltm.table = {};
    ltm.ltmCcmOn = false;
    const std::optional<sLTMMetaData> recorded = d.bStillFlash ? std::nullopt : LTMReplay();
    if (recorded) tables = nullptr;
    ltm.ltmOn = recorded || (tables != nullptr && LTMTablesSet(*tables));
    SETUP_MESSAGE(level, " ch=%ld,frame=%d,enLTM=%i,linLTM=%i,ms=%i,still=%i", d.channel,
                  meta.frameCount, ltm.ltmOn, tuning.bSqrtToneCurveCurr, d.bInSync, frame.still());
    const sLTMMetaData* const newest = ltm.ltmOn && tables != nullptr ? &tables->meta : nullptr;
    // Decides how LTMGainsSet compares exposures: by their products if the tables belong to this
    // scene, or else by the exposure ratios alone.
    const bool ofItsScene = recorded || !(frame.from_memory() || TonesFrom().ltm.held);
    LTMGainsSet(recorded ? &*recorded : newest, ofItsScene, hith);
    // Tone mapping would have made up for it.
    if (d.bStillFlash) ltm.goc1Gain = capped<u16>(u32{ae.gainDigi} * ae.ev0Ratio >> 8);
    // Without tables the block still runs, as its linear filter carries the gain from LTMGainsSet.
    // Only a still flash bypasses it, and its gain then sits in goc1Gain, in 256ths: gainDigi 512
    // with ev0Ratio 256 gives 512, a factor of 2. That has to be stored after LTMGainsSet, which
    // writes the same field.
    block.LTMBypass(d.bStillFlash);
    block.LTMHorzFiltEnable(true);
    block.LTMwMixLUTEnable(ltm.ltmOn);
    block.LTCEnable(ltm.ltmOn);
    block.LTMCCMEnable(ltm.ltmCcmOn);
    if (!ltm.ltmOn) block.LTMGTCEnable(false);
    block.LTMGridSizeSet(ManualParams::ltmColumns, ManualParams::ltmRows);
    block.LTMBorderReplicationEnable(ltm.grid.borderReplication);
    block.LTMLumaShiftSet(noi.ccmHalfScale ? 10 : 11);
    d.dmaEnable[DMA_LTM_GRID] = ltm.ltmOn;

    drv.hNoiDrv.CSCOffsetSet(NOI_PROC_CSC4, filled<s32, 3>(0).data(), filled<s32, 3>(0).data());
    block.CLUTBypass(frame.monochrome() || !noi.ccmHalfScale);
    meta.proc.ccmHalfScaleOut = noi.ccmHalfScale;
    block.GOC2GainsSet(
        filled<u32, 3>(tables != nullptr ? capped<u16>(4u * tables->meta.outputGain) : 4096)
            .data());
}

bool FrameSetup::HITHSetup() {
    constexpr u32 luma_input = 2;
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    const HithConfig& config = noi.hith;
    const sLTMBlockSize& layout = config.layout;
    bool on =
        d.follows(meta) ? d.slaveRefresh : d.bM2MInput || is_due(Slot::tone_statistics, meta, true);
    if (!frame.video() || d.bBracketTuning) on = false;
    // Replaces the decision so far rather than narrowing it, so that the first pass of a flash
    // capture, or of a mode numbered above it, is measured even when it isn't a video frame.
    if (d.bMultiPassPrep)
        on = d.currMultiPassInfo.passId == 1 &&
             d.currMultiPassInfo.mpMode >= MULTI_PASS_MODE_FLASH_CAPTURE;
    on = on && lies_within(layout.histogramRegion, noi.inWidth, noi.inHeight);

    for (u16 i = 0; i < HITH_MAX_THUMBNAIL_COUNT; ++i)
        block.ThumbnailEnable(i, on && config.thumbnailEnable[i]);
    block.LocalHistogramEnable(on && config.localHistogram);
    block.GlobalHistogramEnable(on && config.globalHistogram);
    if (!on) return false;

    d.dmaEnable[DMA_THUMBNAIL] = config.planes() != 0;
    d.dmaEnable[DMA_LOCAL_HISTOGRAM] = config.localHistogram;
    block.ThumbnailConfig(0, 1, luma_input);
    block.ThumbnailDownsampleFactorSet(u16(layout.thumbnailBlock.width),
                                       u16(layout.thumbnailBlock.height));
    block.LocalHistogramConfig(luma_input);
    block.LocalHistogramBlockSizeSet(u16(layout.histogramBlock.width),
                                     u16(layout.histogramBlock.height), u16(layout.block.width),
                                     u16(layout.block.height));
    block.LocalHistogramShiftSet(layout.statisticsShift);
    meta.proc.hithUseCase = d.bStillCap;
    return true;
}

HeldBuffer FrameSetup::LTMBufferChoose() {
    LtmState& ltm = noi.ltm;
    // The tables that a flash's light has made are of no use once it is over. Its photograph may
    // come behind the first previews without it, when there are newer ones already.
    if (frame.video()) {
        const bool flashing = meta.flash.active != 0;
        // The tables from before the flash are stored once: later flashing frames find flashOffBuf
        // filled and can't overwrite them.
        if (flashing && !ltm.flashOffBuf && meta.masterCamPreview) ltm.flashOffBuf = ltm.ltmBuf;
        if (!flashing && ltm.flashOffBuf) ltm.ltmBuf = std::move(ltm.flashOffBuf);
    }

    // From here the first match wins: the buffer named in the metadata, the pair's tones, the
    // pass's own, the reference frame's, and last the one that TonesFrom leads to.
    if (frame.general()) return HeldBuffer::Share(meta.proc.ltmBufRef);
    if (mastersTones) return shared.stillPair.tones;
    if (HasOwnTones()) return d.currMultiPassInfo.ltmBuf;
    if (CBuffer* const reference = frame.buffer(CIC_BUFFER_SIFR);
        frame.extra.bUseRefFrame && record_in<sLTMMetaDataBuffer>(reference) != nullptr)
        return HeldBuffer::Share(reference);
    return TonesFrom().ltm.ltmBuf;
}

/// A frame that the host sends back may show another scene than the tables, and so may any while
/// the host holds them: then only the gain counts that it is to be shown with.
void FrameSetup::LTMGainsSet(const sLTMMetaData* tables, bool ofItsScene, bool hith) {
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    LtmState& ltm = noi.ltm;
    const float ratio = computeExposureRatio(meta), isp = ae.gainDigi / 256.0f;
    const float exposure = exposure_of(ae);
    // The gain is in 4096ths, so an hr.gain of 8192 halves the exposure. Zero is ruled out before
    // the division.
    float eit = meta.hr.on && meta.hr.gain != 0 ? exposure * 4096 / meta.hr.gain : exposure;
    eit *= mastersExposure_;

    // The ISP's gain is split: the curves apply its soft part, and a plain factor the rest.
    float scale = 1, tablesRatio = 1, soft = isp, hard = 1;
    if (tables != nullptr && tuning.bSqrtToneCurveCurr) {
        // Makes ratio / tablesRatio come to 1 below. As scale also stays 1, this curve gets no
        // extra gain from the filter.
        tablesRatio = ratio;
    } else if (tables != nullptr) {
        tablesRatio = tables->exposureRatio;
        // The soft gain may move a quarter away from the one that the tables were made with. With
        // softGain 2 and isp 3, soft is 2.5 and hard is 3 / 2.5 = 1.2; with isp 1, soft is 1.5 and
        // hard stays at 1.
        soft = std::min(std::max(isp, 0.75f * tables->softGain), 1.25f * tables->softGain);
        hard = std::max(isp / soft, 1.0f);
        // For tables of the same scene the products are compared: 6,000,000 then and 3,000,000 now
        // give a scale of 2. If the tables have no product or eit is below 1, scale stays 1.
        if (!ofItsScene)
            scale = ratio / tablesRatio;
        else if (eit >= 1 && tables->exposureProduct != 0)
            scale = float(tables->exposureProduct) / eit;
        if (!d.bStillCap) ltm.prevFrame = tables->frameCount;
    }
    meta.proc.ltmExpSplit[0] = soft;
    meta.proc.ltmExpSplit[1] = hard;

    // In 2048ths: a scale of 1 gives 2048, which weights that add up to 1 split into about 436,
    // 1464 and 147. The middle share reaches its signed limit at a scale of about 22, luma its own
    // at about 32.
    const u16 luma = arch::saturate<u16>(scale * 2048);
    const auto share_of = [&](float weight) { return arch::saturate<s16>(weight * luma); };
    block.LTMCoeffAvgYSet(std::array{share_of(0.213f), share_of(0.715f), share_of(0.072f)}.data());
    block.LTMCoeffMaxYSet(filled<u16, 3>(luma).data());
    block.LTMSelMixSet(0);
    if (hith) {
        meta.proc.ltmExpSplit[2] = hard / scale;
        block.LocalHistogramOffsetScaleSet(0, arch::saturate<u16>(hard / scale * 2048));
        std::array<u16, 4> scales = {512, 512, 512, 256};
        if (!noi.ccmHalfScale) {
            scales.fill(arch::saturate<u16>(256 * ratio));
            scales[3] = arch::saturate<u16>(256 * ratio / scale);
        }
        block.GlobalHistogramOffsetScaleSet(filled<u16, 4>(0).data(), scales.data());
    }

    // A raw picture of the host's has its gain from white balance.
    const bool wholeRatio =
        !frame.general() && (d.bStillCap || TonesFrom().ltmLocked || tables == nullptr);
    const float total = wholeRatio ? ratio / tablesRatio : scale;

    // The block's own gain ends below 8; the gain stage behind it takes the powers of two beyond.
    float linear = total;
    // A total of 20 goes to 10 and then 5 while goc1Gain goes from 256 to 1024, so their product
    // stays the same. The limit of 0x8000 is reached after seven halvings, so a total of 1024 or
    // more leaves linear at 8 or above, and the tap below saturates.
    for (ltm.goc1Gain = 256; linear >= 8 && ltm.goc1Gain < 0x8000; linear /= 2)
        ltm.goc1Gain = static_cast<u16>(ltm.goc1Gain * 2);
    ltm.linearGain = linear;
    // With one tap set and the others zero the filter is a plain factor, in 4096ths. A linear
    // below 8 just fits into 16 signed bits.
    const std::array<s16, 16> taps = {arch::saturate<s16>(4096 * linear)};
    block.LTMLinFiltCoeffSet(taps.data());
    SETUP_MESSAGE(level, " LTM fc=%i,eit=%llu,sftGn=%.3f,expRat=%.3f", ltm.prevFrame,
                  static_cast<unsigned long long>(eit), double{soft}, double{tablesRatio});
    SETUP_MESSAGE(level, " Gain split: isp=%.3f, nxtHrd=%.3f, nxtSft=%.3f", double{isp},
                  double{hard}, double{soft});
    SETUP_MESSAGE(level, " Scalers yScale=%.3f, outScale=%.3f, hithScale=%.3f", double{scale},
                  double{total}, double{hard / scale});
    SETUP_MESSAGE(level, " Gains tot=%.3f linFilt=%.3f, GOC1=%.3f\n", double{total}, double{linear},
                  ltm.goc1Gain / 256.0);
}

bool FrameSetup::LTMTablesSet(const sLTMMetaDataBuffer& tables) {
    CISPCLRProcDrvFiske& block = drv.hClrDrv;
    ManualParams& manual = d.paramManual;
    LtmState& ltm = noi.ltm;
    const sLTMMetaData& header = tables.meta;
    const bool straight = tuning.bSqrtToneCurveCurr;
    const ToneCurve& global =
        manual.is_manual(CONTROL_TYPE_LTM_GTC) ? manual.ltmGtc : tables.ltmGlobalLUT;
    block.CompGainMemAccess(const_cast<u16*>(header.compensationGains), 0, compensation_gains,
                            true);
    block.LTMGTCEnable(!straight);
    if (!straight) drv.cfgDb.WriteTable(TABLE_LTM_GLOBAL, global.data(), u32(global.size()));

    // A manual grid needs a stride and isn't used with the square-root curve. It is copied only
    // when it has changed or no copy is held, and ltmChanged is cleared only after success, so a
    // failed copy is tried again with the next frame.
    if (manual.is_manual(CONTROL_TYPE_LTM) && manual.ltmStride != 0 && !straight) {
        const u32 line = line_of(manual.ltmColumns, manual.ltmCcm);
        if ((manual.ltmChanged || !ltm.ltmTableCopy) &&
            !LTMGridCopy(manual.pLTMData.get(), manual.ltmStride, line, manual.ltmRows))
            return false;
        manual.ltmChanged = false;
        ltm.tableOwner = ltm.ltmTableCopy.get();
        LTMGridUse(ltm.tableOwner->DataPointer(), line, manual.ltmColumns, manual.ltmRows,
                   manual.ltmCcm);
        return true;
    }
    ltm.tableOwner = ltm.ltmBufCurr.get();
    LTMGridUse(straight ? tables.bracketLuts : tables.luts, header.stride,
               u16(header.lutsCountX + LTM_BORDER), u16(header.lutsCountY + LTM_BORDER),
               header.lutCcm);
    return true;
}

/// What the recorded grid was made for. Nothing: the frame has none that the block can take.
std::optional<sLTMMetaData> FrameSetup::LTMReplay() {
    const auto* const luts = Recorded(frame.host.section<sCIspMetaDataSharedLTMLuts>());
    const auto* const place = frame.host.section<sCIspMetaDataSharedLTMRegion>();
    if (luts == nullptr || place == nullptr || !luts->valid || !luts->padded) return {};
    const sCIspMetaDataSharedLTMRegion at = *place;
    const u16 stride = luts->stride, columns = luts->lutsCountXPadded,
              rows = luts->lutsCountYPadded;
    const bool matrices = luts->cellEntries == LTM_CCM_CELL_ENTRIES;
    const std::size_t bytes = std::size_t{stride} * rows;
    const LtmGrid grid = {{at.startX, at.startY, at.endX, at.endY},
                          at.offset[0],
                          at.offset[1],
                          at.interval.width,
                          at.interval.height};
    // An entry is two bytes, hence the even stride and the factor of 2. The upper 16 bits of an
    // offset are a whole cell: 0x20000 is cell 2 and needs at least three columns. LTMGridCopy
    // relies on the size check, as it reads rows from lutsMem without one of its own.
    if (bytes == 0 || bytes > sizeof(luts->lutsMem) || columns == 0 || stride % 2 != 0 ||
        2 * columns * (matrices ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES) > stride ||
        !lies_within(grid.region.rect(), noi.inWidth, noi.inHeight) || grid.intervalX == 0 ||
        grid.intervalY == 0 || grid.offsetX >> 16 >= columns || grid.offsetY >> 16 >= rows) {
        PELLUM_ALGO_ERROR(level, "ch=%ld: the recorded tone grid doesn't fit", d.channel);
        return {};
    }
    const u32 line = line_of(columns, matrices);
    if (!LTMGridCopy(luts->lutsMem, stride, line, rows)) return {};
    d.paramManual.ltmChanged = true; // its copy has gone

    LtmState& ltm = noi.ltm;
    ltm.grid = grid;
    ltm.tableOwner = ltm.ltmTableCopy.get();
    drv.hClrDrv.LTMRegionSet(at.startX, at.startY, at.endX, at.endY);
    drv.hClrDrv.LTMGridConfig(grid.offsetX, grid.offsetY, grid.intervalX, grid.intervalY);
    drv.hClrDrv.LTMGTCEnable(true);
    drv.cfgDb.WriteTable(TABLE_LTM_GLOBAL, luts->globalLut, u32(std::size(luts->globalLut)));
    // No compensation gains are taken from the recording, so the block is given ones that stand
    // for none instead of keeping those of earlier tables.
    drv.hClrDrv.CompGainMemAccess(filled<u16, compensation_gains>(LTM_NO_COMPENSATION).data(), 0,
                                  compensation_gains, true);
    LTMGridUse(ltm.tableOwner->DataPointer(), line, columns, rows, matrices);

    // A recorded zero counts as 1. The cast keeps values above 32767 positive: 0x8000 gives 128
    // and not -128.
    const auto factor = [](s16 recorded) { return recorded != 0 ? float(u16(recorded)) / 256 : 1; };
    // Only the four fields that LTMGainsSet reads are filled in; the rest stay zero.
    sLTMMetaData header = {};
    header.frameCount = luts->ltmFrame;
    header.exposureProduct = luts->exposureProduct.value();
    header.softGain = factor(luts->softGain);
    header.exposureRatio = factor(luts->exposureRatio);
    return header;
}

bool FrameSetup::LTMGridCopy(const void* cells, u32 stride, u32 line, u16 rows) {
    HeldBuffer& copy = noi.ltm.ltmTableCopy;
    // Given back before the pool is asked, so a replacement doesn't need two buffers at once.
    // After a failure the copy is empty, which makes LTMTablesSet ask for a new one.
    copy.Release();
    copy = HeldBuffer::From(shared.ltmAuxPool);
    if (!copy || line * rows > copy->Size()) {
        PELLUM_ALGO_ERROR(level, "ch=%ld: no buffer for a tone grid of %u bytes", d.channel,
                          line * rows);
        copy.Release();
        return false;
    }
    // Rows move from the source's stride to the engine's: with 1000 and 1024, row 1 is read at
    // 1000 and written at 1024. The shorter of the two bounds each copy, so it neither reads
    // beyond its row nor writes into the next.
    for (std::size_t row = 0; row < rows; ++row)
        std::memcpy(copy.as<std::byte>() + row * line,
                    static_cast<const std::byte*>(cells) + row * stride, std::min(line, stride));
    copy->WriteBack();
    return true;
}

void FrameSetup::LTMGridUse(const void* cells, u32 stride, u16 columns, u16 rows, bool matrices) {
    LtmState& ltm = noi.ltm;
    const u16 entries = matrices ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    // Offsets have 16 fraction bits: 0x28000 gives cell 2, and a negative offset starts at cell 0.
    const auto first = [](s32 offset) { return std::max(offset >> 16, 0); };
    ltm.ltmCcmOn = matrices;
    // This holds an address only. The buffer behind it is the one in tableOwner, which the callers
    // set first. Columns are counted in entries here, not in cells.
    ltm.table = {reinterpret_cast<std::uintptr_t>(cells),
                 stride * rows,
                 u16(stride),
                 u16(first(ltm.grid.offsetX) * entries),
                 u16(first(ltm.grid.offsetY)),
                 u16(columns * entries),
                 rows};
}

} // namespace algo
