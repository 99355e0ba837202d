#pragma once
// The service "baseband": relays between the modem and the motion service, answers the modem's
// echoes, and lets the host switch and watch the link. It runs on the link's run loop; messages
// and the motion service's reports may come from any other.

#include "alwayson/OSPRY/baseband/BasebandLink.h"
#include "alwayson/OSPRY/core/ospry.h"

class UartBasebandService final : public OSPRYService {
  public:
    /// A board with a presence pin enables the link by that pin alone.
    explicit UartBasebandService(BasebandLink& link, std::optional<OSPRYPin> presencePin = {})
        : link_(link), presence_pin_(presencePin) {}

    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult setUp(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    /// Sends a request to the modem, one at a time. The reply handler gets the answer's flags in
    /// place of a status, and isn't called for a request that the link gives up.
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;

    BasebandLink& link() { return link_; }

  private:
    using Packet = BufferedBasebandPacket<zeph::modem::longest_frame>;

    OSPRYResult send(std::uint8_t type, OSPRYBytes payload, bool urgent,
                     BasebandPacket::Completion completion = nullptr);
    void receive(OSPRYResult status);
    void takeFrame(OSPRYBytes payload, std::uint32_t flags);
    void answerEcho(OSPRYBytes request);
    OSPRYReplyHandler takeReplyHandler();
    static void motionAnswer(void* service, std::uint32_t flags, OSPRYBytes answer);
    static void motionReport(void* service, const OSPRYReport& report);

    void presenceChanged();
    void setDisabled(bool on);
    OSPRYResult answerLinkValue(std::uint32_t id, OSPRYRequest& request);
    OSPRYResult setLinkValue(std::uint32_t id, const OSPRYRequest& request, std::uint32_t line);
    OSPRYResult answerStatistics(OSPRYRequest& request);
    void clearStatistics();
    void trace(std::uint32_t event, std::uint32_t a, std::uint32_t b = 0) const;
    void traceFrame(std::uint16_t event) const;

    BasebandLink& link_;
    Packet received_, data_packets_[3];
    BufferedBasebandPacket<BasebandPacket::control_capacity> control_;
    std::uint32_t sequence_ = 0;
    OSPRYServiceRecord* motion_ = nullptr;
    OSPRYReplyHandler awaits_answer_{};
    zeph::modem::Statistics statistics_{};
    const std::optional<OSPRYPin> presence_pin_;
    GpioRunLoopEventSource presence_source_;
    std::byte last_echo_[16] = {};
    std::size_t last_echo_length_ = 0;
};
