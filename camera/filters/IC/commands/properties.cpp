// The filter's properties: words by number, for the host's tools. One that can't be read answers 0.

#include "camera/filters/IC/core/common.h"

#include "camera/records/lens/stabiliser_calibration.h"
#include "camera/wire/properties.h"

namespace {

// Handed to SpecialFn by property 0x010D, which does nothing unless HasProjector() holds.
constexpr std::uint64_t PROJECTOR_DEBUG_GUARD = 0xCA1B; // without it a driver ignores debug writes

/// Some answers depend on the word that comes with the request.
struct PropertyRequest {
    // A reference, so what a write changes is the filter itself. PropertyAccess builds the request
    // on its stack, and it mustn't outlive that call.
    ic::IC& ic;
    // For a read this word is a parameter: reading the metadata section property with 3 asks
    // whether section 3 is enabled. READ shows it as `value`, while WRITE gets its `value` as a
    // separate argument.
    ic::u32 word;
};

} // namespace

// All have the filter as `ic`, and the request's word as `value`.
#define READ(...)                                                                                  \
    [](const PropertyRequest& it) {                                                                \
        [[maybe_unused]] const auto& [ic, value] = it;                                             \
        return static_cast<u32>(__VA_ARGS__);                                                      \
    }
// The lambda captures nothing, so a static constexpr table can hold it. The statements are pasted
// in last and are variadic, so commas within them survive and a `return` among them ends just this
// write. With no statements, as for captured_cameras, the word is accepted and dropped.
#define WRITE(...)                                                                                 \
    [](PropertyRequest& it, [[maybe_unused]] u32 value) {                                          \
        [[maybe_unused]] ic::IC& ic = it.ic;                                                       \
        __VA_ARGS__;                                                                               \
    }
// For a plain field of the filter, named relative to `ic`. The cast is to the field's own type: a
// bool turns any nonzero word into true, and a narrower integer keeps the low bits. There is no
// range check and no side effect, so a field that needs either must have its own WRITE.
#define WORD(id, word)                                                                             \
    {                                                                                              \
        id, WRITE(ic.word = static_cast<std::remove_reference_t<decltype(ic.word)>>(value)),       \
            READ(ic.word)                                                                          \
    }
/// A read acts like a write.
#define ACTION(id, ...)                                                                            \
    {                                                                                              \
        id, WRITE(__VA_ARGS__), READ([&] { __VA_ARGS__; }(), 0)                                    \
    }
// The null test is part of the action, so it guards both directions. Without the device a write
// does nothing, and a read does nothing and answers 0. With it, a read calls the driver with the
// word that came with the request.
#define DEVICE_ACTION(id, device, ...) ACTION(id, if (ic.device != nullptr) ic.device->__VA_ARGS__)
// Returns before the message when there is no strobe, so the log shows only settings that were
// passed to the driver. The name is turned into text: writing 1 to 0x3101 logs
// "ISP_PROPERTY_IC_STROBE_NTC_ENABLE: value: 0x1".
#define STROBE(id, name, ...)                                                                      \
    {                                                                                              \
        id, WRITE(if (ic.hStrobe == nullptr) return; ic.hStrobe->__VA_ARGS__;                      \
                  CLogger::Print("ISP_PROPERTY_IC_STROBE_" #name ": value: 0x%x\n", value))        \
    }
// Has no read part, unlike DEVICE_ACTION, so use this one where asking for the property must not
// set off the driver.
#define DEVICE(id, device, ...)                                                                    \
    { id, WRITE(if (ic.device != nullptr) ic.device->__VA_ARGS__) }

// One table serves both directions: the id finds a row, and `write` chooses which of its two
// functions runs on this filter. An unknown id is refused and answers 0, which the caller can't
// tell from a property whose value is 0.
ic::u32 CImageCaptureAbrin::PropertyAccess(u32 id, u32 request, bool write) {
    namespace property = camera::property;
    // Added when 0x05A3 is written and subtracted when it is read, so the host gets its own number
    // back: writing 5 stores 1025 and reads as 5. Both places must use the same offset.
    constexpr u32 proximityOffset = 1020;
    // clang-format off
    static constexpr camera::Property<PropertyRequest> properties[] = {
        // The stream.
        // A film's end brings back the replay's copy.
        {0x0500, WRITE(ic.options.recoveryMask = ic.replay.recoveryMask = value), READ(ic.options.recoveryMask)},
        ACTION(0x0501, ic.GenerateFakeMipiError(value)),
        {property::metadata_section, WRITE(ic.HostSectionToggle(value)), READ(value < CISP_META_DATA_TOT && ic.metaDataParam[value].enabled)},
        ACTION(property::metadata_reset, ic.HostLayoutSet(ic.DefaultLayout())),
        {property::frame_skipping, WRITE(ic.FrameSkippingSet(value)), READ(ic.sync.frameSkippingInterval)},
        ACTION(0x050C, ic.options.debugHalt = value != 0),
        {0x0530, WRITE(ic.options.statInterval = std::max(value, 1u)), READ(ic.options.statInterval)},
        {property::full_resolution, WRITE(ic.hFSMContexts.Post(value != 0 ? ic::ContextEvent::CONTEXT_SWITCH_TO_QUARD_FULL_RES
                                                                : ic::ContextEvent::CONTEXT_SWITCH_EXIT_QUARD_FULL_RES))},
        WORD(property::follower_gain_cap, options.followerGainCap),
        WORD(property::follower_longest_exposure, options.followerLongestExposure),
        {0x053C, WRITE(ic.start.savedExposureValid &= ic.start.keepExposureOnRestart = value != 0), READ(ic.start.keepExposureOnRestart)},
        {property::flash_unmeasured, WRITE(ic.FlashGiveUp())},
        {property::flash_in_progress, nullptr, READ(ic.flash.inProgress)},
        {property::wake_up, WRITE(ic.DeviceResetByType(value))},
        WORD(property::sifr_mode, options.sifrMode),
        WORD(0x0572, zoom.sensorCropChanged),
        {0x0580, WRITE(ic.SpecialFn(2, value, 0, 0)), READ(ic.options.testRequest)},
        WORD(0x05A0, options.reportErrors),
        WORD(0x05C0, options.visionRawResize),
        {property::statistics_on, WRITE(ic.options.stored[0] = value != 0), READ(ic.options.stored[0])},
        WORD(0x0521, options.stored[1]), WORD(0x0528, options.stored[2]),
        WORD(0x0542, options.stored[3]), WORD(0x0543, options.stored[4]), WORD(0x0551, options.stored[5]),
        WORD(0x05C2, options.stored[6]),
        {property::captured_cameras, WRITE()},

        // The sensor and its link.
        {0x0504, WRITE(ic.HdrRatioSet(ic::gain16(value))), READ(ic.hSensor != nullptr ? ic.hSensor->HdrRatioGet() : 0)},
        {0x0570, WRITE(if (ic.hSensor) ic.hSensor->SifrSkipRatioSet(value)), READ(ic.hSensor != nullptr ? ic.hSensor->SifrSkipRatioGet() : 0)},
        DEVICE_ACTION(0x0537, hSensor, SyncDelaySet(value)),
        DEVICE_ACTION(0x0539, hSensor, TemperatureForcedSet(value != 0)),
        DEVICE(property::sensor_sync, hSensor, SyncModeSet(value)),
        DEVICE_ACTION(0x070F, hSensor, SidebandDisable(value)),
        DEVICE(0x050A, hLPDP, PHYExternalFilterEnable(value != 0)),
        DEVICE(0x050D, hLPDP, LaneMarkingSet(value != 0)),
        {0x0599, WRITE(ic.SensorBusSelect(value)), READ(ic.options.sensorBus)},
        {0x05B0, WRITE(ic.InstallFakeSensor(value))},

        // The lens.
        {0x0516, WRITE(ic.OisFudgeFactorSet(static_cast<float>(value) / 256))},
        {0x0526, WRITE(CLogger::Print("No Gel Detection threshold changed to %d um", ic.ois.noGelThreshold = value))},
        {0x0527, WRITE(CLogger::Print("No gel Detection #frame changed to %d ", ic.ois.noGelFrameLimit = value))},
        WORD(0x05C1, hFSMFocus.ringingControl),
        DEVICE(0x0552, hAutoFocus, VelOLTuningSet(0, static_cast<float>(static_cast<int>(value)) / 256)),
        DEVICE(0x0553, hAutoFocus, VelOLTuningSet(1, static_cast<float>(static_cast<int>(value)) / 256)),
        DEVICE(0x0559, hAutoFocus, apsControl.offsetEstimateExtra = static_cast<float>(static_cast<int>(value)) / 256),
        DEVICE(0x0558, hAutoFocus, apsControl.apsGravityLimitEnable = value != 0),
        DEVICE_ACTION(0x071A, hAutoFocus, FocusARCControlSet(value)),
        DEVICE_ACTION(0x071B, hAutoFocus, FocusDACLimitingEnable(value != 0)),
        DEVICE_ACTION(0x071C, hAutoFocus, FocusISRCEnableSet(value != 0)),
        DEVICE_ACTION(0x071D, hAutoFocus, FocusEnable((value & 0xFFFF) != 0, static_cast<u16>(value >> 16))),
        DEVICE_ACTION(0x0735, hAutoFocus, FocusMacroLimitingMode(value)),

        // Flash and projector.
        {0x3000, WRITE(if (ic.hStrobe) ic.hStrobe->SetDebugEntry(value)), READ(ic.hStrobe != nullptr ? ic.hStrobe->DebugEntryGet() : 0)},
        STROBE(0x3101, NTC_ENABLE, LedEnableSet(value != 0)),
        STROBE(0x3102, NTC_OVERRIDE, StrobeOverrideASet(value)),
        STROBE(0x3103, IVFM_OVERRIDE, StrobeOverrideBSet(value)),
        STROBE(0x3104, STROBE_CURRENT_OVERRIDE, LEDMainFlashCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3105, PREFLASH_CURRENT_OVERRIDE, LEDPreFlashCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3106, MOVIETORCH_CURRENT_OVERRIDE, LEDTorchCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3107, FLASHLIGHT_CURRENT_OVERRIDE, LEDFlashlightCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3108, TX_PIN_FORCE_DISABLE, StrobeOverrideCSet(value)),
        {0x05A1, WRITE(ic.ProjectorErrorWordSet(value)), READ(ic.projector.errorWord)},
        {property::projector_control, WRITE(ic.ProjectorControlWordSet(value)), READ(ic.projector.controlWord)},
        {0x05A3, WRITE(ic.projector.proximityWindow = value + proximityOffset), READ(ic.projector.proximityWindow - proximityOffset)},
        {0x05A4, WRITE(ic.IdleFramesSet(value)), READ(ic.projector.patternIndex)},
        ACTION(0x0731, if (value != 0 && ic.hProjector) ic.hProjector->ScriptEnable()),
        {0x010D, WRITE(if (ic.HasProjector()) ic.hStrobe->SpecialFn(1, PROJECTOR_DEBUG_GUARD, 0, 1000))},

        // Frames from memory.
        WORD(0x0503, replay.inputSource),
        ACTION(0x053E, ic.CmdReplay("/BioCap", 10, false, {}, nullptr, nullptr, nullptr)),
        WORD(0x053F, replay.singleRaw),
        WORD(property::replay_rate, replay.fixedFrameRate),
    };
    // clang-format on
    if (camera::find_property(properties, id) == nullptr)
        return CAMERA_REFUSE("Property not supported: 0x%x\n", id), 0;
    // Carries the request's word even for a write, though the WRITE functions take theirs from the
    // argument passed beside it.
    PropertyRequest its{*this, request};
    // Starts at 0 because a write never fills it in, yet it is returned on both paths.
    u32 answer = 0;
    if (write)
        camera::write_property(properties, its, id, request);
    else
        camera::read_property(properties, its, id, answer);
    return answer;
}

#undef READ
#undef WRITE
#undef WORD
#undef ACTION
#undef DEVICE_ACTION
#undef STROBE
#undef DEVICE

// The word names a section, not a state: each accepted write flips that section. The change is
// tried on a copy of the layout, so a refusal leaves the one in use as it was.
void CImageCaptureAbrin::HostSectionToggle(u32 section) {
    // Has to come before layout[section] below, which would otherwise be indexed past the last
    // section. Such a word is dropped without a message.
    if (section >= CISP_META_DATA_TOT) return;
    HostLayout layout = metaDataParam;
    // Sections up to and including CISP_META_DATA_OUTPUT are fixed. The test for them comes first,
    // so enable() isn't even tried on one; for the others enable() may still say no.
    if (section <= CISP_META_DATA_OUTPUT || !layout.enable(section, !layout[section].enabled))
        return CAMERA_REFUSE("%s: section %u of the metadata can't be switched", NameGet(),
                             section);
    // The flag changed only in the copy, so the switch takes effect through this call.
    HostLayoutSet(layout);
}

/// A projector skips frames by its choice of pattern, unless there are to be none at all.
void CImageCaptureAbrin::FrameSkippingSet(u32 interval) {
    // An interval counts the frame that is kept, an idle count doesn't: 4 becomes 3 idle frames,
    // and 1 becomes none. Zero must take the other path, since 0 - 1 would wrap to the largest u32
    // and be refused.
    if (hProjector != nullptr && interval != 0) {
        // An earlier interval of 0 may still stand, and IdleFramesSet doesn't touch it. It has to
        // become 1 here, or the new idle count would be set while the stream is still told to give
        // no frames.
        if (sync.frameSkippingInterval == 0) sync.frameSkippingInterval = 1;
        return IdleFramesSet(interval - 1);
    }
    // A count reached under the old interval means nothing under the new one, so counting starts
    // again.
    sync.skipCounter = 0;
    // The default changes along with the current interval, so going back to the default gives the
    // same value. The path through the projector leaves the default alone.
    sync.frameSkippingInterval = sync.defaultInterval = static_cast<u16>(interval);
}

// Reached from property 0x05A4 and, when there is a projector, from FrameSkippingSet. The count is
// stored only after the projector has taken it, so a refusal keeps the old one; without a
// projector it is simply stored.
void CImageCaptureAbrin::IdleFramesSet(u32 count) {
    // The range is tested before the cast, which would otherwise turn 256 into 0 and pass it to
    // the driver as a valid count.
    if (count > 255 || (hProjector != nullptr && !hProjector->IdleCountSet(static_cast<u8>(count))))
        return CAMERA_REFUSE("%s: too many idle frames", NameGet());
    projector.patternIndex = static_cast<u8>(count);
}

// A type with no device behind it does nothing and isn't reported. The strobe and the sensor are
// handled apart from the others because they need more than a Reset() or have conditions to meet
// first.
void CImageCaptureAbrin::DeviceResetByType(u32 type) {
    // Chooses the static CPowerSupply::instance, which isn't a field of this filter as the other
    // devices are.
    constexpr u32 powerSupply = 10;
    // The casts give the branches one common type; pointers to different driver classes couldn't
    // share a conditional expression otherwise.
    CDeviceDriver* const device = type == DEVICE_I2C    ? static_cast<CDeviceDriver*>(hI2C)
                                  : type == DEVICE_MIPI ? static_cast<CDeviceDriver*>(hMipiDrv)
                                  : type == DEVICE_LPDP ? static_cast<CDeviceDriver*>(hLPDP)
                                  : type == powerSupply
                                      ? static_cast<CDeviceDriver*>(CPowerSupply::instance)
                                      : nullptr;
    // One test covers both an unknown type and a device this filter doesn't have.
    if (device != nullptr) device->Reset();
    // The strobe is resumed, not reset. HasProjector() takes the place of a null test on hStrobe,
    // so it must be false whenever there is no strobe.
    if (type == DEVICE_STROBE && HasProjector()) hStrobe->Resume();
    // A sensor is only started again if its information has boot equal to 1 and the driver itself
    // asks for a boot. In other cases the request passes without a message.
    if (type == DEVICE_SENSOR && hSensor != nullptr && sensorInfo.boot == 1 &&
        hSensor->IsBootRequired()) {
        // In a stream it would go on, but take no new exposure: a projector's pulses would last as
        // long as the old one.
        if (IsCapturing()) return CAMERA_REFUSE("%s: the sensor is in use", NameGet());
        // The reset comes first, so that the boot begins from a reset sensor.
        hSensor->Reset();
        SensorBootStart();
        CLogger::Print("%s sensor task scheduled @%llu\n", NameGet(), ic::now_us());
    }
}

void CImageCaptureAbrin::SensorBusSelect(u32 bus) {
    // Not a bus number: it cuts the sensor off from its bus, so the range check below has to let
    // it through.
    constexpr u32 detached = 0xFFFF;
    // During capture the sensor's controller must not change under the code that is using it.
    if ((bus != detached && bus >= ISP_SMB_CHANNEL_TOT) || IsCapturing())
        return CAMERA_REFUSE("%s: bus %u can't be chosen", NameGet(), bus);
    // Kept even without a sensor, so that 0x0599 reads back the last accepted choice.
    options.sensorBus = bus;
    if (hSensor == nullptr) return;
    // Only the sensor gets the dummy controller. hI2C stays as it is, so the BusRead and BusWrite
    // commands still go to the controller chosen before.
    if (bus == detached)
        return hSensor->IOControllerSet(CSystemConfigurator::Instance()->DummyInstanceGet());
    // Undoes an earlier choice of the dummy controller before a real bus is used.
    hSensor->IOControllerRestore();
    // A bus without an instance leaves hI2C at its former controller, so it isn't set to null
    // here.
    if (CSMBusController* const controller = CSystemConfigurator::Instance()->SMBInstanceGet(bus))
        hI2C = controller;
}

// The sensor keeps the calibration and applies the factor, and the result is then copied over to
// the stabiliser. Property 0x0516 sends the factor in 256ths, so a word of 384 arrives as 1.5.
void CImageCaptureAbrin::OisFudgeFactorSet(float factor) {
    sOisCalData calibration = {};
    // The order matters: the calibration is fetched after the factor is set, so it can reflect it.
    // The first step that fails ends the chain, and hOis never gets a calibration that the sensor
    // didn't report as read.
    if (hSensor != nullptr && hSensor->OisCalFudgeFactorSet(factor) == 0 &&
        hSensor->OisCalDataGet(&calibration) == 0 && hOis != nullptr)
        hOis->OisCalibrationDataSet(&calibration);
}

// Besides storing the word, bit 4 takes the projector away for good as far as this method goes:
// writing a word without that bit later doesn't bring hStrobe back.
void CImageCaptureAbrin::ProjectorErrorWordSet(u32 word) {
    constexpr u32 withoutProjector = 4;
    // True for a word such as 6, which contains bit 4, but not for 3. Once the projector is gone
    // it stays false, so writing the same word again only stores it.
    const bool removes = word & withoutProjector && HasProjector();
    if (removes && IsCapturing()) return CAMERA_REFUSE("%s: the projector is in use", NameGet());
    if (removes) {
        // Must run while hStrobe still exists, before its power goes off and it is deleted.
        ProjectorRelease();
        // The answer has to be taken before the driver is deleted. Using |= means a lockdown seen
        // earlier is never cleared here.
        projectorIsLockedDown |= hStrobe->IsLockedDown();
        hStrobe->PowerOff();
        // The filter owns the driver. The pointer is null before the destructor runs, so the null
        // tests elsewhere hold from then on.
        delete std::exchange(hStrobe, nullptr);
        SupplyRegister();
    }
    projector.errorWord = word;
}

void CImageCaptureAbrin::ProjectorControlWordSet(u32 word) {
    constexpr u32 torchOn = 4, torchOff = 5;
    // Without a projector the torch bit is dropped before the word is stored, so reading the
    // property back shows it clear.
    if (!HasProjector()) word &= ~projector.torchBit;
    // The exchange stores the new word and yields the old one; XOR leaves the bits that differ.
    // The driver is called only when the torch bit itself changed: from clear to set sends
    // torchOn, from set to clear sends torchOff, and repeating a word sends nothing.
    if ((std::exchange(projector.controlWord, word) ^ word) & projector.torchBit && HasProjector())
        hStrobe->LEDTorchControl(word & projector.torchBit ? torchOn : torchOff);
}
