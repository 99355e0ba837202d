// Commands for the lens's actuator and its stabiliser. Without them they do nothing.

#include "camera/filters/IC/core/common.h"

// Maps camera commands to calls on the focus driver and the stabiliser, and to the state kept in
// ic.focus and ic.ois. LensCommands() hands out one fixed table in which each row pairs a command
// with a function or with nothing. Two rows are queued and bring a second function that checks the
// arguments; the others are made with now. Soft landing has its own method, SoftLandingSet(),
// which spreads numbered settings over the focus state machine. The two macros give a
// value-initialised result, such as 0 or false, when the part isn't there.
#define IC_FOCUS(call)                                                                             \
    (ic.hAutoFocus != nullptr ? ic.hAutoFocus->call : decltype(ic.hAutoFocus->call)())
/// For one that can measure its position.
#define IC_APS(call) (IC_FOCUS(HasAps()) ? ic.hAutoFocus->call : decltype(ic.hAutoFocus->call)())

// The functions in the rows capture nothing and get their camera as the argument ic, so one table
// serves any number of cameras.
std::span<const ic::CommandRow> CImageCaptureAbrin::LensCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::Method, ic::now, ic::queued, ic::nothing;
    using s16 = std::int16_t;
    // Two rows share this one. Without a stabiliser the caller's value is left as it was.
    constexpr auto temperature = [](IC& ic, u16& degrees) {
        if (ic.hOis != nullptr) ic.hOis->OisTemperatureGet(&degrees);
    };
    // Mixes what the camera remembers (target, modes, search parameter, target indices) with what
    // the driver reports. The order of the eleven words is what the caller reads by, so a new one
    // can't go in the middle.
    constexpr auto positions = [](IC& ic, std::array<u32, 11>& words) {
        // Leaves without writing, so a camera without a focus driver doesn't change the caller's
        // array.
        if (ic.hAutoFocus == nullptr) return;
        CAutoFocusDevice& lens = *ic.hAutoFocus;
        // Both stay 0 without a stabiliser. They are signed and go out as u32, so -1 is answered
        // as 0xFFFFFFFF.
        int x = 0, y = 0;
        if (ic.hOis != nullptr) ic.hOis->OisGetPosition(&x, &y, false);
        words = {ic.focus.target,         lens.ApsLastPositionGet(), ic.focus.controlMode,
                 ic.focus.appliedMode,    ic.focus.searchParameter,  lens.ApsLastTargetGet(),
                 lens.ApsLastZGet(),      static_cast<u32>(x),       static_cast<u32>(y),
                 ic.focus.targetIndex[0], ic.focus.targetIndex[1]};
    };
    // The table has to be static because the span that is returned only points to it.
    static constexpr ic::CommandRow rows[] = {
        queued(
            cmd::FocusPositionSet,
            [](IC& ic, u32 mode, u16 position) {
                // A new position sets the requested and the applied mode alike, and FocusModesGet
                // then reports the same value twice.
                ic.focus.controlMode = ic.focus.appliedMode = mode;
                ic.focus.target = position;
                // Until a first frame has started, the position is also where the multi-step move
                // starts up.
                if (!ic.streaming || ic.lastStartedFrame == ic::none32)
                    ic.focus.afMultiStepCtrl.startUpPosition = position;
                // The lens is moved only while the camera takes exposures and isn't stopping.
                // Otherwise the position is just remembered in focus.target.
                if (ic.hAutoFocus != nullptr && ic.TakesExposures() && !ic.IsStopping())
                    ic.FocusPositionUpdate(position);
                IC_MESSAGE("Focus Control mode=%d, pos=%d", mode, position);
            },
            [](IC& ic, u32, u16 position) {
                // The check for a queued position: there must be a driver, and 255 is the highest
                // position that passes. The message for 256 would name that number.
                return IC_REQUIRE(ic.hAutoFocus != nullptr, "%s: There is no AF driver!",
                                  ic.NameGet()) &&
                       IC_REQUIRE(position <= 255, "%s: there is no position %u", ic.NameGet(),
                                  position);
            }),
        now(cmd::FocusConfigGet,
            [](IC& ic, sCICFocusConfig* config) {
                *config = {0, 0, IC_FOCUS(StepSizeGet()), IC_FOCUS(CurrentPositionGet()),
                           IC_FOCUS(FocusDACPositionGet())};
                // Runs after the assignment, which would otherwise overwrite the limits with
                // zeros. Without a driver it does nothing and the zeros are the answer.
                IC_FOCUS(FocusLimitsGet(&config->minimum, &config->maximum));
            }),
        now(cmd::FocusEnable,
            [](IC& ic, bool on, u16 position, u32& failed) {
                // The answer is 1 for a failure and 0 for success. A missing driver counts as a
                // failure, and so does any result of the driver other than 0.
                failed = ic.hAutoFocus == nullptr || ic.hAutoFocus->FocusEnable(on, position) != 0;
            }),
        now(cmd::FocusStepSizeSet, [](IC& ic, u16 step) { IC_FOCUS(StepSizeSet(step)); }),
        now(cmd::FocusLimitsSet,
            [](IC& ic, u16 low, u16 high) {
                // Equal limits pass and pin the range to one position. Reversed ones are reported
                // and the driver keeps what it had.
                if (IC_REQUIRE(low <= high, "%s: limits from %u to %u", ic.NameGet(), low, high))
                    IC_FOCUS(FocusLimitsSet(low, high));
            }),
        now(cmd::NativeFocusLimitsSet,
            [](IC& ic, u16 low, u16 high) {
                if (IC_REQUIRE(low <= high, "%s: limits from %u to %u", ic.NameGet(), low, high))
                    IC_FOCUS(NativeFocusLimitsSet(low, high));
            }),
        now(cmd::NativeFocusLimitsGet,
            [](IC& ic, u16* low, u16* high, u16* bits) {
                IC_FOCUS(NativeFocusLimitsGet(low, high, bits));
            }),
        now(cmd::FocusDACLimitingEnable,
            [](IC& ic, bool on) { IC_FOCUS(FocusDACLimitingEnable(on)); }),
        now(cmd::FocusGravityZOverride,
            [](IC& ic, bool on, s16 gravity) {
                // The argument counts in 1/256 g, so -256 to 256 covers one g either way. A larger
                // value changes neither the override nor the driver's gravity.
                if (!IC_REQUIRE(std::abs(gravity) <= 256, "%s: more than 1 g", ic.NameGet()))
                    return;
                IC_FOCUS(FocusGravityZOverride(on, gravity));
                // The driver gets the same gravity as a fraction: 128 becomes 0.5 and -256 becomes
                // -1.0. The second argument is true only while the focus state machine is idle.
                IC_FOCUS(UpdateZGravity(gravity / 256.0f, !ic.hFSMFocus.Active()));
            }),
        now(cmd::FocusSoftLandingConfigSet, Method<&IC::SoftLandingSet>{}),
        now(cmd::FocusSoftLandingConfigGet,
            [](IC& ic, sCICFocusSoftLandingConfig* config) {
                *config = ic.focus.afMultiStepCtrl.landingStep;
            }),
        now(cmd::FocusUpdatesAvailable,
            [](IC& ic, bool& room) { room = ic.focus.queued < ic.focus.maxUpdates; }),
        now(cmd::FocusModesGet,
            [](IC& ic, std::array<u32, 2>& modes) {
                // The requested mode comes first, then the applied one.
                modes = {ic.focus.controlMode, ic.focus.appliedMode};
            }),
        now(cmd::FocusPWMSet,
            [](IC& ic, std::int8_t ois, std::int8_t af) { IC_FOCUS(SetPWM(ois, af)); }),
        now(cmd::AFTestScriptSet, nothing),

        now(cmd::LensPositionGet, positions),
        now(cmd::ApsPositionGet, positions),
        now(cmd::ApsTemperatureGet, temperature),
        now(cmd::FocusSearchLimitsSet,
            [](IC& ic, u32 macro, u32 infinity) {
                IC_APS(ClosedLoopFocusSearchLimitsSet(macro, infinity));
            }),
        now(cmd::ApsParameterSet, [](IC& ic, u32 value) { ic.focus.searchParameter = value; }),
        now(cmd::ApsBetaValuesSet,
            [](IC& ic, s16 first, s16 second) {
                IC_APS(SetRecalibratedBetaValues(first, second));
            }),
        now(cmd::ApsEndStopClampingSet,
            [](IC& ic, bool on) { ic.focus.endStopClamping = on && IC_FOCUS(HasAps()); }),
        now(cmd::ApsEndStopClampingGet, [](IC& ic, bool& on) { on = ic.focus.endStopClamping; }),
        now(cmd::ApsEndStopClampFlagSet,
            [](IC& ic, std::int32_t flag) { IC_APS(setEndStopClampFlag(flag)); }),
        now(cmd::ApsEndStopClampFlagGet,
            [](IC& ic, u32& flag) { flag = IC_APS(EndStopClampFlagGet()); }),
        now(cmd::ApsBiasSet, [](IC& ic, bool on) { IC_FOCUS(SetAPSBias(on)); }),
        now(cmd::OisBiasSet, [](IC& ic, bool on) { IC_APS(SetOISBias(on)); }),
        now(cmd::FieldEndstopCalibrationSet, nothing),

        queued(
            cmd::OisActuatorSet,
            [](IC& ic, s16 x, s16 y) {
                if (ic.hOis == nullptr) return;
                // A stopped stabiliser is started first if the camera is capturing, at the loop
                // rate it has on record, and only then gets the raw values.
                if (ic.ois.state == ic.ois.stopped && ic.IsCapturing())
                    ic.OisStart(ic.ois.loopRate);
                ic.hOis->OisSetRawActuatorValue(x, y);
            },
            [](IC& ic, s16, s16) {
                return IC_REQUIRE(ic.hOis != nullptr, "%s: There is no stabiliser", ic.NameGet());
            }),
        now(cmd::OisModeSet, nothing),
        now(cmd::OisTemperatureGet, temperature),
        now(cmd::OisStateGet, [](IC& ic, u32& state) { state = ic.ois.state; }),
        now(cmd::OisHardStopLimitsGet,
            [](IC& ic, std::array<u32, 4>& words) {
                // Zeros are the answer without a stabiliser. With one, the limits depend on
                // ois.extendedStroke, so they may differ after CameraOisVideoExtendedStroke.
                int limits[4] = {};
                if (ic.hOis != nullptr)
                    ic.hOis->OisHardStopLimitsGet(limits, limits + 1, limits + 2, limits + 3,
                                                  ic.ois.extendedStroke);
                std::ranges::copy(limits, words.begin());
            }),
        now(cmd::GaldrinBoostSet,
            [](IC& ic, std::int32_t boost) {
                // The request is kept even if there is no power supply to pass it to. A negative
                // boost is stored wrapped, but the supply gets it with its sign.
                ic.ois.boostRequest = static_cast<u32>(boost);
                if (CPowerSupply::instance != nullptr)
                    CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_BOOST, 0, boost, SIZE_MAX);
            }),
        now(cmd::CameraOisVideoExtendedStroke, [](IC& ic, bool on) { ic.ois.extendedStroke = on; }),
        now(cmd::CameraAlignmentCalSet, Method<&IC::CameraAlignmentCalibrationDataSet>{}),
    };
    return rows;
}

#undef IC_FOCUS
#undef IC_APS

/// From selector 300 on there are six settings for the way to infinity, then the same for macro.
void CImageCaptureAbrin::SoftLandingSet(const sCICFocusSoftLandingConfig& config) {
    // The selector ranges don't overlap: up to 255 a whole landing step, 300 to 305 infinity, 306
    // to 311 macro, then the two switches at 511 and 512.
    constexpr u16 firstSetting = 300, settings = 6, enable = 511, debugPrint = 512;
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    // Stores the whole structure, selector included, and FocusSoftLandingConfigGet gives it back.
    if (config.selector <= 255) move.landingStep = config;
    // Only the low byte counts for the two switches, so 0x100 switches off just as 0 does.
    if (config.selector == enable) move.softLandingEnable = (config.value & 0xFF) != 0;
    if (config.selector == debugPrint) hFSMFocus.debugPrint = (config.value & 0xFF) != 0;
    // Unsigned on purpose of the next test: a selector below 300 wraps to a huge number, so one
    // comparison refuses both sides. 299 gives 4294967295, and 511 gives 211.
    const u32 setting = u32{config.selector} - firstSetting;
    if (setting >= 2 * settings) return;
    FocusMoves::Settings& way =
        setting < settings ? hFSMFocus.infinitySettings : hFSMFocus.macroSettings;
    // The remainder picks the same setting in either half. Selector 308 gives 8, which is past the
    // first six and so macro, and 8 % 6 = 2 sets its stepDelay.
    switch (setting % settings) {
    case 0:
        // The only setting that takes two values from one command; the second comes from words[1].
        way.vcmStepSize = config.value, way.settlingTime = config.words[1];
        break;
    case 1:
        way.vcmSoftLandingLimit = config.value;
        break;
    case 2:
        way.stepDelay = config.value;
        break;
    case 3:
        way.slrLandingLimit = config.value;
        break;
    case 4:
        way.slrStepDelay = config.value;
        break;
    case 5:
        way.fineSteps = config.value != 0;
    }
}
