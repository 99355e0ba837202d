#pragma once
// An image sensor, as the capture filter sees it. A driver supplies the pure operations and
// overrides what else its chip can do. The base writes register tables, and keeps the log of what
// was written, the host's overrides, the cache of the module's memory (NVM) and what that says.
//
// A register table is an array of 16-bit words in pairs: an address, and a value whose low byte
// counts. Exposures are in pixel clocks, frame lengths (totalV) in lines, frame rates and ratios
// have 8 fraction bits. SIFR is a second, shorter exposure within the frame. An int result is 0 for
// success unless it is said otherwise. One task uses a sensor; nothing is locked.

#include "camera/common/HeapArray.h"
#include "camera/devices/CDeviceDriverPeripheral.h"
#include "camera/records/devices/sensor.h"
#include "camera/records/exposure/messages.h"
#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/geometry.h"

#include <span>

class CIndicatorLED;
class CNVStorageColorCal;
class CNVStorageDpc;
class CNVStorageLscCal;
class CNVStorageSerialNumber;
class CSMBusController;
struct sApsCalData;
struct sCIspStaticDPCData;
struct sCIspTofBankCommandParams;
struct sCIspTofBankConfig;
struct sCIspTofBankConfigES1;
struct sCIspTofBankXyShiftParams;
struct sCIspTofGlobalConfig;
struct sCIspTofGlobalConfigES1;
struct sCIspTofTransmitterBankContext;
struct sDistortionCalData;
struct sExtBaseCalData;
struct sOisCalData;
struct sSensorModuleDeviceData;
struct sSplitPDMeta;
struct sTofCalData;

inline constexpr unsigned short CIMAGESENSOR_MAX_CUSTOM_REG_SETTING = 64;

struct sRegSearchEntry {
    std::uint16_t address;
    std::uint8_t index; ///< its place in its list, for the reader
    std::uint8_t defaultValue;
};
static_assert(sizeof(sRegSearchEntry) == 4);

class CImageSensor : public CDeviceDriverPeripheral {
  public:
    /// What the others mean is up to the drivers.
    enum evtType : std::uint32_t { EVT_FIRST_NARROW = 4, EVT_REGISTER_WRITE = 5, EVT_MAX = 7 };

    static constexpr short noConfig = -1;
    static constexpr unsigned long theCurrentConfig = 0xFFFFFFFF;
    static constexpr unsigned short noContextSwitch = 0xFFFF;
    static constexpr unsigned short unity = 256; ///< of gains and ratios

    /// With `moduleData` the host has supplied the NVM. A fake sensor gets a simulated core.
    CImageSensor(const char* name, CObject* parent, void* base, CSMBusController* bus,
                 unsigned short i2cAddress, const sSensorModuleDeviceData* moduleData, bool fake);
    ~CImageSensor() override;

    using CObject::Info;
    int Info() const override;
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    void PowerRailUpdate(const sPowerRailInfo* rails) override;
    void PowerLost() override { hostHasWritten_ = false; }

    // Register tables; a count is of pairs. Consecutive registers go out in one transfer.
    virtual int InitSettingsSet(unsigned int registerList) = 0;
    /// Goes on after a transfer that has failed, and returns the first such result.
    virtual int sendSensorConfig(unsigned long count, const unsigned short* table);
    /// In one burst, if there is time for it before the next frame. The table becomes the bus's
    /// buffer: it is no table afterwards, and must stay until the burst is over.
    virtual int sendSensorConfigQueued(unsigned long count, unsigned short* table);
    /// out[i] gets the value that the table first gives to search[i].
    virtual void RegisterListSearch(const sRegSearchEntry* search, unsigned short searchCount,
                                    const unsigned short* table, unsigned long tableCount,
                                    unsigned char* out, bool useDefault);

    // The module's memory.
    /// Returns how many bytes there were; 0 if the memory can't be read. Without a buffer it only
    /// loads them.
    virtual unsigned int NVMDataGet(unsigned int offset, unsigned char* buffer, unsigned int length,
                                    bool reload);
    /// Into nvmData_. False: some of it couldn't be read, and is as it was.
    virtual bool NVMDataLoadFromSensor(unsigned int /*offset*/, unsigned int /*length*/) {
        return true;
    }
    virtual void ModuleInfoGet() = 0;
    virtual unsigned int NumTestPatternsGet() const { return numTestPatterns_; }

    // Configurations, and the frequencies of link and clocks.
    virtual int ConfigSet(unsigned long config) = 0;
    /// Makes it the current one without a word to the chip.
    virtual void ConfigUpdate(unsigned long /*config*/) {}
    virtual const sSensorModeConfig* ConfigGet(unsigned long config) const = 0;
    virtual void ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect);
    virtual short CurrentConfigGet() { return currentConfig_; }
    virtual int ChargePumpFreqConfigTotGet() { return chargePumpFreqConfigTot_; }
    virtual int ChargePumpFreqConfigSet(unsigned long index);
    virtual unsigned int ChargePumpFreqGet(unsigned long /*index*/) { return 0; }
    virtual int MipiFreqConfigSet(unsigned long index);
    virtual unsigned int MipiFreqGet(unsigned long /*index*/) { return 0; }
    virtual std::uint64_t LpdpFreqGet(unsigned long /*index*/) { return 0; }
    virtual unsigned int PixFreqGet(unsigned long /*index*/) { return 0; }
    virtual int CurrAgileFreqArraySet(unsigned long index);
    /// Returns the rate that is in force.
    virtual unsigned short FrameRateSet(unsigned short fps) = 0;

    // Exposure. Where there are two values, the second is the SIFR exposure's.
    virtual int AESettingsUpdate(uBTColorEntry16 analogGain, unsigned int exposure,
                                 uBTColorEntry16 digitalGain);
    virtual int AnalogGainUpdate(uBTColorEntry16 gain) = 0;
    virtual int AnalogGainUpdate(uBTColorEntry16 gain, uBTColorEntry16) {
        return AnalogGainUpdate(gain);
    }
    virtual int DigitalGainUpdate(uBTColorEntry16 gain) = 0;
    virtual int DigitalGainUpdate(uBTColorEntry16 gain, uBTColorEntry16) {
        return DigitalGainUpdate(gain);
    }
    virtual void MainClockSet(unsigned int hz) { mainClock_ = hz; }
    virtual std::uint64_t MainClockGet() { return mainClock_; }
    /// Frames between a write and the frame that shows it.
    virtual unsigned int ExposureUpdateDelayGet() { return 1; }
    virtual unsigned int GainUpdateDelayGet() { return 0; }
    virtual bool IsUpdateAllowed(eImageSensorUpdateType, bool /*withinFrame*/) { return true; }
    virtual int ExposureTimeUpdate(unsigned int microseconds);
    virtual unsigned int FineIntegrationGet(unsigned int /*config*/) const { return 0; }
    virtual unsigned int coarseIntLinesMinGet(unsigned int /*config*/) const { return 1; }
    virtual int ExposureUpdate(unsigned int exposure) = 0;
    virtual int ExposureUpdate(unsigned int exposure, unsigned int) {
        return ExposureUpdate(exposure);
    }
    virtual int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) = 0;
    virtual int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int, unsigned int exposure,
                                         unsigned int) {
        return ExposureWithTotalVUpdate(totalV, exposure);
    }

    // Streaming.
    virtual void StreamingStartSimulate();
    virtual void StreamingStopSimulate();
    virtual int StreamingStart() = 0;
    virtual int StreamingStop() = 0;
    virtual int StreamingStart(unsigned int /*totalV*/, unsigned int /*exposure*/,
                               unsigned int /*gain*/) {
        return 0;
    }
    virtual int StreamingStart(unsigned int /*totalV*/, unsigned int /*exposure*/,
                               unsigned int /*gain*/, unsigned int) {
        return 0;
    }
    virtual bool IsLatchedOnRisingVsync() { return true; }
    virtual bool IsStreamingPauseSupported() { return false; }
    /// These stop the firmware: only a driver that has them may be asked.
    virtual int ContextSwitchStreamingSuspend();
    virtual int ContextSwitchStreamingResume();

    // The frame's size and timing. Times are in µs, and 0 while there is no configuration.
    virtual int OutputSizeSet(unsigned short width, unsigned short height) = 0;
    virtual int StartPositionSet(unsigned short x, unsigned short y) = 0;
    virtual int TotalVSizeSet(unsigned int totalV) = 0;
    virtual int TotalVSizeSet(unsigned int totalV, unsigned int) { return TotalVSizeSet(totalV); }
    virtual unsigned int TotalVGet() { return totalV_; }
    virtual unsigned short TotalHGet() { return totalH_; }
    /// Whether a new length holds for the frame that is under way.
    virtual bool FrameLengthImmediateGet(unsigned int /*config*/) { return false; }
    /// By how many lines a frame of that length is longer than any exposure.
    virtual unsigned int IntegrationMarginGet(unsigned int /*totalV*/) const {
        return integrationMargin_;
    }
    virtual unsigned int OffsetForSifrRDHeightGet() const { return 0; }
    virtual float MicrosecondPerHLineGet() const { return microsecondPerHLine_; }
    virtual float OneFrameTimeGet() const { return TimeOf(totalV_); }
    virtual float MinFrameTimeGet() const { return TimeOf(Current().frameLength); }
    virtual float ReadOutTimeGet() const { return TimeOf(Current().height); }
    virtual unsigned int GetMinVSizeForBracketing() { return Current().frameLength; }

    virtual int TestPatternSet(unsigned int /*index*/, bool /*on*/) { return 0; }
    // The output that fires a flash.
    virtual void FlashOutPulseConfig(float /*delayUs*/, float /*widthUs*/) {}
    virtual int FlashOutRequest(bool) { return 0; }
    virtual void StrobeOutputSelect(eImageSensorStrobeOutputType) {}
    virtual void FlashOutTrigger() {}
    /// Registers that the host wants different from the tables.
    virtual void CustomSettingsSet(unsigned short count, const unsigned short* address,
                                   const unsigned char* value);
    /// Over its configuration, which it has got `anew` or from before.
    virtual void CustomSettingsProgram(bool anew);
    /// Then nobody knows how long it exposes.
    bool HasCustomSettings() const { return hasCustomSettings_ || hostHasWritten_; }
    /// The host is about to write to that address by itself. False: it isn't this sensor's.
    bool HostWrites(unsigned int address) {
        hostHasWritten_ |= address == i2cAddress_;
        return address == i2cAddress_;
    }
    virtual void InputClockSet(unsigned int clock) { inputClock_ = clock; }
    /// Stops the firmware: only a driver that has it may be asked.
    virtual int InverseBinningGainFactorSet(unsigned short factor);
    virtual bool IsInverseBinningGainSupported(unsigned short /*factor*/) { return false; }
    virtual unsigned short BinningGainFactorGet() { return binningGainFactor_; }
    virtual eImageSensorBinningType BinningModeGet() { return binningMode_; }
    virtual float SensorTemperatureReadGet() { return sensorTemperature_; }
    /// The same without asking the chip.
    virtual float LastTemperatureGet() { return temperature_; }
    virtual void SensorAgileMipiTrigger() {}
    virtual void InfoGet(sCImageSensorInfo* info) const = 0;
    virtual unsigned int LatchPointLineCountGet(eImageSensorUpdateType type) = 0;

    // Changing the configuration between two frames.
    virtual unsigned short ContextSwitchConfigGet(unsigned int) const { return noContextSwitch; }
    virtual const sSensorModeConfig* ContextSensorConfigGet(unsigned int config,
                                                            eContextSwitchConfiguration) const {
        return ConfigGet(config);
    }
    virtual void ContextSwitch(unsigned int /*config*/) {}

    virtual void StaticDefectTableGet(unsigned int config, sCImageSensorStaticDefecTableInfo* table,
                                      unsigned int* count, sCIspStaticDPCData* defects) const;
    // What the chip would make of a request.
    /// Rounds the gain in place, and returns its code.
    virtual unsigned int SensorAnalogGainQuery(unsigned short& gain) = 0;
    virtual unsigned int SensorShutterValueQuery(unsigned int exposure);
    virtual unsigned int SifrReadoutOffsetQuery(unsigned int lines) { return lines; }
    virtual unsigned int SensorExtraVBGet() { return 0; }

    // This module's lens shading, on a grid.
    virtual void PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                                     unsigned short* numBytes);
    virtual void PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs, float* ys);
    virtual void PerModuleComputeUniformLSCGridPos(unsigned char nx, unsigned char ny, float x0,
                                                   float x1, float y0, float y1, float* xs,
                                                   float* ys);
    virtual int Reserved1() { return 0; }

    virtual int BLCUpdateSuspend() { return 0; }
    virtual int BLCUpdateResume() { return 0; }
    virtual int BlackLevelClampEnable(bool) { return 0; }
    /// The configuration to switch to, or noContextSwitch.
    virtual unsigned short IsContextSwitchRequired(eContextSwitchConfiguration from,
                                                   eContextSwitchConfiguration to,
                                                   eContextSwitchConfiguration* next) const;
    virtual bool IsStreaming() { return isStreaming_; }

    // High dynamic range, and SIFR.
    virtual void UpdateHdrWB(unsigned short first, unsigned short second) {
        hdrWB_ = std::uint32_t{first} << 16 | second;
    }
    virtual bool IsHDRConfiguration(unsigned int /*config*/) { return false; }
    virtual bool IsNonQudraConfiguration(unsigned int /*config*/) { return false; }
    virtual bool IsPhotoConfiguration(unsigned int /*config*/) const { return false; }
    virtual int UpdateHdrRatio(unsigned short ratio);
    virtual unsigned int HDRUpdateDelayGet(unsigned short /*ratio*/, unsigned short /*current*/) {
        return 0;
    }
    virtual void HdrRatioAppliedSet(unsigned short ratio) { hdrRatio_ = ratio; }
    virtual unsigned short HdrRatioGet() { return IsHDR() ? hdrRatio_ : unity; }
    virtual unsigned short SIFRRatioGet() { return unity; }
    virtual void SifrSkipRatioSet(unsigned int) {}
    /// Whether the chip itself drops the skipped exposures.
    virtual bool SifrInSensorSkipGet() { return false; }
    virtual unsigned int SifrSkipRatioGet() { return 0; }
    virtual int Reserved2() { return 0; }
    virtual unsigned int PixelMaxValueGet(unsigned int config);
    /// Returns the bits of a pixel.
    virtual unsigned int HDRConfigGet(unsigned int config, unsigned int ratio,
                                      sSensorHDRInfo* info);
    virtual void HDRConfigUpdate(unsigned int) {}

    virtual int SetBinningMode(eImageSensorBinningType) { return 0; }
    virtual void BinningModeSupportGet(unsigned int /*config*/, unsigned int* types) { *types = 0; }
    virtual int getSensorSerialNumString() { return 1; }
    virtual unsigned int MinEITGet(unsigned int configNum);
    virtual unsigned int MaxIntegrationTimeGet(unsigned int configNum); ///< µs
    virtual void* Reserved3() { return nullptr; }

    // What it sends beside the image.
    virtual std::size_t NonImageDataMaxSizeGet(unsigned int /*config*/) const { return 0; }
    virtual void Reserved4() {}
    /// One for each eImageSensorDataType.
    virtual const sSensorStreamInfo* StreamInfoGet(unsigned int) const { return streamInfo_; }
    virtual void ThumbnailSet(unsigned long /*downsampleX*/, unsigned long /*downsampleY*/) {}
    virtual void ThumbnailGet(unsigned int /*config*/, unsigned int* /*downsampleX*/,
                              unsigned int* /*downsampleY*/, unsigned long* /*width*/,
                              unsigned long* /*height*/) {}
    virtual void ThumbnailEnable(eImageSensorDataType, bool) {}
    virtual std::size_t FocusPixelMaxCountGet(bool /*alternate*/) const { return 0; }

    // The calibration of lens and actuators.
    virtual int OisCalDataGet(sOisCalData*) { return 1; }
    virtual int ApsCalDataGet(sApsCalData*) { return 1; }
    virtual int DistCalDataGet(sDistortionCalData*) { return 1; }
    virtual int ExtBaseCalDataGet(sExtBaseCalData*) { return 1; }
    /// Fits the actuator's scale to the lens's, into pflToDac_.
    virtual int DacFromPFL() { return 1; }
    virtual int ExtBaseCalDataSet(sExtBaseCalData*) { return 1; }
    virtual int OisCalFudgeFactorSet(float) { return 0; }
    virtual void PDAFInfoGet(unsigned int config, PDAF::Sensor* pPDAFSensor) const;
    virtual std::uint64_t PDPPresetGet(unsigned int /*config*/) const { return 0; }

    virtual bool ConfigBinningModeGet(unsigned int config);
    virtual void SidebandDisable(unsigned int) {}
    virtual unsigned int GetEmbDataHdrSize(unsigned int /*config*/) { return 0; }
    virtual int Reserved5() { return 0; }
    virtual int FullLinkTraining() { return 1; }
    /// Returns its number, or all ones.
    virtual unsigned int CreateNewConfig(unsigned char, unsigned short, unsigned short,
                                         unsigned short, unsigned short);
    /// For modules with an EEPROM of their own. Each section may be null, or damaged.
    virtual void NVStorageInit(CNVStorageSerialNumber* sn, CNVStorageColorCal* color,
                               CNVStorageLscCal* lsc, CNVStorageDpc* dpc);
    /// Five levels into each output: of the four colours, and of all.
    virtual void ReadBlackLevel(int* levels, int* second, bool total, bool colors, bool readSecond);
    virtual void ReadEVMBlackLevel(int* levels, bool total, bool colors);

    // Keeping step with other sensors.
    virtual void SyncModeSet(unsigned int role) { syncRole_ = role; }
    virtual unsigned int SyncModeGet() { return syncRole_; }
    virtual void SyncDelaySet(unsigned int lines) { syncDelay_ = lines; }
    virtual int TriggerManualSync() { return 1; }
    virtual int TriggerManualSync(unsigned long long /*timeCode*/) { return 1; }
    virtual void ManualSyncSet(unsigned char on) { manualSync_ = on; }

    /// 0: MIPI, 1: LPDP.
    virtual unsigned int InterfaceType() const { return 0; }
    virtual int GetLPDPChannelAssignment(int) { return -1; }
    virtual int GetProjectID() { return 0; }
    virtual int GetProjectVer() { return 0; }
    virtual void FrameSkipIntervalSet(unsigned int) {}
    virtual int Reserved6() { return 0; }
    virtual void ReadOutSizeSet(bool /*overwrite*/, unsigned short /*xStart*/,
                                unsigned short /*xEnd*/, unsigned short /*yStart*/,
                                unsigned short /*yEnd*/, bool /*sifr*/) {}
    virtual void* Reserved7() { return nullptr; }
    virtual void ReadOutOffsetGet(unsigned short* x, unsigned short* y, unsigned long config);
    /// What a fake sensor signals in place of the interrupts at a frame's start and end.
    virtual void AttachSema(SEMA frameStart, SEMA frameEnd, SEMA dmaDone);
    virtual int SensorHsOutputLevelSet(unsigned short /*millivolts*/) { return 1; }
    virtual int ValidateConfig() { return 0; }
    virtual void PFLToDacGet(float* slope, float* residual, float* offset);

    // Sensors that boot, and prove who they are.
    virtual int SecureBootSeqSet(void* /*sequence*/, unsigned int /*size*/) { return 1; }
    virtual int EmbeddedDataSet(eImageSensorEmbeddedDataType, void*, unsigned int) { return 1; }
    virtual unsigned short SensorRevisionGet() { return moduleInfo_->SensorRevision; }
    virtual int Reserved8() { return 0; }
    /// Returns the key's size.
    virtual unsigned int PublicKeyGet(unsigned char* /*key*/, unsigned int /*size*/,
                                      unsigned char* /*status*/, unsigned int /*statusSize*/) {
        return 0;
    }
    virtual int PublicKeySet(unsigned char* /*key*/, unsigned int /*size*/,
                             unsigned long long /*nonce*/, unsigned char* /*kdfKeys*/,
                             unsigned int /*kdfSize*/) {
        return 0;
    }
    virtual bool IsBootRequired() { return false; }
    virtual int Reserved9() { return 1; }
    virtual int Boot() { return 1; }

    virtual void OpticalCenterGet(short* x, short* y) { *x = *y = 0; }
    virtual bool IsSifrOnGet(unsigned long /*config*/) const { return false; }
    virtual unsigned int SifrBinningFactorGet(unsigned long /*config*/) { return 1; }
    virtual unsigned int GetFrameCount() { return 0xFFFFFFFF; }
    virtual void GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c);
    virtual void SensorDigitalCropGet(unsigned short* x, unsigned short* y) { *x = *y = 0; }
    /// The nearest frame length that the chip takes.
    virtual unsigned int FrameSizeQuery(unsigned int lines, bool /*roundUp*/) const {
        return lines;
    }
    virtual void UpdateQuietTime() {}

    // Sensors for time of flight.
    virtual int TofBankConfigSet(const sCIspTofBankCommandParams*, bool* /*changed*/,
                                 const sCIspTofBankConfig*) {
        return 1;
    }
    virtual int TofBankConfigSet(const sCIspTofBankCommandParams*, bool* /*changed*/,
                                 const sCIspTofBankConfigES1*) {
        return 1;
    }
    virtual int TofBankXyShiftSet(const sCIspTofBankCommandParams*, bool* /*changed*/,
                                  const sCIspTofBankXyShiftParams*, const unsigned char* /*spot*/,
                                  unsigned int /*frame*/, unsigned int /*flags*/) {
        return 1;
    }
    virtual int TofGlobalConfigSet(const sCIspTofGlobalConfig*, bool* /*changed*/,
                                   unsigned int /*fields*/) {
        return 1;
    }
    virtual int TofGlobalConfigSet(const sCIspTofGlobalConfigES1*, bool* /*changed*/,
                                   unsigned int /*fields*/) {
        return 1;
    }
    virtual int TofTbcSeqSet(const sCIspTofTransmitterBankContext*) { return 1; }
    virtual int TofTbcConfigSet(unsigned char, unsigned char) { return 1; }
    virtual int TofEnableI2CCutoffDetection() { return 0; }
    virtual int TofI2CCutoffDetectionVerify() { return 1; }
    virtual void TofPauseStreaming(bool) {}
    virtual int TofCalDataGet(sTofCalData*) { return 1; }
    virtual int TofSetExternalNVM(void*) { return 1; }
    virtual void Config5RegisterSet(unsigned short) {}
    virtual void FSyncDelaySet(unsigned int /*nanoseconds*/) {}

    virtual int FPDCGet(sCIspCmdChSensorFPDCGet* command);
    virtual void* Reserved10() { return nullptr; }
    virtual int Reserved11() { return 0; }
    virtual int Reserved12() { return -1; }
    virtual int Reserved13() { return -1; }
    virtual void Reserved14() {}
    virtual int Reserved15() { return 0; }
    virtual void ChannelSet(std::uint64_t channel) { channel_ = channel; }
    virtual std::uint64_t ChannelGet() { return channel_; }
    /// What the host is told with each frame of a module that has no focus actuator.
    virtual float FrameValueGet(bool* valid) {
        *valid = false;
        return 0.0f;
    }
    virtual bool IsReadOutWindowSupported() { return true; }

    /// Whether it needn't be programmed again after a stop.
    virtual bool KeepsConfiguration() const { return false; }
    virtual CIndicatorLED* IndicatorLEDGet() { return nullptr; }

    // Pixels that are read out as two halves, for their phase.
    virtual bool IsSplitPDSupported(unsigned int /*config*/) const { return false; }
    virtual bool IsSplitPDOn() const { return false; }
    virtual int SplitPDEnable(bool) { return 1; }
    virtual unsigned short SplitPDLineLengthGet() { return totalH_; }
    virtual void SplitPDWindowSet(const sBTRect& /*crop*/) {}
    virtual void SplitPDInfoGet(sSplitPDMeta*) {}

    /// False: its memory hasn't been read yet.
    bool ModuleIsKnown() const { return nvmWasRead_; }
    bool IsSimulated() const { return bFakeSensor_; }
    std::uint64_t TotalConfigsGet() const { return configTot_; }
    unsigned int MipiFreqConfigGet() const { return mipiFreqConfig_; }
    unsigned int MipiFreqConfigTotGet() const { return mipiFreqConfigTot_; }
    unsigned int PixFreqConfigGet() const { return pixFreqConfig_; }
    unsigned int PixFreqConfigTotGet() const { return pixFreqConfigTot_; }
    unsigned int ChargePumpFreqConfigGet() const { return chargePumpFreqConfig_; }
    unsigned int AgileFreqArrayGet() const { return agileFreqArray_; }
    unsigned int AgileFreqArrayTotGet() const { return agileFreqArrayTot_; }
    void TemperatureForcedSet(bool on) { temperatureForced_ = on; }
    int PixFreqConfigSet(unsigned long index);
    /// The host has given the module's memory. It may also know no more than which sensor is there.
    bool IsExternalNVMDataLoaded(unsigned int /*offset*/, unsigned int /*length*/) const {
        return moduleDeviceData_ != nullptr && (moduleDeviceData_->nvmSize != 0 || bFakeSensor_);
    }
    /// Kinds from EVT_FIRST_NARROW on keep 32 bits of the first value.
    void EventLog(evtType event, unsigned long long first, unsigned int second);
    /// `poly` has the generator's x^8 in bit 7 and leaves its 1 out: 0xEA is CRC-8/DVB-S2.
    static unsigned char ComputeCRC8(const unsigned char* data, unsigned long length,
                                     unsigned char poly);

  protected:
    /// As a debugger finds it.
    struct Event {
        evtType type;
        union {
            struct {
                std::uint64_t first;
                std::uint32_t second;
            } wide;
            struct {
                std::uint32_t first, second;
            } narrow;
        };
    };
    static_assert(sizeof(Event) == 24);
    static constexpr std::uint32_t evtCapacity = 256;

    /// ioCtrl_ as what it is: a sensor is switched to no other kind of bus.
    CSMBusController* Bus() const;

    HeapArray<Event> evtLog_{evtCapacity, "evtLog != 0"}; ///< a ring
    std::uint32_t evtCount_ = 0;
    const sSensorModuleDeviceData* moduleDeviceData_;
    CImageSensor* pFakeSesnorCore_ = nullptr;
    std::uint64_t mainClock_ = 0; ///< Hz, of the pixels
    std::uint16_t i2cAddress_;
    std::uint16_t totalH_ = 0; ///< pixel clocks of a line
    std::uint32_t totalV_ = 0;
    std::uint16_t integrationMargin_ = 0; ///< lines
    std::uint64_t configTot_ = 0;
    std::int16_t currentConfig_ = noConfig;
    std::uint16_t mipiFreqConfigTot_ = 1, mipiFreqConfig_ = 0;
    std::uint16_t pixFreqConfigTot_ = 0, pixFreqConfig_ = 0;
    std::int16_t chargePumpFreqConfigTot_ = 0;
    std::uint16_t chargePumpFreqConfig_ = 0;
    std::uint16_t agileFreqArrayTot_ = 1, agileFreqArray_ = 0, prevAgileFreqArray_ = 0;
    std::uint16_t binningGainFactor_ = unity;
    std::uint32_t inputClock_ = 0;
    eImageSensorBinningType binningMode_ = SENSOR_BINNING_AVERAGE;
    bool nvmLoadedWhole_ = false;
    bool nvmWasRead_ = false;  ///< once by the driver; a module's memory doesn't change
    bool nvmIsCached_ = false; ///< by somebody's read, which decodes nothing
    std::uint32_t numTestPatterns_ = 0;
    sCImageSensorModuleInfo* moduleInfo_;
    std::uint16_t customSettingCount_ = 0;
    bool hasCustomSettings_ = false; ///< in its registers, also when others have been set since
    bool hostHasWritten_ = false;    ///< since it last got its power, perhaps while it was set up
    std::uint8_t customSettingValue_[CIMAGESENSOR_MAX_CUSTOM_REG_SETTING] = {};
    std::uint16_t customSettingAddress_[CIMAGESENSOR_MAX_CUSTOM_REG_SETTING] = {};
    struct {
        float slope, residual, offset; ///< times 1000
    } pflToDac_ = {};
    std::int16_t sensorTemperature_ = -1; ///< degrees Celsius
    float temperature_ = 0.0f;            ///< the same where the chip has fractions
    bool temperatureForced_ = false;      ///< is read although the sensor doesn't stream
    float microsecondPerHLine_ = 0.0f;
    bool isStreaming_ = false;
    CNVStorageLscCal* lscCal_ = nullptr;
    std::uint32_t hdrWB_ = 0;
    std::uint16_t hdrRatioRequested_ = unity, hdrRatio_ = unity;
    const PDAF::SensorDescr* pPDAFDescr_ = nullptr;
    HeapArray<std::uint8_t> pPDAFUnit_;
    sSensorStreamInfo streamInfo_[DATA_TOT] = {};
    std::uint32_t syncRole_ = 0; ///< 0: none, 1: it leads, 2 and 3: it follows
    std::uint32_t syncDelay_ = 0;
    std::uint8_t manualSync_ = 0;
    std::uint16_t hsOutputLevel_ = 0xFFFF; ///< mV on the link; all ones: as the board says
    bool bFakeSensor_;
    bool sifrOn_ = false;
    std::uint32_t sifrSkipRatio_ = 0xFFFFFFFF;
    std::uint8_t lscVersion_ = 0xFF;
    sPowerRailInfo powerRailMap_;
    std::uint64_t channel_ = 0xFFFFFFFF;

  private:
    /// All zeros while there is none.
    const sSensorModeConfig& Current() const;
    bool IsHDR() { return currentConfig_ != noConfig && IsHDRConfiguration(currentConfig_); }
    float TimeOf(std::uint32_t lines) const {
        return microsecondPerHLine_ * static_cast<float>(lines);
    }
    void LogWrite(std::span<const unsigned char> transfer);
};
