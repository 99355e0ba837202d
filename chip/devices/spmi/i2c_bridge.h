#pragma once
// Hollin, the chip on the SPMI bus that provides four more I2C buses. Each has an interface block
// (SIB) with a command FIFO and a read FIFO of low priority, and the same of high priority.

#include "chip/devices/i2c/smbus_wire.h"
#include "chip/devices/spmi/spmi.h"

#include <optional>

namespace chip {

struct BridgeRevision {
    std::uint8_t number;   ///< in register 0; that place is a placeholder
    unsigned id_bits;      ///< at the top of a command's header
    unsigned count_offset; ///< by which a command's count is too small
};

class I2cBridge final : public SpmiSlave {
  public:
    static constexpr unsigned slave_id = 9;
    static constexpr BridgeRevision first = {0x81, 4, 0}, b0 = {0xc9, 6, 1};

    I2cBridge(Clock& clock, Spmi& spmi, const BridgeRevision& revision);
    ~I2cBridge() override { spmi_.connect(slave_id, nullptr); }

    void read(std::uint16_t address, std::span<std::uint8_t> bytes) override;
    void write(std::uint16_t address, std::span<const std::uint8_t> bytes) override;

    class Block final : public SmbusWire, private Alarm {
      public:
        Block(I2cBridge& bridge, unsigned number) : bridge_(bridge), number_(number) {}
        ~Block() override { bridge_.clock_.set_alarm(*this, Clock::never); }

        // --- what can go wrong ---
        /// Bits of the two error registers.
        void report_error(std::uint8_t first_bits, std::uint8_t second_bits);
        /// The next transfer to start ends so much later.
        void delay_next_end(std::uint64_t ticks) { delay_ = ticks; }
        /// The next commands that ask for an interrupt get none.
        void lose_interrupts(unsigned count) { lost_interrupts_ = count; }

      private:
        friend I2cBridge;
        struct Lane {
            std::deque<std::uint8_t> commands, received;
        };
        /// At the head of a FIFO. A write and the read that follows it under the same ID are one.
        struct Command {
            unsigned priority, id;
            bool notifies;
            std::size_t size;
            Transfer transfer;
        };

        std::uint8_t& at(unsigned offset);
        std::uint8_t load(unsigned offset);
        void store(unsigned offset, std::uint8_t value);
        std::optional<Command> parse(unsigned priority, std::size_t from = 0) const;
        void control_fifos(std::uint8_t order);
        void flush(unsigned priority);
        void retire(const Command& command);
        void update();
        void ring() override;

        I2cBridge& bridge_;
        const unsigned number_;
        std::array<Lane, 2> lanes_; ///< low priority, high priority
        std::optional<Command> current_;
        bool refused_ = false; ///< the current command waits to be skipped
        std::uint64_t delay_ = 0;
        unsigned lost_interrupts_ = 0;
    };
    Block& bus(unsigned number) { return blocks_.at(number); }

  private:
    Block* block_at(std::uint16_t address);

    Clock& clock_;
    Spmi& spmi_;
    const BridgeRevision revision_;
    std::array<Block, 4> blocks_ = {{{*this, 0}, {*this, 1}, {*this, 2}, {*this, 3}}};
};

} // namespace chip
