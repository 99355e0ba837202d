// Commands for the noise and colour blocks.

#include "camera/filters/AlgoControl/FlowRequest.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

// Sets up the temporal filter, the tone curves, the colour conversion, the tone statistics and the
// knobs that follow the light. Most settings wait in paramNoiClr; handlers that take the drivers
// program their block at once, and several of those record the value as well. Tables and modes
// that depend on the light go to the channel's pLuxAdaptiveController instead. Switching off the
// temporal filter or the local tone mapping tables also gives up what they hold.
void TFConfig(Descr& d, u16 kSelect, u16 deltaSelect, bool history) {
    ALGO_REQUIRE(d, kSelect <= 1 && deltaSelect <= 1);
    PELLUM_MESSAGE(d.owner->DbgLevelGet(), "%s: TFCONFIG ch=%zu, kSelelct=%d deltaSelect=%d,HEn=%d",
                   d.owner->NameGet(), d.channel, kSelect, deltaSelect, history);
    NoiClrParams& noi = d.paramNoiClr;
    noi.kSelect = kSelect;
    noi.deltaSelect = deltaSelect;
    noi.tfHistory = history;
}

/// The flow takes the reference pictures from its pool; only their format counts here.
void BufConfig(Descr& d, void*, u32, void*, u32, u16, u16, u16, eFEPixelFormat format) {
    // The stored number is one higher than the enumeration's, so the enumerator with value 0 is
    // kept as 1. Formats beyond FE_PIXEL_FORMAT_RAW14 are kept as 0xFF.
    d.paramNoiClr.CTFPixFmt = format <= FE_PIXEL_FORMAT_RAW14 ? u8(format + 1) : u8{0xFF};
    ALGO_TRACE(d, " ch=%ld, CTFPixFmt=%d,%d", d.channel, d.paramNoiClr.CTFPixFmt, format);
}

/// Switched off, the flow lets go of the reference pictures at once: the host may want their
/// memory back before another frame comes.
void TFEnable(Descr& d, bool enable) {
    NoiClrParams& noi = d.paramNoiClr;
    PELLUM_MESSAGE(d.owner->DbgLevelGet(), "%s: TFENABLE ch=%zu, enable=%d", d.owner->NameGet(),
                   d.channel, enable);
    // Must come before the next line overwrites the old state. The count restarts only when the
    // filter goes from off to on; enabling it again while it runs keeps the count.
    if (enable && noi.tfBypassSettings) noi.ctfFrameCount = 0;
    noi.tfBypassSettings = noi.bypassTF = !enable;
    if (!enable) StopTemporalFilter(d);
}

/// All three components get the same curve, from `offset` on.
void GammaMemAccess(Descr& d, Drivers& drv, const u16* table, u16 offset, u16 read, u16 size,
                    u16 flag) {
    ToneCurve& curve = d.paramNoiClr.toneCurveDefault;
    // Written as a subtraction, after the offset is known to lie inside the curve, so that it
    // can't wrap. With 100 entries and offset 90, a size of 10 passes and 11 is refused. Reads are
    // held to the same limits.
    ALGO_REQUIRE(d, offset < curve.size() && size <= curve.size() - offset);
    // The driver's method takes a plain pointer for reading and writing alike, hence the cast.
    drv.hClrDrv.GammaMemAccess(const_cast<u16*>(table), offset, read, size, flag != 0);
    // The curve remembered with the drivers is dropped, as this access has gone past it.
    drv.toneCurve.reset();
    // Only a write changes the default curve, and just the part from the offset on; a read leaves
    // it as it was.
    if (read == 0) std::copy_n(table, size, curve.begin() + offset);
}

// Asking for the setting already marks it as changed, so this is for handlers that are about to
// write to it and not for mere reading.
sCLRProcColorRangeSetting& colour_range(Descr& d, eAlgoControlFlowType outputSelect) {
    PELLUM_CHECK(PRE, outputSelect < ALGOCTRL_FLOW_TOT);
    d.paramNoiClr.sbsUpdate = true; // the merge has the conversion's inverse
    return d.paramNoiClr.colorRange[outputSelect];
}

void CSCCoefficientsSet(Descr& d, const s16* coefficients, eAlgoControlFlowType flow) {
    Matrix3& matrix = colour_range(d, flow).matrix;
    // The matrix gives the length, so the sender's array must have at least as many coefficients.
    // The levels of the flow aren't touched.
    std::copy_n(coefficients, matrix.size(), matrix.begin());
}

void CSCConfigSet(Descr& d, const sCLRProcCSCSettings& settings, eAlgoControlFlowType flow) {
    colour_range(d, flow).levels = settings;
}

void ThumbnailConfigSet(Descr& d, Drivers& drv, const sThumbnailConfig& config) {
    // The index selects an element of thumbnailEnable as well as the driver's thumbnail, so it is
    // checked before either is used.
    ALGO_REQUIRE(d, config.index < HITH_MAX_THUMBNAIL_COUNT);
    d.paramNoiClr.hith.thumbnailEnable[config.index] = config.enable != 0;
    drv.hClrDrv.ThumbnailEnable(config.index, config.enable != 0);
    drv.hClrDrv.ThumbnailConfig(config.index, config.generation, config.input);
}

// A frame lays the statistics of its tones out by its own size, whatever these three have set.
void ThumbnailDownsampleSet(Descr& d, Drivers& drv, u16 x, u16 y) {
    // The block's size is noted in the layout as well as programmed.
    d.paramNoiClr.hith.layout.thumbnailBlock = {x, y};
    drv.hClrDrv.ThumbnailDownsampleFactorSet(x, y);
}

void LocalHistConfigSet(Descr& d, Drivers& drv, u32 input, u16 width, u16 height) {
    d.paramNoiClr.hith.layout.histogramBlock = {width, height};
    drv.hClrDrv.LocalHistogramConfig(input);
    drv.hClrDrv.LocalHistogramBlockSizeSet(width, height);
}

// Sets all of the tone statistics in one command, but only in the descriptor: it takes no drivers,
// so the hardware isn't programmed from here. The regions are copied, so the sender's rectangles
// aren't needed afterwards.
void HITHStatConfig(Descr& d, const std::array<bool, HITH_MAX_THUMBNAIL_COUNT>& thumbnails,
                    bool local, bool global, const sBTRect* thumbnailRegion,
                    const sBTRect* histogramRegion, sSize16 step, sSize16 block) {
    HithConfig& hith = d.paramNoiClr.hith;
    hith.thumbnailEnable = thumbnails;
    hith.localHistogram = local;
    hith.globalHistogram = global;
    hith.layout.thumbnailRegion = *thumbnailRegion;
    hith.layout.histogramRegion = *histogramRegion;
    hith.layout.thumbnailBlock = {step.width, step.height};
    hith.layout.histogramBlock = {block.width, block.height};
    // These conversions to start and end coordinates serve the traces alone; the layout above
    // keeps the rectangles as they came.
    const Region thumb = Region::of(*thumbnailRegion), hist = Region::of(*histogramRegion);
    ALGO_TRACE(d, " thumb:x=%d,%d,y=%d,%d,downSampe:%d,%d", thumb.startX, thumb.endX, thumb.startY,
               thumb.endY, step.width, step.height);
    ALGO_TRACE(d, " hist:x=%d,%d,y=%d,%d,blockSize=%d,%d", hist.startX, hist.endX, hist.startY,
               hist.endY, block.width, block.height);
}

// The exchange stores the new lock and yields the old one, so a fresh curve is asked for just on
// the step from locked to unlocked. Unlocking twice asks once, and the `|=` keeps a request that
// is still open.
void SubBlockLock(Descr& d, int component, bool lock) {
    // Equals LTM in the list of components.cpp, which isn't visible from here; the two have to
    // stay the same.
    constexpr int local_tone_mapping = 28;
    PELLUM_CHECK_TEXT(ASSERT, "0", component == local_tone_mapping);
    NoiClrParams& noi = d.paramNoiClr;
    // The curves that came meanwhile are lost, and the next would come when the light changes.
    noi.curveAfresh |= std::exchange(noi.ltmLocked, lock) && !lock;
}

void LTMTablesEnable(Descr& d, bool enable) {
    LtmState& ltm = d.paramNoiClr.ltm;
    // Set before the buffers are released, and on enabling this is all that happens: new tables
    // have to come before there is a buffer again.
    ltm.stopped = !enable;
    if (enable) return;
    ltm.ltmBuf.Release();
    ltm.flashOffBuf.Release();
    d.owner->PassDataForgo(d, PASS_DATA_LTM);
}

void LTMGridConfig(Descr&, Drivers& drv, s32 phaseX, s32 phaseY, u16 blockWidth, u16 blockHeight) {
    drv.hClrDrv.LTMGridConfig(phaseX, phaseY, blockWidth, blockHeight);
}

void LTMCompGainConfig(Descr&, Drivers& drv, u16 width, u16 height) {
    drv.hClrDrv.LTMCompGainConfig(width, height);
}

// Answers a constant of the buffer's type, so it needs neither a set-up nor drivers.
void HITHBufferSizeGet(Descr&, u32& size) { size = sHITHStatBuffer::size; }

void TFTNRAverageEnable(Descr& d, bool enable, u32 averageMode) {
    constexpr u32 CTF_AVERAGE_MODE_TOT = 2;
    ALGO_REQUIRE(d, averageMode < CTF_AVERAGE_MODE_TOT);
    NoiClrParams& noi = d.paramNoiClr;
    // The exchange yields the former switch, so averaging starts its count at 0 only when it goes
    // from off to on. Sending the same enable again doesn't disturb a running average.
    if (!std::exchange(noi.tnrAverageEnable, enable) && enable) noi.tnrAverageCount = 0;
}

// Takes the same path as switching the filter off, so the reference pictures are let go here too.
void StopCTF(Descr& d) { TFEnable(d, false); }

// `stills` is the index: element 0 is for frames other than stills, element 1 for stills.
void CNFEnable(Descr& d, bool enable, bool stills) { d.paramNoiClr.cnfEnable[stills] = enable; }

// --- knobs that follow the light ---

/// The knob in use becomes this one with the next frame, unless it follows the light.
void CNFKnobSet(Descr& d, u8 knob) {
    // This writes the controller's manual level, while CNFKnobGet answers cnfKnob from the
    // descriptor. A get straight after a set can therefore still return the former knob.
    d.pLuxAdaptiveController->OperationOf(LA_TABLE_ID_CNF).manualLevel = knob;
}

// One body for two commands: the table binds it with true for suspending and with false for
// resuming.
template <bool suspend>
void LuxAdaptationSuspend(Descr& d, u32 tableID) {
    ALGO_REQUIRE(d, tableID < LA_TABLE_ID_TOT);
    d.paramNoiClr.luxSuspended[tableID] = suspend;
}

void LuxAdaptationTableSet(Descr& d, u32 tableID, const sLATable& table, const sLATableBias& bias) {
    ALGO_REQUIRE(d, tableID < LA_TABLE_ID_TOT && bias.type <= bias.SCALE_KNOB);
    // The controller may turn the table down. The command is then refused before the bias is set,
    // so that a new bias isn't paired with the old table.
    ALGO_REQUIRE(d, d.pLuxAdaptiveController->SetLATable(tableID, &table));
    d.pLuxAdaptiveController->SetLABias(tableID, &bias);
}

void LuxAdaptationTableGet(Descr& d, u32 tableID, sLATable* table, sLATableBias* bias) {
    // Checked before either request, so with a bad number neither the table nor the bias is asked
    // for.
    ALGO_REQUIRE(d, tableID < LA_TABLE_ID_TOT);
    d.pLuxAdaptiveController->GetLATable(tableID, table);
    d.pLuxAdaptiveController->GetLABias(tableID, bias);
}

void LuxAdaptationInputModeSet(Descr& d, eLuxScale scale) {
    ALGO_REQUIRE(d, scale <= LUX_SCALE_LOG2);
    d.pLuxAdaptiveController->SetLuxScale(scale);
}

void LuxAdaptationInputModeGet(Descr& d, eLuxScale* scale) {
    d.pLuxAdaptiveController->GetLuxScale(scale);
}

void LuxAdaptationOpModeSet(Descr& d, u32 tableID, u32 mode) {
    ALGO_REQUIRE(d, tableID < LA_TABLE_ID_TOT);
    d.pLuxAdaptiveController->OperationOf(tableID).mode = mode;
}

} // namespace

// The rows for the SH and LCE knobs use the variants that check the use case before they index the
// field. The other `stores` rows take the value as it comes, so a field that needs a limit has to
// get a handler of its own.
constinit const Handlers noise_colour_handlers{
    row<TFConfig>(algo_command::TFConfig),
    row<BufConfig>(algo_command::BufConfig),
    row<TFEnable>(algo_command::TFEnable),
    row<GammaMemAccess>(algo_command::GammaMemAccess),
    row<CSCCoefficientsSet>(algo_command::CSCCoefficientsSet),
    row<CSCConfigSet>(algo_command::CSCConfigSet),
    row<ThumbnailConfigSet>(algo_command::ThumbnailConfigSet),
    row<LTMGridConfig>(algo_command::LTMGridConfig),
    row<ThumbnailDownsampleSet>(algo_command::ThumbnailDownsampleSet),
    row<LocalHistConfigSet>(algo_command::LocalHistConfigSet),
    row<HITHStatConfig>(algo_command::HITHStatConfig),
    row<SubBlockLock>(algo_command::SubBlockLock),
    row<stores<ALGO_FIELD(paramNoiClr.bSqrtToneCurve)>>(algo_command::SqrtToneCurveEnable),
    row<stores<ALGO_FIELD(paramNoiClr.bUseLtmRgbGTC)>>(algo_command::LTMRGBToneCurveEnable),
    row<LTMTablesEnable>(algo_command::LTMTablesEnable),
    row<LTMCompGainConfig>(algo_command::LTMCompGainConfig),
    row<HITHBufferSizeGet>(algo_command::HITHBufferSizeGet),
    row<TFTNRAverageEnable>(algo_command::TFTNRAverageEnable),
    row<stores<ALGO_FIELD(paramNoiClr.tnrAverageTarget)>>(algo_command::TFTNRAverageFrameCountSet),
    row<stores<ALGO_FIELD(paramNoiClr.ctfMotionParams)>>(algo_command::CTFParamSet),
    row<StopCTF>(algo_command::StopCTF),
    row<stores_by_use<ALGO_FIELD(paramNoiClr.yshKnob)>>(algo_command::SHKnobSet),
    row<answers_by_use<ALGO_FIELD(paramNoiClr.yshKnob)>>(algo_command::SHKnobGet),
    row<stores_by_use<ALGO_FIELD(paramNoiClr.lceKnob)>>(algo_command::LCEKnobSet),
    row<answers_by_use<ALGO_FIELD(paramNoiClr.lceKnob)>>(algo_command::LCEKnobGet),
    row<stores<ALGO_FIELD(paramNoiClr.nfKnob)>>(algo_command::NFKnobSet),
    row<answers<ALGO_FIELD(paramNoiClr.nfKnob)>>(algo_command::NFKnobGet),
    row<CNFKnobSet>(algo_command::CNFKnobSet),
    row<answers<ALGO_FIELD(paramNoiClr.cnfKnob)>>(algo_command::CNFKnobGet),
    row<CNFEnable>(algo_command::CNFEnable),
    row<LuxAdaptationSuspend<true>>(algo_command::LuxAdaptationSuspend),
    row<LuxAdaptationSuspend<false>>(algo_command::LuxAdaptationResume),
    row<LuxAdaptationTableSet>(algo_command::LuxAdaptationTableSet),
    row<LuxAdaptationTableGet>(algo_command::LuxAdaptationTableGet),
    row<LuxAdaptationInputModeSet>(algo_command::LuxAdaptationInputModeSet),
    row<LuxAdaptationInputModeGet>(algo_command::LuxAdaptationInputModeGet),
    row<LuxAdaptationOpModeSet>(algo_command::LuxAdaptationOpModeSet),
    row<stores<ALGO_FIELD(paramNoiClr.ltmProcMode)>>(algo_command::LTMProcModeSet),
    row<stores<ALGO_FIELD(paramNoiClr.ltmMetaDataPadded)>>(algo_command::LTMMetaDataConfig),
};

} // namespace algo
