#pragma once
// A script controller with its bus. A channel runs its command words when it is kicked, while its
// pin is active, and when its period is over; one run is on the bus at a time, for as long as its
// bits take.

#include "alwayson/board.h"
#include "alwayson/kernel/scm_registers.h"
#include "chip/coprocessor.h"
#include "chip/devices/hub/buses.h"

namespace chip::hub {

class ScriptController final : public Device, private Alarm {
  public:
    struct Lines {
        Line &error, &done, &threshold;
    };
    ScriptController(Coprocessor& coprocessor, const zeph::board::ScriptBlock& block,
                     const Lines& lines);

    SmbusWire& i2c() { return wire_; }
    /// Null: nobody drives the data line, and it reads as ones.
    void connect(std::uint32_t channel, SpiTarget* chip) { inputs_.at(channel).chip = chip; }
    Line& trigger(std::uint32_t channel) { return inputs_.at(channel); }
    /// Without power the block forgets everything, and must not be touched.
    void set_power(bool on);

    /// A chip holds the bus: the run that begins next waits until it lets go, or the block is
    /// halted.
    void stall(bool stalls);
    /// For tests: the run behind so many ends too late for whoever waits for it.
    std::size_t runs_in_time = ~std::size_t{0};
    /// That have ended well, so far.
    std::size_t runs() const { return runs_; }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    struct Input final : Line {
        void set(bool to) override;
        ScriptController* owner = nullptr;
        SpiTarget* chip = nullptr;
        bool level = false;
    };
    struct Channel {
        std::array<std::uint32_t, scm_registers::channel_size / 4> registers{};
        bool kicked = false, overflow = false, full = false;
        std::uint32_t write_index = 0, read_index = 0; ///< words
        std::uint64_t due = Clock::never;

        std::uint32_t& operator[](std::uint32_t offset) { return registers[offset / 4]; }
        std::uint64_t address(std::uint32_t offset) {
            return (*this)[offset] | std::uint64_t{(*this)[offset + 4]} << 32;
        }
        std::uint32_t stride();
        std::uint32_t entries();
    };
    struct Run {
        std::uint32_t channel;
        std::uint64_t began, ends = Clock::never;
        std::optional<std::vector<std::uint32_t>> words{}; ///< nothing: refused
    };

    void check(std::uint64_t offset, unsigned bytes) const;
    std::uint32_t read_channel(std::uint32_t number, std::uint32_t offset);
    void write_channel(Channel& channel, std::uint32_t offset, std::uint32_t value);
    std::uint32_t status(bool withThreshold);
    std::span<std::byte> words_at(std::uint64_t address, std::size_t count);
    bool wants_to_run(std::uint32_t number);
    void begin(std::uint32_t number);
    void carry_out();
    void finish();
    void update();
    void ring() override;

    Coprocessor& coprocessor_;
    const zeph::board::ScriptBlock block_;
    const Lines lines_;
    SmbusWire wire_;
    std::array<Input, zeph::board::script_channels> inputs_;

    bool powered_ = false, stalls_ = false;
    std::array<std::uint32_t, scm_registers::block_size / 4> registers_{};
    std::array<Channel, zeph::board::script_channels> channels_{};
    std::optional<Run> run_;
    std::size_t runs_ = 0;
};

} // namespace chip::hub
