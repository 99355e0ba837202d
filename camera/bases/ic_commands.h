#pragma once
// The commands of the image-capture filter.

#include "camera/bases/command.h"
#include "camera/records/capture/messages.h"
#include "camera/records/focus_pixels/sensor.h"

class CBuffer;
struct sCICCmdDistortionData;
struct sCICCmdDistortionInfo;
struct sCIspStaticDPCData;
struct sCIspTofBankCommandParams;
struct sCIspTofBankXyShiftParams;
struct sCIspTofFrameConfig;
struct sCIspTofFrameSequences;
struct sCIspTofGlobalConfig;
struct sCIspTofProjectorCompliance;

/// What several frames of a bracket are told each.
struct sUBCaptureFrames {
    std::uint8_t properties[AE_BRACKETING_CAPTURE_MAX];
    sAWBReflowParam reflow[AE_BRACKETING_CAPTURE_MAX];
    std::uint8_t count;
};
struct sCICSlaveConfigs {
    sCIspMultiCamSlaveConfig slaves[MAX_CH_PER_SYNCGROUP];
};

struct sOisState {
    std::uint32_t status;
    std::uint32_t reserved[3];
};

/// A register of any device on a camera's bus.
struct sCICBusTransfer {
    std::uint8_t device, address[7];
    std::uint64_t addressLength;
    std::uint8_t data[8];
    std::uint64_t dataLength;
    std::uint32_t failed;
};

namespace ic_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;
/// For the whole camera.
using camera::NowCommand;

inline constexpr Command<> Reset{1};
inline constexpr Command<std::uint32_t, eContextSwitchConfiguration, sCICConfigurationGet*>
    ConfigurationGet{2};
inline constexpr Command<std::uint32_t*> ConfigurationCurrentGet{3};
inline constexpr Command<std::uint32_t> ConfigurationSet{4};
inline constexpr Command<std::uint16_t, std::uint16_t, sBTRect, std::uint16_t, std::uint16_t>
    CaptureConfig{6};
inline constexpr Command<> CaptureStart{7};
inline constexpr Command<> StreamingStart{8};
inline constexpr Command<> CaptureStop{9};
inline constexpr Command<std::uint32_t, std::uint16_t> FocusPositionSet{10};
inline constexpr Command<std::uint16_t> FocusStepSizeSet{11};
inline constexpr Command<std::uint16_t, std::uint16_t> FocusLimitsSet{12};
inline constexpr Command<sCICFocusConfig*> FocusConfigGet{13};
inline constexpr Command<sCICFocusSoftLandingConfig> FocusSoftLandingConfigSet{14};
inline constexpr Command<sCICFocusSoftLandingConfig*> FocusSoftLandingConfigGet{15};
inline constexpr Command<eStreamingMode> StreamingModeSet{16};
inline constexpr Command<eStreamingMode*> StreamingModeGet{17};
inline constexpr Command<std::uint32_t> ManualExposureTimeSet{18};
inline constexpr Command<std::uint32_t> InitExposureTimeSet{20};
inline constexpr Command<std::uint16_t> ManualAnalogGainSet{21};
inline constexpr Command<std::uint16_t> ManualSensorDigitalGainSet{22};
inline constexpr Command<std::uint16_t> ManualDigitalGainSet{23};
inline constexpr Command<std::uint16_t, eCICManualFrameRateMode> ManualFrameRateSet{24};
inline constexpr Command<std::uint16_t, std::uint16_t> TestPatternConfig{25};
inline constexpr Command<sCICHwInfo*, bool> HwInfoGet{26};
inline constexpr Command<sCICInfo*> InfoGet{27};
inline constexpr Command<eCICDevice, std::uint8_t*, std::uint64_t, Answer<std::uint64_t>>
    DeviceNVMGet{28};
inline constexpr Command<eCICDevice, std::size_t, std::size_t> DeviceNVMReload{29};
inline constexpr Command<bool> WarmStartupSet{30};
inline constexpr Command<std::uint32_t> LEDTorchSet{33};
inline constexpr Command<std::uint8_t, std::uint8_t, std::uint8_t> LEDIndicatorSet{34};
inline constexpr Command<> LEDTurnOff{35};
inline constexpr Command<sCICFlashParam, Answer<std::uint32_t>> DoFlash{36};
inline constexpr Command<Answer<std::uint8_t>> StrobeNTCStatusGet{37};
inline constexpr Command<bool> StrobeNTCStatusGetEnable{38};
inline constexpr Command<std::uint16_t, std::uint16_t> LEDParmsSet{39};
inline constexpr Command<std::uint16_t, const std::uint16_t*, const std::uint8_t*>
    SensorCustomSettingsSet{40};
inline constexpr Command<sCICSensorTemp*> SensorTemperatureGet{41};
inline constexpr Command<eFEPixelFormat, eFEPixelPackType, std::uint32_t, bool>
    SensorInterfaceConfig{42};
inline constexpr Command<bool> ISPConfigured{44};
inline constexpr Command<std::uint32_t, std::uint32_t> SetfileInfoSet{45};
inline constexpr Command<std::uint32_t, sCImageSensorStaticDefecTableInfo*, Answer<std::uint32_t>,
                         sCIspStaticDPCData*, bool>
    SensorDefectTableGet{46};
inline constexpr Command<sCICCurrentMipi*> SensorCurrentMipiFreqGet{47};
inline constexpr Command<std::uint32_t, sCICMipiFreq*> SensorMipiFrequencyGet{48};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> SensorMipiFreqSet{49};
inline constexpr Command<sCICCurrCfgMIPITotal*> SensorCurrentMipiFrequencyTotalGet{50};
inline constexpr Command<sCICCurrentChargePump*> SensorCurrentChargePumpFreqGet{51};
inline constexpr Command<std::uint32_t, sCICChargePumpFreq*> SensorChargePumpFrequencyGet{52};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> SensorChargePumpFreqSet{53};
inline constexpr Command<sCICCurrCfgChargePumpTotal*> SensorCurrentChargePumpFrequencyTotalGet{54};
inline constexpr Command<sCICCurrentAgileFreqArray*> SensorCurrentAgileFreqArrayGet{55};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> SensorCurrentAgileFreqArraySet{56};
inline constexpr Command<sCICAgileFreqArrayTotal*> SensorAgileFreqArrayTotalGet{57};
inline constexpr Command<std::uint8_t, sSensorNoiseModel> SensorChareterizationSet{59};
inline constexpr Command<std::uint8_t, std::uint32_t, std::uint32_t> ISOChareterizationSet{60};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> ISOBaseGet{61};
inline constexpr Command<std::uint8_t> LSCTableSourceSet{62};
inline constexpr Command<std::uint8_t*, std::uint8_t*, std::uint16_t*> SensorPerModuleLSCInfoGet{
    63};
inline constexpr Command<std::uint8_t*, std::uint8_t*, float*, float*> SensorPerModuleLSCGet{64};
inline constexpr Command<sCICCurrentPix*> SensorCurrentPixFreqGet{65};
inline constexpr Command<std::uint32_t, sCICPixFreq*> SensorPixFrequencyGet{66};
inline constexpr Command<std::uint32_t> SensorPixFreqSet{67};
inline constexpr Command<eCICErrorSource, std::uint32_t*> ErrorCountGet{68};
inline constexpr Command<eCICDevice> DeviceReset{69};
inline constexpr Command<> SensorBLCUpdateSuspend{70};
inline constexpr Command<> SensorBLCUpdateResume{71};
inline constexpr Command<bool> DynamicBLCEnable{72};
inline constexpr Command<bool, std::uint8_t> DynamicBLCConfig{73};
inline constexpr Command<bool> SensorBLCReadEnable{74};
inline constexpr Command<std::uint32_t> SensorInstall{75};
inline constexpr Command<std::uint64_t, bool, std::uint8_t*, std::uint32_t*, std::uint8_t*,
                         std::uint32_t>
    SensorPublicKey{76};
inline constexpr Command<sCIspCmdChSensorFPDCGet*> SensorFPDCGet{77};
inline constexpr Command<std::uint16_t> LEDTorchManualSet{78};
inline constexpr Command<std::uint8_t, std::uint16_t> LEDTorchColorModeSet{79};
inline constexpr Command<Answer<std::uint16_t>, Answer<std::uint16_t>> LEDTorchCurrentsGet{80};
inline constexpr Command<std::uint16_t> HighFPSAFConfig{81};
inline constexpr Command<bool> HighFPSAFRestoreAEEnable{82};
inline constexpr Command<std::uint16_t> SensorHdrRatioSet{83};
inline constexpr Command<eImageSensorBinningType> SensorBinningModeSet{84};
inline constexpr Command<std::uint32_t, std::uint32_t*> SensorBinningModeSupportGet{85};
inline constexpr Command<bool> MetaDataNVMEnable{86};
inline constexpr Command<std::uint64_t*> MetaDataSizeGet{87};
inline constexpr Command<std::uint32_t> InitFrameRateSet{88};
inline constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{89};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> PropertyRead{90};
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{91};
inline constexpr Command<std::uint32_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint32_t,
                         std::uint32_t>
    ManualExposureGainSet{92};
inline constexpr Command<std::uint32_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint32_t,
                         std::uint32_t, ProjectorMode*>
    ManualExposureGainProjectorSet{93};
inline constexpr Command<sBTRect> Zoom1xFESCropSet{94};
inline constexpr Command<sZoomParam*> ZoomUpdate{95};
inline constexpr Command<std::uint8_t, sMultiCamZoomCmdParam*> MultiCamZoomUpdate{96};
inline constexpr Command<sBTRect, std::uint16_t, std::uint16_t> FSCLSizeSet{97};
inline constexpr Command<eProcWindow, const sBTRect*, const sRectSize*> ProcWindowSizeSet{98};
inline constexpr Command<Answer<sOisState>> OisStatusGet{105};
inline constexpr Command<std::uint32_t, std::uint32_t> ProjectorScriptSet{122};
inline constexpr Command<std::uint32_t, std::uint32_t> SensorSecureBootSequenceSet{123};
inline constexpr Command<std::int32_t> SetImageOrientation{133};
inline constexpr Command<const void*, std::size_t> CameraAlignmentCalSet{134};
inline constexpr Command<std::int32_t, Answer<PDAF::Sensor>> PDAFInfoGet{135};
inline constexpr Command<bool> FocusDACLimitingEnable{136};
inline constexpr Command<std::uint8_t> SensorEnableSideband{137};
inline constexpr Command<std::uint32_t> ProjectorWDTSet{138};
inline constexpr Command<> ProjectorForceOff{139};
inline constexpr Command<> ProjectorAllowOn{140};
inline constexpr Command<ProjectorMode, std::uint32_t> ProjectorLUTSet{141};
inline constexpr Command<std::uint16_t*, std::uint16_t*> ProjectorSequenceSet{142};
inline constexpr Command<std::uint32_t*> ProjectorCalCurrentSet{143};
inline constexpr Command<std::uint32_t, std::uint32_t, const void*> ProjectorSerialNumSet{144};
inline constexpr Command<sCICProjectorTemp*> ProjectorTemperatureGet{145};
inline constexpr Command<std::uint16_t*, std::uint16_t*, std::uint32_t*, std::uint32_t*,
                         std::uint32_t*, std::uint16_t*>
    ProjectorSpecGet{146};
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint32_t*, std::uint32_t*,
                         std::uint32_t*, std::size_t>
    ProjectorRequest{147};
inline constexpr Command<std::uint32_t, std::uint8_t*> BexilParamsSet{148};
inline constexpr Command<sProjectorUsage*> ProjectorUsageGet{149};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> ProjectorChangeOTPPage{150};
inline constexpr Command<bool, Answer<std::uint32_t>> ProjectorEnableTestMode{151};
inline constexpr Command<ePreviewStreamSel> PreviewStreamSet{152};
inline constexpr Command<eCICQudraFullCaptureMode> QudraFullResCaptureEnable{153};
inline constexpr Command<sCICCaptureNowOptions> CaptureNow{154};
inline constexpr Command<std::uint8_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t>
    CreateNewConfig{155};
inline constexpr NowCommand<std::uint16_t> StatusLEDBrightnessManSet{156};
inline constexpr NowCommand<std::uint16_t*> StatusLEDBrightnessManGet{157};
inline constexpr NowCommand<std::uint8_t, std::uint16_t, std::uint16_t> StatusLEDDebugSet{158};
inline constexpr NowCommand<sCICNVStorageInfo*> NVStorageInfoGet{159};
inline constexpr Command<> SensorPowerOffCmd{160};
inline constexpr Command<> SensorPowerOnCmd{161};
inline constexpr Command<bool, std::uint16_t, Answer<std::uint32_t>> FocusEnable{162};
inline constexpr Command<bool> StatsUseSlinForBLC{163};
inline constexpr Command<bool> QuadraFullResCaptureConfig{164};
inline constexpr Command<bool, std::int16_t> FocusGravityZOverride{165};
inline constexpr Command<eCICStillCapturePrepareType> CapturePrepare{166};
inline constexpr Command<bool> AFStatConfig{167};
inline constexpr Command<bool> CameraOisVideoExtendedStroke{168};
inline constexpr Command<std::uint16_t, std::uint16_t> NativeFocusLimitsSet{169};
inline constexpr Command<std::uint16_t*, std::uint16_t*, std::uint16_t*> NativeFocusLimitsGet{170};
inline constexpr Command<std::uint32_t> LEDFlashlightSelectSet{172};
inline constexpr Command<std::uint16_t, std::uint16_t> LEDPreFlashCurrentSet{173};
inline constexpr Command<std::uint16_t, std::uint16_t> LEDMainFlashCurrentSet{174};
inline constexpr Command<std::uint16_t, std::uint16_t> LEDTorchCurrentSet{175};
inline constexpr Command<std::uint32_t, std::uint32_t> LEDTotalStrobeOverrideSet{176};
inline constexpr Command<std::uint16_t, std::uint16_t> LEDFlashlightCurrentSet{177};
inline constexpr Command<sCICCmdDistortionInfo*> DistortionInfoGet{178};
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint16_t, void*>
    LEDColorConfigParamsSet{179};
inline constexpr Command<std::uint16_t, std::uint16_t, void*> LEDLumaConfigParamsSet{180};
inline constexpr Command<const void*, std::size_t> LEDPerModuleCalibDataSet{181};
inline constexpr Command<std::uint16_t> SensorBlackLevelUpdate{182};
inline constexpr Command<sCICCmdDistortionData*> DistortionDataGet{183};
inline constexpr Command<std::uint16_t, Answer<std::uint32_t>> SensorHsOutputLevelSet{184};
inline constexpr Command<std::uint32_t, sCICPowerSupplyInfo*> PowerSupplyInfoGet{185};
inline constexpr Command<bool> SBSEnable{186};
inline constexpr Command<std::int32_t, Answer<std::uint32_t>> ProjectorValidateConfig{187};
inline constexpr Command<Answer<std::uint32_t>> SensorValidateConfig{188};
inline constexpr Command<Answer<std::uint32_t>> PowerSupplyValidateConfig{189};
inline constexpr Command<bool> VisionRawResizeEnable{190};
inline constexpr Command<std::uint32_t, Answer<bool>> DevAccessAllowed{191};
inline constexpr Command<const char*, std::size_t, bool, eReplayInputOption, const char*, CBuffer*,
                         CBuffer*>
    Replay{192};
inline constexpr Command<eFEPixelFormat*, eFEPixelPackType*, bool*, eDMACompandExpandType*>
    ReplayPixelFormatGet{193};
inline constexpr Command<bool> ReplaySifDMAEn{194};
inline constexpr Command<> PostStreamingStart{195};
inline constexpr Command<std::uint16_t, std::uint16_t> MultiCamFOVDeltaSet{196};
inline constexpr Command<std::uint8_t> PreviewScalerSet{197};
inline constexpr Command<sCameraCalibrationData> CameraCalibrationDataSet{198};
inline constexpr Command<sCICSensorInfo*> SensorInfoGet{199};
inline constexpr Command<sBTRect> CameraControlROISet{200};
inline constexpr Command<> InitSifrBufferConfig{201};
inline constexpr Command<sUBCaptureFrames> UBCaptureFramePropertySet{202};
inline constexpr Command<const sCIspTofBankCommandParams*, const sCIspTofFrameConfig*>
    TofPreloadFrameSet{203};
inline constexpr Command<const sCIspTofBankCommandParams*, const sCIspTofFrameConfig*,
                         std::uint32_t>
    TofFrameSet{204};
inline constexpr Command<const sCIspTofBankCommandParams*, const sCIspTofBankXyShiftParams*,
                         const std::uint8_t*, const sCIspTofGlobalConfig*, std::uint32_t,
                         std::uint32_t>
    TofOffsetFrameSet{205};
inline constexpr Command<const sCIspTofFrameSequences*> TofFrameSequenceSet{206};
inline constexpr Command<std::uint32_t, bool> TofComplianceModeSet{207};
inline constexpr Command<sCIspTofProjectorCompliance*> TofProjectorComplianceGet{208};
inline constexpr Command<bool> VHDREnable{209};
inline constexpr Command<std::uint32_t, sCICLpdpFreq*> SensorLpdpFrequencyGet{210};
inline constexpr Command<bool> SensorStreamingStandby{211};
inline constexpr Command<eCICDevice> WaitDeviceReady{212};
inline constexpr Command<sCICMasterParams, std::uint8_t, sCICSlaveConfigs> MasterSlaveParamsSet{
    213};

// For debuggers and the factory: CICBase has no methods for these.
template <std::size_t count>
using Words = Answer<std::array<std::uint32_t, count>>;
inline constexpr Command<> Trigger{0}; ///< for those that were sent with `now` false
inline constexpr Command<> CaptureSet{5};
inline constexpr Command<Answer<bool>> FocusUpdatesAvailable{19};
inline constexpr Command<Answer<sCICBusTransfer>> BusRead{31}, BusWrite{32};
inline constexpr Command<> RawProcessGo{43};
inline constexpr Command<std::uint32_t, std::uint32_t> FocusSearchLimitsSet{58};
inline constexpr Command<> OisModeSet{99};
inline constexpr Command<Answer<std::uint16_t>> OisTemperatureGet{100}, ApsTemperatureGet{104};
inline constexpr Command<std::int16_t, std::int16_t> OisActuatorSet{101};
inline constexpr Command<std::int32_t> GaldrinBoostSet{107};
inline constexpr Command<Answer<std::uint32_t>> OisStateGet{108};
inline constexpr Command<Words<4>> OisHardStopLimitsGet{109};
inline constexpr Command<Words<11>> LensPositionGet{110}, ApsPositionGet{111};
inline constexpr Command<std::uint32_t> ApsParameterSet{112};
inline constexpr Command<Words<2>> FocusModesGet{113};
inline constexpr Command<std::int16_t, std::int16_t> ApsBetaValuesSet{116};
inline constexpr Command<> AFTestScriptSet{121};
inline constexpr Command<std::int8_t, std::int8_t> FocusPWMSet{124};
inline constexpr Command<bool> ApsEndStopClampingSet{125};
inline constexpr Command<Answer<bool>> ApsEndStopClampingGet{126};
inline constexpr Command<> FieldEndstopCalibrationSet{128};
inline constexpr Command<std::int32_t> ApsEndStopClampFlagSet{129};
inline constexpr Command<Answer<std::uint32_t>> ApsEndStopClampFlagGet{130};
inline constexpr Command<bool> ApsBiasSet{131}, OisBiasSet{132};

} // namespace ic_command
