#pragma once
// The driver of a script controller's block. Channels are numbers below the block's count, and are
// configured before any other use. Handlers run in interrupt context.

#include "alwayson/board.h"
#include "alwayson/kernel/device.h"
#include "alwayson/kernel/scm_registers.h"
#include "kernel/sync/lock.h"

#include <array>
#include <span>

/// Operations besides the common ones.
enum : std::uint32_t {
    KOR_SCM_RECOVER = 3,      ///< argument: whether the block is reset, too
    KOR_SCM_CONFIGURE = 20,   ///< argument: the channel; `out`: its kor_spi_configuration, on SPI
    KOR_SCM_WATCH_POWER = 21, ///< argument: the interrupt that tells of a loss of power
    KOR_SCM_BLOCK_DUMP_SIZE = 23, ///< both store 32 bits
    KOR_SCM_CHANNEL_DUMP_SIZE = 24,
};

struct kor_spi_configuration {
    std::uint32_t clock = 4'000'000; ///< hertz
    std::uint32_t phase = 0, polarity = 0;
    std::uint32_t word_bits = 32;
    std::uint32_t mode = 0;         ///< 0 to 2
    std::uint32_t select_width = 1; ///< in mode 1: 1, 4 or 8
    bool most_significant_first = false;
    bool select_high = false;
    std::uint32_t clock_source = 0;
};

/// What went wrong, for the block's owner.
struct kor_scm_fault {
    enum Kind : std::uint32_t { writing = 1, reading, power_lost, power_lost_in_run };

    std::uint32_t channel; ///< the count of channels when none is to blame
    Kind kind;
    kor_status status;
    std::uint64_t details;
};

class dev_scm : public kor_hub_device<dev_scm> {
  public:
    enum class Event : std::uint32_t { done, error, threshold };
    struct Handler {
        void (*function)(void* argument) = nullptr;
        void* argument = nullptr;
    };

    constexpr explicit dev_scm(const zeph::board::ScriptBlock& block)
        : kor_hub_device(block.address, zeph::board::window_size), block_(block) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);
    /// The last release takes the block's power.
    kor_status release(std::uint32_t channel);

    kor_status load_commands(std::uint32_t channel, std::uint64_t physical, std::uint32_t words);
    kor_status set_ring(std::uint32_t channel, std::uint64_t physical, std::uint32_t words,
                        std::uint32_t data_words, std::uint32_t entries);
    /// In ticks of the block's clock, less one.
    kor_status set_period(std::uint32_t channel, bool on, std::uint32_t count,
                          bool at_once = false);
    /// Disabling waits for the end of a run.
    kor_status enable(std::uint32_t channel, bool on);
    /// Disables the channel without waiting.
    void abandon(std::uint32_t channel) {
        set_bits(channel, scm_registers::control, scm_registers::enable, 0);
    }
    bool is_idle(std::uint32_t channel) const {
        return get(channel, scm_registers::control) & scm_registers::idle;
    }
    /// The whole block.
    bool is_idle() const { return read(scm_registers::block_control) & scm_registers::block_idle; }
    kor_status set_trigger(std::uint32_t channel, bool on_pin, bool while_high);
    kor_status set_threshold(std::uint32_t channel, std::uint32_t entries);
    kor_status kick(std::uint32_t channel);
    /// Empties the ring; all else stays.
    kor_status restart(std::uint32_t channel);

    std::uint32_t new_entries(std::uint32_t channel) const;
    /// Where the oldest entry lies in the ring, in words.
    std::uint32_t read_index(std::uint32_t channel) const { return channels_[channel].read_index; }
    void consume(std::uint32_t channel, std::uint32_t entries);

    kor_status set_handler(std::uint32_t channel, Event event, const Handler& handler);
    /// An interrupt comes once, until it is acknowledged.
    kor_status acknowledge(std::uint32_t channel, Event event);
    kor_status disable_interrupts(std::uint32_t channel);
    std::uint64_t error_status() const;

    /// Hears of every fault first. Unless it answers true the firmware stops.
    bool (*on_fault)(void* owner, const kor_scm_fault& fault) = nullptr;
    void* owner = nullptr;
    std::uint32_t wait_limit = 10'000; ///< microseconds

  private:
    struct Channel {
        bool in_use = false;
        std::uint32_t losses = 0; ///< of power, in the middle of a run
        std::uint64_t ring = 0;
        std::uint32_t stride = 0, ring_words = 0, read_index = 0; ///< in words
        std::array<Handler, 3> handlers{};
        /// The settings as they were written, for a block that has lost them.
        std::array<std::uint32_t, scm_registers::ring_entries / 4 + 1> settings{};

        void call(Event event) const;
    };

    bool is_in_use(std::uint32_t channel) const {
        return channel < channels_.size() && channels_[channel].in_use;
    }
    std::uint32_t get(std::uint32_t channel, std::uint32_t offset) const;
    std::uint64_t get_wide(std::uint32_t channel, std::uint32_t offset) const;
    void put(std::uint32_t channel, std::uint32_t offset, std::uint32_t value);
    void put_wide(std::uint32_t channel, std::uint32_t offset, std::uint64_t value);
    void set_bits(std::uint32_t channel, std::uint32_t offset, std::uint32_t field,
                  std::uint32_t value);
    void pulse(std::uint32_t channel, std::uint32_t offset, std::uint32_t bits);
    void wait_for(std::uint32_t channel, std::uint32_t offset, std::uint32_t bits,
                  std::uint32_t value) const;

    kor_status start();
    kor_status configure(std::uint64_t channel, const kor_spi_configuration* spi);
    kor_status set_suspended(bool suspended);
    void set_power(bool on);
    void restart_ring(std::uint32_t channel);

    void attach_interrupts();
    void serve_channels(std::uint32_t status_register, Event event);
    void serve_error();
    void serve_power_loss();
    std::uint32_t failing_channel() const;
    void report(const kor_scm_fault& fault, std::uint64_t status);
    void reset_block();
    kor_status recover(bool with_reset);
    std::size_t dump(std::span<std::byte> out) const;

    const zeph::board::ScriptBlock block_;
    kor_lock lock_{}; ///< for power, and for which channels are in use
    bool suspended_ = false;
    std::uint32_t users_ = 0;
    std::uint32_t configuration_ = 0; ///< the block's, as the start found it
    std::array<Channel, zeph::board::script_channels> channels_{};
};
