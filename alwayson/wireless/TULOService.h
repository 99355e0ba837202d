#pragma once
// The service "wireless_chrg": passes reports between the host and the wireless charger, and
// messages between that and the touch controller. It runs on the main loop.

#include "alwayson/OSPRY/core/RelayedMessage.h"
#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/kernel/ReportedCounter.h"
#include "alwayson/wireless/TULODevice.h"

class TULOService final : public OSPRYService {
  public:
    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult setUp(RunLoop* loop) override;
    void start(RunLoop* loop) override;

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult serviceRequest6(OSPRYRequest& request) override; ///< get report
    OSPRYResult serviceRequest7(OSPRYRequest& request) override; ///< set report
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;

  private:
    void inputReceived(OSPRYBytes report);
    void countEvent(const zeph::wireless::AnalyticsReport& report);
    void relay(const RelayedMessage& message);
    void sendLogLine(const char* line);

    TULODevice device_;
    OSPRYServiceRecord* touch_ = nullptr;
    kor_event_queue relay_;
    ReportedCounter set_reports_, get_reports_, input_reports_;
    OSPRYCobdExtension::Table analytics_table_{};
    OSPRYCobdExtension analytics_{analytics_table_};
};
