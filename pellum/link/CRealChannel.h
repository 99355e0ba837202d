#pragma once
// Channels with the real host: its doorbell is an interrupt, and ours a bit of the doorbell
// registers. With a cadence the host hears of several messages at once.

#include "pellum/link/CChannelManager.h"

class CRealChannel final : public CChannelManager {
  public:
    CRealChannel(const char* name, CObject* parent, int priority, bool hostView, unsigned doorbell,
                 std::span<const chDescriptor> channels);
    ~CRealChannel() override;

  private:
    static void DoorBellRingThrottled(void* channel);
    void DoorBellCoalesce() override;
    void SignalManage() override;

    std::uint32_t pending_ = 0; ///< messages of which the host hasn't heard
    const unsigned doorbell_;
};
