#pragma once
// A sensor without hardware: it has three modes, and takes every setting without effect.

#include "camera/devices/CImageSensor.h"

class CImageSensorDummyBase : public CImageSensor {
  public:
    using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate;
    using CImageSensor::ExposureUpdate, CImageSensor::ExposureWithTotalVUpdate;
    using CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;

    std::uint64_t IDGet() const override { return identity; }
    void InfoGet(sCImageSensorInfo* pInfo) const override;
    int ConfigSet(unsigned long number) override;
    const sSensorModeConfig* ConfigGet(unsigned long number) const override;

    int InitSettingsSet(unsigned int) override { return 0; }
    void ModuleInfoGet() override {}
    unsigned short FrameRateSet(unsigned short) override { return 0; }
    int AnalogGainUpdate(uBTColorEntry16) override { return 0; }
    int DigitalGainUpdate(uBTColorEntry16) override { return 0; }
    int ExposureUpdate(unsigned int) override { return 0; }
    int ExposureWithTotalVUpdate(unsigned int, unsigned int) override { return 0; }
    int OutputSizeSet(unsigned short, unsigned short) override { return 0; }
    int StartPositionSet(unsigned short, unsigned short) override { return 0; }
    int TotalVSizeSet(unsigned int) override { return 0; }
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 0; }
    unsigned int SensorAnalogGainQuery(unsigned short&) override { return 0; }

  protected:
    /// The two dummies differ in the size of their first mode.
    CImageSensorDummyBase(const char* name, CObject* parent, bool fake, std::uint16_t width,
                          std::uint16_t height);

  private:
    static constexpr std::uint16_t identity = 0xBEEF;

    void TimingSet(std::uint16_t lineLength, std::uint32_t frameLength, std::uint32_t pixelClock);

    sSensorModeConfig firstMode_;
};
