#pragma once
// One of the ISP's two register DMA engines. It works through its commands one at a time, and reads
// a command's list and data only when that command's time is over: memory that is reused too early
// shows.

#include "chip/coprocessor.h"
#include "chip/devices/isp/bank.h"

#include <deque>

namespace chip::isp {

class RegisterDma final : public Device, private Alarm {
  public:
    static constexpr std::uint64_t bases[] = {0x22BA84000, 0x22BA86000};
    static constexpr std::uint64_t size = 0x100;

    RegisterDma(Coprocessor& coprocessor, std::span<Bank> banks, Line& interrupt);
    ~RegisterDma() override { coprocessor_.set_alarm(*this, Clock::never); }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// What the loss of power does.
    void reset();

    /// Commands that it takes at a time; one more is refused.
    std::uint32_t slots = 16;
    /// Counter ticks that every command takes besides the time for its words.
    std::uint64_t latency = 2;

    std::size_t commands() const { return done_; }
    std::size_t most_queued() const { return most_queued_; }

  private:
    struct Command {
        std::uint32_t word;
        std::uint64_t source, destination;
    };
    struct Transfer;

    std::uint32_t& at(std::uint64_t offset) { return registers_[offset / 4]; }
    void queue(std::uint32_t word);
    void begin();
    void ring() override;
    void update_line();

    template <typename Visitor>
    void for_each_transfer(const Command& command, Visitor visit);
    void execute(const Transfer& transfer);
    std::span<std::byte> reach(std::uint64_t address, std::uint64_t bytes);
    std::uint32_t word_at(std::uint64_t address);
    Bank& bank_of(std::uint32_t space);

    Coprocessor& coprocessor_;
    const std::span<Bank> banks_;
    Line& interrupt_;
    std::array<std::uint32_t, size / 4> registers_ = {};
    std::deque<Command> queue_;
    std::uint32_t announced_ = 0; ///< completions that asked for an interrupt
    std::size_t done_ = 0, most_queued_ = 0;
};

} // namespace chip::isp
