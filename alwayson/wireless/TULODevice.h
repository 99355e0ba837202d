#pragma once
// The wireless charger on its bus. Not thread-safe: the host's requests and the interrupt both come
// on the main loop.

#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/wireless/TransactionLog.h"
#include "alwayson/wireless/wire.h"

class TULODevice {
  public:
    using ReportType = zeph::wireless::ReportType;
    using InputHandler = void (*)(void* context, OSPRYBytes report);

    TULODevice();

    OSPRYResult start(RunLoop* loop, InputHandler input, TransactionLog::Sink log, void* context);

    // These shorten the buffer to what they have put there.
    OSPRYResult getReportDescriptor(std::span<std::byte>& buffer);
    /// The report's number comes first.
    OSPRYResult getReport(ReportType type, std::uint8_t number, std::span<std::byte>& buffer);

    OSPRYResult getVendorID(std::uint16_t& id);
    OSPRYResult getProductID(std::uint16_t& id);
    /// The report's number comes first.
    OSPRYResult setReport(ReportType type, OSPRYBytes report);
    void enableTransportLogging(bool on);

  private:
    OSPRYResult transfer(std::initializer_list<BusOperation> steps, std::span<std::byte> received);
    OSPRYResult read(zeph::wireless::Register address, std::span<std::byte> data);
    OSPRYResult getReportInfo(ReportType type, std::uint8_t number, std::uint16_t& length);
    void interrupt();
    void listen(std::uint64_t pause);

    SCMI2CDevice bus_;
    const OSPRYPin pin_;
    GpioRunLoopEventSource interrupt_;
    TimerRunLoopEventSource further_report_;
    InputHandler input_ = nullptr;
    TransactionLog log_;
    bool logs_ = false;
};
