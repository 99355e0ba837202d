#pragma once
// The magnetometer without a FIFO. A periodic script reads its latest sample.

#include "alwayson/OSPRY/compass/AlpsCompass.h"

class HSCDTD601A final : public AlpsCompass {
  public:
    HSCDTD601A();

    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult setUp(RunLoop* loop) override;
    OSPRYResult setEnabled(bool on) override;
    OSPRYResult requestPeriodAndLatency(std::uint32_t period, std::uint32_t latency) override;
    std::span<const std::uint8_t> getRegisterDumpList() const override;

  private:
    OSPRYResult setMode(std::uint32_t mode);
    void takeResults();

    std::uint8_t mode_ = 0;
    std::uint32_t script_period_ = 0; ///< 0: it is stopped
};
