#pragma once
// Channels of a firmware without a host: two managers share the rings, one for each side, and wake
// each other.

#include "pellum/link/channel_table.h"

class CFakeChannel final : public CChannelManager {
  public:
    CFakeChannel(const char* name, CObject* parent, int priority,
                 const pellum::ChannelGroup& group);
    /// Sets the rings up, with the other side behind their doorbell.
    void Activate(CFakeChannel* peer);

  private:
    void SignalManage() override {}

    const pellum::ChannelGroup group_;
    const int priority_;
};

/// Builds both sides of all channels of the board, over a table in memory of its own.
void FakeChannelCreate(CObject* parent, int hostPriority, int targetPriority);

// By name. An unknown one has no manager, and index -1.
CChannelManager* FakeChannelManagerTargetGet(const char* name);
CChannelManager* FakeChannelManagerHostGet(const char* name);
std::size_t FakeChannelIndexTargetGet(const char* name);
std::size_t FakeChannelIndexHostGet(const char* name);
