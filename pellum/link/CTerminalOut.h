#pragma once
// The reading end of the channel "TERMINAL" in a firmware without a host: prints every line.

#include "pellum/link/CChannelManager.h"

class CTerminalOut : public CObject {
  public:
    /// On the console, or `toLogger`: for lines of another processor, which may lie in `cached`
    /// memory.
    CTerminalOut(const char* name, CObject* parent, int priority, bool toLogger, bool cached,
                 CChannelManager* chMan, std::size_t index);
    ~CTerminalOut() override;

    /// The platform's. Until it has one the lines for it are lost.
    static void (*console)(const char* text);

  protected:
    virtual void Print(const char* text);

  private:
    void Output();
    void Take(const char* text, std::uint32_t length, std::uint32_t kind);

    CChannelManager* const chMan_;
    ServiceTask task_;
    sIOPChannel* ch_ = nullptr;
    const bool toLogger_;
    const bool cached_;
};
