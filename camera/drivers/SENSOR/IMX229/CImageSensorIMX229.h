#pragma once
// An older rear camera: 3264 x 2456 on MIPI. The chip has two contexts of registers; no mode has a
// partner to switch to, so the first is always the active one.

#include "camera/drivers/SENSOR/IMX229/IMX229RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

class CImageSensorIMX229 : public CImageSensorFamily {
  public:
    static constexpr imx::Chip chip = {.id = 0x229,
                                       .address = 0x10,
                                       .busClock = 400'000,
                                       .interface = imx::Interface::mipi,
                                       .registers = {{0x015A, 2},
                                                     {0x0160, 2},
                                                     {0x0157},
                                                     {0x0158, 2},
                                                     {0x0164, 2},
                                                     {0x0168, 2},
                                                     {0x016C, 2},
                                                     {0x016E, 2}},
                                       .lineLength = 3448,
                                       .frameLength = 2720,
                                       .hdrRatio = 1024,
                                       .flashSource = 2'400'000'000,
                                       .testPatterns = 6,
                                       .nvmSize = 768,
                                       .shading = {11, 9},
                                       .infoFlags = 2,
                                       .infoWords = {364, 0},
                                       .basicModuleInfo = {true, true, false}};

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX229(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    using CImageSensorFamily::AnalogGainUpdate, CImageSensorFamily::ExposureWithTotalVUpdate;

    int InitSettingsSet(unsigned int set) override;
    int OutputSizeSet(unsigned short width, unsigned short height) override;
    int StartPositionSet(unsigned short x, unsigned short y) override;
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) override;
    int AnalogGainUpdate(uBTColorEntry16 gain) override;
    unsigned int IntegrationMarginGet(unsigned int totalV) const override;
    unsigned int MinEITGet(unsigned int configNum) override;
    unsigned int SensorExtraVBGet() override;

    int ContextSwitchStreamingSuspend() override { return StreamingStop(); }
    int ContextSwitchStreamingResume() override { return StreamingStart(); }
    const sSensorModeConfig*
    ContextSensorConfigGet(unsigned int config, eContextSwitchConfiguration kind) const override;
    unsigned short IsContextSwitchRequired(eContextSwitchConfiguration from,
                                           eContextSwitchConfiguration to,
                                           eContextSwitchConfiguration* next) const override;

    int MipiFreqConfigSet(unsigned long index) override;
    unsigned int MipiFreqGet(unsigned long index) override;
    unsigned int PixFreqGet(unsigned long) override { return imx229::pixel_clock; }

    int TestPatternSet(unsigned int index, bool on) override;
    int FlashOutRequest(bool on) override;
    float SensorTemperatureReadGet() override;
    int BLCUpdateSuspend() override { return Burst({{0x4954, 0x60}, {0x4956, 0x27}}); }
    int BLCUpdateResume() override { return Burst({{0x4954, 0x63}, {0x4956, 0x07}}); }

    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    int getSensorSerialNumString() override { return SerialNumberRead(64); }
    void GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) override;
    void StaticDefectTableGet(unsigned int configNum, sCImageSensorStaticDefecTableInfo* table,
                              unsigned int* count, sCIspStaticDPCData* defects) const override;

  protected:
    const imx::ModeTable& Modes() const override { return imx229::modes; }
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    unsigned int FrameLengthCode(unsigned int totalV) const override;
    void QueueAnalogGain(unsigned int code) override;
    unsigned int BinningTypes(const sSensorModeConfig& mode) const override {
        return imx::is_binned(mode) ? 4 : 0;
    }
    bool ShadingRead(std::span<std::uint8_t> grid) override {
        return ShadingBlockRead(96, false, grid);
    }

  private:
    bool IsBinned() const { return currentConfig_ != noConfig && imx::is_binned(Mode()); }
    imx::Write MipiTiming(bool binned) const;
    int SendToBothContexts(imx::Script script);
    void QueueAnalogSettings(bool highGain);
    static void CompanionCheck();

    bool narrowMargin_ = false; ///< later modules allow longer exposures
};
