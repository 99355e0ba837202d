#pragma once
// This generation's SPMI controller. It serves several masters; the ISP is master 0. The host says
// where its two blocks of registers lie.

#include "camera/drivers/SPMI/CSpmiController.h"

class CSpmiControllerFiske final : public CSpmiController {
  public:
    CSpmiControllerFiske(const char* name, CObject* parent, void* configurationBase,
                         void* controllerBase, unsigned int line, unsigned int taskPriority);
    ~CSpmiControllerFiske() override { Halt(); }

    /// Drops all requests, and forgets who has registered for interrupts.
    int Reset() override;
    int Suspend() override;

    int ConfigAndBaseAddressSet(void* configurationBase, void* controllerBase) override;
    int PollWait(int maxTries) override;
    /// Without `single` it is the group of lines, which stays on while anybody wants it.
    void ExternalInterruptEnable(std::uint8_t line, bool single) override;
    void ExternalInterruptDisable(std::uint8_t line, bool single) override;
    void SetClockPause(std::uint8_t index, std::uint8_t value) override;
    void ShowQueueStatus() override;

  private:
    std::uint32_t IRQGetVector() override;
    void IRQEnableVector(std::uint32_t vector, bool enable) override;
    void IRQClearVector(std::uint32_t vector) override;
    int RequestEnqueue(const CSpmiRequest& request) override;
    bool ResponseWaiting() override;
    int ResponseDequeue(CSpmiResponse& response) override;
    int FaultDequeue(CSpmiFault& fault) override;
    void QueuesClear() override;
    void DrainFaultQueue();

    // Access to the controller's block; skipped while it isn't mapped.
    void RegWrite(std::size_t offset, std::uint32_t value) const;
    std::uint32_t RegRead(std::size_t offset) const;
    void RegSet(std::size_t offset, std::uint32_t bits, bool on) const;
    bool IsMapped(const char* operation, std::size_t offset, std::uint32_t value) const;

    std::uint8_t groupUsers_ = 0;
};
