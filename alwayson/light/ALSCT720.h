#pragma once
// The driver of the four-channel light sensor CT720. It keeps the counts in a useful range by the
// gain and, in the dark, by integrating for longer than the host has asked.

#include "alwayson/light/ALSZephDriver.h"
#include "alwayson/light/ct720_registers.h"

class ALSCT720 final : public ALSZephDriver {
  public:
    explicit ALSCT720(const Place& place) : ALSZephDriver(place) {}

    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult setUp(RunLoop* loop) override;

  private:
    using Counts = std::array<std::uint16_t, zeph::light::channels>;
    using Values = std::array<float, zeph::light::channels>;
    using Report = zeph::light::Report;
    static constexpr std::uint8_t highest_boost = 2;

    // --- ALSCT720.cpp: settings ---
    OSPRYResult loadALSCalibrationData(OSPRYBytes block) override;
    OSPRYResult setSensorEnabled(bool on) override;
    OSPRYResult setALSReportInterval(std::uint32_t microseconds) override;
    bool integratesFor(std::uint32_t microseconds) const override;
    OSPRYResult applyGain() override;
    void alsWakeUpCallback() override;
    void takeGainSteps();
    void chooseOperatingMode();
    OSPRYResult applyBoost(std::uint8_t level);
    void updateDynamicGainThresholds();
    OSPRYResult stop();
    OSPRYResult configureSensor();
    OSPRYResult put(ct720::Register address, std::uint8_t value) {
        return writeRegister(address, OSPRY_bytes_of(value));
    }
    /// As many as fit into the time, within what the chip can do.
    static std::uint32_t cyclesIn(std::uint64_t microseconds);
    std::uint32_t integrationTime() const { return cycles_ * ct720::cycle_time; }
    std::uint32_t boostedTime(std::uint8_t level) const;

    // --- conversions.cpp ---
    void handleInterrupt();
    bool convert(Report& report, Counts counts);
    void readOffsets(Report& report);
    Values calibrate(const Counts& counts) const;
    void measure(Report& report, const Counts& counts) const;
    // These answer whether they have changed a setting.
    bool updateDynamicIntegrationParameters(const Counts& counts, bool isSaturated);
    bool leaveSaturation();
    bool raiseGain(const Counts& counts);
    bool beginBoost(const Counts& counts);
    bool followBoost(const Counts& counts);
    bool switchGain(int step);
    bool switchBoost(int level);

    void configureAgain() { takeUp(applyGain()); }
    void takeUp(OSPRYResult result) {
        constexpr std::uint64_t microseconds = 20'000;
        if (result != OSPRY_OK) retry_.arm(microseconds, 0);
    }

    RunLoopEventSource interrupt_;
    TimerRunLoopEventSource retry_; ///< after a failed change of the gain or the time
    std::uint32_t sequence_ = 0, cycles_ = 220;
    std::uint8_t highest_gain_ = gain_, lowest_gain_ = 0, boost_ = 0, boost_limit_ = 0;
    std::uint32_t high_threshold_ = 58981, low_threshold_ = 40;

    std::optional<zeph::light::CalibrationBlock> calibration_;
    std::array<Values, zeph::light::gains> gain_scales_{};
    std::array<float, highest_boost + 1> boost_factors_{1, 1, 1};
};
