#pragma once
// Brings the camera coprocessor's firmware up and puts it to sleep: kernel, pools, managers, the
// handshake with the host, channels, memory, and the logger's way out.

#include "pellum/CEnvironment.h"
#include "rtxc/exception.h"

class CPlatformEnvironment final : public CEnvironment {
  public:
    /// Comes back when the host is ready for messages, interrupts are on and the kernel's clock
    /// runs. `bootArguments`: how many additional words the host may pass; `published`: a flag that
    /// it can read.
    static CPlatformEnvironment* Create(std::size_t bootArguments, bool pageWiring, bool published,
                                        bool mmuLogger);

    [[noreturn]] void Idle() override;
    void Shutdown() override;
    void Suspend() override;
    std::uint32_t RestartCounter() const override;

    /// What happens to exceptions that nobody handles.
    static int PlatformExceptionPrinter(int type, rtxc::ExceptionFrame* frame);
    /// The same with the calls that led there.
    static int ExceptionPrinter(int type, rtxc::ExceptionFrame* frame);

  private:
    CPlatformEnvironment(std::size_t bootArguments, bool pageWiring, bool mmuLogger);
    void Start(bool published);
    void OSInit();
    void TimersInit();
    void HostInit(bool published);
    void LoggerInit();
    void LocalInfo(PellumPrinter print) const override;

    std::uint32_t platformId_ = 0;
    std::uint64_t sharedBase_ = 0;
    std::uint64_t sharedSize_ = 0;
    struct LogBuffer {
        std::uint32_t address, size, entrySize;
    };
    LogBuffer logBuffer_ = {};
    CTimerManager* rtosTimer_ = nullptr;
};
