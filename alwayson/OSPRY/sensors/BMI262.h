#pragma once
// The driver of the BMI262 and its sibling, the BMI282. The chip gathers frames in its FIFO; at the
// watermark a script reads them all, without the processor, and notes the time.

#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/OSPRY/sensors/VemraAccelGyroCombo.h"
#include "alwayson/OSPRY/sensors/bmi262_registers.h"

class BMI262 final : public VemraAccelGyroCombo {
  public:
    BMI262(ComboAccel& accelService, ComboGyro& gyroService);

    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult setUp(RunLoop* loop) override;

    OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) override {
        return bus_.readRegister(address, data);
    }
    OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) override {
        return bus_.writeRegister(address, data);
    }
    List getAuxRates() const override;
    List getGyroRanges() const override;
    OSPRYResult setAccelRange(std::uint32_t g, std::uint32_t* chosen) override;
    OSPRYResult setGyroRange(std::uint32_t degreesPerSecond, std::uint32_t* chosen) override;
    OSPRYResult setAuxRate(std::uint32_t hertz, std::uint32_t* chosen) override;
    OSPRYResult getAccelRange(std::uint32_t* g) override;
    OSPRYResult getGyroRange(std::uint32_t* degreesPerSecond) override;
    OSPRYResult getAuxRate(std::uint32_t* hertz) override;
    std::int32_t accelCountsToG(std::int32_t count) const override;
    std::int32_t gyroCountsToDps(std::int32_t count) const override;
    OSPRYResult getPowerMode(OSPRYRequest& request) override;
    std::span<const std::uint8_t> getRegisterDumpList() const override;
    void printState(std::uint32_t level, OSPRYTextStream& text) override;

  private:
    using Frame = bmi262_registers::Frame;
    static constexpr std::uint32_t most_frames = 48;

    OSPRYResult setEnabledSensors(std::uint32_t mask) override;
    OSPRYResult setInterruptEnable(bool on) override;
    OSPRYResult setSamplePeriod(const Periods& wanted) override;

    // Both log a failure.
    OSPRYResult get(std::uint8_t address, std::uint8_t& value);
    OSPRYResult put(std::uint8_t address, std::uint32_t value);
    OSPRYResult setRange(std::uint8_t address, OSPRYPairs table, std::uint32_t wanted,
                         std::uint32_t& range, std::uint32_t* chosen);
    OSPRYResult getSetting(std::uint8_t address, std::uint8_t field, OSPRYPairs table,
                           std::uint32_t* value);
    const char* modelName() const;
    void configureBus();
    OSPRYResult initRegisters();
    void registerCounters();

    OSPRYResult writePower();
    bool chooseDutyFactors(const Periods& wanted, std::uint32_t period);
    OSPRYResult setWatermark(std::uint32_t period, std::uint32_t latency);
    OSPRYResult flushFifo();
    void armScript();
    void drainFifo();
    void takeFrame(const Frame& frame, std::uint64_t time);

    SCMClient bus_;
    std::uint8_t id_ = 0, revision_ = 0;
    OSPRYPairs accel_ranges_{};
    std::uint32_t accel_range_ = 0, gyro_range_ = 0;
    // What the chip's registers have been told.
    std::uint8_t mode_ = 0, rate_code_ = 0, duty_bits_ = 0, averaging_ = 0, auxiliary_ = 0;
    std::uint32_t watermark_ = 0;

    std::int32_t temperature_ = 0;
    std::uint64_t mismatched_frames_ = 0, invalid_frames_ = 0;
    kor_lasting_report mismatch_report_, invalid_report_;

    RunLoopEventSource fifo_source_;
    BusOperation read_steps_[2];
    // A word for each byte on the bus: the most frames once, and at least two results.
    alignas(64) std::byte commands_[3904];
    alignas(64) std::byte results_[7744];
};
