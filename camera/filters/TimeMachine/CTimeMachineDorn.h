#pragma once
// The time machine that the image flow builds. It knows which cameras work together, but doesn't
// pair their frames: each goes on by itself.

#include "camera/filters/TimeMachine/CTimeMachine.h"

class CTimeMachineDorn final : public CTimeMachine {
  public:
    CTimeMachineDorn(const char* name, CObject* parent, int priority, std::size_t depthMax,
                     std::size_t /*syncDepth*/)
        : CTimeMachine(name, parent, priority, depthMax) {}

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    void ParamReset(std::size_t channel) override;

  private:
    void CmdPairingWrite(const Head& head, u32 id, u32 value);
    void CmdPairingRead(const Head& head, u32 id, u32& value);
    void CmdMSControlEnable(const Head& head, u32 channelMask);
    void CmdSuspendAll(const Head& head, u16 on);
    void CmdRelease(const Head& head);
    void CmdEnqueueFrameEnable(const Head& head, bool enable, bool all);
    bool InSyncGroup(std::size_t channel) const { return syncGroup_ >> channel & 1; }

    bool bMSSyncEnable = false;
    u32 syncGroup_ = 0; ///< a bit for each channel
};
