#pragma once
// A voice coil that stays between two codes, even when parked. With focusing disabled it holds a
// code of the host's choice.

#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"

class CAutoFocusSX8750 final : public CAutoFocusOpenLoop {
  public:
    struct Row {
        focus::Chip chip;
    };

    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long);
    CAutoFocusSX8750(const char* name, CObject* parent, CSMBusController* ioCtrl, const Row& row);
    ~CAutoFocusSX8750() override { Standby(true); }

    int Reset() override;
    using CAutoFocusDevice::MoveToPosition;
    int MoveToPosition(unsigned short position) override;
    bool InfinityToStandby(unsigned int* delay) override;
    bool StandbyToInfinity(unsigned int* delay) override;
    int FocusEnable(bool enable, unsigned short dacSetting) override;

  private:
    int Park() override;
    int Drive(std::uint16_t code);
    /// The same for a code that the driver keeps.
    int Go(std::uint16_t code);

    std::uint16_t targetCode_;
    bool focusEnable_ = true;
    std::uint16_t dacSetting_;
};
