#pragma once
// The depth camera's histograms: each frame gets a buffer for one, as long as the last has come
// back. The filter writes nothing into it. No board of this generation has the channel for it.

#include "camera/bases/CAFilterBase.h"

class CDepthHistProc final : public CAFilterBase {
  public:
    CDepthHistProc(const char* name, CObject* parent, int priority);

    // --- for other tasks; with `now` at once, otherwise with the next trigger ---
    int EnableSet(bool on, bool now) { return enableSet.send(*this, {now}, on); }
    int EnableGet(bool* on) { return enableGet.send(*this, {true}, on); }
    int TaskPrioritySet(std::uint32_t priority, bool now) {
        return taskPrioritySet.send(*this, {now}, priority);
    }

    void Initialization() { enabled = false; }

    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    using CObject::Info;
    int Info() const override;

  private:
    using Head = camera::NowHead;
    static constexpr camera::NowCommand<bool> enableSet{6};
    static constexpr camera::NowCommand<camera::Answer<bool>> enableGet{7};
    static constexpr camera::NowCommand<std::uint32_t> taskPrioritySet{8};

    void CmdReset(const Head&) {}
    void CmdUpdateSuspend(const Head&) { bUpdateSuspended_ = true; }
    void CmdUpdateResume(const Head&) { bUpdateSuspended_ = false; }
    void CmdPropertyWrite(const Head&, std::uint32_t, std::uint32_t) {}
    void CmdPropertyRead(const Head&, std::uint32_t, std::uint32_t&) {}
    void CmdEnableSet(const Head&, bool on) { enabled = on; }
    void CmdEnableGet(const Head&, bool& on) { on = enabled; }
    void CmdTaskPrioritySet(const Head&, std::uint32_t priority);

    void ProcessDepthHistProc();

    bool enabled = false;
};
