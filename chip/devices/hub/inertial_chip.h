#pragma once
// The accelerometer and gyroscope chip: it measures the surroundings at the rate and in the ranges
// that its registers say, and gathers the frames in its FIFO. Its axes are the device's.

#include "alwayson/OSPRY/sensors/bmi262_registers.h"
#include "chip/device.h"
#include "chip/devices/hub/buses.h"
#include "chip/surroundings/noise.h"
#include "chip/surroundings/surroundings.h"

#include <deque>

namespace chip::hub {

class InertialChip final : public SpiTarget, private Alarm {
  public:
    /// What the gyroscope's own filter takes, in seconds.
    static constexpr double gyro_delay = 1600e-6;

    struct Settings {
        std::uint8_t id = bmi262_registers::bmi262;
        std::uint8_t revision = 1;
        std::uint64_t seed = 1;
        // Deviations, in g and in degrees a second. The biases are drawn once.
        double accel_noise = 60e-6, gyro_noise = 0.03;
        double accel_bias = 0, gyro_bias = 0;
    };
    InertialChip(Clock& clock, const Surroundings& world, Line& watermark,
                 const Settings& settings);

    void exchange(std::span<std::uint32_t> words) override;

    std::uint8_t operator[](std::uint8_t address) const { return registers_.at(address); }
    /// In microseconds; 0 while it doesn't measure.
    std::uint32_t period() const;
    /// It measures nothing any more, whatever its registers say.
    void freeze() { frozen_ = true; }

    Vector3 accel_bias, gyro_bias;

  private:
    using Frame = bmi262_registers::Frame;

    std::uint8_t fetch(std::uint8_t address);
    void store(std::uint8_t address, std::uint8_t value);
    double counts_per_g() const;
    bool is_awake(std::uint8_t cycles, unsigned shift) const;
    Frame measure(double time);
    void ring() override;
    void report();

    Clock& clock_;
    const Surroundings& world_;
    Line& watermark_;
    const Settings settings_;
    Noise noise_;
    std::array<std::uint8_t, 128> registers_{};
    std::deque<Frame> fifo_;
    std::size_t read_of_frame_ = 0; ///< bytes of the oldest
    std::uint64_t next_frame_ = Clock::never, frames_ = 0;
    bool frozen_ = false;
};

} // namespace chip::hub
