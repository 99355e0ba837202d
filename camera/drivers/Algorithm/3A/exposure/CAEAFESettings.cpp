/*
 * Takes settings from the host and stores them for the exposure search, doing little arithmetic of
 * its own. Sensor boundaries are kept for each context switch configuration, and the gain caps are
 * also written into the entry in use. Setters whose values bear on the next result raise
 * paramsChanged; a new exposure table or time limit raises rangesDirty too, and gain limits go
 * through HostsLimitSet instead. Numbered properties are served from a table of small functions,
 * which PropertyWrite and PropertyRead search after handling their special cases.
 */
#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"
#include "camera/wire/properties.h"

using namespace aaa;
using namespace aaa::exposure;

// --- the sensor ----------------------------------------------------------------------------------

bool CAEAFE::SetEITBoundaries(eContextSwitchConfiguration context, const sEITParams& params) {
    const sEITParams* const pstEITParams = &params;
    AE_REQUIRE(context != CONTEXT_SWITCH_CONFIG_NONE);
    AE_REQUIRE_TEXT("context < CONTEXT_SWITCH_CONFIG_TOT", is_configuration(context));
    AE_REQUIRE(pstEITParams->nSensorConfig != INVALID_CONTEXT_SWITCH_INDEX);
    AE_REQUIRE_TEXT("uHeight <= uMaxHeight", params.uVirtFrmHeight <= params.uMaxVirtFrmHeight);
    // This replaces the stored entry for one context; the limits in use stay as they are, apart
    // from the time limit below.
    calibration.eitBoundaries[context] = params;
    // All ones is the largest u32, so the limit no longer binds: a new normal configuration ends
    // what the host set through SetMaxIntegrationTime.
    if (context == CONTEXT_SWITCH_CONFIG_NORMAL && LongestTimeEndsWithConfiguration())
        s.limits.maxIntegrationTimeUs = ~0u;
    return true;
}

const sEITParams* CAEAFE::GetEITBoundaries(eContextSwitchConfiguration context) const {
    // The pointer leads into the stored entry itself, so later changes by SetEITBoundaries or a
    // gain cap show through it. A context out of range gives null, which callers have to expect.
    return is_configuration(context) ? &calibration.eitBoundaries[context] : nullptr;
}

bool CAEAFE::SetVirtualFrameSize(u32 width, u32 uHeight, u32 uMaxHeight, u32 clock) {
    AE_REQUIRE(uHeight <= uMaxHeight);
    // A clock of zero keeps the present one, so a caller can change the size alone.
    // SetFlickerDetectionData has no such exception.
    if (clock != 0) s.limits.pixelClock = clock;
    s.limits.virtFrmWidth = width;
    s.SetFrameHeights(uHeight, uMaxHeight);
    // Flash gets the same pair of heights, so that both work with the same frame.
    flash.HeightsSet(uHeight, uMaxHeight);
    return true;
}

void CAEAFE::SetVirtualFrameOffsets(u32 x, u32 y) {
    s.limits.virtFrmOffsetX = x;
    s.limits.virtFrmOffsetY = y;
    // Configure comes last because both offsets have to be in place by then.
    Configure();
}

void CAEAFE::SetSensorBlanking(u32 besideExposure, u32 besideReadOut) {
    s.limits.sensorBlanking0 = besideExposure;
    s.limits.sensorBlanking1 = besideReadOut;
}

void CAEAFE::SetAGCs(u32 maxAGC, u32 maxHighAGC) {
    // uncappedAGC remembers the full range, so that SetGainCap can lower maxAGC and later raise it
    // again up to this value.
    s.limits.maxAGC = s.limits.uncappedAGC = maxAGC;
    s.limits.maxHighAGC = maxHighAGC;
}

void CAEAFE::SetFlickerDetectionData(u32 flickerFreq, u32 clock) {
    s.limits.flickerFreq = flickerFreq;
    s.limits.pixelClock = clock;
}

void CAEAFE::ConfigureContextSwitch(eContextSwitchMode mode) {
    s.contextSwitchMode = mode;
    s.limits.paramsChanged = true;
}

void CAEAFE::GetControlParam(sAEControlParam& param) const {
    const Limits& limits = s.limits;
    // The values are matched to the members by position, so their order has to follow the
    // declaration of sAEControlParam; two integers swapped here would still compile.
    param = {s.meter.brightnessConvSpeed,
             s.target.stableRangeGoOut,
             s.meter.outlierClipCnt,
             limit32(quotient(limits.maxEITOfOneFrame * 1000, limits.pixelClock)),
             limits.virtFrmWidth,
             limits.virtFrmHeight,
             limits.maxVirtFrmHeight,
             limits.maxAGC,
             limits.maxHighAGC,
             limits.flickerFreq,
             s.meter.meteringMode,
             calibration.lux.scale,
             calibration.lux.shift};
}

// --- limits --------------------------------------------------------------------------------------

void CAEAFE::SetGainCap(u32 gain) {
    // maxAGC can't pass uncappedAGC, while maxHighAGC takes the cap as given. With uncappedAGC at
    // 2048, a cap of 4096 gives 2048 and 4096, and a cap of 1024 gives 1024 for both.
    s.limits.maxAGC = std::min(gain, s.limits.uncappedAGC);
    s.limits.maxHighAGC = gain;
    // It comes back with its configuration, after a fast focus search for example.
    if (const s32 inUse = s.limits.contextSwitchConfigCurr; is_configuration(inUse))
        calibration.eitBoundaries[inUse].uMaxHighAGC = gain;
    s.limits.HostsLimitSet();
}

void CAEAFE::SetGainCapMin(u32 gain) {
    // The upper bound is maxAGC at the time of the call, so a cap has to be set before the minimum
    // that should respect it.
    s.limits.minAG = bounded(gain, unity, s.limits.maxAGC);
    s.limits.HostsLimitSet();
}

void CAEAFE::SetMaxGainCapInIntegration(u32 gain) {
    // Zero is stored as it is and stays distinct from a real cap, which is raised to at least
    // minAG: with minAG at 512, 300 becomes 512 but 0 stays 0.
    s.limits.maxGainCapInIntegration = gain != 0 ? std::max(gain, s.limits.minAG) : 0;
    s.limits.HostsLimitSet();
}

void CAEAFE::SetMinEITwGainCapInMicroSec(u32 time) {
    s.limits.minEITwGainCapInMicroSec = time;
    s.limits.HostsLimitSet();
}

bool CAEAFE::SetMaxFrameRateGainLimit(u32 maxAGC) {
    AE_REQUIRE_TEXT("maxAGC <= maxHighAGC", maxAGC <= s.limits.maxHighAGC);
    // uncappedAGC moves along, unlike in SetGainCap, so this becomes the new ceiling for later
    // caps.
    s.limits.maxAGC = s.limits.uncappedAGC = maxAGC;
    // The index is checked because there may be no configuration in use, and then there is no
    // entry to update.
    if (const s32 inUse = s.limits.contextSwitchConfigCurr; is_configuration(inUse))
        calibration.eitBoundaries[inUse].uMaxAGC = maxAGC; // comes back like the cap
    s.limits.HostsLimitSet();
    return true;
}

void CAEAFE::SetMaxIntegrationTime(u32 time) {
    Limits& limits = s.limits;
    limits.maxIntegrationTimeUs = time;
    // The host's time is in microseconds and is converted to ticks here. The original value is
    // kept beside it in maxIntegrationTimeUs.
    limits.LimitIntegrationTime(limits.Ticks(time));
    limits.rangesDirty = limits.paramsChanged = true;
}

bool CAEAFE::ExposureGainTableSet(u64 sensorIndex, eCAETableType type, u16 count,
                                  const sCAEExpGainEntry* table, u8 mode) {
    // A null table becomes an empty one whatever count says. PropertyWrite relies on this to
    // choose a table by its mode alone.
    if (!s.tables.Set(sensorIndex, type, {table, table != nullptr ? count : 0u}, mode,
                      s.limits.pixelClock))
        return false;
    // Reached when the table was accepted; a refused one leaves both flags as they were.
    s.limits.rangesDirty = s.limits.paramsChanged = true;
    return true;
}

bool CAEAFE::ExposureGainTableGet(eCAETableType tableType, u16& count, sCAEExpGainEntry* table,
                                  u8& mode) const {
    // The test against zero matters because the enum may come from a cast, and the value is used
    // as an index below.
    AE_REQUIRE_TEXT("tableType < CAE_TABLE_TOT", tableType >= 0 && tableType < CAE_TABLE_TOT);
    AE_REQUIRE(table != 0);
    // count is an output and isn't read as a capacity, so the caller's array must have room for
    // the whole table.
    count = s.tables[tableType].count;
    mode = s.tables[tableType].mode;
    for (const sExposureGainLUTEntry& entry : s.tables[tableType].Entries())
        *table++ = {entry.integrationTime, entry.gain};
    return true;
}

// --- the exposure --------------------------------------------------------------------------------

void CAEAFE::SetInitialEIT(u32 eit) {
    SetCurrentEIT(eit);
    s.curParams.exposure = eit;
    // At unity gain the exposure time alone makes up the whole of eit, which is why it was stored
    // unchanged as the exposure.
    s.curParams.analogGain = s.curParams.digitalGain = unity;
    s.curParams.vFrameSize = s.limits.virtFrmHeight;
}

bool CAEAFE::SetManualMode(eAEManualMode mode) {
    AE_REQUIRE(mode <= AE_MANUAL_MODE_INTEGRATION_TIME);
    // Off returns to mode_bands; the other accepted modes share mode_manual.
    s.solver.exposureMode = mode == AE_MANUAL_MODE_OFF ? mode_bands : mode_manual;
    s.limits.paramsChanged = true;
    return true;
}

void CAEAFE::SetIntegrationTime(u32 time, bool apply) {
    s.solver.manualITimeUs = time;
    s.limits.paramsChanged = true;
    // Without apply, the time is stored for the solver and currentEIT stays.
    if (!apply) return;
    // Both gains have 8 fraction bits, so their product has 16 and the shift brings it back to 8:
    // 256 times 512 gives 512, a gain of two.
    const u64 gain = s.last.digitalGain * s.last.analogGain >> 8;
    // The shift by 16 removes the fraction bits of ev0Ratio and of the gain together. 10000 ticks
    // with a ratio of 256 and a gain of 512 give 20000.
    s.curParams.currentEIT = s.limits.Ticks(time) * s.ev0Ratio * gain >> 16;
}

void CAEAFE::SetGain(u16 gain) {
    // The limit applies to the requested gain before the digital gain is multiplied in. A gain of
    // 512 with a digital gain of 384 gives 768, three times unity.
    const u64 total = std::min<u32>(gain, s.limits.maxHighAGC) * s.last.digitalGain >> 8;
    // The last exposure time is used again, so the gain is what changes the result.
    s.curParams.currentEIT = s.ev0Ratio * s.last.exposure * total >> 16;
}

void CAEAFE::SetLockLimits(s16 above, s16 below) {
    s.aeLockEVMax = above;
    s.aeLockEVMin = below;
    s.limits.paramsChanged = true;
}

void CAEAFE::SetPreFrame(u32) const { CLogger::Print("%s: TO BE IMPLEMENTED!\n", "SetPreFrame"); }

u32 CAEAFE::GetPreFrame() const {
    CLogger::Print("%s: TO BE IMPLEMENTED!\n", "GetPreFrame");
    return 0;
}

// --- the target ----------------------------------------------------------------------------------

void CAEAFE::SetTargetBrightness(u32 target) { s.target.SetByHost(target); }

void CAEAFE::SetExposureBias(u16 bias, u32 id, bool relative) {
    // This records the bias the host asked for. SetExposureBiasInternal leaves the record out, so
    // calling it directly applies a bias without this step.
    s.target.exposureBias = bias;
    SetExposureBiasInternal(bias, id, relative);
}

void CAEAFE::SetExposureBiasInternal(u16 bias, u32 id, bool relative) {
    s.target.SetBias(bias, id, relative);
    s.limits.paramsChanged = true;
}

void CAEAFE::GetConvergenceSpeed(u8& down, u8& up) const {
    down = s.target.gainConvSpeed.down;
    up = s.target.gainConvSpeed.up;
}

void CAEAFE::EVMinusMinMaxSet(u16 least, u16 most) {
    s.evMinus.evMinusMin = least;
    s.evMinus.evMinusMax = most;
}

void CAEAFE::EVMinusMinMaxGet(u16& least, u16& most) const {
    least = s.evMinus.evMinusMin;
    most = s.evMinus.evMinusMax;
}

void CAEAFE::SetExposureRatio(HDRexposureAdjustmentMode mode, u16 ratio) {
    // A bias below unity would darken the base exposure, so unity is the least that is stored.
    if (mode == HDR_ADJUST_AE_BIAS) s.evMinus.evMinusRatio = std::max<u32>(ratio, unity);
    // The bias mode ends here without raising paramsChanged, and modes other than these two change
    // nothing.
    if (mode != HDR_ADJUST_EXPOSURE_RATIO) return;
    s.hdrExposureRatio = ratio;
    s.limits.paramsChanged = true;
}

// --- metering ------------------------------------------------------------------------------------

void CAEAFE::SetMeteringMode(MeteringMode mode) {
    s.meter.meteringMode = mode;
    // Results measured in the old mode don't compare with those of the new one, so they are
    // dropped.
    s.scene.results = {};
}

bool CAEAFE::SetTileWeights(u32 countX, u32 countY, const u8* weights) {
    constexpr u32 FE_NUM_MAX_TILES_X = 32, FE_NUM_MAX_TILES_Y = 16;
    // Both limits are inclusive: the largest grid is 32 by 16, or 512 tiles.
    AE_REQUIRE(countX <= FE_NUM_MAX_TILES_X);
    AE_REQUIRE(countY <= FE_NUM_MAX_TILES_Y);
    AE_REQUIRE(weights != 0);
    s.weights.Set(countX, countY, weights);
    return true;
}

void CAEAFE::SetPseudoYWeight(u16 red, u16 green, u16 blue) {
    s.meter.pseudoYWeightR = red;
    s.meter.pseudoYWeightG = green;
    s.meter.pseudoYWeightB = blue;
}

bool CAEAFE::SetLuxCalcParams(const sLuxCalcParams& params) {
    // A 32-bit value can be shifted by 31 at most; a larger shift is undefined in C++, so it is
    // refused before it is stored.
    AE_REQUIRE(params.shift < 32);
    calibration.lux = params;
    return true;
}

bool CAEAFE::StoreFlickerMetaData(eAEPhotometerDataStatus status, u16 count, const u32* frequencies,
                                  const u16* a, const u16* b) {
    // The copies below write count entries into arrays of fixed size, so the count has to be
    // checked before them.
    AE_REQUIRE_TEXT("count<=CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT",
                    count <= CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT);
    extras.photometerStatus = status;
    // Entries past this count may be left from an earlier call, since the copies don't clear the
    // rest.
    extras.photometerFlickerCount = count;
    std::copy_n(frequencies, count, extras.photometerFlickerFreq);
    std::copy_n(a, count, extras.photometerFlickerA);
    std::copy_n(b, count, extras.photometerFlickerB);
    // The solver's flag follows the latest status, so a report without flicker clears it again.
    s.solver.lightFlickers = status == AE_PHOTOMETER_FLICKER;
    return true;
}

// --- flash ---------------------------------------------------------------------------------------

bool CAEAFE::SetMainFlashParamsSet(const sAEMainFlashParams& params) {
    // A maximum of zero passes with any minimum, so the order of the two heights is checked only
    // when a maximum is given.
    AE_REQUIRE_TEXT("pMainFlashParam->uMinVirtFrmHeightMainFlash <= "
                    "pMainFlashParam->uMaxVirtFrmHeightMainFlash",
                    params.uMaxVirtFrmHeightMainFlash == 0 ||
                        params.uMinVirtFrmHeightMainFlash <= params.uMaxVirtFrmHeightMainFlash);
    // The parameters are replaced even while a flash is under way; just the target brightness
    // waits.
    flash.params = params;
    // A flash under way has its own, which may be for faces.
    if (!s.flashSequenceActive) flash.mainFlashTarget = params.uTargetBrightnessMainFlash;
    return true;
}

void CAEAFE::GetMainFlashParams(sAEMainFlashParams& params) const {
    // The exchange keeps the caller's struct while it is overwritten, so that its four run counts
    // can be put back. The caller thus gets the stored parameters but keeps its own counts.
    const sAEMainFlashParams counts = std::exchange(params, flash.params);
    params.uMinRunCntPreflash1 = counts.uMinRunCntPreflash1;
    params.uMaxRunCntPreflash1 = counts.uMaxRunCntPreflash1;
    params.uMinRunCntPreflash2 = counts.uMinRunCntPreflash2;
    params.uMaxRunCntPreflash2 = counts.uMaxRunCntPreflash2;
}

// --- properties ----------------------------------------------------------------------------------

struct CAEAFE::Properties {
    // Being nested gives the functions in the rows access to the private members of CAEAFE.
    static const camera::Property<CAEAFE> rows[];
};

// The macro is variadic so that commas within the statements pass through. With no statements it
// makes a function that accepts the value and does nothing; the unused marks keep such rows free
// of warnings.
#define WRITES(...)                                                                                \
    [](CAEAFE& it, [[maybe_unused]] u32 value) {                                                   \
        [[maybe_unused]] State& s = it.s;                                                          \
        __VA_ARGS__;                                                                               \
    }
#define READS(field) [](const CAEAFE& it) -> u32 { return it.field; }

// constinit has the table built at compile time, which works as the functions capture nothing.
// Rows with one function have no reader. Where a row uses exchange, writing the same value again
// raises no flag, and |= keeps one that is already pending. AE_PROPERTY_MODE takes currentEIT as
// its lock reference on each write, even if the mode stays the same.
constinit const camera::Property<CAEAFE> CAEAFE::Properties::rows[] = {
    {AE_PROPERTY_SHUTTER_GAIN_SCALE,
     WRITES(s.limits.shutterGainScale = value; s.limits.HostsLimitSet()),
     READS(s.limits.shutterGainScale)},
    {AE_PROPERTY_SHUTTER_LIMIT, WRITES(s.limits.SetShutterLimit(value)),
     READS(s.limits.shutterLimitUs)},
    {AE_PROPERTY_MODE,
     WRITES(s.aeMode = value; s.aeLockRefEIT = s.curParams.currentEIT;
            s.limits.paramsChanged = true),
     READS(s.aeMode)},
    {AE_PROPERTY_SPARE, WRITES(s.spareProperty = value), READS(s.spareProperty)},
    {AE_PROPERTY_EV_MINUS_ENABLE,
     WRITES(s.limits.paramsChanged |= value != std::exchange(s.evMinus.evMinusEnable, value)),
     READS(s.evMinus.evMinusEnable)},
    {AE_PROPERTY_EV_MINUS_RATIO,
     WRITES(s.evMinus.evMinusRatio = std::max(value, unity); s.limits.paramsChanged = true),
     READS(s.evMinus.evMinusRatio)},
    {AE_PROPERTY_FLASH_LUX_THRESHOLD, WRITES(it.flash.luxThreshold = value),
     READS(flash.luxThreshold)},
    {AE_PROPERTY_TABLE_TYPE,
     WRITES(const bool other = std::exchange(s.tableType, value) != value;
            s.limits.paramsChanged |= other; s.limits.rangesDirty |= other),
     READS(s.tableType)},
    {AE_PROPERTY_FLASH_TIMING, WRITES(it.flash.flashTimingWord = value)},
    {AE_PROPERTY_SLOW_SYNC, WRITES(s.calibration.slowSyncFlash = value != 0)},
    {AE_PROPERTY_EXPOSURE_SCALE, WRITES()}, // the filter's
    {AE_PROPERTY_TARGET, WRITES(s.target.SetByHost(value))},
    {AE_PROPERTY_IR_MIN_EXPOSURE, WRITES()}, // the infrared core's
    {AE_PROPERTY_HDR_RATIO, WRITES(s.hdrExposureRatio = u16(value))},
    {AE_PROPERTY_FIXED_LUX, WRITES(s.meter.fixedLux = value)},
};

#undef WRITES
#undef READS

bool CAEAFE::PropertyWrite(u32 id, u32 value) {
    // This id is handled ahead of the table because it needs the channel and can fail, and the
    // functions in the rows return nothing.
    if (id == AE_PROPERTY_PREVIEW_TABLE_MODE) {
        constexpr u8 infraredCamera = 3;
        // Without a channel, or on the infrared camera, the write succeeds and changes nothing.
        if (!extras.channel || *extras.channel == infraredCamera) return true;
        // Any value but these two selects the built-in mode instead of being refused.
        const bool known = value == table_mode_preview || value == table_mode_two_rates;
        return ExposureGainTableSet(*extras.channel, eCAETableType(table_preview), 0, nullptr,
                                    known ? u8(value) : u8{table_mode_built_in});
    }
    if (id == AE_PROPERTY_TABLE_TYPE) {
        // The row for this id stores the value unchecked, so the check has to come first.
        // CAE_TABLE_NONE is tested by itself and passes wherever it lies relative to
        // CAE_TABLE_TOT.
        AE_REQUIRE((value == CAE_TABLE_NONE) || (value < CAE_TABLE_TOT));
    }
    if (camera::write_property(Properties::rows, *this, id, value)) return true;
    AE_ERROR("%s:PropertyWrite %d not handled!\n", NameGet(), id);
    return false;
}

bool CAEAFE::PropertyRead(u32 id, u32& value) const {
    AE_REQUIRE_TEXT("the property can be read",
                    camera::read_property(Properties::rows, *this, id, value));
    return true;
}
