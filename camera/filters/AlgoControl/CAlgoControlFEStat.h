#pragma once
// A channel's statistics, wherever they are gathered: by its statistics filter while the sensor
// delivers, or by the ISP engine from memory. Has no task: it passes on what it is told.

#include "camera/filters/AlgoControl/CAlgoControlCommands.h"

class CAlgoControlFEStat final : public CFEStat {
  public:
    CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                       std::size_t channel);

    /// Any of the three may be null.
    void InitHandle(CAlgoControlCommands* primary, CAlgoControlCommands* secondary, CFEStat* filter,
                    std::uint32_t channel, std::uint32_t pipe);

    /// Settings reach all, algorithm control first. The filter answers questions, if there is one.
    int Cmd(sCIOObjectCmd* cmd, int timeout) override;

  private:
    CAlgoControlCommands* primary_ = nullptr;
    CAlgoControlCommands* secondary_ = nullptr;
    CFEStat* filter_ = nullptr;
    std::uint32_t channel_ = 0;
    std::uint8_t pipe_ = 0;
};
