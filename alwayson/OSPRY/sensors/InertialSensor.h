#pragma once
// What the accelerometer and the gyroscope have in common: a usage, and a range that the host may
// change without changing the units of the samples.

#include "alwayson/OSPRY/sensors/VemraAxisSensor.h"

class InertialSensor : public VemraAxisSensor {
  public:
    /// Their product is the length of a second, in microseconds, by the chip's clock.
    struct Timing {
        std::uint32_t scale = 5000, base = 200;
    };

    void start(RunLoop* loop) override;
    bool matchUsage(std::uint32_t page, std::uint32_t usage) override {
        return page == usage_page && usage == kind_.usage;
    }
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult setReferenceRange(std::uint32_t range) override;
    /// Sets it, and makes it the range of every matrix that comes without one.
    OSPRYResult setUsualRange(std::uint32_t range);

    /// When the chip has been set up.
    OSPRYResult applyDefaults();

    Timing timing{};

  protected:
    struct Kind {
        const char* name;
        const char* module; ///< for the log, with the line of a range that fails
        std::uint32_t range_line;
        std::uint8_t usage;
        std::uint32_t range, settling_time;
        std::int32_t scale; ///< of a count at that range
    };
    // The accelerometer's matrix gives thousandths of g, the gyroscope's degrees a second.
    static constexpr Kind accel_kind{"accel", "Accel", 728, 3, 8, 10'000, 16'000};
    static constexpr Kind gyro_kind{"gyro", "Gyro", 229, 9, 2000, 40'000, 3997};

    InertialSensor(SensorController& own, const Kind& kind) : VemraAxisSensor(own), kind_(kind) {}
    ~InertialSensor() = default;

    /// The chip chooses the next that it has.
    virtual OSPRYResult setChipRange(std::uint32_t wanted, std::uint32_t* chosen) = 0;
    OSPRYResult setRange(std::uint32_t range) { return setChipRange(range, &range_); }
    OSPRYResult answerRange(OSPRYRequest& request);
    /// From the reference range to the one in force.
    void rescale(Axes& axes) const;

  private:
    static constexpr std::uint32_t usage_page = 0xff00;

    const Kind& kind_;
    std::uint32_t range_ = 0, reference_range_ = 0;
};

class Accel : public InertialSensor {
  public:
    OSPRYResult openClient(OSPRYServiceClient* client) override;
    OSPRYResult closeClient(OSPRYServiceClient* client) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setPropertyByName(const char* name, OSPRYRequest& request) override;
    void printState(std::uint32_t level, OSPRYTextStream& text) override;
    OSPRYResult preparePower(bool on) override;
    void powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) override { host_runs_ = hostRuns; }

    /// One frame of the chip's.
    void takeSample(std::uint64_t time, std::int32_t temperature, const Axes& counts);

  protected:
    Accel();
    ~Accel() = default;

    virtual OSPRYResult setAuxRate(std::uint32_t hertz) = 0;
    virtual OSPRYResult getAuxRate(std::uint32_t* hertz) = 0;
    virtual List getAuxRates() const = 0;

  private:
    struct MotionDetector {
        bool on = false;
        std::int32_t threshold = 0; ///< for any axis
        std::uint32_t duration = 0;
        std::uint64_t since = 0; ///< 0: no motion
    };

    OSPRYResult setMotionDetector(std::uint32_t mode, std::uint32_t threshold,
                                  std::uint32_t duration, const void* client);
    void reconsiderMotionDetector();
    bool detectsMotion(std::uint64_t time, const Axes& axes);
    OSPRYResult setTiming(OSPRYRequest& request);

    FilteredSensorController filtered_{*this};
    std::array<OSPRYServiceClient*, 16> external_{}; ///< the open ones first
    std::size_t external_count_ = 0;
    bool host_runs_ = true; ///< and its memory may be written
    MotionDetector detector_{};
};

class Gyro : public InertialSensor {
  public:
    enum PowerReason : std::uint32_t { host_asks = 1 << 0, chip_asks = 1 << 1 };

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;

    /// One frame of the chip's.
    void takeSample(std::uint64_t time, std::int32_t temperature, const Axes& counts);

    /// Hears of the first reason to have power, and of the last one's end.
    void (*powerNotify)(bool on) = nullptr;
    void setPowerReason(PowerReason reason, bool on);

  protected:
    Gyro();
    ~Gyro() = default;

    virtual List getRanges() const = 0;

  private:
    ShiftedSensorController shifted_{*this};
    std::uint32_t power_reasons_ = 0;
};
