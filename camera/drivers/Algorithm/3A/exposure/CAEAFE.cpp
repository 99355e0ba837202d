// Life cycle, and the description for the debugger.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"

#include <cstdio>
#include <new>

using namespace aaa;
using namespace aaa::exposure;

namespace {

/// In place: the parts are too large for a task's stack.
template <typename T, typename... Arguments>
void renew(T& part, Arguments&&... arguments) {
    // The new object takes the old one's address, so references that other parts hold to it go on
    // working. The arguments must not refer to anything inside the part, which is already
    // destroyed when they are used.
    part.~T();
    new (&part) T(arguments...);
}

} // namespace

// Members are built in the order of their declaration: the calibration before the state that is
// given it, and the state before the two parts that work on it.
CAEAFE::CAEAFE(const char* name, CObject* parent, Services& services)
    : CObject(name, parent), services_(services), s(*this, calibration, services.board()),
      contextSwitch(s), flash(*this, s) {}

void CAEAFE::Initialize() {
    // These are copies, because the state that holds the originals is destroyed two lines further
    // on. The calibration is a member of its own and is not renewed.
    const sCAEFDExposureParameters faceTuning = s.faces.params;
    const float faceWeight = s.faces.outputGainScaleDefault;
    renew(s, *this, calibration, services_.board());
    // Both parts are built on the state, so they are renewed after it.
    renew(contextSwitch, s);
    renew(flash, *this, s);
    s.faces.params = faceTuning;
    s.faces.outputGainScaleDefault = faceWeight;
    extras = {};
    // Without a frame HasStats() is false, whatever view of an earlier buffer is still stored.
    curMeta = nullptr;
    lastEITUpdateValid = false;
}

// Takes the live state back field by field instead of rebuilding it as Initialize() does. What
// these steps do not touch lives on into the next stream, so a new field that belongs to one
// stream needs a line here.
void CAEAFE::Reset() {
    flash.Finish(); // the stream may have ended under a flash's limits
    s.contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NONE;
    // The next stream starts in the usual configuration, and the host may set its limits before.
    if (s.limits.contextSwitchConfigCurr != CONTEXT_SWITCH_CONFIG_NORMAL)
        s.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL);
    contextSwitch.RestoreTuning();
    // An empty description without faces replaces those of the last stream.
    s.faces.SetFaceData({}, nullptr, false);
    s.faces.fdResetRequest = true;
    // At unity the sensor gets the whole EIT again.
    s.ev0Ratio = s.hdrExposureRatio = unity;
    // A fresh Target supplies the default, so the number is kept in one place. Only the identifier
    // goes back; the bias itself is not assigned here.
    s.target.exposureBiasId = Target().exposureBiasId;
    s.evMinus.evMinusEnable = s.evMinus.evMinusConverging = false;
    s.flashRestorePending = false;
    curMeta = nullptr;
    lastEITUpdateValid = false;
}

int CAEAFE::Info() const {
    CObject::Info();
    const Meter& meter = s.meter;
    const Limits& limits = s.limits;
    const Target& target = s.target;
    const EITModeRanges& ranges = limits.eitModeRanges;
    const EITUpdateParams& set = s.curParams;
    const sFDAEExposureDebugParams& debug = s.faces.debug;
    CLogger::Print("  numTilesX=%d, numTilesY=%d, numTilePixels=%d\n", meter.grid.numTilesX,
                   meter.grid.numTilesY, meter.numTilePixels);
    CLogger::Print("  Metering mode: %d, aeMode %d\n", meter.meteringMode, s.aeMode);
    CLogger::Print("  floatingWindowEnabled: %d\n", meter.floatingWindowEnabled);
    CLogger::Print("  virtFrmWidth=%d,  virtFrmHeight=%d maxVirtFrmHeight=%d\n",
                   limits.virtFrmWidth, limits.virtFrmHeight, limits.maxVirtFrmHeight);
    CLogger::Print("  outlierClipCnt=%d, brightnessConvSpeed=%d, flickerFreq=%d, "
                   "stableRangeGoOut=%d, stableRangeGoIn=%d\n",
                   meter.outlierClipCnt, meter.brightnessConvSpeed, limits.flickerFreq,
                   target.stableRangeGoOut, target.stableRangeGoIn);
    CLogger::Print("  isStable: %s, exposureMode = %d, gainConvSpeed = (l2s %d, s2l %d)\n",
                   s.isStable ? "YES" : "NO", s.solver.exposureMode, target.gainConvSpeed.down,
                   target.gainConvSpeed.up);
    CLogger::Print("  contextSwitchMode %d\n", s.contextSwitchMode);
    CLogger::Print("  maxAGC=%d, maxHighAGC=%d, maxEITOfOneFrame=%lld\n", limits.maxAGC,
                   limits.maxHighAGC, ll(limits.maxEITOfOneFrame));
    CLogger::Print("  maxShutterEIT=%lld, maxFlickerEIT=%lld, maxAGCEIT=%lld, maxFrameEIT=%lld\n",
                   ll(ranges.maxShutterEIT), ll(ranges.maxFlickerEIT), ll(ranges.maxAGCEIT),
                   ll(ranges.maxFrameEIT));
    CLogger::Print(" minAG = 0x%x, maxGainCapInIntegration= 0x%x minEITwGainCapInMicroSec %d \n",
                   limits.minAG, limits.maxGainCapInIntegration, limits.minEITwGainCapInMicroSec);
    CLogger::Print("  currentEIT=%lld, curSceneBrightnessEstimate=%d, targetSceneBrightness=%d\n",
                   ll(set.currentEIT), meter.curSceneBrightnessEstimate,
                   target.targetSceneBrightness);
    // Raw values: the exposure is in ticks, and the gains have 8 fraction bits, so 384 stands for
    // 1.5.
    CLogger::Print("  exposure=%d, analogGain=%d, digitalGain=%d, vFrameSize=%d\n", set.exposure,
                   set.analogGain, set.digitalGain, set.vFrameSize);
    // The manual values are printed whether or not the override is on.
    CLogger::Print(
        "  strobeManualOverride=%d, manualITime=%d, manualAnalogGain=%d, manualDigitalGain=%d\n",
        flash.manual.enable, flash.manual.integrationTime, flash.manual.analogGain,
        flash.manual.digitalGain);
    CLogger::Print(" inputTargetBrightness = %d\n", target.inputTargetBrightness);
    CLogger::Print(" fdAEDebugParam %d %d %d %d %d %d\n", debug.faceLuma, debug.cappedWeight,
                   debug.lowMark, debug.midMark, debug.highMark, debug.shapedTarget);
    CLogger::Print(" fdAEDebugParam %d %d %d %d %d %d\n", debug.markRatio, debug.faceWeight,
                   debug.brightness, debug.target, debug.trimmedLow, debug.trimmedHigh);

    CLogger::Print("  tileWeights (%d x %d): \n", meter.grid.numTilesX, meter.grid.numTilesY);
    for (u32 y = 0; y < meter.grid.numTilesY; ++y) {
        // Four digits are only the least width. With 16 columns, even the widest int takes 12
        // characters with its space, which makes 197 with the prefix. More columns would need a
        // larger buffer: snprintf returns the length it wanted, and the room left would wrap
        // around once that exceeds the buffer.
        char line[256];
        int length = std::snprintf(line, sizeof(line), "   %s ", ":");
        for (u32 x = 0; x < meter.grid.numTilesX; ++x)
            length += std::snprintf(line + length, sizeof(line) - length, "%04d ",
                                    s.weights.tileWeights[y][x]);
        CLogger::Print("%s \n", line);
    }
    // Numbers the entries in table order. A gain of 0x180 is 1.5.
    int index = 0;
    for (const sExposureGainLUTEntry& entry : s.tables[table_long].Entries())
        CLogger::Print(" OIS_LONG expGain [%d] (exp %d, gain 0x%x)\n", index++, entry.ticks,
                       entry.gain);
    return 0;
}
