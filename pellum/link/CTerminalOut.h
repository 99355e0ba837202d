#pragma once
// The reading end of the channel "TERMINAL" in a firmware without a host: prints every line.

#include "pellum/link/CChannelManager.h"

class CTerminalOut final : public CObject {
  public:
    using Print = void (*)(const char* text);

    CTerminalOut(const char* name, CObject* parent, int priority, Print print,
                 CChannelManager* chMan, std::size_t index);
    ~CTerminalOut() override;

  private:
    void Output();

    CChannelManager* const chMan_;
    ServiceTask task_;
    sIOPChannel* ch_;
    const Print print_;
};
