#pragma once
// Air pressure and temperature. It has no axes, but shares the sensors' properties for them.

#include "alwayson/OSPRY/sensors/VemraAxisSensor.h"

class Pressure : public VemraAxisSensor {
  public:
    void start(RunLoop* loop) override;
    bool matchUsage(std::uint32_t page, std::uint32_t usage) override {
        return page == usage_page && usage == own_usage;
    }
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;

  protected:
    Pressure() : VemraAxisSensor(plain_) {}
    ~Pressure() = default;

    /// Settings that a barometer's driver may have, by their properties. The BMP284 has none.
    enum class ChipValue : std::uint32_t { auxiliary_rate = 4, status = 208, first, second };
    virtual OSPRYResult getChipValue(ChipValue, OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult setChipValue(ChipValue, std::uint32_t) { return OSPRY_ERR_UNSUPPORTED; }

    void publishPressure(std::uint64_t time, double pascal, double celsius);

  private:
    static constexpr std::uint16_t usage_page = 0x20;
    static constexpr std::uint8_t own_usage = 0x31;
    /// Only kept for the host: the chip has one set of coefficients.
    enum class OutputMode { factory, raw, calibrated };

    OSPRYResult setCalibration(OSPRYRequest& request);
    template <ChipValue which>
    static OSPRYResult getOfChip(Pressure& self, OSPRYRequest& request) {
        return self.getChipValue(which, request);
    }
    template <ChipValue which>
    static OSPRYResult setOfChip(Pressure& self, OSPRYRequest& request) {
        return self.setChipValue(which, request.word());
    }

    PlainSensorController plain_{*this};
    OutputMode output_mode_ = OutputMode::calibrated;
    float offset_ = 0; ///< pascal
};
