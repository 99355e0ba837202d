#pragma once
// Brings the framework up on the running kernel, and puts it to sleep: pools, managers, the
// handshake with the host, channels, memory, and the logger's way out.

#include "pellum/link/CEnvironment.h"
#include "platform/korvo/platform.h"

class CPlatformEnvironment final : public CEnvironment {
  public:
    /// On the boot context, which goes on as the least urgent thread. Comes back when the host is
    /// ready for messages. `bootArguments`: how many additional words the host may pass;
    /// `hostOption`: a flag that it can read. Page wiring needs the MMU logger.
    static CPlatformEnvironment* Create(std::size_t bootArguments, bool pageWiring = false,
                                        bool hostOption = false, bool mmuLogger = false);

    [[noreturn]] void Idle() override;
    [[noreturn]] void Shutdown() override;
    void Suspend() override;
    std::uint32_t RestartCounter() const override { return 0; }

    static std::size_t HeapUsed();

  private:
    CPlatformEnvironment(std::size_t bootArguments, bool pageWiring, bool mmuLogger);
    static void InitPlatform();
    void Start(bool hostOption);
    void OSInit();
    void TargetInit(bool hostOption);
    void HostInit(std::span<std::byte> memory);
    void ExtraHeapAdd();
    void LocalInfo(PellumPrinter print) const override;

    bool hostMode_ = false; ///< there is no host: the firmware plays both sides of its channels
    korvo::Grant grant_;
};
