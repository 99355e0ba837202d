#pragma once
// The magnetometer with a FIFO. At the watermark its pin sets off a script that reads the packets.

#include "alwayson/OSPRY/compass/AlpsCompass.h"

class HSCDTD602A final : public AlpsCompass {
  public:
    HSCDTD602A();

    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult setUp(RunLoop* loop) override;
    OSPRYResult setEnabled(bool on) override;
    OSPRYResult requestPeriodAndLatency(std::uint32_t period, std::uint32_t latency) override;
    std::span<const std::uint8_t> getRegisterDumpList() const override;

  private:
    using Packet = hscdt_registers::d602::Packet;
    static constexpr std::uint32_t most_packets = 48;
    enum Counter { mismatched, invalid, jumps, largest_jump, bad_reserved, spikes, counter_count };

    OSPRYResult setMode(std::uint32_t mode);
    OSPRYResult flushFifo();
    void armScript();
    void drainFifo();
    bool isUsable(const Packet& packet);
    bool isSpike(const Packet& packet);

    std::uint8_t revision_ = 0, mode_ = 0, rate_code_ = 0;
    std::uint32_t watermark_ = 4;
    std::optional<Field> previous_; ///< nothing after a restart or a spike
    std::uint64_t counters_[counter_count] = {};
    kor_lasting_report reports_[counter_count];
};
