#pragma once
// A sensor with three axes: how the chip lies in the device, its reports, and their statistics.

#include "alwayson/OSPRY/sensors/UmbelSensor.h"

class VemraAxisSensor : public UmbelSensor {
  public:
    using Axes = std::array<std::int32_t, 3>;

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult prepareTestMode(SensorTestMode from, SensorTestMode to,
                                const OSPRYRequest& request) override;

    virtual OSPRYResult getRange(std::uint32_t* /*range*/) { return OSPRY_ERR_UNSUPPORTED; }
    /// Sets it, and makes it the range that the matrix was measured for.
    virtual OSPRYResult setReferenceRange(std::uint32_t) { return OSPRY_ERR_UNSUPPORTED; }

  protected:
    explicit VemraAxisSensor(SensorController& own) : UmbelSensor(own) { setScale(65536); }
    ~VemraAxisSensor() = default;

    /// A matrix that only scales.
    void setScale(std::int32_t factor) {
        matrix_ = {{{factor, 0, 0}, {0, factor, 0}, {0, 0, factor}}};
    }
    const std::array<Axes, 3>& axisMatrix() const { return matrix_; }
    void setAxisMatrix(const std::array<Axes, 3>& rows) { matrix_ = rows; }
    /// Whether it came with the range that it was measured for.
    enum class HostMatrix : std::uint8_t { none, alone, with_range };
    HostMatrix hostMatrix() const { return host_matrix_; }
    const Axes& hostVector() const { return vector_; }
    /// From the chip's counts to the device's axes and units, unless the output is raw.
    Axes transform(const Axes& counts) const;

    /// `index` tells a sample from an event; `extra` follows in the report.
    void publishSample(std::uint16_t type, std::uint64_t time, std::int32_t temperature, Axes axes,
                       std::uint32_t index = zeph::AxisSample::sample, OSPRYBytes extra = {});

    Axes offsets{};

  private:
    /// Changes a value in the test mode for that.
    struct Override {
        enum Operation : std::uint32_t { replace, add, multiply };
        struct Wire {
            static constexpr std::uint32_t off = 2, on = 3;
            std::uint32_t type, operation;
            std::int32_t value, noise; ///< 16.16
        };
        void set(const Wire& wanted);
        float apply(float original) const;

        bool enabled = false;
        std::uint32_t operation = replace;
        float value = 0;
        std::int32_t noise = 0; ///< from the least to the most
    };

    OSPRYResult setOrientation(std::int32_t kind, OSPRYRequest& request, std::size_t matrixOffset);
    OSPRYResult getOrientation(OSPRYRequest& request);
    void applyOverrides(std::uint64_t& time, Axes& axes) const;
    void count(std::uint64_t time, const Axes& axes, std::uint32_t index);

    std::int32_t orientation_kind_ = -1; ///< a higher one is the better measurement
    HostMatrix host_matrix_ = HostMatrix::none;
    std::array<Axes, 3> matrix_{};
    Axes vector_{}; ///< only kept for the host
    bool keeps_statistics_ = false;
    zeph::AxisStatistics statistics_{};
    std::uint64_t counted_at_ = 0;
    Override time_override_, axis_overrides_[3];
};
