#pragma once
// An actuator that holds its place by charge. A move drains it, then charges it with a train of
// pulses whose length follows the position.

#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"

class CAutoFocusSTAMFI final : public CAutoFocusOpenLoop {
  public:
    struct Row {
        focus::Chip chip;
    };

    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long);
    CAutoFocusSTAMFI(const char* name, CObject* parent, CSMBusController* ioCtrl, const Row& row);

    int Reset() override;
    int MoveToPosition(unsigned short position) override { return MoveToPosition(position, 0); }
    int MoveToPosition(unsigned short position, unsigned short fraction) override;
    bool InfinityToStandby(unsigned int* delay) override;
    bool StandbyToInfinity(unsigned int* delay) override;
    int FocusEnable(bool enable, unsigned short dacSetting) override;

    /// `period` is in µs. Both return when the chip is done.
    int Discharge(unsigned int pulses, unsigned int period) { return Pulse(false, pulses, period); }
    int Charge(unsigned int pulses, unsigned int period) { return Pulse(true, pulses, period); }

  private:
    int Park() override;
    int Pulse(bool charge, unsigned pulses, unsigned period);
    int ReadStatus();

    std::uint16_t targetCode_ = 0;
    bool focusEnable_ = true;
};
