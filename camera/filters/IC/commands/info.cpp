// What the filter answers about its camera, and what the host knows better.

#include "camera/filters/IC/core/common.h"

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"
#include "camera/filters/IC/algorithms/corrections.h"
#include "camera/system/traits/board_traits.h"

#include <bit>

namespace {

// The devices of eCICDevice that are memories.
constexpr ic::u32 eeprom_device = 4, first_section_device = 5, projector_device = 10;

// The integrator's byte goes first, so SerialBytes may have at most seven elements.
void serial_copy(const sCImageSensorModuleInfo& module, ic::u8 (&serial)[8]) {
    serial[0] = module.IntegratorByte;
    std::ranges::copy(module.SerialBytes, serial + 1);
}

// Copies the module's record field by field and derives only the validity flags. The caller has
// cleared `info` before. The two entries of ColorCal have fixed meanings here: the first goes to
// calBias, the second to absCal.
void module_describe(sCICHwInfo& info, const sCImageSensorModuleInfo& module) {
    const sSensorColorCal &bias = module.ColorCal[0], &absolute = module.ColorCal[1];
    const sDualColorReCalData& dual = module.DualColorReCal;
    std::ranges::copy(std::array{bias.ARG, bias.ABG, bias.D50RG, bias.D50BG}, info.calBias);
    std::ranges::copy(std::array{absolute.ARG, absolute.ABG, absolute.D50RG, absolute.D50BG},
                      info.absCal);
    // The order differs from the two arrays above: first the pair for D50, then the second pair.
    std::ranges::copy(std::array{dual.D50RG, dual.D50BG, dual.SecondRG, dual.SecondBG},
                      info.dualCal);
    info.absCalValid = module.ColorCalMode != 0;
    // An absolute calibration is enough by itself. Without one, a ratio of 0 in the first entry
    // means that the module has no calibration.
    info.calValid = info.absCalValid || bias.ARG != 0;
    info.dualCalMode = static_cast<ic::u8>(dual.Mode);
    info.buildYear = module.BuildYear;
    info.buildWeek = module.BuildWeek;
    info.buildDay = module.BuildDay;
    info.integratorId = module.IntegratorId;
    info.lensId = module.LensId;
    info.actuatorId = module.ActuatorId;
    info.ircfId = module.IRCFId;
    info.driverId = module.DriverId;
    info.moduleId = module.ModuleId;
    info.nvmRevision = module.NVMRevision;
    info.process = module.Process;
    info.sensorRevision = module.SensorRevision;
    info.cameraBuild = module.CameraBuild;
    info.cameraProject = module.CameraProject;
    info.moduleConfig = module.ModuleConfig0;
    serial_copy(module, info.moduleSerial);
    std::ranges::copy(module.SerialNumberString, info.moduleSerialString);
}

} // namespace

// The table of queries and of the host's calibration data. All rows are `now`, so none is a queued
// command. Handlers check the index or the sensor and answer through the pointer or reference that
// they get; the longer answers come from ConfigurationDescribe, HwInfoFill and NVMRead.
std::span<const ic::CommandRow> CImageCaptureAbrin::InfoCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::now;
    // Static, because the span that is returned points into it.
    static constexpr ic::CommandRow rows[] = {
        now(cmd::ConfigurationGet,
            [](IC& ic, u32 index, eContextSwitchConfiguration context,
               sCICConfigurationGet* answer) {
                // If the index is refused, the answer stays as the caller passed it.
                if (ic.ConfigurationRequire(index))
                    ic.ConfigurationDescribe(index, context, *answer);
            }),
        now(cmd::HwInfoGet,
            [](IC& ic, sCICHwInfo* info, bool strobeSerialNumber) {
                ic.HwInfoFill(*info, strobeSerialNumber);
            }),
        now(cmd::InfoGet,
            [](IC& ic, sCICInfo* info) {
                *info = {};
                if (ic.hSensor == nullptr) return;
                info->sensorClock = ic.SensorConfig().pixClk;
                // Without a current setting only the sensor's clock is known, and the rest stays
                // 0.
                if (ic.currSetting == nullptr) return;
                // The list below reads info->sensorClock before the assignment replaces the
                // record, so the clock set above survives. The frame number is one more than the
                // count: after 9 frames it is 10.
                const sAEMetaData& ae = ic.currSetting->ae;
                *info = {ic.clock.frameCount + 1, ae.integrationTimeUs, ae.gainAnalog, ae.gainDigi,
                         info->sensorClock};
            }),
        now(cmd::SensorInfoGet,
            [](IC& ic, sCICSensorInfo* info) {
                *info = {};
                if (ic.hSensor == nullptr) return;
                const sCImageSensorModuleInfo& module = ic.sensorInfo.moduleInfo;
                *info = {1,
                         static_cast<u32>(ic.hSensor->IDGet()),
                         {},
                         ic.basicInfo.type,
                         {},
                         module.IntegratorId,
                         module.LensId,
                         module.ActuatorId,
                         module.DriverId,
                         module.SensorRevision};
                // The list above has cleared both arrays, so they can only be filled after it.
                std::ranges::copy(ic.basicInfo.flags, info->moduleFlags);
                serial_copy(module, info->moduleSerial);
            }),
        now(cmd::MetaDataSizeGet, [](IC& ic, u64* size) { *size = ic.metaDataParam.size(); }),
        now(cmd::ErrorCountGet,
            [](IC& ic, eCICErrorSource source, u32* count) {
                const ic::Errors& e = ic.errors;
                // The source's number is the index, so the order here is part of the interface,
                // and a new counter belongs at the end. All of them are read for each query,
                // whichever is asked for.
                const u32 counts[] = {ic.hMipiDrv != nullptr ? ic.hMipiDrv->CounterGet() : 0,
                                      ic.hI2C->CounterGet(),
                                      e.sifErrorCount,
                                      e.motionPktErrorCount,
                                      e.lpdpErrorCount,
                                      e.missedArmCount,
                                      e.projErrorCount,
                                      e.flagThrottle};
                // The answer is 0 here too, and only the warning tells a missing receiver from one
                // without errors.
                if (source == 0 && ic.hMipiDrv == nullptr)
                    PELLUM_WARNING(
                        ic.DbgLevelGet(),
                        "src = 0 when MIPI is not available, return errorCount = 0!!!\n");
                *count = source < std::size(counts) ? counts[source] : 0;
            }),
        now(cmd::PowerSupplyInfoGet,
            [](IC& ic, u32 input, sCICPowerSupplyInfo* info) {
                // The first word is a marker. If it is still there after the reading, nothing was
                // written, even when the call reports success.
                sPowerSupplyMeasurements readings = {{ic::none32}};
                if (!IC_REQUIRE(CPowerSupply::instance != nullptr,
                                "%s: Cannot get power supply info. Exist?\n", ic.NameGet()))
                    return;
                // A chip may only print them, and leave the record as it was.
                const bool valid = CPowerSupply::instance->MeasurementsReadGet(&readings) != 0 &&
                                   readings.words[0] != ic::none32;
                *info = {input, {}, {}, valid};
                // Invalid readings end the loop at once and leave zeros. Words 0 to 3 are
                // temperatures and 4 to 7 voltages, each the bit pattern of a float: 0x3F800000
                // has to become 1.0, which a conversion of the number would not give.
                for (std::size_t i = 0; info->status && i < 4; ++i) {
                    info->temperatures[i] = std::bit_cast<float>(readings.words[i]);
                    info->voltages[i] = std::bit_cast<float>(readings.words[4 + i]);
                }
            }),

        // The module's memories.
        now(cmd::DeviceNVMGet,
            [](IC& ic, eCICDevice device, u8* data, u64 offset, u64& length) {
                // `length` goes both ways: the bytes wanted, then the bytes read. Only the EEPROM
                // refuses a length of 0, and it then stays 0.
                if (device != eeprom_device ||
                    IC_REQUIRE(length != 0, "%s: no bytes are asked for", ic.NameGet()))
                    length = ic.NVMRead(device, data, offset, length, false);
            }),
        now(cmd::DeviceNVMReload,
            [](IC& ic, eCICDevice device, u64 offset, u64 length) {
                // Other devices are ignored. There is no buffer, as only the reload matters, and
                // the count of bytes is dropped.
                if (device == CIC_DEVICE_SENSOR) ic.NVMRead(device, nullptr, offset, length, true);
            }),
        now(cmd::MetaDataNVMEnable,
            [](IC& ic, bool on) {
                // Switching on is ignored unless the filter is stopped. Switching off works in
                // every state.
                if (on && !ic.hFSM.In(State::STOPPED)) return;
                // A size of 0 is what stands for off, and a missing sensor gives the same.
                ic.options.nvmLoadSize =
                    on && ic.hSensor != nullptr ? ic.hSensor->NVMDataSizeGet() : 0;
                // What was loaded under the former setting no longer counts, also after switching
                // off.
                ic.options.nvmLoaded = false;
            }),
        now(cmd::NVStorageInfoGet,
            [](IC& ic, sCICNVStorageInfo* info) {
                *info = {};
                // The first entry is kept for this storage and stays 0 without it, so the sections
                // start at the second.
                if (ic.hNVStorage != nullptr)
                    info->devices[0] = {1, 1, 0, ic.hNVStorage->NVMDataSizeGet()};
                // Sections that are absent leave no gap: if only the first and third exist, they
                // take devices[1] and devices[2]. An entry's place therefore doesn't tell which
                // section it is. The array needs room for one more than NVSections() has.
                for (auto* next = info->devices + 1;
                     CNVStorageSection* const section : ic.NVSections())
                    if (section != nullptr)
                        *next++ = {1, section->Validate() != 0,
                                   static_cast<u8>(section->GetCurrentBank()), section->GetSize()};
            }),

        // The host's measurements of sensor and lens.
        now(cmd::SensorChareterizationSet,
            [](IC& ic, u8 mode, sSensorNoiseModel model) {
                if (IC_REQUIRE(mode < CISP_CAMERA_CONFIG_MODE_TOTAL, "%s: there is no mode %u",
                               ic.NameGet(), mode))
                    std::ranges::copy(model.words, ic.sensorCharacterizationParams[mode].begin());
            }),
        now(cmd::ISOChareterizationSet,
            [](IC& ic, u8 mode, u32 iso, u32 baseISO) {
                // The pair lands in places 4 and 5 of the mode's parameters. ISOBaseGet reads
                // place 5, so the two have to change together.
                if (IC_REQUIRE(mode < CISP_CAMERA_CONFIG_MODE_TOTAL, "%s: there is no mode %u",
                               ic.NameGet(), mode))
                    std::ranges::copy(std::array{iso, baseISO},
                                      ic.sensorCharacterizationParams[mode].begin() + 4);
            }),
        now(cmd::ISOBaseGet,
            [](IC& ic, u32 index, u32& baseISO) {
                // The host names a configuration here but a mode when it sets the values;
                // SensorConfigMode leads from one to the other.
                if (ic.ConfigurationRequire(index))
                    baseISO = ic.hSensor != nullptr
                                  ? ic.sensorCharacterizationParams[ic.SensorConfigMode(index)][5]
                                  : 0;
            }),
        now(cmd::CameraCalibrationDataSet,
            [](IC& ic, sCameraCalibrationData calibration) {
                // A crop can have the whole picture's shape; a scaled picture has no mode's size.
                for (auto* const fits : {ic::has_calibrated_size, ic::has_calibrated_shape})
                    for (u16 index = 0;
                         ic.hSensor != nullptr && index < ic.hSensor->TotalConfigsGet(); ++index) {
                        // The outer loop tries the size on all configurations before it tries the
                        // shape on any. If configuration 0 has only the shape and 3 has the size,
                        // 3 is taken. Among equals the lowest index wins.
                        if (!fits(calibration, *ic.hSensor->ConfigGet(index))) continue;
                        // Replaces whatever index the host sent, and must come before the copy,
                        // since ComputeCameraCalData gets no arguments.
                        calibration.configIndex = index;
                        ic.cameraCalData = calibration;
                        return ic.ComputeCameraCalData();
                    }
                // Reached without a sensor too. The calibration from before stays in force.
                IC_REFUSE("%s: Fail to match calibration config %ux%u", ic.NameGet(),
                          calibration.resX, calibration.resY);
            }),
    };
    return rows;
}

// The index must have passed ConfigurationRequire, since the mode found with it is used without a
// test. The mode's own values are those of `context`, but most queries to the sensor take the
// plain index; only the exposure limits follow the switch.
void CImageCaptureAbrin::ConfigurationDescribe(u32 index, eContextSwitchConfiguration context,
                                               sCICConfigurationGet& answer) {
    answer = {};
    if (hSensor == nullptr) return;
    CImageSensor& sensor = *hSensor;
    const sSensorModeConfig& mode = *sensor.ContextSensorConfigGet(index, context);
    answer.lineLength = mode.lineLength;
    answer.frameLength = mode.frameLength;
    answer.pixelClock = mode.pixClk;
    answer.width = mode.width;
    answer.height = mode.height;
    answer.binW = mode.binW;
    answer.binH = mode.binH;
    answer.gainScale = mode.gain;
    answer.maxFrameRate = mode.maxFps;
    answer.minFrameRate = mode.minFps;
    answer.xOffset = mode.xOffset;
    answer.yOffset = mode.yOffset;
    answer.blackLevel = mode.blackLevel;
    answer.rawFormat = mode.rawFormat;
    sensor.ImageDataRegionGet(index, &answer.imageRegion);
    // The raw size is that of the region, so the region has to be asked for first.
    answer.rawWidth = answer.imageRegion.width;
    answer.rawHeight = answer.imageRegion.height;
    answer.isHDR = sensor.IsHDRConfiguration(index);
    answer.isNonQuadra = sensor.IsNonQudraConfiguration(index);
    answer.sifrOn = sensor.IsSifrOnGet(index);
    answer.sifrBinning = static_cast<u8>(sensor.SifrBinningFactorGet(index));
    answer.sifrInSensorSkip = sensor.SifrInSensorSkipGet();
    answer.sifrRDOffset = sensor.SifrReadoutOffsetQuery(0);
    answer.sifrRDHeightOffset = sensor.OffsetForSifrRDHeightGet();
    answer.frameSizeStep = sensor.FrameSizeQuery(1, true);
    answer.fineIntegration = sensor.FineIntegrationGet(index);
    answer.pixelMaxValue = sensor.PixelMaxValueGet(index);
    answer.nonImageDataSize = sensor.NonImageDataMaxSizeGet(index);
    answer.dualStream = answer.nonImageDataSize != 0;
    // ThumbnailGet writes unsigned longs, which may be wider than the answer's fields. So it gets
    // variables of its own.
    unsigned long width = 0, height = 0;
    sensor.ThumbnailGet(index, &answer.thumbnailDownSampleX, &answer.thumbnailDownSampleY, &width,
                        &height);
    answer.thumbnailWidth = static_cast<u32>(width);
    answer.thumbnailHeight = static_cast<u32>(height);

    answer.contextConfig = sensor.ContextSwitchConfigGet(index);
    // With index 2, a context of 1 and 5 as the configuration to switch to, the limits below are
    // those of 5. In context 0, or if the sensor has no switch for this index, they are those of
    // 2.
    const bool switched = context > 0 && answer.contextConfig != CImageSensor::noContextSwitch;
    answer.minExposure = GetMinExposure(switched ? answer.contextConfig : index);
    answer.maxExposure = sensor.MaxIntegrationTimeGet(switched ? answer.contextConfig : index);
    answer.fpcBufferSize = 4 * sensor.FocusPixelMaxCountGet(true);
    // Six bytes for each pixel, rounded up to a multiple of four: 101 pixels need 606, and 609
    // without its two lowest bits is 608.
    answer.afeBufferSize =
        (6 * sensor.FocusPixelMaxCountGet(camera::board_traits().more_focus_pixels) + 3) & ~u64{3};
}

// Without a sensor all is 0, `valid` too. Parts that are absent keep an id of 0 beside their
// cleared flag.
void CImageCaptureAbrin::HwInfoFill(sCICHwInfo& info, bool strobeSerialNumber) {
    info = {};
    if (hSensor == nullptr) return;
    // A module not yet discovered is announced only at rest. While streaming, the answer is made
    // from what is known already.
    if (!discovered && IsStopped()) ModuleAnnounce();
    info.valid = 1;
    info.sensorId = static_cast<u32>(hSensor->IDGet());
    info.configCount = static_cast<u16>(hSensor->TotalConfigsGet());
    info.mipiFreqCount = hSensor->MipiFreqConfigTotGet();
    info.pixFreqCount = hSensor->PixFreqConfigTotGet();
    info.testPatternCount = hSensor->NumTestPatternsGet();
    info.nvmSize = hSensor->NVMDataSizeGet();
    // Unlike the values around it, this one depends on the configuration that is now selected.
    info.secondaryRawSize = static_cast<u32>(hSensor->NonImageDataMaxSizeGet(config.index));
    info.firstPixel = FE_FIRST_PIXEL_R;
    info.maxAnalogGain = sensorInfo.maxAnalogGain;
    info.colorType = basicInfo.type;
    std::ranges::copy(basicInfo.flags, info.moduleFlags);
    module_describe(info, sensorInfo.moduleInfo);
    info.nvStoragePresent = hNVStorage != nullptr;
    info.ledPresent = hLED != nullptr;
    // The assignment is meant: it sets the flag and tests it at once.
    if ((info.oisPresent = hOis != nullptr)) info.oisId = static_cast<u32>(hOis->IDGet());
    if ((info.focusPresent = hAutoFocus != nullptr)) {
        // Stays 0 if the lens service is missing. A lens with APS then counts as plain APS below,
        // as only type 2 gives CIC_CAP_APS_2.
        const u32 aps = hAutoFocus->HasAps() && CLensService::instance
                            ? CLensService::instance->GetApsType(channel)
                            : 0;
        info.focusId = static_cast<u32>(hAutoFocus->IDGet());
        info.capabilities =
            CIC_CAP_AUTOFOCUS |
            (!hAutoFocus->HasAps() ? (hAutoFocus->HasGcol() ? u32{CIC_CAP_APS_2} : 0u)
             : aps == 2            ? u32{CIC_CAP_APS_2}
                                   : u32{CIC_CAP_APS});
    }
    // All that follows needs the strobe. Fields of other devices belong above this line, or they
    // would stay empty without one.
    if (!(info.strobePresent = hStrobe != nullptr)) return;
    info.strobeId = static_cast<u32>(hStrobe->IDGet());
    info.strobeConfig = HasProjector();
    hStrobe->DurationGet(&info.strobeDuration, &info.strobeDutyPercent);
    if (strobeSerialNumber)
        hStrobe->GetSerialNumberString(info.strobeSerialString, sizeof(info.strobeSerialString));
    if (HasTofProjector())
        info.projectorStatus[0] = hStrobe->GetProjectorStatus(eProjectorComponent{3}, true) == 1;
    // The test for -1 can't be left out: it has all bits set, so `status & 6` would accept it. A
    // status without either of these bits keeps what the lines above have set.
    if (const int status =
            HasProjector() ? hStrobe->GetProjectorStatus(eProjectorComponent{1}, false) : -1;
        status != -1 && status & 6) {
        // The first is 0 only if bits 4 and 8 are both set, and the second follows from it. A
        // status of 2 gives 1 and 1; 12 gives 0 and 2.
        info.projectorStatus[0] = (status & 12) != 12;
        info.projectorStatus[1] = 2 - info.projectorStatus[0];
    }
}

/// Answers how many bytes there were.
std::uint64_t CImageCaptureAbrin::NVMRead(eCICDevice device, u8* data, u64 offset, u64 length,
                                          bool reload) {
    // CNVStorage::Read takes a signed offset, so both numbers are capped rather than cut: an
    // offset of 2^32 becomes 2147483647 and not 0.
    const auto from = static_cast<u32>(std::min<u64>(offset, INT32_MAX)),
               count = static_cast<u32>(std::min<u64>(length, INT32_MAX));
    // Has to be read before the loan, which may change it. The reset below needs to know how the
    // rail was.
    const bool unpowered = !ic::rail_is_on(channel, POWER_RAIL_SENSOR);
    // Held until the function returns, so it covers each of the reads below.
    const ic::RailLoan power(channel, POWER_RAIL_ALL, unpowered);
    if (device == CIC_DEVICE_SENSOR && hSensor != nullptr) {
        // Only a sensor that had no power is reset. One that was on already keeps its state.
        if (reload && unpowered) hSensor->Reset();
        // Compares the offset as it was asked for, not the capped one.
        if (offset < hSensor->NVMDataSizeGet())
            return hSensor->NVMDataGet(from, data, count, reload);
        PELLUM_ERROR(debugLevel_,
                     "%s: Offset(%u) is out of range, which is bigger than nvmDataSize(%u)\n",
                     NameGet(), from, hSensor->NVMDataSizeGet());
        return 0;
    }
    // Device 10 reads component 1, and those after it component 0.
    if (device >= projector_device && device < CIC_DEVICE_TOT && hStrobe != nullptr)
        return hStrobe->NVMDataGet(eProjectorComponent{device == projector_device}, from, data,
                                   count);
    // Unsigned on purpose: device 3 wraps to 4294967294 and fails the size test below, so one
    // comparison covers both ends. Device 7 is section 2.
    const u32 section = device - first_section_device;
    CNVStorage* const storage = device == eeprom_device         ? hNVStorage
                                : section < NVSections().size() ? NVSections()[section]
                                                                : nullptr;
    // Read only tells whether it succeeded, so the answer is all of the capped count or nothing.
    if (storage != nullptr)
        return storage->Read(static_cast<int>(from), data, count) != 0 ? count : 0;
    static constexpr const char* memories[] = {
        "",     "serial number ",          "color calibration ", "lens shading calibration ",
        "DPC ", "Display ALS Calibration "};
    // The names start at the EEPROM, whose own is empty, so device 6 finds "color calibration ".
    // Devices below 4 wrap as above and get the general message.
    if (const u32 memory = device - eeprom_device; memory < std::size(memories))
        PELLUM_ERROR(debugLevel_, "%s: There is no nonvolatile storage %sdevice", NameGet(),
                     memories[memory]);
    else
        PELLUM_ERROR(debugLevel_, "%s: There is no device", NameGet());
    return 0;
}
