#pragma once
// One chip that serves both the accelerometer and the gyroscope. It is a service of its own, hidden
// from the host, and runs at the shorter of the two sensors' periods.

#include "alwayson/OSPRY/sensors/InertialSensor.h"

class ComboAccel;
class ComboGyro;

class VemraAccelGyroCombo : public OSPRYService {
  public:
    using List = UmbelSensor::List;
    enum Sensor : std::uint32_t { accelerometer = 1 << 0, gyroscope = 1 << 1 };
    struct Periods {
        std::uint32_t chip, latency, accel, gyro;
    };

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;

    // --- for the two sensors ---
    OSPRYResult enable(Sensor sensor, bool on);
    OSPRYResult setInterruptUsers(Sensor sensor, bool on);
    OSPRYResult requestPeriod(Sensor sensor, std::uint32_t period, std::uint32_t latency);

    // --- what a chip's driver does ---
    virtual OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) = 0;
    virtual OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) = 0;
    virtual List getAuxRates() const = 0;
    virtual List getGyroRanges() const = 0;
    virtual OSPRYResult setAccelRange(std::uint32_t g, std::uint32_t* chosen) = 0;
    virtual OSPRYResult setGyroRange(std::uint32_t degreesPerSecond, std::uint32_t* chosen) = 0;
    virtual OSPRYResult setAuxRate(std::uint32_t hertz, std::uint32_t* chosen) = 0;
    virtual OSPRYResult getAccelRange(std::uint32_t*) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult getGyroRange(std::uint32_t*) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult getAuxRate(std::uint32_t*) { return OSPRY_ERR_UNSUPPORTED; }
    virtual std::int32_t accelCountsToG(std::int32_t count) const = 0;
    virtual std::int32_t gyroCountsToDps(std::int32_t count) const = 0;
    virtual OSPRYResult getPowerMode(OSPRYRequest& request) = 0;
    virtual std::span<const std::uint8_t> getRegisterDumpList() const { return {}; }
    virtual void printState(std::uint32_t level, OSPRYTextStream& text);

  protected:
    VemraAccelGyroCombo(ComboAccel& accelService, ComboGyro& gyroService)
        : accel(accelService), gyro(gyroService) {}
    ~VemraAccelGyroCombo() = default;

    virtual OSPRYResult setEnabledSensors(std::uint32_t mask) = 0;
    virtual OSPRYResult setInterruptEnable(bool on) = 0;
    virtual OSPRYResult setSamplePeriod(const Periods& wanted) = 0;

    /// The chip is there: both sensors get it, and its rank.
    void adoptSensors(std::uint32_t rank);
    /// Tells the sensors that are enabled.
    void tellPeriod(std::uint32_t period, std::uint32_t accelFactor, std::uint32_t gyroFactor);
    template <typename Action>
    void forEachEnabled(Action action);
    /// By the chip's clock, in microseconds.
    std::uint32_t second() const { return calibration_.active * calibration_.base; }

    ComboAccel& accel;
    ComboGyro& gyro;
    std::uint32_t enabled_sensors = 0; ///< a chip's driver stores it once the chip has it
    std::uint32_t sample_period = 0;
    std::uint32_t accel_duty = 1, gyro_duty = 1; ///< of how many periods a sensor measures in one
    bool notifies_gyro_power = false;

  private:
    /// The chip's clock differs when the gyroscope is off.
    struct Calibration {
        std::uint32_t kind = 0; ///< a higher one is the better measurement
        std::uint32_t active = 5000, combined = 5000, accel_only = 5000, base = 200;
    };

    void chooseScale();
    OSPRYResult calibrate(OSPRYRequest& request);
    OSPRYResult testClients(OSPRYRequest& request);

    Calibration calibration_{};
    std::uint32_t interrupt_users_ = 0;
};

/// One of the two sensors: asks the chip first for every property, and for all that is hardware.
template <typename Service, VemraAccelGyroCombo::Sensor sensor>
class ComboSensor : public Service {
  public:
    OSPRYResult setUp(RunLoop*) override {
        if (chip) return OSPRY_OK;
        return OSPRY_fail("VemraAccelGyroCombo",
                          sensor == VemraAccelGyroCombo::accelerometer ? 437 : 481,
                          OSPRY_ERR_NO_DEVICE);
    }
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override {
        const OSPRYResult result = chip->getProperty(id, request);
        return result == OSPRY_ERR_UNSUPPORTED ? Service::getProperty(id, request) : result;
    }
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override {
        const OSPRYResult result = chip->setProperty(id, request);
        return result == OSPRY_ERR_UNSUPPORTED ? Service::setProperty(id, request) : result;
    }

    std::int32_t convertCounts(std::int32_t count) const override {
        if (!this->isCalibrated()) return count >> 16; // raw samples are whole counts
        return sensor == VemraAccelGyroCombo::accelerometer ? chip->accelCountsToG(count)
                                                            : chip->gyroCountsToDps(count);
    }
    OSPRYResult setEnabled(bool on) override { return chip->enable(sensor, on); }
    OSPRYResult setInterruptUsers(bool on) override { return chip->setInterruptUsers(sensor, on); }
    OSPRYResult requestPeriodAndLatency(std::uint32_t period, std::uint32_t latency) override {
        return chip->requestPeriod(sensor, period, latency);
    }
    OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) override {
        return chip->readRegisters(address, data);
    }
    OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) override {
        return chip->writeRegisters(address, data);
    }
    std::span<const std::uint8_t> getRegisterDumpList() const override {
        return chip->getRegisterDumpList();
    }
    void printState(std::uint32_t level, OSPRYTextStream& text) override {
        chip->printState(level, text);
        Service::printState(level, text);
    }
    OSPRYResult getPowerMode(OSPRYRequest& request) override { return chip->getPowerMode(request); }

    VemraAccelGyroCombo* chip = nullptr; ///< once one has been found

  protected:
    ~ComboSensor() = default;
};

class ComboAccel final : public ComboSensor<Accel, VemraAccelGyroCombo::accelerometer> {
  public:
    OSPRYResult getRange(std::uint32_t* range) override { return chip->getAccelRange(range); }

  private:
    OSPRYResult setChipRange(std::uint32_t wanted, std::uint32_t* chosen) override {
        return chip->setAccelRange(wanted, chosen);
    }
    OSPRYResult setAuxRate(std::uint32_t hertz) override { return chip->setAuxRate(hertz, &hertz); }
    OSPRYResult getAuxRate(std::uint32_t* hertz) override { return chip->getAuxRate(hertz); }
    List getAuxRates() const override { return chip->getAuxRates(); }
};

class ComboGyro final : public ComboSensor<Gyro, VemraAccelGyroCombo::gyroscope> {
  public:
    OSPRYResult getRange(std::uint32_t* range) override { return chip->getGyroRange(range); }

  private:
    OSPRYResult setChipRange(std::uint32_t wanted, std::uint32_t* chosen) override {
        return chip->setGyroRange(wanted, chosen);
    }
    List getRanges() const override { return chip->getGyroRanges(); }
};

template <typename Action>
void VemraAccelGyroCombo::forEachEnabled(Action action) {
    if (enabled_sensors & accelerometer) action(static_cast<InertialSensor&>(accel));
    if (enabled_sensors & gyroscope) action(static_cast<InertialSensor&>(gyro));
}
