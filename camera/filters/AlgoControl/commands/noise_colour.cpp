// Commands for the noise and colour blocks.

#include "camera/filters/AlgoControl/FlowRequest.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void TFConfig(Descr& d, u16 kSelect, u16 deltaSelect, bool history) {
    NoiClrParams& noi = d.paramNoiClr;
    noi.kSelect = kSelect;
    noi.deltaSelect = deltaSelect;
    noi.tfHistory = history;
}

/// The flow takes the reference pictures from its pool; only their format counts here.
void BufConfig(Descr& d, void*, u32, void*, u32, u16, u16, u32, eFEPixelFormat format) {
    d.paramNoiClr.CTFPixFmt = format <= FE_PIXEL_FORMAT_RAW14 ? u8(format + 1) : u8{0xFF};
}

/// Switched off, the flow lets go of the reference pictures at once: the host may want their
/// memory back before another frame comes.
void TFEnable(Descr& d, bool enable) {
    NoiClrParams& noi = d.paramNoiClr;
    if (enable && noi.tfBypassSettings) noi.ctfFrameCount = 0;
    noi.tfBypassSettings = noi.bypassTF = !enable;
    if (!enable) StopTemporalFilter(d);
}

/// All three components get the same curve, from `offset` on.
void GammaMemAccess(Descr& d, Drivers& drv, const u16* table, u32 offset, u32 read, u32 size,
                    bool flag) {
    ToneCurve& curve = d.paramNoiClr.toneCurveDefault;
    PELLUM_CHECK(PRE, offset <= curve.size() && size <= curve.size() - offset);
    drv.hClrDrv.GammaMemAccess(const_cast<u16*>(table), u16(offset), u16(read), u16(size), flag);
    drv.toneCurve.reset();
    if (read == 0) std::copy_n(table, size, curve.begin() + offset);
}

sCLRProcColorRangeSetting& colour_range(Descr& d, eAlgoControlFlowType outputSelect) {
    PELLUM_CHECK(PRE, outputSelect < ALGOCTRL_FLOW_TOT);
    d.paramNoiClr.sbsUpdate = true; // the merge has the conversion's inverse
    return d.paramNoiClr.colorRange[outputSelect];
}

void CSCCoefficientsSet(Descr& d, const s16* coefficients, eAlgoControlFlowType flow) {
    Matrix3& matrix = colour_range(d, flow).matrix;
    std::copy_n(coefficients, matrix.size(), matrix.begin());
}

void CSCConfigSet(Descr& d, const sCLRProcCSCSettings& settings, eAlgoControlFlowType flow) {
    colour_range(d, flow).levels = settings;
}

void ThumbnailConfigSet(Descr& d, Drivers& drv, const sThumbnailConfig& config) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->config.index < HITH_MAX_THUMBNAIL_COUNT",
                      config.index < HITH_MAX_THUMBNAIL_COUNT);
    d.paramNoiClr.hith.thumbnailEnable[config.index] = config.enable != 0;
    drv.hClrDrv.ThumbnailEnable(config.index, config.enable != 0);
    drv.hClrDrv.ThumbnailConfig(config.index, config.generation, config.input);
}

void LTMGridConfig(Descr&, Drivers& drv, u16 phaseX, u16 phaseY, u16 blockWidth, u16 blockHeight) {
    drv.hClrDrv.LTMGridConfig(phaseX, phaseY, blockWidth, blockHeight);
}

void LTMLock(Descr& d, bool lock) { d.paramNoiClr.ltmLocked = lock; }
void SqrtToneCurveEnable(Descr& d, bool enable) { d.paramNoiClr.bSqrtToneCurve = enable; }
void LTMRGBToneCurveEnable(Descr& d, bool enable) { d.paramNoiClr.bUseLtmRgbGTC = enable; }

void LTMCompGainConfig(Descr&, Drivers& drv, u32 width, u32 height) {
    drv.hClrDrv.LTMCompGainConfig(u16(width), u16(height));
}

void HITHBufferSizeGet(Descr&, u32& size) { size = sHITHStatBuffer::size; }

} // namespace

constinit const Handlers noise_colour_handlers{
    row<TFConfig>(algo_command::TFConfig),
    row<BufConfig>(algo_command::BufConfig),
    row<TFEnable>(algo_command::TFEnable),
    row<GammaMemAccess>(algo_command::GammaMemAccess),
    row<CSCCoefficientsSet>(algo_command::CSCCoefficientsSet),
    row<CSCConfigSet>(algo_command::CSCConfigSet),
    row<ThumbnailConfigSet>(algo_command::ThumbnailConfigSet),
    row<LTMGridConfig>(algo_command::LTMGridConfig),
    row<LTMLock>(algo_command::LTMLock),
    row<SqrtToneCurveEnable>(algo_command::SqrtToneCurveEnable),
    row<LTMRGBToneCurveEnable>(algo_command::LTMRGBToneCurveEnable),
    row<LTMCompGainConfig>(algo_command::LTMCompGainConfig),
    row<HITHBufferSizeGet>(algo_command::HITHBufferSizeGet),
};

} // namespace algo
