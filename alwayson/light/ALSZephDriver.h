/*
 * Splits a light sensor's driver in two: this class takes the requests and holds the settings, and
 * a derived class puts them into the chip through the pure virtual methods. Both work on the same
 * protected fields without a lock, which holds only as long as everything stays on one loop. The
 * bus exists from init() on, so register access has to wait for that.
 */
#pragma once
// What the light sensors' services share: the host's properties, wake hints and the time spent on
// and off. A derived class drives the chip. All of it runs on the main loop.

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/OSPRY/sensors/LightSensorService.h"
#include "alwayson/kernel/PowerStateLog.h"
#include "alwayson/light/wire.h"

/// Only when the host has raised the sensor's log level.
#define ALS_LOG(...)                                                                               \
    (log_level_ > 6 ? OSPRY_log(OSPRY_level::information, "ALS", __LINE__, __VA_ARGS__) : void())

class ALSZephDriver : public LightSensorService, private LightSensorDriver {
  public:
    /// Where the board has the sensor.
    struct Place {
        std::uint32_t kind;
        std::uint8_t addressByte;
        OSPRYBoard::PinIndex pin;
    };

    OSPRYResult init(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    bool matchUsage(std::uint32_t page, std::uint32_t usage) override;

  protected:
    // Goes to the host as one byte, so the order of the values is part of the interface.
    enum class OperatingMode : std::uint8_t { off, short_interval, medium_interval, long_interval };
    struct Identity {
        std::uint32_t identifier = 0;
        const char *family = "", *part = "", *revision = "";
    };
    // A count that replaces the measured one while is_on is set.
    struct Override {
        std::uint16_t value = 0;
        bool is_on = false;
    };

    // Only code of this class can make the conversion to the driver, as LightSensorDriver is a
    // private base.
    explicit ALSZephDriver(const Place& place) : place_(place) { driver = this; }
    ~ALSZephDriver() = default;

    OSPRYResult readRegister(std::uint32_t address, std::span<std::byte> data) final {
        return bus_->readRegister(address, data);
    }
    OSPRYResult writeRegister(std::uint32_t address, OSPRYBytes data) final {
        return bus_->writeRegister(address, data);
    }
    // To be called after powered_ may have changed, as setSensorEnabled() doesn't do it.
    void updateResidency() { residency_.enter(powered_); }

    virtual OSPRYResult loadALSCalibrationData(OSPRYBytes block) = 0;
    virtual OSPRYResult setSensorEnabled(bool on) = 0;
    virtual OSPRYResult setALSReportInterval(std::uint32_t microseconds) = 0;
    /// Whether that interval gives the chip the same setting as the one it has.
    virtual bool integratesFor(std::uint32_t microseconds) const = 0;
    virtual OSPRYResult applyGain() = 0;
    virtual void alsWakeUpCallback() = 0;

    std::optional<SCMI2CDevice> bus_;
    Identity identity_;
    std::uint32_t log_level_ = 0;
    bool raw_mode_ = false, test_mode_ = false, dynamic_control_ = false, reports_offsets_ = false;
    // powered_ follows the last successful write that turned the chip on or off. wake_hint_mode_
    // says that a hint has started the sensor and no report has gone out yet.
    bool powered_ = false, wake_hint_mode_ = false;
    // In microseconds, without the boost that the dark adds.
    std::uint32_t interval_ = 0;
    OperatingMode operating_mode_ = OperatingMode::off;
    // reference_gain_ copies gain_, so gain_ has to be declared first. Both start at the highest
    // gain, until a calibration names the reference.
    std::uint8_t gain_ = zeph::light::gains - 1, reference_gain_ = gain_;
    std::array<Override, zeph::light::channels> overrides_{};

  private:
    Information information() override;
    OSPRYResult setInterval(OSPRYRequest& request);
    OSPRYResult setGain(OSPRYRequest& request);
    OSPRYResult setTestMode(OSPRYRequest& request);
    OSPRYResult setCalibration(OSPRYRequest& request);
    OSPRYResult setOperatingMode(OSPRYRequest& request);
    OSPRYResult setOverrides(OSPRYRequest& request);
    OSPRYResult setLogLevel(OSPRYRequest& request);
    OSPRYResult setOffsetReporting(OSPRYRequest& request);
    OSPRYResult getName(OSPRYRequest& request);

    const Place place_;
    RunLoopEventSource wake_;
    PowerStateLog residency_;
};
