#pragma once
// The service "prox". Its own thread scans and publishes; the host's requests come on another, and
// only note what they want of the front end.

#include "alwayson/kernel/PowerStateLog.h"
#include "alwayson/proximity/DummyTarsaDriver.h"
#include "alwayson/proximity/QuentiStatistics.h"
#include "alwayson/proximity/QuentiZephClientManager.h"
#include "alwayson/proximity/VL62L0.h"

#include <atomic>

class QuentiService final : public OSPRYService {
  public:
    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult setUp(RunLoop* loop) override;
    void start(RunLoop* loop) override;

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getPropertyByName(const char* name, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult serviceRequest6(OSPRYRequest& request) override; ///< get report
    OSPRYResult serviceRequest7(OSPRYRequest& request) override; ///< set report
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;

  private:
    using Mode = zeph::proximity::Mode;
    using Timing = zeph::proximity::Timing;
    enum class ScanState : std::uint8_t {
        idle,
        starting,
        running,
        evaluating,
        configuring,
        waiting
    };

    /// As the host has set them; most are the data of a feature report.
    struct Settings {
        std::uint8_t alternate_timing_enable = 1;
        zeph::proximity::GainControl gain{};
        Timing normal_timing{}; ///< 0: the oscillator channel's default
        Timing alternate_timing{0, 208};
        std::uint8_t oscillator_channel = 3, recalibration_enable = 1, integration = 0;
        VL62L0Nvm::ChannelMap channel_map{};
        std::uint8_t spread_override_enable = 1, trim_enable = 1;
        std::uint16_t window = 0;
        Mode mode = Mode::standby;
        std::uint8_t input_mask = 1, force_state_report = 0, status_form = 0;
        std::uint8_t temperature_compensation = 1, diagnostic_throttle = 0;
        std::uint8_t cross_talk = 18, baseline_filter_enable = 1;
        struct RegisterWindow {
            std::uint8_t first = 0, count = 0;
        } register_window;
        struct {
            std::uint8_t is_on = 0, state = 0;
        } state_override;
        zeph::proximity::CalibrationBlock calibration{.magic = 0};
    };
    /// What is known of a scan after its evaluation. Rates are in the host's units.
    struct Evaluation {
        const VL62L0::Measurement& measured;
        QuentiDetector::Scan scan{};
        float total = 0; ///< of all channels
    };
    struct Feature;

    static bool scans(Mode mode) { return mode != Mode::off && mode != Mode::standby; }

    // --- QuentiService.cpp ---
    OSPRYResult clientMessage(OSPRYRequest& request);
    void noteFailure(OSPRYResult result);
    void requestConfiguration();

    // --- feature_reports.cpp ---
    static const Feature* findFeature(std::uint8_t id);
    OSPRYResult requestMode(OSPRYRequest& request);
    OSPRYResult setCalibration(OSPRYRequest& request);
    OSPRYResult resetFilters(OSPRYRequest& request);
    OSPRYResult readRegisters(OSPRYRequest& request);
    OSPRYResult writeRegisters(OSPRYRequest& request);
    OSPRYResult readSerialNumber(OSPRYRequest& request);
    OSPRYResult describeFrontEnd(OSPRYRequest& request);

    // --- scan_cycle.cpp ---
    void runCycle();
    void startScan();
    void configure();
    Mode chooseMode();
    void switchPower(Mode next);
    void enter(Mode next);
    VL62L0::Settings chooseSettings();
    std::uint8_t chooseGainMask();
    void maintainFrontEnd();
    Timing chooseTiming();
    void schedule(bool atOnce);
    std::uint64_t scanPeriod() const;
    /// Whose end hasn't come by then, it has got lost.
    std::uint64_t longestScan() const { return 2 * front_end_.scanDuration() + 20'000; }

    // --- scan_results.cpp; the caller holds the lock, but for the first two ---
    void scanFinished();
    std::optional<std::uint16_t> evaluate(const VL62L0::Measurement& measured);
    Evaluation prepare(const VL62L0::Measurement& measured) const;
    float correctDistance(float raw, float signal) const;
    void publishState(std::uint16_t state, float distance);
    void publishDiagnostics(const Evaluation& evaluation);
    zeph::proximity::ScanReport scanReport(const Evaluation& evaluation) const;
    std::uint32_t statusWord() const;
    template <typename Report>
    bool isEnabled() const;
    template <typename Report>
    void publishReport(Report report);

    QuentiErrors errors_;
    QuentiZephClientManager clients_;
    QuentiStatistics statistics_{*this};
    PowerStateLog residency_;
    RunLoop* loop_ = nullptr;
    /// For the next scan, and for requests: closing a window cancels only the former.
    TimerRunLoopEventSource scan_timer_, request_timer_;
    QuentiTarsaCoexManager coexistence_{scan_timer_};
    DummyTarsaDriver simulated_projector_{coexistence_};
    bool is_ready_ = false;
    std::atomic<bool> wants_configuration_ = false;
    std::atomic<Mode> mode_ = Mode::standby; ///< in force

    /// Guards what follows. Never held while the scan cycle waits for the bus.
    kor_lock lock_{};
    Settings settings_;
    std::optional<Mode> requested_mode_;
    zeph::proximity::Calibration calibration_;
    QuentiDetector detector_;
    AdaptiveGain gain_;
    zeph::proximity::CoexistenceSnapshot snapshot_{};

    /// Held by the scan cycle while it configures the front end.
    kor_lock configuration_lock_{};
    // The scan cycle's own.
    VL62L0 front_end_{errors_};
    ScanState state_ = ScanState::idle;
    Mode chosen_mode_ = Mode::standby;   ///< as it would be without subscribers
    Mode previous_mode_ = Mode::standby; ///< to which the automatic ones return
    std::uint8_t subscribers_ = 0, sequence_ = 0, event_bits_ = 0;
    std::uint16_t reported_state_ = 0;
    std::uint32_t scan_count_ = 0;
    bool skips_scan_ = false, forces_report_ = false, pushes_packet_baseline_ = false;
    bool is_throttled_ = false, overrides_spread_ = false, uses_alternate_timing_ = true;
    std::uint64_t scan_start_ = 0, recalibrated_at_ = 0, trimmed_at_ = 0, diagnostics_at_ = 0;
    std::optional<std::uint64_t> active_since_;
    AdaptiveGain::Rates last_rates_;
    float first_reference_ = 0; ///< the rate against which its drift is told
    alignas(16) std::byte stack_[4096];
};
