#pragma once
// What other tasks ask of the image-capture filter, which owns the sensors of a group of channels
// and all that is built in with them. Each operation waits until the filter has taken the command;
// with `now` false some of them wait for the filter's trigger. A query that fails leaves its
// caller's variables alone.
//
// Channels have the numbers that the whole camera knows them by. Towards the framework the filter's
// first channel is 0.

#include "camera/bases/ic_commands.h"
#include "pellum/check.h"
#include "pellum/filters/CMultiFilter.h"

class CAutoFocusDevice;
class CImageSensor;
class CLensController;
class COisDevice;

/// What a camera's module has; null: it hasn't.
struct sCICDevices {
    CAutoFocusDevice* focus;
    COisDevice* stabiliser;
    CImageSensor* sensor;
    void* focusController; ///< who steers the focus, unless the lens controller does
};

class CICBase : public CMultiFilter {
  public:
    CICBase(const char* name, CObject* parent, int priority, std::size_t channelBaseNumber,
            std::size_t channels, int rawBuffPools);

    int BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                       CBufferPool* pool) override;
    int ChannelStart(std::size_t channel) override;
    int ChannelStop(std::size_t channel, int timeout = PELLUM_FOR_EVER) override;
    int Start() override; ///< with all channels
    int Stop() override;

    /// What the filter's task does from its start on.
    virtual void Run() = 0;
    virtual void DMAInfo(std::size_t) const {}
    virtual void ChannelReset() {}
    virtual void LensControllerSet(CLensController*) {}
    /// Once the channel has started.
    virtual sCICDevices DevicesGet() const { return {}; }
    virtual void SensorPoweredSet(bool powered) { bSensorPowered_ = powered; }

    int Reset(std::size_t channel, bool now) {
        return ic_command::Reset.send(*this, {channel, now});
    }
    int ConfigurationGet(std::size_t channel, std::uint32_t index, sCICConfigurationGet* pConfig,
                         eContextSwitchConfiguration contextSwitch) {
        PELLUM_CHECK(PRE, pConfig != 0, return -1);
        return ic_command::ConfigurationGet.send(*this, {channel, true}, index, contextSwitch,
                                                 pConfig);
    }
    int ConfigurationCurrentGet(std::size_t channel, std::uint32_t* index) {
        PELLUM_CHECK(PRE, index != 0, return -1);
        return ic_command::ConfigurationCurrentGet.send(*this, {channel, true}, index);
    }
    int ConfigurationSet(std::size_t channel, std::uint32_t index, bool now) {
        return ic_command::ConfigurationSet.send(*this, {channel, now}, index);
    }
    int CaptureConfig(std::size_t channel, std::uint16_t width, std::uint16_t height,
                      const sBTRect* crop, std::uint16_t secondWidth, std::uint16_t secondHeight,
                      bool now) {
        return ic_command::CaptureConfig.send(*this, {channel, now}, width, height, *crop,
                                              secondWidth, secondHeight);
    }
    int CaptureStart(std::size_t channel) {
        return ic_command::CaptureStart.send(*this, {channel, true});
    }
    int StreamingStart(std::size_t channel);
    int CaptureStop(std::size_t channel, int timeout);
    int FocusPositionSet(std::size_t channel, std::uint32_t mode, std::uint16_t position,
                         bool now) {
        return ic_command::FocusPositionSet.send(*this, {channel, now}, mode, position);
    }
    int FocusStepSizeSet(std::size_t channel, std::uint16_t step, bool now) {
        return ic_command::FocusStepSizeSet.send(*this, {channel, now}, step);
    }
    int FocusLimitsSet(std::size_t channel, std::uint16_t minimum, std::uint16_t maximum,
                       bool now) {
        return ic_command::FocusLimitsSet.send(*this, {channel, now}, minimum, maximum);
    }
    int FocusConfigGet(std::size_t channel, sCICFocusConfig* config) {
        return ic_command::FocusConfigGet.send(*this, {channel, true}, config);
    }
    int FocusSoftLandingConfigSet(std::size_t channel, const sCICFocusSoftLandingConfig* config) {
        return ic_command::FocusSoftLandingConfigSet.send(*this, {channel, true}, *config);
    }
    int FocusSoftLandingConfigGet(std::size_t channel, sCICFocusSoftLandingConfig* config) {
        return ic_command::FocusSoftLandingConfigGet.send(*this, {channel, true}, config);
    }
    int StreamingModeSet(std::size_t channel, eStreamingMode mode, bool now) {
        return ic_command::StreamingModeSet.send(*this, {channel, now}, mode);
    }
    int StreamingModeGet(std::size_t channel, eStreamingMode* mode, bool now) {
        return ic_command::StreamingModeGet.send(*this, {channel, now}, mode);
    }
    int ManualExposureTimeSet(std::size_t channel, std::uint32_t time, bool now) {
        return ic_command::ManualExposureTimeSet.send(*this, {channel, now}, time);
    }
    int InitExposureTimeSet(std::size_t channel, std::uint32_t time, bool now) {
        return ic_command::InitExposureTimeSet.send(*this, {channel, now}, time);
    }
    int ManualAnalogGainSet(std::size_t channel, std::uint16_t gain, bool now) {
        return ic_command::ManualAnalogGainSet.send(*this, {channel, now}, gain);
    }
    int ManualSensorDigitalGainSet(std::size_t channel, std::uint16_t gain, bool now) {
        return ic_command::ManualSensorDigitalGainSet.send(*this, {channel, now}, gain);
    }
    int ManualDigitalGainSet(std::size_t channel, std::uint16_t gain, bool now) {
        return ic_command::ManualDigitalGainSet.send(*this, {channel, now}, gain);
    }
    int ManualFrameRateSet(std::size_t channel, std::uint16_t rate, eCICManualFrameRateMode mode,
                           bool now) {
        return ic_command::ManualFrameRateSet.send(*this, {channel, now}, rate, mode);
    }
    int TestPatternConfig(std::size_t channel, std::uint16_t enable, std::uint16_t pattern,
                          bool now) {
        return ic_command::TestPatternConfig.send(*this, {channel, now}, enable, pattern);
    }
    int HwInfoGet(std::size_t channel, sCICHwInfo* pHwInfo, bool strobeSerialNumber) {
        PELLUM_CHECK(PRE, pHwInfo != 0, return -1);
        return ic_command::HwInfoGet.send(*this, {channel, true}, pHwInfo, strobeSerialNumber);
    }
    int InfoGet(std::size_t channel, sCICInfo* pInfo) {
        PELLUM_CHECK(PRE, pInfo != 0, return -1);
        return ic_command::InfoGet.send(*this, {channel, true}, pInfo);
    }
    int DeviceNVMGet(std::size_t channel, eCICDevice device, std::uint8_t* data,
                     std::uint32_t offset, std::uint32_t* size) {
        PELLUM_CHECK(PRE, device < CIC_DEVICE_TOT && size, return -1);
        std::uint64_t length = *size;
        const int rc =
            ic_command::DeviceNVMGet.send(*this, {channel, true}, device, data, offset, &length);
        *size = static_cast<std::uint32_t>(length);
        return rc;
    }
    int DeviceNVMReload(std::size_t channel, eCICDevice device, std::size_t offset,
                        std::size_t length) {
        PELLUM_CHECK(PRE, device < CIC_DEVICE_TOT, return -1);
        return ic_command::DeviceNVMReload.send(*this, {channel, true}, device, offset, length);
    }
    int WarmStartupSet(std::size_t channel, bool enable, bool now) {
        return ic_command::WarmStartupSet.send(*this, {channel, now}, enable);
    }
    int LEDTorchSet(std::size_t channel, std::uint32_t level) {
        return ic_command::LEDTorchSet.send(*this, {channel, true}, level);
    }
    int LEDIndicatorSet(std::size_t channel, std::uint8_t first, std::uint8_t second,
                        std::uint8_t third) {
        return ic_command::LEDIndicatorSet.send(*this, {channel, true}, first, second, third);
    }
    int LEDTurnOff(std::size_t channel) {
        return ic_command::LEDTurnOff.send(*this, {channel, true});
    }
    int DoFlash(std::size_t channel, const sCICFlashParam* params) {
        std::uint32_t status = 0;
        const int rc = ic_command::DoFlash.send(*this, {channel, true}, *params, &status);
        return rc | static_cast<int>(status);
    }
    int StrobeNTCStatusGet(std::size_t channel, std::uint8_t* status) {
        return ic_command::StrobeNTCStatusGet.send(*this, {channel, true}, status);
    }
    int StrobeNTCStatusGetEnable(std::size_t channel, bool enable) {
        return ic_command::StrobeNTCStatusGetEnable.send(*this, {channel, true}, enable);
    }
    int LEDParmsSet(std::size_t channel, std::uint16_t type, std::uint16_t param) {
        return ic_command::LEDParmsSet.send(*this, {channel, true}, type, param);
    }
    int SensorCustomSettingsSet(std::size_t channel, std::uint16_t count,
                                const std::uint16_t* addresses, const std::uint8_t* values) {
        return ic_command::SensorCustomSettingsSet.send(*this, {channel, true}, count, addresses,
                                                        values);
    }
    int SensorTemperatureGet(std::size_t channel, sCICSensorTemp* temperature) {
        return ic_command::SensorTemperatureGet.send(*this, {channel, true}, temperature);
    }
    int SensorInterfaceConfig(std::size_t channel, eFEPixelFormat format, eFEPixelPackType packType,
                              bool flag, bool compressed) {
        const std::uint32_t compression = !compressed ? 0 : format == 1 ? 1 : 2;
        return ic_command::SensorInterfaceConfig.send(*this, {channel, true}, format, packType,
                                                      compression, flag);
    }
    int ISPConfigured(std::size_t channel, bool configured) {
        return ic_command::ISPConfigured.send(*this, {channel, true}, configured);
    }
    int SetfileInfoSet(std::size_t channel, std::uint32_t mainVersion, std::uint32_t subVersion) {
        return ic_command::SetfileInfoSet.send(*this, {channel, true}, mainVersion, subVersion);
    }
    int SensorDefectTableGet(std::size_t channel, std::uint32_t index,
                             sCImageSensorStaticDefecTableInfo* table, std::uint32_t* count,
                             sCIspStaticDPCData* dpcData, bool forSIFBinning) {
        return ic_command::SensorDefectTableGet.send(*this, {channel, true}, index, table, count,
                                                     dpcData, forSIFBinning);
    }
    int SensorCurrentMipiFreqGet(std::size_t channel, sCICCurrentMipi* current) {
        return ic_command::SensorCurrentMipiFreqGet.send(*this, {channel, true}, current);
    }
    int SensorMipiFrequencyGet(std::size_t channel, sCICMipiFreq* frequency, std::uint32_t index) {
        return ic_command::SensorMipiFrequencyGet.send(*this, {channel, true}, index, frequency);
    }
    int SensorMipiFreqSet(std::size_t channel, sCICCmdSensorCurrentMipiFreqSet* selection) {
        std::uint32_t failed = 0;
        const int rc =
            ic_command::SensorMipiFreqSet.send(*this, {channel, true}, selection->index, &failed);
        return rc != 0 ? rc : static_cast<int>(failed);
    }
    int SensorCurrentMipiFrequencyTotalGet(std::size_t channel, sCICCurrCfgMIPITotal* total) {
        return ic_command::SensorCurrentMipiFrequencyTotalGet.send(*this, {channel, true}, total);
    }
    int SensorCurrentChargePumpFreqGet(std::size_t channel, sCICCurrentChargePump* current) {
        return ic_command::SensorCurrentChargePumpFreqGet.send(*this, {channel, true}, current);
    }
    int SensorChargePumpFrequencyGet(std::size_t channel, sCICChargePumpFreq* frequency,
                                     std::uint32_t index) {
        return ic_command::SensorChargePumpFrequencyGet.send(*this, {channel, true}, index,
                                                             frequency);
    }
    int SensorChargePumpFreqSet(std::size_t channel,
                                sCICCmdSensorCurrentChargePumpFreqSet* selection) {
        std::uint32_t failed = 0;
        const int rc = ic_command::SensorChargePumpFreqSet.send(*this, {channel, true},
                                                                selection->index, &failed);
        return rc != 0 ? rc : static_cast<int>(failed);
    }
    int SensorCurrentChargePumpFrequencyTotalGet(std::size_t channel,
                                                 sCICCurrCfgChargePumpTotal* total) {
        return ic_command::SensorCurrentChargePumpFrequencyTotalGet.send(*this, {channel, true},
                                                                         total);
    }
    int SensorCurrentAgileFreqArrayGet(std::size_t channel, sCICCurrentAgileFreqArray* current) {
        return ic_command::SensorCurrentAgileFreqArrayGet.send(*this, {channel, true}, current);
    }
    int SensorCurrentAgileFreqArraySet(std::size_t channel,
                                       sCICCmdSensorCurrentAgileFreqArraySet* selection) {
        std::uint32_t failed = 0;
        const int rc = ic_command::SensorCurrentAgileFreqArraySet.send(*this, {channel, true},
                                                                       selection->index, &failed);
        return rc != 0 ? rc : static_cast<int>(failed);
    }
    int SensorAgileFreqArrayTotalGet(std::size_t channel, sCICAgileFreqArrayTotal* total) {
        return ic_command::SensorAgileFreqArrayTotalGet.send(*this, {channel, true}, total);
    }
    int SensorChareterizationSet(std::size_t channel, std::uint8_t mode,
                                 const sSensorNoiseModel* model) {
        return ic_command::SensorChareterizationSet.send(*this, {channel, true}, mode, *model);
    }
    int ISOChareterizationSet(std::size_t channel, std::uint8_t mode, std::uint32_t iso,
                              std::uint32_t baseISO) {
        return ic_command::ISOChareterizationSet.send(*this, {channel, true}, mode, iso, baseISO);
    }
    int ISOBaseGet(std::size_t channel, std::uint32_t configuration, std::uint32_t* baseISO) {
        return ic_command::ISOBaseGet.send(*this, {channel, true}, configuration, baseISO);
    }
    int LSCTableSourceSet(std::size_t channel, std::uint8_t source) {
        return ic_command::LSCTableSourceSet.send(*this, {channel, true}, source);
    }
    int SensorPerModuleLSCInfoGet(std::size_t channel, std::uint8_t* numXGrid,
                                  std::uint8_t* numYGrid, std::uint16_t* numBytes) {
        return ic_command::SensorPerModuleLSCInfoGet.send(*this, {channel, true}, numXGrid,
                                                          numYGrid, numBytes);
    }
    int SensorPerModuleLSCGet(std::size_t channel, std::uint8_t* lsc, std::uint8_t* valid,
                              float* first, float* second) {
        return ic_command::SensorPerModuleLSCGet.send(*this, {channel, true}, lsc, valid, first,
                                                      second);
    }
    int SensorCurrentPixFreqGet(std::size_t channel, sCICCurrentPix* current) {
        return ic_command::SensorCurrentPixFreqGet.send(*this, {channel, true}, current);
    }
    int SensorPixFrequencyGet(std::size_t channel, sCICPixFreq* frequency, std::uint32_t index) {
        return ic_command::SensorPixFrequencyGet.send(*this, {channel, true}, index, frequency);
    }
    int SensorPixFreqSet(std::size_t channel, sCICCmdSensorCurrentPixFreqSet* selection) {
        return ic_command::SensorPixFreqSet.send(*this, {channel, true}, selection->index);
    }
    int ErrorCountGet(std::size_t channel, eCICErrorSource src, std::uint32_t* count) {
        PELLUM_CHECK(PRE, src < CIC_ERR_SRC_TOT, return -1);
        return ic_command::ErrorCountGet.send(*this, {channel, true}, src, count);
    }
    int DeviceReset(std::size_t channel, eCICDevice device) {
        return ic_command::DeviceReset.send(*this, {channel, true}, device);
    }
    int SensorBLCUpdateSuspend(std::size_t channel) {
        return ic_command::SensorBLCUpdateSuspend.send(*this, {channel, true});
    }
    int SensorBLCUpdateResume(std::size_t channel) {
        return ic_command::SensorBLCUpdateResume.send(*this, {channel, true});
    }
    int DynamicBLCEnable(std::size_t channel, bool enable) {
        return ic_command::DynamicBLCEnable.send(*this, {channel, true}, enable);
    }
    int DynamicBLCConfig(std::size_t channel, bool enable, std::uint8_t frames) {
        return ic_command::DynamicBLCConfig.send(*this, {channel, true}, enable, frames);
    }
    int SensorBLCReadEnable(std::size_t channel, bool enable) {
        return ic_command::SensorBLCReadEnable.send(*this, {channel, true}, enable);
    }
    int SensorInstall(std::size_t channel, std::uint32_t id) {
        return ic_command::SensorInstall.send(*this, {channel, true}, id);
    }
    int SensorPublicKey(std::size_t channel, bool get, std::uint8_t* key, std::uint32_t* keySize,
                        std::uint64_t value, std::uint8_t* data, std::uint32_t dataSize) {
        return ic_command::SensorPublicKey.send(*this, {channel, true}, value, get, key, keySize,
                                                data, dataSize);
    }
    int SensorFPDCGet(std::size_t channel, sCIspCmdChSensorFPDCGet* record) {
        return ic_command::SensorFPDCGet.send(*this, {channel, true}, record);
    }
    int LEDTorchManualSet(std::size_t channel, std::uint16_t level) {
        return ic_command::LEDTorchManualSet.send(*this, {channel, true}, level);
    }
    int LEDTorchColorModeSet(std::size_t channel, std::uint8_t mode, std::uint16_t value) {
        return ic_command::LEDTorchColorModeSet.send(*this, {channel, true}, mode, value);
    }
    int LEDTorchCurrentsGet(std::size_t channel, std::uint16_t* first, std::uint16_t* second) {
        return ic_command::LEDTorchCurrentsGet.send(*this, {channel, true}, first, second);
    }
    int HighFPSAFConfig(std::size_t channel, bool enable) {
        return ic_command::HighFPSAFConfig.send(*this, {channel, true}, enable);
    }
    int HighFPSAFRestoreAEEnable(std::size_t channel, bool enable) {
        return ic_command::HighFPSAFRestoreAEEnable.send(*this, {channel, true}, enable);
    }
    int SensorHdrRatioSet(std::size_t channel, std::uint16_t ratio) {
        return ic_command::SensorHdrRatioSet.send(*this, {channel, true}, ratio);
    }
    int SensorBinningModeSet(std::size_t channel, eImageSensorBinningType mode) {
        return ic_command::SensorBinningModeSet.send(*this, {channel, true}, mode);
    }
    int SensorBinningModeSupportGet(std::size_t channel, std::uint32_t configuration,
                                    std::uint32_t* supported) {
        return ic_command::SensorBinningModeSupportGet.send(*this, {channel, true}, configuration,
                                                            supported);
    }
    int MetaDataNVMEnable(std::size_t channel, bool enable) {
        return ic_command::MetaDataNVMEnable.send(*this, {channel, true}, enable);
    }
    std::size_t MetaDataSizeGet(std::size_t channel) {
        std::uint64_t size = 0;
        const int rc = ic_command::MetaDataSizeGet.send(*this, {channel, true}, &size);
        PELLUM_CHECK(ASSERT, rc == 0);
        return size;
    }
    int InitFrameRateSet(std::size_t channel, std::uint32_t rate) {
        return ic_command::InitFrameRateSet.send(*this, {channel, true}, rate);
    }
    int PropertyWrite(std::size_t channel, std::uint32_t property, std::uint32_t value) {
        return ic_command::PropertyWrite.send(*this, {channel, true}, property, value);
    }
    int PropertyRead(std::size_t channel, std::uint32_t property, std::uint32_t* value) {
        PELLUM_CHECK(PRE, value != 0, return -1);
        return ic_command::PropertyRead.send(*this, {channel, true}, property, value);
    }
    int RegisterBankOpModeSet(std::size_t channel, eBankOpMode mode) {
        return ic_command::RegisterBankOpModeSet.send(*this, {channel, true}, mode);
    }
    int ManualExposureGainSet(std::size_t channel, std::uint32_t time, std::uint16_t analogGain,
                              std::uint16_t ispGain, std::uint16_t sensorGain,
                              std::uint32_t frameRate, std::uint32_t tag, bool now) {
        return ic_command::ManualExposureGainSet.send(*this, {channel, now}, time, analogGain,
                                                      sensorGain, ispGain, frameRate, tag);
    }
    int ManualExposureGainProjectorSet(std::size_t channel, std::uint32_t time,
                                       std::uint16_t analogGain, std::uint16_t ispGain,
                                       std::uint16_t sensorGain, std::uint32_t frameRate,
                                       ProjectorMode* projector, std::uint32_t tag, bool now) {
        return ic_command::ManualExposureGainProjectorSet.send(*this, {channel, now}, time,
                                                               analogGain, sensorGain, ispGain,
                                                               frameRate, tag, projector);
    }
    int Zoom1xFESCropSet(std::size_t channel, sBTRect* crop) {
        return ic_command::Zoom1xFESCropSet.send(*this, {channel, true}, *crop);
    }
    int ZoomUpdate(std::size_t channel, sZoomParam* params) {
        return ic_command::ZoomUpdate.send(*this, {channel, true}, params);
    }
    int MultiCamZoomUpdate(std::uint8_t totCh, sMultiCamZoomCmdParam* params) {
        PELLUM_CHECK(PRE, totCh <= MAX_CH_PER_SYNCGROUP, return -1);
        return ic_command::MultiCamZoomUpdate.send(*this, {0, true}, totCh, params);
    }
    int FSCLSizeSet(std::size_t channel, sBTRect* region, std::uint16_t width,
                    std::uint16_t height) {
        return ic_command::FSCLSizeSet.send(*this, {channel, true}, *region, width, height);
    }
    int ProcWindowSizeSet(std::size_t channel, eProcWindow window, const sBTRect* region,
                          const sRectSize* size) {
        return ic_command::ProcWindowSizeSet.send(*this, {channel, true}, window, region, size);
    }
    int OisStatusGet(std::size_t channel, sCICOisStatus* status) {
        sOisState state = {.status = status->status, .reserved = {}};
        const int rc = ic_command::OisStatusGet.send(*this, {channel, true}, &state);
        status->status = state.status;
        return rc;
    }
    int ProjectorScriptSet(std::size_t channel, std::uint32_t size, std::uint32_t address) {
        return ic_command::ProjectorScriptSet.send(*this, {channel, true}, size, address);
    }
    int SensorSecureBootSequenceSet(std::size_t channel, std::uint32_t size,
                                    std::uint32_t address) {
        return ic_command::SensorSecureBootSequenceSet.send(*this, {channel, true}, size, address);
    }
    int SetImageOrientation(std::size_t channel, std::int32_t orientation) {
        return ic_command::SetImageOrientation.send(*this, {channel, true}, orientation);
    }
    int CameraAlignmentCalSet(std::size_t channel, const void* data, std::size_t size) {
        return ic_command::CameraAlignmentCalSet.send(*this, {channel, true}, data, size);
    }
    int PDAFInfoGet(std::size_t channel, std::int32_t configuration, PDAF::Sensor* pPDAFSensor) {
        PELLUM_CHECK(PRE, pPDAFSensor != nullptr, return -1);
        return ic_command::PDAFInfoGet.send(*this, {channel, true}, configuration, pPDAFSensor);
    }
    int FocusDACLimitingEnable(std::size_t channel, bool enable, bool now) {
        return ic_command::FocusDACLimitingEnable.send(*this, {channel, now}, enable);
    }
    int SensorEnableSideband(std::size_t channel, std::uint8_t enable, std::uint8_t flag) {
        return ic_command::SensorEnableSideband.send(*this, {channel, flag != 0}, enable);
    }
    int ProjectorWDTSet(std::size_t channel, std::uint32_t interval) {
        return ic_command::ProjectorWDTSet.send(*this, {channel, true}, interval);
    }
    int ProjectorForceOff(std::size_t channel) {
        return ic_command::ProjectorForceOff.send(*this, {channel, true});
    }
    int ProjectorAllowOn(std::size_t channel) {
        return ic_command::ProjectorAllowOn.send(*this, {channel, true});
    }
    int ProjectorLUTSet(std::size_t channel, const ProjectorMode* params, std::uint32_t entry) {
        PELLUM_CHECK(PRE, params != NULL, return -1);
        return ic_command::ProjectorLUTSet.send(*this, {channel, true}, *params, entry);
    }
    int ProjectorSequenceSet(std::size_t channel, std::uint16_t* order, std::uint16_t* repeats) {
        PELLUM_CHECK(PRE, repeats != NULL, return -1);
        return ic_command::ProjectorSequenceSet.send(*this, {channel, true}, order, repeats);
    }
    int ProjectorCalCurrentSet(std::size_t channel, std::uint32_t* power) {
        PELLUM_CHECK(PRE, power != NULL, return -1);
        return ic_command::ProjectorCalCurrentSet.send(*this, {channel, true}, power);
    }
    int ProjectorSerialNumSet(std::size_t channel, std::uint32_t type, const void* pSN,
                              std::uint32_t size) {
        PELLUM_CHECK(PRE, pSN != NULL && size != 0, return -1);
        return ic_command::ProjectorSerialNumSet.send(*this, {channel, true}, type, size, pSN);
    }
    int ProjectorTemperatureGet(std::size_t channel, sCICProjectorTemp* temperature) {
        return ic_command::ProjectorTemperatureGet.send(*this, {channel, true}, temperature);
    }
    int ProjectorSpecGet(std::size_t channel, std::uint16_t* a, std::uint16_t* b, std::uint32_t* c,
                         std::uint32_t* d, std::uint32_t* e, std::uint16_t* f) {
        return ic_command::ProjectorSpecGet.send(*this, {channel, true}, a, b, c, d, e, f);
    }
    int ProjectorRequest(std::size_t channel, std::uint32_t request, std::uint32_t parameter,
                         std::uint32_t* r1, std::uint32_t* r2, std::uint32_t* r3,
                         std::size_t word) {
        return ic_command::ProjectorRequest.send(*this, {channel, true}, request, parameter, r1, r2,
                                                 r3, word);
    }
    int BexilParamsSet(std::size_t channel, std::uint8_t* data, std::uint32_t size) {
        return ic_command::BexilParamsSet.send(*this, {channel, true}, size, data);
    }
    int ProjectorUsageGet(std::size_t channel, sProjectorUsage* usage) {
        return ic_command::ProjectorUsageGet.send(*this, {channel, true}, usage);
    }
    int ProjectorChangeOTPPage(std::size_t channel, std::uint32_t page) {
        std::uint32_t status = 0;
        const int rc =
            ic_command::ProjectorChangeOTPPage.send(*this, {channel, true}, page, &status);
        return rc | static_cast<int>(status);
    }
    int ProjectorEnableTestMode(std::size_t channel, bool enable) {
        std::uint32_t status = 0;
        const int rc =
            ic_command::ProjectorEnableTestMode.send(*this, {channel, true}, enable, &status);
        return rc | static_cast<int>(status);
    }
    int PreviewStreamSet(std::size_t channel, ePreviewStreamSel stream) {
        return ic_command::PreviewStreamSet.send(*this, {channel, true}, stream);
    }
    int QudraFullResCaptureEnable(std::size_t channel, eCICQudraFullCaptureMode mode) {
        return ic_command::QudraFullResCaptureEnable.send(*this, {channel, true}, mode);
    }
    int CaptureNow(std::size_t channel, const sCICCaptureNowOptions* options) {
        return ic_command::CaptureNow.send(*this, {channel, true}, *options);
    }
    int CreateNewConfig(std::size_t channel, std::uint8_t index, std::uint16_t a, std::uint16_t b,
                        std::uint16_t c, std::uint16_t d) {
        return ic_command::CreateNewConfig.send(*this, {channel, true}, index, a, b, c, d);
    }
    int StatusLEDBrightnessManSet(std::uint16_t brightness) {
        return ic_command::StatusLEDBrightnessManSet.send(*this, {true}, brightness);
    }
    int StatusLEDBrightnessManGet(std::uint16_t* brightness) {
        return ic_command::StatusLEDBrightnessManGet.send(*this, {true}, brightness);
    }
    int StatusLEDDebugSet(std::uint8_t setting, std::uint16_t a, std::uint16_t b) {
        return ic_command::StatusLEDDebugSet.send(*this, {true}, setting, a, b);
    }
    int NVStorageInfoGet(sCICNVStorageInfo* pInfo) {
        PELLUM_CHECK(PRE, pInfo != 0, return -1);
        return ic_command::NVStorageInfoGet.send(*this, {true}, pInfo);
    }
    int SensorPowerOffCmd(std::size_t channel) {
        return ic_command::SensorPowerOffCmd.send(*this, {channel, true});
    }
    int SensorPowerOnCmd(std::size_t channel) {
        return ic_command::SensorPowerOnCmd.send(*this, {channel, true});
    }
    int FocusEnable(std::size_t channel, bool enable, std::uint16_t position,
                    std::uint32_t* pResult, bool now) {
        return ic_command::FocusEnable.send(*this, {channel, now}, enable, position, pResult);
    }
    int StatsUseSlinForBLC(std::size_t channel, bool enable) {
        return ic_command::StatsUseSlinForBLC.send(*this, {channel, true}, enable);
    }
    int QuadraFullResCaptureConfig(std::size_t channel, bool enable) {
        return ic_command::QuadraFullResCaptureConfig.send(*this, {channel, true}, enable);
    }
    int FocusGravityZOverride(std::size_t channel, bool enable, std::int16_t gravity, bool now) {
        return ic_command::FocusGravityZOverride.send(*this, {channel, now}, enable, gravity);
    }
    int CapturePrepare(std::size_t channel, eCICStillCapturePrepareType type) {
        return ic_command::CapturePrepare.send(*this, {channel, true}, type);
    }
    int AFStatConfig(std::size_t channel, bool enable) {
        return ic_command::AFStatConfig.send(*this, {channel, true}, enable);
    }
    int CameraOisVideoExtendedStroke(std::size_t channel, bool enable) {
        return ic_command::CameraOisVideoExtendedStroke.send(*this, {channel, true}, enable);
    }
    int NativeFocusLimitsSet(std::size_t channel, std::uint16_t lower, std::uint16_t upper,
                             bool now) {
        return ic_command::NativeFocusLimitsSet.send(*this, {channel, now}, lower, upper);
    }
    int NativeFocusLimitsGet(std::size_t channel, std::uint16_t* lower, std::uint16_t* upper,
                             std::uint16_t* bits, bool now) {
        return ic_command::NativeFocusLimitsGet.send(*this, {channel, now}, lower, upper, bits);
    }
    int LEDFlashlightSelectSet(std::size_t channel, std::uint32_t selection) {
        return ic_command::LEDFlashlightSelectSet.send(*this, {channel, true}, selection);
    }
    int LEDPreFlashCurrentSet(std::size_t channel, std::uint16_t first, std::uint16_t second) {
        return ic_command::LEDPreFlashCurrentSet.send(*this, {channel, true}, first, second);
    }
    int LEDMainFlashCurrentSet(std::size_t channel, std::uint16_t first, std::uint16_t second) {
        return ic_command::LEDMainFlashCurrentSet.send(*this, {channel, true}, first, second);
    }
    int LEDTorchCurrentSet(std::size_t channel, std::uint16_t first, std::uint16_t second) {
        return ic_command::LEDTorchCurrentSet.send(*this, {channel, true}, first, second);
    }
    int LEDTotalStrobeOverrideSet(std::size_t channel, std::uint32_t first, std::uint32_t second) {
        return ic_command::LEDTotalStrobeOverrideSet.send(*this, {channel, true}, first, second);
    }
    int LEDFlashlightCurrentSet(std::size_t channel, std::uint16_t first, std::uint16_t second) {
        return ic_command::LEDFlashlightCurrentSet.send(*this, {channel, true}, first, second);
    }
    int DistortionInfoGet(std::size_t channel, sCICCmdDistortionInfo* info) {
        return ic_command::DistortionInfoGet.send(*this, {channel, true}, info);
    }
    int LEDColorConfigParamsSet(std::size_t channel, std::uint16_t a, std::uint16_t b,
                                std::uint16_t c, void* data) {
        return ic_command::LEDColorConfigParamsSet.send(*this, {channel, true}, a, b, c, data);
    }
    int LEDLumaConfigParamsSet(std::size_t channel, std::uint16_t a, std::uint16_t b, void* data) {
        return ic_command::LEDLumaConfigParamsSet.send(*this, {channel, true}, a, b, data);
    }
    int LEDPerModuleCalibDataSet(std::size_t channel, const void* data, std::size_t size) {
        return ic_command::LEDPerModuleCalibDataSet.send(*this, {channel, true}, data, size);
    }
    int SensorBlackLevelUpdate(std::size_t channel, std::uint16_t level) {
        return ic_command::SensorBlackLevelUpdate.send(*this, {channel, true}, level);
    }
    int DistortionDataGet(std::size_t channel, sCICCmdDistortionData* data) {
        return ic_command::DistortionDataGet.send(*this, {channel, true}, data);
    }
    int SensorHsOutputLevelSet(std::size_t channel, std::uint16_t level) {
        std::uint32_t failed = 0;
        const int rc =
            ic_command::SensorHsOutputLevelSet.send(*this, {channel, true}, level, &failed);
        return rc != 0 ? rc : static_cast<int>(failed);
    }
    int PowerSupplyInfoGet(std::size_t channel, sCICPowerSupplyInfo* info) {
        return ic_command::PowerSupplyInfoGet.send(*this, {channel, true},
                                                   static_cast<std::uint32_t>(channel), info);
    }
    int SBSEnable(std::size_t channel, bool enable) {
        return ic_command::SBSEnable.send(*this, {channel, true}, enable);
    }
    int ProjectorValidateConfig(std::size_t channel, std::int32_t configuration,
                                std::uint32_t* pResult) {
        PELLUM_CHECK(PRE, pResult, return -1);
        return ic_command::ProjectorValidateConfig.send(*this, {channel, true}, configuration,
                                                        pResult);
    }
    int SensorValidateConfig(std::size_t channel, std::uint32_t* pResult) {
        PELLUM_CHECK(PRE, pResult, return -1);
        return ic_command::SensorValidateConfig.send(*this, {channel, true}, pResult);
    }
    int PowerSupplyValidateConfig(std::size_t channel, std::uint32_t* pResult) {
        PELLUM_CHECK(PRE, pResult, return -1);
        return ic_command::PowerSupplyValidateConfig.send(*this, {channel, true}, pResult);
    }
    int VisionRawResizeEnable(std::size_t channel, bool enable) {
        return ic_command::VisionRawResizeEnable.send(*this, {channel, true}, enable);
    }
    int DevAccessAllowed(std::size_t channel, std::uint32_t address, bool* pResult) {
        PELLUM_CHECK(PRE, pResult, return -1);
        return ic_command::DevAccessAllowed.send(*this, {channel, true}, address, pResult);
    }
    int Replay(std::size_t channel, const char* input, std::size_t frames, bool wait,
               eReplayInputOption option, const char* metadata, CBuffer* rawBuffer,
               CBuffer* metadataBuffer) {
        return ic_command::Replay.send(*this, {channel, true}, input, frames, wait, option,
                                       metadata, rawBuffer, metadataBuffer);
    }
    int ReplayPixelFormatGet(std::size_t channel, eFEPixelFormat* format,
                             eFEPixelPackType* packType, bool* compressed,
                             eDMACompandExpandType* compand) {
        return ic_command::ReplayPixelFormatGet.send(*this, {channel, true}, format, packType,
                                                     compressed, compand);
    }
    int ReplaySifDMAEn(std::size_t channel, bool enable) {
        return ic_command::ReplaySifDMAEn.send(*this, {channel, true}, enable);
    }
    int PostStreamingStart(std::size_t channel);
    int MultiCamFOVDeltaSet(std::size_t channel, std::uint16_t horizontal, std::uint16_t vertical) {
        return ic_command::MultiCamFOVDeltaSet.send(*this, {channel, true}, horizontal, vertical);
    }
    int PreviewScalerSet(std::size_t channel, std::uint8_t scaler) {
        return ic_command::PreviewScalerSet.send(*this, {channel, true}, scaler);
    }
    int CameraCalibrationDataSet(std::size_t channel, sCameraCalibrationData* data) {
        return ic_command::CameraCalibrationDataSet.send(*this, {channel, true}, *data);
    }
    int SensorInfoGet(std::size_t channel, sCICSensorInfo* info) {
        return ic_command::SensorInfoGet.send(*this, {channel, true}, info);
    }
    int CameraControlROISet(std::size_t channel, sBTRect* region) {
        return ic_command::CameraControlROISet.send(*this, {channel, true}, *region);
    }
    int InitSifrBufferConfig(std::size_t channel) {
        return ic_command::InitSifrBufferConfig.send(*this, {channel, true});
    }
    int UBCaptureFramePropertySet(std::size_t channel, std::uint8_t* properties,
                                  sAWBReflowParam* reflow, std::uint8_t count) {
        PELLUM_CHECK(PRE, count <= AE_BRACKETING_CAPTURE_MAX, return -1);
        sUBCaptureFrames frames = {};
        std::copy_n(properties, count, frames.properties);
        if (reflow != nullptr) std::copy_n(reflow, count, frames.reflow);
        frames.count = count;
        return ic_command::UBCaptureFramePropertySet.send(*this, {channel, true}, frames);
    }
    int TofPreloadFrameSet(std::size_t channel, const sCIspTofBankCommandParams* params,
                           const sCIspTofFrameConfig* config) {
        return ic_command::TofPreloadFrameSet.send(*this, {channel, true}, params, config);
    }
    int TofFrameSet(std::size_t channel, const sCIspTofBankCommandParams* params,
                    const sCIspTofFrameConfig* config, std::uint32_t value) {
        return ic_command::TofFrameSet.send(*this, {channel, true}, params, config, value);
    }
    int TofOffsetFrameSet(std::size_t channel, const sCIspTofBankCommandParams* params,
                          const sCIspTofBankXyShiftParams* shift, const std::uint8_t* data,
                          const sCIspTofGlobalConfig* config, std::uint32_t first,
                          std::uint32_t second) {
        return ic_command::TofOffsetFrameSet.send(*this, {channel, true}, params, shift, data,
                                                  config, first, second);
    }
    int TofFrameSequenceSet(std::size_t channel, const sCIspTofFrameSequences* sequences) {
        return ic_command::TofFrameSequenceSet.send(*this, {channel, true}, sequences);
    }
    int TofComplianceModeSet(std::size_t channel, std::uint32_t mode, bool enable) {
        return ic_command::TofComplianceModeSet.send(*this, {channel, true}, mode, enable);
    }
    int TofProjectorComplianceGet(std::size_t channel, sCIspTofProjectorCompliance* compliance) {
        return ic_command::TofProjectorComplianceGet.send(*this, {channel, true}, compliance);
    }
    int VHDREnable(std::size_t channel, bool enable) {
        return ic_command::VHDREnable.send(*this, {channel, true}, enable);
    }
    int SensorLpdpFrequencyGet(std::size_t channel, sCICLpdpFreq* frequency, std::uint32_t index) {
        return ic_command::SensorLpdpFrequencyGet.send(*this, {channel, true}, index, frequency);
    }
    int SensorStreamingStandby(std::size_t channel, bool standby) {
        return ic_command::SensorStreamingStandby.send(*this, {channel, true}, standby);
    }
    int WaitDeviceReady(std::size_t channel, eCICDevice device) {
        return ic_command::WaitDeviceReady.send(*this, {channel, true}, device);
    }
    int MasterSlaveParamsSet(std::size_t channel, sCICMasterParams master, std::uint8_t totalSlaves,
                             sCIspMultiCamSlaveConfig* slaves) {
        return ic_command::MasterSlaveParamsSet.send(
            *this, {channel, true}, master, totalSlaves,
            *reinterpret_cast<const sCICSlaveConfigs*>(slaves));
    }

  protected:
    /// Towards the framework.
    std::size_t Own(std::size_t channel) const;

    const std::size_t channelBaseNumber_;
    bool bSensorPowered_ = false;
};
