#pragma once
// The front camera: 3856 x 2340 on MIPI, in two revisions. The IMX354 derives from it.

#include "camera/drivers/SENSOR/IMX314/IMX314RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

class CImageSensorIMX314 : public CImageSensorFamily {
  public:
    static constexpr imx::Chip chip = {.id = 0x314,
                                       .address = 0x10,
                                       .busClock = 400'000,
                                       .interface = imx::Interface::mipi,
                                       .registers = {imx314::exposure,
                                                     imx314::frame_length,
                                                     {0x0157},
                                                     {0x0158, 2},
                                                     imx314::x_start,
                                                     imx314::y_start,
                                                     imx314::width,
                                                     imx314::height,
                                                     true},
                                       .lineLength = 4216,
                                       .frameLength = 1320,
                                       .hdrRatio = unity,
                                       .testPatterns = 7,
                                       .nvmSize = 2176,
                                       .shading = {13, 9},
                                       .infoWords = {372, 256},
                                       .basicModuleInfo = {false, true, false}};

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);
    static CImageSensor* IsFakeAttached(CSMBusController*, const char* name, CObject* parent,
                                        const sSensorModuleDeviceData* module, std::uint8_t,
                                        unsigned long id);

    CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, bool fake,
                       const imx::Chip* ownChip = &chip);

    using CImageSensorFamily::StreamingStart;
    int StreamingStart() override;
    int InitSettingsSet(unsigned int set) override;
    bool IsNonQudraConfiguration(unsigned int) override { return true; }
    void UpdateHdrWB(unsigned short, unsigned short) override {}
    unsigned int HDRUpdateDelayGet(unsigned short ratio, unsigned short current) override {
        return ratio != unity && current == unity ? 2 : 0;
    }

    int MipiFreqConfigSet(unsigned long index) override;
    unsigned int MipiFreqGet(unsigned long index) override;
    unsigned int PixFreqGet(unsigned long) override { return imx314::pixel_clock; }
    int ChargePumpFreqConfigSet(unsigned long index) override;
    unsigned int ChargePumpFreqGet(unsigned long index) override;

    int TestPatternSet(unsigned int index, bool on) override;
    float SensorTemperatureReadGet() override;
    int BlackLevelClampEnable(bool on) override { return Burst({{0xD584, 0x1F}, {0x617E, on}}); }
    void ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                        bool readSecond) override;

    // No mode has a partner to switch to.
    int ContextSwitchStreamingSuspend() override { return StreamingStop(); }
    int ContextSwitchStreamingResume() override { return StreamingStart(); }
    unsigned short IsContextSwitchRequired(eContextSwitchConfiguration from,
                                           eContextSwitchConfiguration to,
                                           eContextSwitchConfiguration* next) const override;

    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    int getSensorSerialNumString() override;

  protected:
    /// Where a layout of the module's memory has its fields.
    struct NvmMap {
        std::uint16_t integrator, moduleType, configuration, lens, irFilter, serial;
        std::uint16_t colors, colorSelector, secondColors, shading;
    };

    /// It opens the second identity, too.
    static constexpr imx::Write access_sequence[] = {
        {0x30EB, 0x05}, {0x30EB, 0x0C}, imx::word(0x300A, 0xFFFF)};
    static std::optional<std::uint32_t> SecondIdRead(CSMBusController* bus);

    const imx::ModeTable& Modes() const override { return IsES1() ? imx314::es1 : imx314::es2; }
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;

    bool IsES1() const { return esRevision_ < 2; }
    void ResetAndOpen();
    void ChargePumpSend();
    int MipiPllSend();
    /// `variant` becomes the high byte of the sensor's revision.
    void ModuleLoad(std::uint8_t variant);
    std::uint16_t ConfigurationCode() const { return map_ ? Nvm().be16(map_->configuration) : 0; }

    std::uint8_t esRevision_ = 0;

  private:
    void MultiDeviceSyncConfig();
    void NVMSetMap(std::uint8_t layout);
    void ModuleDecode();
    void LoadDefectTable();

    const NvmMap* map_ = nullptr; ///< null: the layout is unknown, and the module has no data
};
