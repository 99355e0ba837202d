// What the controller tells the auto-exposure filter.

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"

using camera::must, camera::quotient;

namespace {

// The two sensors that can switch between configurations within a stream.
constexpr std::uint32_t switching_sensor = 0x149, older_switching_sensor = 0x164;

// Translates a sensor configuration into the limits the auto-exposure works with. AEConfigure uses
// it for the usual context, and AEContextsConfigure for the others, where it then adjusts the
// frame lengths and the higher gain limit.
sEITParams exposure_limits(std::uint32_t configNum, const sCICConfigurationGet& config,
                           std::uint32_t gainCap) {
    constexpr std::uint32_t gain_at_nominal_rate = 2048;
    return {
        .nSensorConfig = static_cast<std::int16_t>(configNum),
        .uVirtFrmWidth = config.lineLength,
        .uVirtFrmHeight = config.frameLength,
        .uMaxVirtFrmHeight = CDSControllerBase::framesInLongest * config.frameLength,
        .uMinEIT = config.minExposure,
        .uVirtFrmOffsetX = 4,
        .uVirtFrmOffsetY = 3,
        .uMaxAGC = gain_at_nominal_rate,
        .uMaxHighAGC = gainCap,
        .uPixelClock = config.pixelClock,
        .uGainFactor = config.gainScale,
        .maxFrameRate = config.maxFrameRate,
        .minFrameRate = config.minFrameRate,
        .sifrSupported = config.sifrOn,
        .sifrBinning = config.sifrBinning,
        .frameSizeStep = config.frameSizeStep,
        .sifrRDOffset = config.sifrRDOffset,
        .sifrRDHeightOffset = config.sifrRDHeightOffset,
        .fineIntegration = config.fineIntegration,
    };
}

// All three conditions are needed: the older sensor, its configuration 0, and a boot argument of
// 0. The word starts at 0, so switching stays on if the lookup stores nothing.
bool switches_contexts(const sDSCChannelInfo& chDescr, std::uint32_t configNum) {
    constexpr std::size_t fixed_clock_argument = 5;
    std::uint32_t word = 0;
    CEnvironment::instance->BootArg(fixed_clock_argument, &word);
    return chDescr.sensorID == older_switching_sensor && configNum == 0 && word == 0;
}

/// Lines of a frame at that rate, as far as the configuration allows.
std::uint32_t frame_length_at(const sDSCChannelInfo& chDescr, const sCICConfigurationGet& config,
                              std::uint16_t fps) {
    constexpr std::uint32_t time_of_flight_sensor = 0x1190;
    constexpr std::uint32_t imx303 = 0x303, imx313 = 0x313, two_lines_at_once_config = 7;
    // The requested rate has no effect for this sensor; its frame length is fixed by the
    // configuration.
    if (chDescr.sensorID == time_of_flight_sensor) return config.frameLength;
    // The line rate gets 8 fraction bits to match the frame rates, so they cancel in the division
    // below. A clock of 240,000,000 with 4000 clocks a line gives 60,000 lines a second, and at 30
    // frames a second 2000 lines. The shift needs 64 bits: in 32 it would overflow from a clock of
    // 16,777,216.
    std::uint64_t lineRate = quotient(std::uint64_t{config.pixelClock} << 8, config.lineLength);
    if ((chDescr.sensorID == imx303 || chDescr.sensorID == imx313) &&
        chDescr.configNum == two_lines_at_once_config)
        lineRate /= 2;
    // The upper limit is applied last and so wins if the two limits ever cross, a case that
    // std::clamp doesn't allow.
    const std::uint16_t rate = std::min(std::max(fps, config.minFrameRate), config.maxFrameRate);
    return static_cast<std::uint32_t>(quotient(lineRate, rate));
}

/// The flash's frames must be over before the strobe tires.
void main_flash_limit(sAEMainFlashParams& flash, const sCICConfigurationGet& config,
                      const sCICHwInfo& hw) {
    // The strobe's time is divided among the frames of its bright period, which gives the longest
    // time for one frame.
    const std::uint32_t frameMs =
        quotient(hw.strobeDuration, CStrobeDriver::strobe_hi_period_frames);
    // Rounds up to whole frames a second, so that a frame isn't longer than allowed: 66 ms gives
    // 1065 / 66 = 16, whereas 15 frames a second would take 66.7 ms each.
    const std::uint32_t rate = quotient(frameMs + 999, frameMs);
    // With a rate of 16, a clock of 240,000,000 and 4000 clocks a line, this is 3750 + 1 = 3751
    // lines.
    const std::uint32_t lines = quotient(config.pixelClock, rate * config.lineLength) + 1;
    // Without a strobe, or without a usable rate, the limit is 0.
    flash.uMaxVirtFrmHeightMainFlash = hw.strobePresent && rate != 0 ? lines : 0;
    // The clocks in 8 ms: 1,920,000 at 240 MHz. The product is formed in 64 bits because it
    // exceeds 32 for clocks above 536,870,911.
    flash.uMaxShutterMainFlash =
        static_cast<std::uint32_t>(std::uint64_t{config.pixelClock} * 8 / 1000);
}

} // namespace

std::uint32_t CDSControllerBase::GetAEMaxGain(const Channel& chDescr,
                                              std::uint32_t configNum) const {
    // This value is returned if the tuning succeeds without changing it.
    unsigned int gain = 4096;
    must(Tuning(chDescr.id).MaxGainCap(static_cast<int>(configNum), &gain));
    return gain;
}

// Sets what depends on the sensor but not on the chosen configuration. The lux and flicker
// parameters are optional, and when the tuning has none the filter keeps what it has.
void CDSControllerBase::DefaultSetupAE(std::size_t ch) {
    const Channel& chDescr = channelInfo[ch];
    CAEVemra& exposure = *chDescr.hAE;
    CSensorTuningParam& tuning = Tuning(ch);
    must(exposure.StabilityToUnstableSet(ch, 8, true));
    must(exposure.EVMinusMinMaxSet(ch, 2083, 7692, true));
    must(exposure.ConvergenceSpeedSet(ch, 128, 128, true));
    if (const auto* const lux = tuning.LuxCalcParams())
        must(exposure.LuxCalcParamsSet(ch, lux, true));
    if (const auto* const flicker = tuning.FlickerParameters())
        must(exposure.FlickerDetectionTuningParamsConfigure(ch, *flicker));
    if (chDescr.sensorID == switching_sensor)
        must(exposure.ContextSwitchTransitionPointSet(ch, 50));
}

// Gives the auto-exposure everything that changes with the configuration: limits, gain tables and
// contexts. It expects sensorConfig, frameRateMax and contextSwitchConfigNum to describe the new
// configuration already.
void CDSControllerBase::AEConfigure(Channel& chDescr, std::uint32_t configNum) {
    constexpr eContextSwitchConfiguration usual_context{0};
    constexpr std::int32_t custom_table = 4;
    constexpr std::uint32_t high_rate_table = 14;
    CAEVemra& exposure = *chDescr.hAE;
    const std::size_t ch = chDescr.id;

    // Stored in the channel because the contexts' limits and the main flash start from it as well.
    chDescr.aeGainCap = GetAEMaxGain(chDescr, configNum);
    const sEITParams limits = exposure_limits(configNum, chDescr.sensorConfig, chDescr.aeGainCap);
    must(exposure.EITBoundariesSet(ch, usual_context, &limits, true));
    must(exposure.EITBoundariesUpdate(ch, usual_context, true));
    // The host's limits were for the last configuration.
    chDescr.hIC->PropertyWrite(ch, camera::property::follower_gain_cap, 0);
    chDescr.hIC->PropertyWrite(ch, camera::property::follower_longest_exposure, 0);
    // Remembered so that AEMinMaxFrameRateSet can change one end of the range and still know the
    // other.
    chDescr.minFrameLength = limits.uVirtFrmHeight;
    chDescr.maxFrameLength = limits.uMaxVirtFrmHeight;

    const auto table_set = [&](std::int32_t type, Channel::ExposureTable table) {
        must(exposure.ExpGainTableSet(ch, eCAETableType{type}, table.count, table.entries.data(),
                                      table.format, true));
    };
    // The other tables are emptied, so none from an earlier configuration stays in force.
    for (std::int32_t type = 0; type < CAE_TABLE_TOT; ++type)
        if (type != custom_table) table_set(type, {});
    table_set(custom_table, chDescr.aeCustomTable); // whether flicker counts, the last one says
    // The rates have 8 fraction bits, so the comparison is with 30720. Exactly 120 frames a second
    // isn't fast yet; 240, or 61440, is.
    const bool fast = chDescr.frameRateMax > 120 << 8;
    must(exposure.PropertyWrite(ch, AE_PROPERTY_TABLE_TYPE,
                                fast ? high_rate_table : std::uint32_t{CAE_TABLE_NONE},
                                PELLUM_FOR_EVER));

    // Cleared first, since a configuration without contexts skips the call below and would
    // otherwise inherit the last one's answer.
    chDescr.contextSwitchEnabled = false;
    if (chDescr.contextSwitchConfigNum != CIMAGESENSOR_CONFIG_INVALID)
        AEContextsConfigure(chDescr, configNum, limits);
    must(exposure.ContextSwitchConfig(ch, eContextSwitchMode{chDescr.contextSwitchEnabled}, true));
    // For other sensors the filter is put back to mode 0 at once. contextSwitchEnabled stays true
    // nevertheless, so local_raw_size still makes room for the largest context.
    if (chDescr.contextSwitchEnabled && chDescr.sensorID != switching_sensor)
        must(exposure.ContextSwitchConfig(ch, eContextSwitchMode{0}, true));
}

// Sets the limits of contexts 1 to 4, and finds the largest frame among them. The limits are set
// even if switches_contexts says no; only contextSwitchEnabled depends on that.
void CDSControllerBase::AEContextsConfigure(Channel& chDescr, std::uint32_t configNum,
                                            const sEITParams& usual) {
    constexpr std::uint32_t highest_gain = 0x4000;
    chDescr.contextSwitchEnabled = switches_contexts(chDescr, configNum);
    chDescr.contextSwitchMaxSize = {chDescr.rawWidth, chDescr.rawHeight};
    for (const std::int32_t number : {1, 2, 3, 4}) {
        const eContextSwitchConfiguration context{number};
        sCICConfigurationGet config = {};
        must(chDescr.hIC->ConfigurationGet(chDescr.id, configNum, &config, context));
        // Width and height grow separately, so the result may be a size that no single context
        // has.
        chDescr.contextSwitchMaxSize = {
            std::max(chDescr.contextSwitchMaxSize.width, config.rawWidth),
            std::max(chDescr.contextSwitchMaxSize.height, config.rawHeight)};
        // A gainScale of 64 stands for a factor of 1, and the shift drops fractions: 96 also
        // counts as 1, and 128 as 2. A cap of 4096 then becomes 8192. The channel keeps the value
        // of the last context.
        chDescr.aeGainCapContext =
            std::min(chDescr.aeGainCap * (config.gainScale >> 6), highest_gain);

        // The larger cap is taken, so a context's gain limit never falls below the usual one.
        sEITParams limits = exposure_limits(chDescr.contextSwitchConfigNum, config,
                                            std::max(chDescr.aeGainCapContext, chDescr.aeGainCap));
        // Contexts 1 and 4 keep the frame lengths of the usual context. The other two keep their
        // own and may use twice the gain.
        if (number == 1 || number == 4) {
            limits.uVirtFrmHeight = usual.uVirtFrmHeight;
            limits.uMaxVirtFrmHeight = usual.uMaxVirtFrmHeight;
        } else {
            limits.uMaxHighAGC *= 2;
        }
        // Shortest and longest are made equal, so this context can't lengthen its frames to expose
        // longer.
        if (number == 3) limits.uMaxVirtFrmHeight = limits.uVirtFrmHeight;
        must(chDescr.hAE->EITBoundariesSet(chDescr.id, context, &limits, true));
    }
}

// Fills in fixed values and the present gain cap, and leaves both limits that depend on the strobe
// and the clock to main_flash_limit. It needs aeGainCap from AEConfigure.
void CDSControllerBase::MainFlashConfigure(const Channel& chDescr, const sCICHwInfo& hw) {
    sAEMainFlashParams flash = {
        .uMinRunCntPreflash1 = 4,
        .uMaxRunCntPreflash1 = 10,
        .uMinRunCntPreflash2 = 4,
        .uMaxRunCntPreflash2 = 10,
        .uTargetBrightnessMainFlash = 200,
        .uMinVirtFrmHeightMainFlash = 0,
        .uMaxVirtFrmHeightMainFlash = 0, // see below
        .uMinExpAdjMainFlash = 1,
        .uMaxShutterMainFlash = 0, // likewise
        .uMaxAGainMainFlash = chDescr.aeGainCap,
        .uMaxDGainMainFlash = 256,
    };
    main_flash_limit(flash, chDescr.sensorConfig, hw);
    must(chDescr.hAE->MainFlashParamsSet(chDescr.id, &flash, true));
}

// Recomputes just the two limits that main_flash_limit owns. The parameters are read first because
// they are set as a whole, and the others would be lost.
void CDSControllerBase::MainFlashLimit(const Channel& chDescr) {
    sCICHwInfo hw = {};
    sAEMainFlashParams flash = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    must(chDescr.hAE->MainFlashParamsGet(chDescr.id, &flash));
    main_flash_limit(flash, chDescr.sensorConfig, hw);
    must(chDescr.hAE->MainFlashParamsSet(chDescr.id, &flash, true));
}

// Turns a rate into a frame length and moves one end of the allowed range. The ends swap roles:
// the highest rate sets the shortest frame, the lowest rate the longest. Rates have 8 fraction
// bits, so 30 frames a second is 7680.
int CDSControllerBase::AEMinMaxFrameRateSet(Channel& chDescr, std::uint16_t fps, bool isMax) {
    if (fps == 0 || chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID)
        return Refuse(chDescr, "a frame rate needs a configuration, and can't be 0");
    sAEControlParam control = {};
    must(chDescr.hAE->ControlParamGet(chDescr.id, &control));
    const std::uint32_t lines = frame_length_at(chDescr, chDescr.sensorConfig, fps);
    (isMax ? chDescr.minFrameLength : chDescr.maxFrameLength) = lines;
    // Keeps the range in order when the new end passes the old one. With 2000 to 4000 lines
    // stored, a highest rate that needs 5000 lines sends 5000 to 5000. The width is passed back
    // unchanged.
    return chDescr.hAE->VirtualFrameSizeSet(
        chDescr.id, control.virtFrmWidth, std::min(chDescr.minFrameLength, lines),
        std::max(chDescr.maxFrameLength, lines), chDescr.sensorConfig.pixelClock, true);
}

/// The exposure's limits are counted in lines, whose time changes with the clock.
int CDSControllerBase::PixelClockFollow(Channel& chDescr) {
    // Reads the configuration again and, if the clock has moved, sets both ends of the range anew
    // from the configuration's own rates. With the same clock nothing is touched.
    sCICConfigurationGet config = {};
    int rc = chDescr.hIC->ConfigurationGet(chDescr.id, chDescr.configNum, &config,
                                           CONTEXT_SWITCH_CONFIG_NONE);
    if (rc != 0 || config.pixelClock == chDescr.sensorConfig.pixelClock) return rc;
    // Has to precede the calls below, which compute their lines from sensorConfig.
    chDescr.sensorConfig = config;
    rc = AEMinMaxFrameRateSet(chDescr, chDescr.frameRateMin, false);
    return rc != 0 ? rc : AEMinMaxFrameRateSet(chDescr, chDescr.frameRateMax, true);
}

// The reverse of AEMinMaxFrameRateSet: the rate falls as the frame grows. If 2000 lines run at 60
// frames a second (15360), a present length of 4000 gives 7680, which is 30.
std::uint16_t CDSControllerBase::AEMinMaxFrameRateGet(const Channel& chDescr, bool isMax) const {
    sAEControlParam control = {};
    must(chDescr.hAE->ControlParamGet(chDescr.id, &control));
    return static_cast<std::uint16_t>(quotient(
        std::uint64_t{chDescr.sensorConfig.frameLength} * chDescr.sensorConfig.maxFrameRate,
        isMax ? control.virtFrmHeight : control.maxVirtFrmHeight));
}

void CDSControllerBase::ExposureStart(const Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    ProjectorSpec made = {};
    // The specification is asked for only on the infrared channel with auto-exposure on, and the
    // pulse width is used only if the call succeeds.
    if (ch == IR_CAM_CH && chDescr.aeEnabled && // or its first light would stay on
        chDescr.hIC->ProjectorSpecGet(ch, &made.compatClass, &made.hwVersion, made.maxCurrent,
                                      made.calCurrent, made.pulseWidth, &made.moduleBuild) == 0)
        chDescr.hAE->CaptureStartInit(ch, made.pulseWidth[2]);
    // Done for every channel, so no intermediate gain is carried over from an earlier stream.
    chDescr.hAE->PropertyWrite(ch, AE_PROPERTY_INTERMEDIATE_GAIN, 0, PELLUM_FOR_EVER);
}

// Starts or stops the auto-exposure of a channel. The flag is recorded first and stays as asked
// even if the filter returns an error; ExposureStart reads it.
int CDSControllerBase::AEEnable(std::size_t ch, bool on) {
    Channel& chDescr = channelInfo[ch];
    chDescr.aeEnabled = on;
    if (on) return chDescr.hAE->ChannelStart(ch);
    // The result is kept until the end, so the flash and the history are tidied up even when the
    // stop fails.
    const int rc = chDescr.hAE->ChannelStop(ch, PELLUM_FOR_EVER);
    chDescr.hIC->PropertyWrite(ch, camera::property::flash_unmeasured, 0);
    // Or the history would wait for the frames of a burst or flash that was still to begin.
    if (RunsInStep(ch)) hTimeMachine->PropertyWrite(ch, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0);
    return rc;
}
