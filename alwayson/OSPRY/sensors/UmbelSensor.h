#pragma once
// The base of the motion and environment sensors. Clients ask for periods; the sensor has power
// while any does, and its chip's driver tells back what it has settled on. Times are microseconds.

#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/sensors/ComponentCheck.h"
#include "alwayson/OSPRY/sensors/SensorController.h"
#include "alwayson/kernel/PowerStateLog.h"

class UmbelSensor : public OSPRYService {
  public:
    /// A few numbers that a sensor or its chip offers.
    struct List {
        std::array<std::uint32_t, 16> values{};
        std::size_t count = 0;

        static List keysOf(OSPRYPairs table);
        std::span<const std::uint32_t> all() const { return {values.data(), count}; }
    };

    /// Set by the host's loader: samples are published without each sensor being told to.
    static inline bool deliversAll = false;

    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    void notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                const void* sender) override;

    // --- what a sensor's driver does ---
    /// The period of the table that serves a request.
    virtual std::uint32_t lookupPeriod(std::uint32_t period) const;
    /// Counts, in 16.16, as the sensor's units.
    virtual std::int32_t convertCounts(std::int32_t /*count*/) const { return INT32_MAX; }
    virtual OSPRYResult setEnabled(bool) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult setInterruptUsers(bool) { return OSPRY_OK; }
    virtual OSPRYResult requestPeriodAndLatency(std::uint32_t, std::uint32_t) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    /// Before power comes and after it has gone. May stay unsupported.
    virtual OSPRYResult preparePower(bool) { return OSPRY_ERR_UNSUPPORTED; }
    virtual List getPeriodList() const { return List::keysOf(periodTable); }
    virtual OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) = 0;
    virtual OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) = 0;
    /// The request starts with the new mode.
    virtual OSPRYResult prepareTestMode(SensorTestMode from, SensorTestMode to,
                                        const OSPRYRequest& request);
    virtual std::span<const std::uint8_t> getRegisterDumpList() const { return {}; }
    virtual void printState(std::uint32_t level, OSPRYTextStream& text);
    virtual OSPRYResult getProperty51Value(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult getPowerMode(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }

    // --- what it tells ---
    void setIdentity(std::uint8_t identity, const char* vendor, const char* model,
                     const char* version);
    /// `factor` is how many of the chip's measurements make a sample.
    void setSampleInterval(std::uint32_t period, std::uint32_t factor);
    void setBatchInterval(std::uint32_t interval);
    void setReportInterval(std::uint32_t interval);
    /// Counts the sample. False when it is not to be published.
    bool acceptSample(std::uint64_t time);
    /// After the last sample of a batch.
    void batchComplete(std::uint64_t time);

    /// Without a client it only works the period and the power out anew.
    void setClientPeriod(std::uint32_t period, const void* client);

    bool hasPower() const { return powered_; }
    std::uint32_t samplePeriod() const { return period_; } ///< 0: not sampling
    std::uint32_t latency() const { return latency_; }
    std::uint32_t sampleCount() const { return sequence[0]; }
    std::uint64_t lastSampleTime() const { return last_sample_time; }
    std::uint32_t powerModeRequest() const { return power_mode_request_; }
    /// The host has asked this sensor in particular for its samples.
    bool wantsDiagnostics() const { return delivery_ != 0; }
    /// Otherwise its samples are the chip's counts.
    bool isCalibrated() const { return !raw_output_; }

    SensorController& controller;
    OSPRYPairs periodTable{};       ///< falling
    std::uint32_t settlingTime = 0; ///< after power comes, no sample counts for so long
    std::uint64_t holdOffTime = 0;  ///< nor any until then

  protected:
    explicit UmbelSensor(SensorController& own) : controller(own) {}
    ~UmbelSensor() = default;

    /// Binds the component check and registers the power logs of that name. Part of a start.
    void registerPowerLog(const char* name);
    /// While the sensor is locked, only the lock may be set.
    OSPRYResult checkLocked(std::uint32_t id, const char* file, std::uint32_t line) const;

    std::uint32_t sequence[2] = {}; ///< of samples and of events
    std::uint64_t last_sample_time = 0;
    ComponentCheck* check = nullptr;

  private:
    OSPRYResult powerOn();
    void powerOff();
    void followClients(std::uint32_t period);
    void setSuspended(bool on);
    void updatePowerModeRequest(bool apply);
    OSPRYResult setLatency(OSPRYRequest& request);
    OSPRYResult setLocked(OSPRYRequest& request);
    OSPRYResult setTestMode(OSPRYRequest& request);
    void leaveTestMode(SensorTestMode mode);
    OSPRYResult getState(std::uint32_t level, OSPRYRequest& request);
    OSPRYResult dumpRegisters(OSPRYRequest& request);
    OSPRYResult listClients(OSPRYRequest& request);
    /// The client of the active test mode.
    const void* testClient() const { return reinterpret_cast<const std::byte*>(this) + 1; }

    bool powered_ = false, locked_ = false, raw_output_ = false;
    std::uint8_t second_lock_ = 0; ///< only kept for the host
    std::uint64_t accept_after_ = 0;
    std::uint32_t delivery_ = 0;
    std::uint8_t identity_ = 0;
    const char *vendor_ = nullptr, *model_ = nullptr, *version_ = nullptr;

    std::uint32_t period_ = 0, latency_ = 0, batch_interval_ = 0, report_interval_ = 0;
    std::uint32_t host_period_ = 0;
    std::uint32_t power_mode_request_ = 0, power_mode_override_ = 0;

    PowerStateLog power_log_, power_mode_log_, period_log_, batch_log_;
    char log_group_[32] = {};
};
