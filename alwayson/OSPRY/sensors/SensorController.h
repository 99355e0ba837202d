#pragma once
// Between a sensor and its clients: adds their wishes up, and gives each the samples that it is due
// for. On the sensor's run loop.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/sensors/LowPassFilter.h"
#include "alwayson/OSPRY/sensors/SensorClientTable.h"

class UmbelSensor;

enum class SensorTestMode : std::uint32_t {
    none = 0,
    suspended = 2,
    active = 4,     ///< a client of the sensor's own keeps it sampling
    no_clients = 5, ///< nobody's period counts
    overrides = 7,  ///< values and times are changed by rule
    dither = 8,     ///< samples are nothing but their dither
    host_only = 9,  ///< only the host's period counts
};

class SensorController {
  public:
    enum Option : std::uint8_t {
        filter_enabled = 1 << 0,
        filter_active = 1 << 1,
        clamp_to_filter = 1 << 2, ///< slower clients still get a sensor at the filter's period
        only_when_due = 1 << 3,
    };

    /// A whole report.
    struct Sample {
        Sample() {} // the payload is left unset: most of it isn't used
        OSPRYReportHeader header;
        std::byte payload[OSPRY_report::longest_copied_payload];

        zeph::AxisSample& axes() { return *reinterpret_cast<zeph::AxisSample*>(payload); }
    };

    explicit SensorController(UmbelSensor& service) : service_(service) {}

    virtual void start() {}
    virtual OSPRYResult request(std::uint32_t /*code*/) { return OSPRY_ERR_UNSUPPORTED; }

    /// What the sensor has to run at; 0: not at all.
    virtual std::uint32_t effectivePeriod();
    /// How long samples may wait in the chip.
    std::uint32_t effectiveLatency();
    std::uint32_t minimumInterval() const { return clients.minimum(Value::period, true); }
    std::uint32_t powerModeRequest() const { return clients.minimum(Value::power_mode, true); }

    void setClientPeriod(std::uint32_t period, const void* client);
    void setClientLatency(std::uint32_t value, const void* client) {
        clients.set(Value::latency, value, client);
    }
    void setClientPowerMode(std::uint32_t value, const void* client) {
        clients.set(Value::power_mode, value, client);
    }
    void servicePeriodChanged(std::uint32_t period);

    /// The header's payload size is worked out from the pieces. A forced sample is an event: it
    /// goes to every client, due or not. `flags` are a report's.
    void publish(const OSPRYReportHeader& header, OSPRYPieces payload, bool forced,
                 std::uint32_t flags);

    void setOption(Option option, bool on) {
        options = static_cast<std::uint8_t>(on ? options | option : options & ~option);
    }
    /// The largest dither, plus one, in the sensor's units.
    std::int32_t ditherAmplitude() const;

    SensorClientTable clients;
    const void* primaryClient = nullptr; ///< the host's endpoint
    std::uint32_t primaryDeliveries = 0;
    SensorTestMode mode = SensorTestMode::none;
    std::uint8_t options = only_when_due;
    std::uint32_t ditherKind = 0; ///< in its test mode: 0 fixed, 1 random
    static constexpr std::uint32_t usual_dither = 0x8000;
    std::uint32_t ditherLevel = usual_dither; ///< in the chip's counts, 16.16

  protected:
    using Value = SensorClient::Value;

    ~SensorController() = default;
    /// `samples` has the sample first, and room for another one.
    virtual void pass(std::span<Sample, 2> samples, bool forced, std::uint32_t flags);
    void deliver(std::span<Sample> samples, bool forced, std::uint32_t flags);
    /// Other services get an acceleration twice: also as it was before any filter.
    static void copyAsRaw(Sample& to, const Sample& from);

    UmbelSensor& service_;

  private:
    static constexpr std::uint64_t unknown = ~std::uint64_t{0};

    static void copySample(Sample& to, const OSPRYReportHeader& header, OSPRYPieces payload);
    std::uint64_t earliestDue();
    void dither(std::span<Sample> samples) const;

    std::uint64_t earliest_due_ = unknown;
};

class PlainSensorController final : public SensorController {
  public:
    using SensorController::SensorController;
};

/// For the gyroscope, whose own filter delays its samples.
class ShiftedSensorController final : public SensorController {
  public:
    static constexpr std::uint64_t delay = 1600; ///< microseconds
    using SensorController::SensorController;

  private:
    void pass(std::span<Sample, 2> samples, bool forced, std::uint32_t flags) override;
};

/// For the accelerometer: it runs fast, and is filtered before slower clients get their share.
class FilteredSensorController final : public SensorController {
  public:
    static constexpr std::uint32_t filter_period = 1250;

    explicit FilteredSensorController(UmbelSensor& service) : SensorController(service) {
        options = filter_enabled | clamp_to_filter | only_when_due;
    }
    /// Also switches the filters on or off for it.
    std::uint32_t effectivePeriod() override;
    /// Until they have settled, only raw samples are delivered.
    void resetFilters();

  private:
    void pass(std::span<Sample, 2> samples, bool forced, std::uint32_t flags) override;

    LowPassFilter x_, y_, z_;
};
