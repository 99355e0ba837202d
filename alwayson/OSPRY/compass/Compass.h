/*
 * Declares the common base of the magnetometer drivers, which puts the host's corrections between
 * a driver's field and the published sample. A driver calls publishField() with each sample and
 * may override postProcess() to add its own last corrections.
 */
#pragma once
// The magnetic field in the device's axes, less what the host knows of the iron around the chip.

#include "alwayson/OSPRY/sensors/VemraAxisSensor.h"

class Compass : public VemraAxisSensor {
  public:
    static constexpr std::uint32_t mounting = 24, soft_iron = 29, hard_iron = 215; ///< properties

    void start(RunLoop* loop) override;
    bool matchUsage(std::uint32_t page, std::uint32_t usage) override {
        return page == usage_page && usage == own_usage;
    }
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;

  protected:
    // setProperty() reads this struct straight from the request, so the order and size of its
    // fields are the format the host sends.
    struct SoftIron {
        static constexpr std::uint32_t by_columns = 1, by_rows = 2;
        std::uint32_t kind = 0;
        std::array<Axes, 3> matrix{}; ///< 16.16

        /// Such a matrix has the chip's cross-axis terms in it.
        bool applies() const { return kind == by_columns || kind == by_rows; }
        // Transposed swaps the indices, as a matrix stored by columns needs.
        Axes times(const Axes& axes, bool transposed) const;
    };

    Compass() : VemraAxisSensor(plain_) { setScale(1); }
    ~Compass() = default;

    void publishField(std::uint64_t time, std::int32_t temperature, const Axes& field,
                      OSPRYBytes extra);
    // Changes the axes in place; does nothing unless a driver overrides it.
    virtual void postProcess(Axes&) const {}
    std::array<std::int8_t, 9> mountingBytes() const;

    SoftIron host_soft_iron{};

  private:
    static constexpr std::uint16_t usage_page = 0xff00;
    static constexpr std::uint8_t own_usage = 10;

    OSPRYResult setMounting(OSPRYRequest& request);

    PlainSensorController plain_{*this};
};
