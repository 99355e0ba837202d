// Commands for the back end's scalers.

#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/commands/handlers.h"
#include "camera/system/CSystemConfigurator.h"

namespace algo {
namespace {

// Takes the host's settings for the back end's outputs and for the colour processor's YCC tap. The
// handlers take no drivers, so they also run on a channel that has none yet: settings land in the
// descriptor, in paramBES for the scaler outputs and in paramNoiClr for the tap. Selectors of
// scaler outputs pass through output_of, which checks them before an array is indexed. Changes to
// an output's size or to what is switched on also raise outputsChanged, while an enabling tied to
// a later frame is parked in pendingEnable.
BESParams::Output& output_of(Descr& d, u32 selector) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->selector < IMAGE_BE_OUTPUT_TOT", selector < IMAGE_BE_OUTPUT_TOT);
    // The result is a reference into the descriptor, so what callers write through it changes the
    // channel's settings directly.
    return d.paramBES.output[selector];
}

void OutputSizeSet(Descr& d, u16 width, u16 height, u16 padding, u16 bufferHeight,
                   eBackEndOutput output) {
    BESParams::Output& out = output_of(d, output);
    ALGO_TRACE(d, " ch=%ld,select=%d,outWidth=%d,outHeight=%d,padding=%d, bufHt=%d\n", d.channel,
               output, width, height, padding, bufferHeight);
    // This only reports the case; the assignment to paddingRows below is what drops the rows.
    if (d.pdeEnable[ALGOCTRL_FLOW_VIDEO]) ALGO_TRACE(d, " no padding row when pde is enabled");
    out.outWidth = width;
    out.outHeight = height;
    out.refHeight = bufferHeight;
    // The condition covers both tests before the choice is made. With padding 8, output 0 gets 8
    // rows while video PDE is off and 0 rows while it is on; IMAGE_BE_OUTPUT_1 gets 0 either way.
    out.paddingRows =
        output == IMAGE_BE_OUTPUT_1 || d.pdeEnable[ALGOCTRL_FLOW_VIDEO] ? u16{0} : padding;
    d.outputsChanged = true;
}

void OutputFormatSet(Descr& d, eBESProcOutputFormat format, eBESProcOutputPackType packType,
                     eBackEndOutput output, bool compress) {
    BESParams::Output& out = output_of(d, output);
    out.outFormat = format;
    out.packType = packType;
    out.cmpEnable = compress;
}

/// Each frame brings the crops that it was taken for, and they replace this one.
void ScalerCropSet(Descr& d, const sBTRect& crop, eBackEndOutput output) {
    // Called for its range check alone, as the crop lives in cropRect and not in the Output
    // structure. Without it the selector would index cropRect unchecked.
    output_of(d, output);
    PELLUM_ALGO(d.owner->DbgLevelGet(), " select=%d,w=%d,h=%d", output, crop.width, crop.height);
    d.paramBES.cropRect[output] = crop;
}

void Zoom1xCropSet(Descr& d, const sBTRect& crop, u8 output) {
    output_of(d, output).zoom1xCrop = crop;
}

/// A frame's number other than 0 puts the enabling off until that frame.
void OutputStreamEnable(Descr& d, eBackEndOutput output, bool enable, u32 frame) {
    // Again only the check is wanted: the same selector indexes pendingEnable, outEnable and
    // outLeftOut below.
    output_of(d, output);
    // With enable and frame 120, the number 120 is stored and the output keeps its present state,
    // and outputsChanged isn't raised. With frame 0 the output goes on at once.
    if (enable && frame != 0) {
        d.pendingEnable[output] = frame;
        return;
    }
    BESParams& bes = d.paramBES;
    // Switching off also cancels an enabling that still waits for its frame, which would otherwise
    // stay recorded.
    if (!enable) d.pendingEnable[output].reset();
    bes.outEnable[output] = enable;
    bes.outLeftOut[output] = false;
    // Derived from the first two outputs together, so it has to follow the write to outEnable.
    // Switching either of them off clears it again.
    bes.auxOutRequested = bes.outEnable[0] && bes.outEnable[1];
    d.outputsChanged = true;
}

void ChromaSampleOffsetSet(Descr& d, u8 offsetH, u8 offsetV, eBackEndOutput output) {
    PELLUM_ALGO(d.owner->DbgLevelGet(), " output=%d, offsetH=%d, offsetV=%d", output, offsetH,
                offsetV);
    // Stands before output_of so that a selector out of range is answered with a refusal and
    // doesn't get as far as the precondition check there.
    ALGO_REQUIRE(d, output < IMAGE_BE_OUTPUT_TOT);
    BESParams::Output& out = output_of(d, output);
    out.chromaOffsetH = offsetH;
    out.chromaOffsetV = offsetV;
}

void ClrProcOutputFormatSet(Descr& d, u32 format, bool compress) {
    // A format for which ycc_output_of finds nothing is refused before anything is stored, so the
    // earlier format and compression stay in force together.
    if (!ycc_output_of(format)) return ALGO_REFUSE(d, "ch=%ld: no format %u", d.channel, format);
    ALGO_TRACE(d, " ch=%ld, format=%d, bCmp=%d", d.channel, format, compress);
    d.paramNoiClr.clrProcOutFormat = format;
    d.paramNoiClr.clrProcOutCmp = compress;
}

/// Until a frame brings its own.
void ClrProcCropSet(Descr& d, u32 flowSel, const sBTRect& crop) {
    // The flow indexes the array of crops below, so it has to be below ALGOCTRL_FLOW_TOT.
    PELLUM_CHECK(PRE, flowSel < ALGOCTRL_FLOW_TOT);
    d.paramNoiClr.clrProcCroppedRect[flowSel] = crop;
}

void ClrProcOutputEnable(Descr& d, bool enable, u32 frame) {
    // The tap uses the slot behind those of the scaler outputs, so pendingEnable needs
    // IMAGE_BE_OUTPUT_TOT + 1 elements. The slot is written on every call: enable with frame 5
    // stores 5, while a disable or a frame of 0 empties it and so drops an earlier number.
    d.pendingEnable[IMAGE_BE_OUTPUT_TOT] =
        enable && frame != 0 ? std::optional(frame) : std::nullopt;
    // While a number waits, the tap's switch and outputsChanged stay as they are.
    if (d.pendingEnable[IMAGE_BE_OUTPUT_TOT]) return;
    d.paramNoiClr.streamYCCTapEnable = enable;
    d.outputsChanged = true;
}

void VIOEnable(Descr& d, bool enable) { d.vioEnable = enable; }

void AuxSclPyrConfig(Descr& d, bool enable, bool chroma, u32 levels) {
    BESParams& bes = d.paramBES;
    PELLUM_ALGO(d.owner->DbgLevelGet(), " ch=%ld, enable=%d, enableChroma=%d, numberOfLevels=%d",
                d.channel, enable, chroma, levels);
    bes.pyrEnable = enable;
    bes.pyrEnableChroma = chroma;
    bes.pyrNumberOfLevels = u8(levels);
}

void YUVReplayEnable(Descr& d, bool enable) {
    ALGO_TRACE(d, " ch=%ld, en=%d", d.channel, enable);
    d.paramBES.bVIOReplay = enable;
}

void ScalerSharpnessKnobSet(Descr& d, u8 sharpness) {
    // The highest level itself is still accepted. A refused value leaves the former knob in place.
    ALGO_REQUIRE(d, sharpness <= MAX_SCALER_SHARPNESS_KNOB_LEVEL);
    d.paramBES.sharpnessKnob = sharpness;
}

// --- the lens's distortion, for which this generation has no configuration ---

void TileGDCEnable(Descr& d, bool enPrev, bool enStill, bool, bool) {
    ALGO_TRACE(d, " ch=%ld, enPrev=%d enStill=%d", d.channel, enPrev, enStill);
    // The request isn't refused, and nothing is stored: the sender's command succeeds and the log
    // tells that the correction doesn't happen.
    if (enPrev || enStill)
        PELLUM_WARNING(d.owner->DbgLevelGet(), "ch=%ld: frames are processed without tile GDC",
                       d.channel);
}

// The two strengths are kept by flow, so preview goes to the video element and still to the still
// element. They are stored even though no correction is run with them.
void TileGDCStrengthSet(Descr& d, float preview, float still) {
    d.paramBES.gdcStrength[ALGOCTRL_FLOW_VIDEO] = preview;
    d.paramBES.gdcStrength[ALGOCTRL_FLOW_STILL] = still;
    PELLUM_TRACE(d.owner->DbgLevelGet(), " ch=%ld, GDC Strenght=%.2f, %.2f", d.channel,
                 double{preview}, double{still});
}

// The answer isn't written, so the sender's variable keeps the value that it had before the
// command.
void MaxGDCStrengthGet(Descr& d, const sAlgoCtrlGDCGeometry&, float&) {
    PELLUM_WARNING(d.owner->DbgLevelGet(), "ch=%ld, no GDC config available!", d.channel);
}

// Passes the geometry on just to get the same warning. The strength is dropped and the rectangle
// stays as the sender passed it.
void BESOutputValidRectGet(Descr& d, const sAlgoCtrlGDCGeometry& geometry, u32, sCIspRect&) {
    float strength = 0;
    MaxGDCStrengthGet(d, geometry, strength);
}

void MaxInputTileLinesGet(Descr& d, u32, u32& lines) {
    // The limit comes from the system's configurator and not from the descriptor, so it doesn't
    // depend on the channel's own settings.
    lines = u32(CSystemConfigurator::Instance()->MaxFESOutputHeightGet());
    ALGO_TRACE(d, " maxInputTileLines=%d", lines);
}

} // namespace

// Being constinit, the table is filled at compile time and can be used during the start-up of
// other static objects. Rows with `stores` write their field without any check of the value, and
// the one for visAlgParams writes to the shared data behind the descriptor, not to a field of the
// channel itself.
constinit const Handlers back_end_handlers{
    row<OutputSizeSet>(algo_command::OutputSizeSet),
    row<OutputFormatSet>(algo_command::OutputFormatSet),
    row<ScalerCropSet>(algo_command::ScalerCropSet),
    row<Zoom1xCropSet>(algo_command::Zoom1xCropSet),
    row<OutputStreamEnable>(algo_command::OutputStreamEnable),
    row<ChromaSampleOffsetSet>(algo_command::ChromaSampleOffsetSet),
    row<ClrProcOutputFormatSet>(algo_command::ClrProcOutputFormatSet),
    row<ClrProcOutputEnable>(algo_command::ClrProcOutputEnable),
    row<stores<ALGO_FIELD(paramNoiClr.stillYCCTapEnable)>>(algo_command::StillClrProcOutputEnable),
    row<ClrProcCropSet>(algo_command::ClrProcCropSet),
    row<stores<ALGO_FIELD(paramBES.interleave)>>(algo_command::InterleaveSet),
    row<stores<ALGO_FIELD(shared->visAlgParams)>>(algo_command::VisAlgParamSet),
    row<VIOEnable>(algo_command::VIOEnable),
    row<AuxSclPyrConfig>(algo_command::AuxSclPyrConfig),
    row<YUVReplayEnable>(algo_command::YUVReplayEnable),
    row<ScalerSharpnessKnobSet>(algo_command::ScalerSharpnessKnobSet),
    row<answers<ALGO_FIELD(paramBES.sharpnessKnob)>>(algo_command::ScalerSharpnessKnobGet),
    row<stores<ALGO_FIELD(paramBES.auxSclCascade)>>(algo_command::AuxSclCascadeEnable),
    row<TileGDCEnable>(algo_command::TileGDCEnable),
    row<TileGDCStrengthSet>(algo_command::TileGDCStrengthSet),
    row<BESOutputValidRectGet>(algo_command::BESOutputValidRectGet),
    row<MaxGDCStrengthGet>(algo_command::MaxGDCStrengthGet),
    row<MaxInputTileLinesGet>(algo_command::MaxInputTileLinesGet),
};

} // namespace algo
