#pragma once
// The driver of the block that all of the ISP depends on: its time code and its clocks. Each
// generation of the chip has a subclass, and a firmware one object of that.

#include "camera/devices/CDeviceDriver.h"

class CConfigDrv : public CDeviceDriver {
  public:
    /// The first call builds the driver, under the root when `parent` is null.
    static CConfigDrv* Instance(CObject* parent);
    ~CConfigDrv() override;

    /// The time code counts the reference clock, divided by two to the power of `mode`.
    virtual void TimerConfig(bool enable, unsigned char mode) = 0;
    virtual void TimeCodeGet(unsigned int* low, unsigned int* high) const = 0;
    virtual void IspClockOff() = 0; ///< stops the time code
    virtual std::uint32_t ClockToMicroSecondConvert(unsigned int ticks) = 0;

    // In Hz.
    virtual std::uint32_t IspTimestampFrequency() = 0;
    virtual std::uint32_t IspTimerFrequency() = 0;
    virtual std::uint32_t IspSMBFrequency() = 0;
    virtual std::uint32_t SensorInputClockGet() = 0;

    // The sensors' lines and clocks, in generations where they come from here.
    virtual void SensorReset(unsigned long sensor, bool on) = 0;
    virtual void SensorShutdown(unsigned long sensor, bool on) = 0;
    virtual void SensorMIPICSIClockGating(unsigned long sensor, bool on) = 0;
    virtual void SensorClockEnable(unsigned long output, bool on, unsigned int clockCode) = 0;

  protected:
    CConfigDrv(const char* name, CObject* parent, void* base);

  private:
    static inline CConfigDrv* instance = nullptr;
};

/// Builds the driver of this chip's generation; null without memory.
CConfigDrv* CConfigDrvHxInit(CObject* parent);
