// The filter's properties: words by number, for the host's tools. One that can't be read answers 0.

#include "camera/filters/IC/core/common.h"

#include "camera/records/lens/stabiliser_calibration.h"

namespace {

constexpr std::uint64_t PROJECTOR_DEBUG_GUARD = 0xCA1B; // without it a driver ignores debug writes

struct Property {
    ic::u32 id;
    ic::u32 (*read)(ic::IC&, ic::u32 value);
    void (*write)(ic::IC&, ic::u32 value);
    bool readWrites = false; ///< a read acts like a write
};

} // namespace

// Both have the filter as `ic`, and the request's word as `value`.
#define READ(...)                                                                                  \
    [](ic::IC& ic, [[maybe_unused]] u32 value) { return static_cast<u32>(__VA_ARGS__); }
#define WRITE(...) []([[maybe_unused]] ic::IC& ic, [[maybe_unused]] u32 value) { __VA_ARGS__; }
#define WORD(id, word)                                                                             \
    {                                                                                              \
        id, READ(ic.word),                                                                         \
            WRITE(ic.word = static_cast<std::remove_reference_t<decltype(ic.word)>>(value))        \
    }
#define ACTION(id, ...)                                                                            \
    { id, nullptr, WRITE(__VA_ARGS__), true }
#define DEVICE_ACTION(id, device, ...) ACTION(id, if (ic.device != nullptr) ic.device->__VA_ARGS__)
#define STROBE(id, name, ...)                                                                      \
    {                                                                                              \
        id, nullptr,                                                                               \
            WRITE(if (ic.hStrobe == nullptr) return; ic.hStrobe->__VA_ARGS__;                      \
                  CLogger::Print("ISP_PROPERTY_IC_STROBE_" #name ": value: 0x%x\n", value))        \
    }
#define DEVICE(id, device, ...)                                                                    \
    { id, nullptr, WRITE(if (ic.device != nullptr) ic.device->__VA_ARGS__) }

ic::u32 CImageCaptureAbrin::PropertyAccess(u32 id, u32 request, bool write) {
    constexpr u32 proximityOffset = 1020;
    // clang-format off
    static constexpr Property properties[] = {
        // The stream.
        WORD(0x500, options.recoveryMask),
        ACTION(0x501, ic.GenerateFakeMipiError(value)),
        {0x502, READ(value < CISP_META_DATA_TOT && ic.metaDataParam[value].enabled), WRITE(ic.HostSectionToggle(value))},
        ACTION(0x50E, ic.HostLayoutSet(ic.DefaultLayout())),
        {0x509, READ(ic.sync.frameSkippingInterval), WRITE(ic.FrameSkippingSet(value))},
        ACTION(0x50C, ic.options.debugHalt = value != 0),
        {0x530, READ(ic.options.statInterval), WRITE(ic.options.statInterval = std::max(value, 1u))},
        {0x532, nullptr, WRITE(ic.hFSMContexts.Post(value != 0 ? ic::ContextEvent::CONTEXT_SWITCH_TO_QUARD_FULL_RES
                                                                : ic::ContextEvent::CONTEXT_SWITCH_EXIT_QUARD_FULL_RES))},
        WORD(0x53A, options.exposureMatch[0]),
        WORD(0x53B, options.exposureMatch[1]),
        {0x53C, READ(ic.start.keepExposureOnRestart), WRITE(ic.start.savedExposureValid &= ic.start.keepExposureOnRestart = value != 0)},
        {0x541, nullptr, WRITE(ic.DeviceResetByType(value))},
        WORD(0x571, options.sifrMode),
        WORD(0x572, zoom.sensorCropChanged),
        {0x580, READ(ic.options.testRequest), WRITE(ic.SpecialFn(2, value, 0, 0))},
        WORD(0x5A0, options.reportErrors),
        WORD(0x5C0, options.visionRawResize),
        WORD(0x507, options.stored[0]), WORD(0x521, options.stored[1]), WORD(0x528, options.stored[2]),
        WORD(0x542, options.stored[3]), WORD(0x543, options.stored[4]), WORD(0x551, options.stored[5]),
        WORD(0x5C2, options.stored[6]),
        {0x5A6, nullptr, WRITE()},

        // The sensor and its link.
        {0x504, READ(ic.hSensor != nullptr ? ic.hSensor->HdrRatioGet() : 0), WRITE(ic.HdrRatioSet(ic::gain16(value)))},
        {0x570, READ(ic.hSensor != nullptr ? ic.hSensor->SifrSkipRatioGet() : 0), WRITE(if (ic.hSensor) ic.hSensor->SifrSkipRatioSet(value))},
        DEVICE_ACTION(0x537, hSensor, SyncDelaySet(value)),
        DEVICE_ACTION(0x539, hSensor, TemperatureForcedSet(value != 0)),
        DEVICE(0x540, hSensor, SyncModeSet(value)),
        DEVICE_ACTION(0x70F, hSensor, SidebandDisable(value)),
        DEVICE(0x50A, hLPDP, PHYExternalFilterEnable(value != 0)),
        DEVICE(0x50D, hLPDP, LaneMarkingSet(value != 0)),
        {0x599, READ(ic.options.sensorBus), WRITE(ic.SensorBusSelect(value))},
        {0x5B0, nullptr, WRITE(ic.InstallFakeSensor(value))},

        // The lens.
        {0x516, nullptr, WRITE(ic.OisFudgeFactorSet(static_cast<float>(value) / 256))},
        {0x526, nullptr, WRITE(CLogger::Print("No Gel Detection threshold changed to %d um", ic.ois.noGelThreshold = value))},
        {0x527, nullptr, WRITE(CLogger::Print("No gel Detection #frame changed to %d ", ic.ois.noGelFrameLimit = value))},
        WORD(0x5C1, hFSMFocus.ringingControl),
        DEVICE(0x552, hAutoFocus, VelOLTuningSet(0, static_cast<float>(static_cast<int>(value)) / 256)),
        DEVICE(0x553, hAutoFocus, VelOLTuningSet(1, static_cast<float>(static_cast<int>(value)) / 256)),
        DEVICE(0x559, hAutoFocus, VelOLTuningSet(2, static_cast<float>(static_cast<int>(value)) / 256)),
        DEVICE(0x558, hAutoFocus, VelOLEnable(value != 0)),
        DEVICE_ACTION(0x71A, hAutoFocus, FocusARCControlSet(value)),
        DEVICE_ACTION(0x71B, hAutoFocus, FocusDACLimitingEnable(value != 0)),
        DEVICE_ACTION(0x71C, hAutoFocus, FocusISRCEnableSet(value != 0)),
        DEVICE_ACTION(0x71D, hAutoFocus, FocusEnable((value & 0xFFFF) != 0, static_cast<u16>(value >> 16))),
        DEVICE_ACTION(0x735, hAutoFocus, FocusMacroLimitingMode(value)),

        // Flash and projector.
        {0x3000, READ(ic.hStrobe != nullptr ? ic.hStrobe->DebugEntryGet() : 0), WRITE(if (ic.hStrobe) ic.hStrobe->SetDebugEntry(value))},
        STROBE(0x3101, NTC_ENABLE, LedEnableSet(value != 0)),
        STROBE(0x3102, NTC_OVERRIDE, StrobeOverrideASet(value)),
        STROBE(0x3103, IVFM_OVERRIDE, StrobeOverrideBSet(value)),
        STROBE(0x3104, STROBE_CURRENT_OVERRIDE, LEDMainFlashCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3105, PREFLASH_CURRENT_OVERRIDE, LEDPreFlashCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3106, MOVIETORCH_CURRENT_OVERRIDE, LEDTorchCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3107, FLASHLIGHT_CURRENT_OVERRIDE, LEDFlashlightCurrentLimitSet(0, static_cast<u16>(value))),
        STROBE(0x3108, TX_PIN_FORCE_DISABLE, StrobeOverrideCSet(value)),
        {0x5A1, READ(ic.projector.errorWord), WRITE(ic.ProjectorErrorWordSet(value))},
        {0x5A2, READ(ic.projector.controlWord), WRITE(ic.ProjectorControlWordSet(value))},
        {0x5A3, READ(ic.projector.proximityWindow - proximityOffset), WRITE(ic.projector.proximityWindow = value + proximityOffset)},
        {0x5A4, READ(ic.projector.patternIndex), WRITE(ic.IdleFramesSet(value))},
        ACTION(0x731, if (value != 0 && ic.hProjector) ic.hProjector->ScriptEnable()),
        {0x10D, nullptr, WRITE(if (ic.HasProjector()) ic.hStrobe->SpecialFn(1, PROJECTOR_DEBUG_GUARD, 0, 1000))},

        // Frames from memory.
        WORD(0x503, replay.inputSource),
        ACTION(0x53E, ic.CmdReplay("/BioCap", 10, false, {}, nullptr, nullptr, nullptr)),
        WORD(0x53F, replay.singleRaw),
        WORD(0x573, replay.optionWord),
    };
    // clang-format on
    const Property* const property = std::ranges::find(properties, id, &Property::id);
    if (property == std::end(properties))
        CAMERA_REFUSE("Property not supported: 0x%x\n", id);
    else if (write || property->readWrites)
        property->write(*this, request);
    else if (property->read != nullptr)
        return property->read(*this, request);
    return 0;
}

#undef READ
#undef WRITE
#undef WORD
#undef ACTION
#undef DEVICE_ACTION
#undef STROBE
#undef DEVICE

void CImageCaptureAbrin::HostSectionToggle(u32 section) {
    if (section >= CISP_META_DATA_TOT) return;
    HostLayout layout = metaDataParam;
    if (section <= CISP_META_DATA_OUTPUT || !layout.enable(section, !layout[section].enabled))
        return CAMERA_REFUSE("%s: section %u of the metadata can't be switched", NameGet(),
                             section);
    HostLayoutSet(layout);
}

/// A projector skips frames by its choice of pattern.
void CImageCaptureAbrin::FrameSkippingSet(u32 interval) {
    if (hProjector != nullptr && interval != 0) return IdleFramesSet(interval - 1);
    sync.skipCounter = 0;
    sync.frameSkippingInterval = sync.defaultInterval = static_cast<u16>(interval);
}

void CImageCaptureAbrin::IdleFramesSet(u32 count) {
    if (count > 255 || (hProjector != nullptr && !hProjector->IdleCountSet(static_cast<u8>(count))))
        return CAMERA_REFUSE("%s: too many idle frames", NameGet());
    projector.patternIndex = static_cast<u8>(count);
}

void CImageCaptureAbrin::DeviceResetByType(u32 type) {
    constexpr u32 powerSupply = 10;
    CDeviceDriver* const device = type == DEVICE_I2C    ? static_cast<CDeviceDriver*>(hI2C)
                                  : type == DEVICE_MIPI ? static_cast<CDeviceDriver*>(hMipiDrv)
                                  : type == DEVICE_LPDP ? static_cast<CDeviceDriver*>(hLPDP)
                                  : type == powerSupply
                                      ? static_cast<CDeviceDriver*>(CPowerSupply::instance)
                                      : nullptr;
    if (device != nullptr) device->Reset();
    if (type == DEVICE_STROBE && HasProjector()) hStrobe->Resume();
    if (type == DEVICE_SENSOR && hSensor != nullptr && sensorInfo.boot == 1 &&
        hSensor->IsBootRequired()) {
        hSensor->Reset();
        SensorBootStart();
        CLogger::Print("%s sensor task scheduled @%llu\n", NameGet(), ic::now_us());
    }
}

void CImageCaptureAbrin::SensorBusSelect(u32 bus) {
    constexpr u32 detached = 0xFFFF;
    if ((bus != detached && bus >= ISP_SMB_CHANNEL_TOT) || IsCapturing())
        return CAMERA_REFUSE("%s: bus %u can't be chosen", NameGet(), bus);
    options.sensorBus = bus;
    if (hSensor == nullptr) return;
    if (bus == detached)
        return hSensor->IOControllerSet(CSystemConfigurator::Instance()->DummyInstanceGet());
    hSensor->IOControllerRestore();
    if (CSMBusController* const controller = CSystemConfigurator::Instance()->SMBInstanceGet(bus))
        hI2C = controller;
}

void CImageCaptureAbrin::OisFudgeFactorSet(float factor) {
    sOisCalData calibration = {};
    if (hSensor != nullptr && hSensor->OisCalFudgeFactorSet(factor) == 0 &&
        hSensor->OisCalDataGet(&calibration) == 0 && hOis != nullptr)
        hOis->OisCalibrationDataSet(&calibration);
}

void CImageCaptureAbrin::ProjectorErrorWordSet(u32 word) {
    constexpr u32 withoutProjector = 4;
    const bool removes = word & withoutProjector && HasProjector();
    if (removes && IsCapturing()) return CAMERA_REFUSE("%s: the projector is in use", NameGet());
    if (removes) {
        ProjectorRelease();
        hStrobe->PowerOff();
        delete std::exchange(hStrobe, nullptr);
        SupplyRegister();
    }
    projector.errorWord = word;
}

void CImageCaptureAbrin::ProjectorControlWordSet(u32 word) {
    constexpr u32 torchOn = 4, torchOff = 5;
    if (!HasProjector()) word &= ~projector.torchBit;
    if ((std::exchange(projector.controlWord, word) ^ word) & projector.torchBit && HasProjector())
        hStrobe->LEDTorchControl(word & projector.torchBit ? torchOn : torchOff);
}
