#pragma once
// The frames of a fake sensor: a timer and a task signal what a real one's interrupts would, so the
// capture filter runs without hardware.

#include "camera/devices/CImageSensor.h"
#include "pellum/port/port.h"

class CImageSensorDummyCore final : public CImageSensor {
  public:
    CImageSensorDummyCore(const char* name, CObject* parent);
    ~CImageSensorDummyCore() override;

    using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate;
    using CImageSensor::ExposureUpdate, CImageSensor::ExposureWithTotalVUpdate;
    using CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;

    std::uint64_t IDGet() const override { return identity; }
    void InfoGet(sCImageSensorInfo* pInfo) const override;
    int ConfigSet(unsigned long number) override;
    const sSensorModeConfig* ConfigGet(unsigned long number) const override;
    void AttachSema(SEMA frameStart, SEMA frameEnd, SEMA dmaDone) override;
    int StreamingStart() override;
    int StreamingStop() override; ///< ends a frame that has begun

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

  private:
    static constexpr std::uint16_t identity = 0xBEEF;

    static void SimTimerTask();
    void Simulate();
    void TimingSet(std::uint16_t lineLength, std::uint32_t frameLength, std::uint32_t pixelClock);
    bool WithinFrame() const { return edges_ % 2 != 0; }
    void EndFrame() const;

    SEMA simTaskSema_ = 0;
    pellum::port::Timer* frameTimer_ = nullptr;
    TASK simTaskId_ = 0;
    std::uint32_t edges_ = 0; ///< starts and ends of frames so far
    SEMA frameStart_ = 0, frameEnd_ = 0, dmaDone_ = 0;
};
