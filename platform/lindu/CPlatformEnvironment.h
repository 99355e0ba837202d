#pragma once
// Brings the camera coprocessor's firmware up and puts it to sleep: kernel, pools, managers, the
// handshake with the host, channels, memory, and the logger's way out.

#include "pellum/link/CEnvironment.h"
#include "rtxc/exception.h"

class CPlatformEnvironment final : public CEnvironment {
  public:
    /// Comes back when the host is ready for messages, interrupts are on and the kernel's clock
    /// runs. `bootArguments`: how many additional words the host may pass; `published`: a flag that
    /// it can read.
    ///
    /// With some memory `instead` there is no host: the firmware plays both sides of its channels,
    /// lends itself that memory, and prints on the console.
    static CPlatformEnvironment* Create(std::size_t bootArguments, bool pageWiring, bool published,
                                        bool mmuLogger, std::span<std::byte> instead = {});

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
    void Start(bool published, std::span<std::byte> instead);
    void OSInit();
    void TimersInit();
    void HostInit(bool published);
    void AloneInit(std::span<std::byte> instead);
    void ExtraHeapAdd(std::uint64_t base, std::uint64_t size);
    void LoggerInit();
    void LocalInfo(PellumPrinter print) const override;

    bool isAlone_ = false;
    std::uint64_t sharedBase_ = 0;
    std::uint64_t sharedSize_ = 0;
    struct LogBuffer {
        std::uint32_t address, size, entrySize;
    };
    LogBuffer logBuffer_ = {};
    CTimerManager* rtosTimer_ = nullptr;
};
