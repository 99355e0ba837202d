#pragma once
// The service "ttw": wakes the host for the touch controller's gestures, and passes on to that
// controller what other services have for it. It runs on the main loop.

#include "alwayson/OSPRY/serial/OSPRYFifoSerialDevice.h"
#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/kernel/ReportedCounter.h"
#include "alwayson/touch/data_sources.h"

class ZephTouchService final : public OSPRYService, private TouchLink::Client {
  public:
    /// For whoever examines a stopped firmware.
    struct Counts {
        std::uint32_t wakes = 0, taps = 0, second_gestures = 0, third_gestures = 0, attentions = 0;
        std::uint32_t messages = 0, values = 0, modes = 0, failed_requests = 0;
    };

    ZephTouchService();

    OSPRYResult init(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;

    Counts counts;

  private:
    using Kind = TouchLink::Kind;

    void requestCompleted(Kind kind, std::uint8_t status, std::uint8_t value,
                          OSPRYBytes response) override;
    void frameReceived(Kind kind, OSPRYBytes data) override;
    void gestureReceived(Kind kind, OSPRYBytes data);
    void modeReceived(std::uint8_t mode);
    void countTap(const zeph::touch::GestureReport& tap);
    void publishAttention();
    void publishReport(std::uint32_t flags, OSPRYBytes report);
    void relay();
    /// To each source in turn, until one takes it.
    template <typename Offer>
    OSPRYResult offer(Offer to);

    dev_uart uart_;
    std::array<std::byte, TouchFrameParser::ring_size> received_bytes_{};
    OSPRYFifoSerialDevice port_;
    TouchLink link_{port_};
    RunLoopEventSource relay_;

    TouchOrientationRelay orientation_;
    ZephTouchDataSource charger_;
    const std::array<TouchSource*, 2> sources_{&orientation_, &charger_};
    std::optional<std::uint8_t> unconfirmed_mode_;
    bool reports_second_gesture_ = false;

    ReportedCounter sent_messages_, received_messages_;
    OSPRYCobdExtension::Table analytics_table_{};
    OSPRYCobdExtension analytics_{analytics_table_};
};
