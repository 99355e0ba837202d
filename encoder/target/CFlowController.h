#pragma once

#include "encoder/control/CFlowControllerBase.h"

/// The flow controller with this image's codecs and this board's clocks.
class CFlowController final : public CFlowControllerBase {
  public:
    CFlowController(const char* name, CObject* parent, int priority);

  private:
    CMIRELControllerBase* ControllerCreate(const char* name, int priority,
                                           std::uint32_t codec) override;
    void SetPipeClockGating(std::uint32_t regAddr, bool gate) override;

    static Channel Named(const char* name);

    bool bClockGatingEnable = false; ///< for bringing a board up: no command sets it
    bool bClockGated = false;
};
