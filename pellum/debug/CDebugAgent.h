#pragma once
// Lets the host look into the running firmware: serves the requests of wire.h, one after the other,
// in a task of its own. No request stops the firmware.

#include "pellum/debug/Request.h"
#include "pellum/link/CChannelManager.h"

class CDebugAgent : public CObject {
  public:
    /// Serves the commands for what only some platforms have: the heap and the counters.
    using PlatformCommands = pellum::debug::Status (*)(const pellum::debug::Request& request);

    /// Without the platform's help those commands are done and do nothing.
    CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager* chMan,
                std::size_t index, PlatformCommands platform = nullptr);
    ~CDebugAgent() override;

    /// Appends to the report in the request that is being served, as far as there is room.
    [[gnu::format(printf, 1, 2)]] static int Print(const char* format, ...);
    static void PrintInto(std::span<char> room);

  protected:
    /// For commands that the agent doesn't know, in the host's memory. Answers the status.
    virtual int CustomCmdProcess(sCDebugAgentCmdHdr* request, unsigned size, unsigned* argument);

  private:
    void Task();
    bool Serve(std::uint64_t address, std::uint32_t size, std::uint32_t* argument);
    pellum::debug::Status Run(std::span<std::byte> bytes, std::uint32_t* argument);

    static char* debugBuffer;
    static std::uint32_t debugBufferAvailable;
    static std::uint32_t debugBufferFilled;

    CChannelManager* const chMan_;
    const PlatformCommands platform_;
    ServiceTask task_;
    sIOPChannel* ch_ = nullptr;
};
