#pragma once
// The mailbox between a coprocessor and its host: eight entries of 128 bits each way. Both sides
// see the same registers; the host fills the inbox and empties the outbox.

#include "chip/device.h"

#include <array>

namespace chip {

class Mailbox final : public Device {
  public:
    /// Where each direction reports to the coprocessor. Data and room are levels with masks here,
    /// the errors stay until the control register is written.
    struct Events {
        Line& data;
        Line& room;
        Line& overflow;
        Line& underflow;
    };
    Mailbox(const Events& inbox, const Events& outbox);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    Word128 read128(std::uint64_t offset) override;
    void write128(std::uint64_t offset, Word128 value) override;
    /// As after power was lost.
    void reset();

  private:
    static constexpr std::size_t capacity = 8;

    struct Queue {
        Events events;
        std::uint32_t room_bit; ///< in the mask registers
        std::uint32_t data_bit;
        std::array<Word128, capacity> entries{};
        std::size_t first = 0;
        std::size_t count = 0;
        std::uint32_t control = 0; ///< what was written, and errors

        std::uint32_t status() const;
        void put(Word128 entry);
        Word128 take();
        void report(std::uint32_t masks) const;
    };
    void report() const;

    Queue inbox_;
    Queue outbox_;
    std::uint32_t masks_;
};

/// The host's side of the interrupts: which of the mailbox's events reach it.
class MailboxHostWindow final : public Device {
  public:
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    void reset() { *this = {}; }

  private:
    std::uint32_t masks_ = ~0u;
    std::uint32_t enable_ = 0;
};

} // namespace chip
