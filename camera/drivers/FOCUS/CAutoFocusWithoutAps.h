#pragma once
// The first chips that hold a lens sideways, AD5840 and AD5841. Nobody measures its height.

#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"

class CAutoFocusWithoutAps : public CAutoFocusStabilised {
  public:
    struct Row {
        Chip chip;
        std::uint8_t thermometer; ///< register
        float countsAtZero, countsADegree;
    };
    static constexpr std::uint8_t address = 0x0E;

    void OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                    short* east) override;
    int OisTemperatureGet(unsigned short* temperature) override;

  protected:
    CAutoFocusWithoutAps(const char* name, CObject* parent, CSMBusController* ioCtrl,
                         const Row& row);

    /// What a probe reads there; an absent chip is no error of the bus.
    static std::optional<std::uint16_t> Ask(CSMBusController* ioCtrl, int reg);

    void LimitsChanged() override;
    void StabiliserCalibrated() override { LimitsChanged(); }

    std::uint16_t readings_ = 0; ///< since the temperature came with one

  private:
    std::size_t NextFrame() override;
    std::int16_t Celsius(unsigned counts) const;

    const Row& row_;
    bool isWarmthFresh_ = false; ///< the last frame brought it, and nobody has looked
};
