#pragma once
// A VGA sensor on one CSI-2 lane, with 16 bytes of memory. The OV7736 derives from it.

#include "camera/drivers/SENSOR/OV7739/OV7739RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

class CImageSensorOV7739 : public CImageSensorFamily {
  public:
    static constexpr imx::Chip chip = {.id = 0x7739,
                                       .address = 0x3C,
                                       .busClock = 400'000,
                                       .interface = imx::Interface::mipi,
                                       .registers = {{0x3500, 3},
                                                     {0x380E, 2},
                                                     {0x350B},
                                                     {},
                                                     {0x3800, 2},
                                                     {0x3802, 2},
                                                     {0x3804, 2},
                                                     {0x3806, 2}},
                                       .lineLength = 840,
                                       .frameLength = 3936,
                                       .hdrRatio = unity,
                                       .testPatterns = 1,
                                       .nvmSize = 16,
                                       .shading = {},
                                       .infoFlags = 2,
                                       .infoWords = {14340, 0},
                                       .basicModuleInfo = {false, false, false}};

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, const imx::Chip* ownChip = &chip);

    using CImageSensorFamily::AnalogGainUpdate, CImageSensorFamily::DigitalGainUpdate;
    using CImageSensorFamily::StreamingStart;

    void InfoGet(sCImageSensorInfo* pInfo) const override;
    int Reset() override;
    int Standby(bool on) override;
    int StreamingStart() override;
    int StreamingStop() override { return Standby(true); }
    /// Unless it has lost its power meanwhile.
    bool KeepsConfiguration() const override;

    int InitSettingsSet(unsigned int number) override;
    int OutputSizeSet(unsigned short width, unsigned short height) override;
    unsigned short FrameRateSet(unsigned short fps) override;
    unsigned int SensorAnalogGainQuery(unsigned short& gain) override;
    int AnalogGainUpdate(uBTColorEntry16 gain) override;
    int DigitalGainUpdate(uBTColorEntry16) override { return 0; }
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 9; }
    /// Its one lane carries ten bits with each pixel clock. The receiver is set by that.
    unsigned int MipiFreqGet(unsigned long index) override {
        return index < mipiFreqConfigTot_ ? static_cast<unsigned int>(10 * mainClock_) : 0;
    }
    int TestPatternSet(unsigned int index, bool on) override;

    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    void PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                             unsigned short* numBytes) override {
        CImageSensor::PerModuleLSCInfoGet(numXGrid, numYGrid, numBytes);
    }
    void PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs, float* ys) override {
        CImageSensor::PerModuleLSCGet(valid, lsc, xs, ys);
    }

  protected:
    const imx::ModeTable& Modes() const override;
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    bool ShadingRead(std::span<std::uint8_t>) override { return false; }
    int OutputsStart();
    /// Red and blue over green are in two bytes there.
    void ColoursSet(std::size_t at);
    /// A reset, and the time that it takes.
    static constexpr imx::Write restart[] = {{0x3008, ov::reset}, imx::pause(25)};

    eDeviceI2CUpdateType gainUpdate_ = I2C_UPDATE_ANALOG_GAIN;
};
