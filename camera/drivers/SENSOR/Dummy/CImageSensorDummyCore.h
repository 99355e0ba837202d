#pragma once
// The frames of a fake sensor: a timer and a task signal what a real one's interrupts would, so the
// capture filter runs without hardware.

#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyBase.h"
#include "pellum/port/port.h"

class CImageSensorDummyCore final : public CImageSensorDummyBase {
  public:
    CImageSensorDummyCore(const char* name, CObject* parent);
    ~CImageSensorDummyCore() override;

    using CImageSensor::StreamingStart;

    void AttachSema(SEMA frameStart, SEMA frameEnd, SEMA dmaDone) override;
    /// The rate of the sensor that it stands for. Without one its own modes' rates count.
    unsigned short FrameRateSet(unsigned short fps) override { return frameRate_ = fps; }
    int StreamingStart() override;
    int StreamingStop() override; ///< ends a frame that has begun

  private:
    static void SimTimerTask();
    void Simulate();
    bool WithinFrame() const { return edges_ % 2 != 0; }
    void EndFrame() const;

    SEMA simTaskSema_ = 0;
    pellum::port::Timer* frameTimer_ = nullptr;
    TASK simTaskId_ = 0;
    std::uint16_t frameRate_ = 0;
    std::uint32_t edges_ = 0; ///< starts and ends of frames so far
    SEMA frameStart_ = 0, frameEnd_ = 0, dmaDone_ = 0;
};
