#pragma once
// A serial port. As a console it has no pace: what is written is out at once, and what is typed
// waits until it is read. Connected to a far end, each character takes its time on the line.

#include "chip/device.h"

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace chip {

class Uart final : public Device, private Alarm {
  public:
    struct Lines {
        Line* receive = nullptr;
        Line* transmit = nullptr;
        Line* error = nullptr;
        Line* any = nullptr; ///< for a port with one interrupt
    };
    /// What a character can arrive with.
    enum Error : std::uint32_t { none = 0, overrun = 1, parity = 2, framing = 4, line_break = 8 };
    /// The channels that the port uses in its DMA modes.
    struct Dma {
        std::function<std::optional<std::uint8_t>()> take;
        std::function<bool(std::uint8_t)> push; ///< false: there is no room
        std::function<void()> end_burst;        ///< the line has gone quiet
    };
    Uart() = default;
    explicit Uart(const Lines& lines) : lines_(lines) {}

    static constexpr std::uint64_t size = 0x40; ///< of its registers

    /// Somebody types. Whoever types waits while the port has no room.
    void type(std::string_view text);
    /// What the firmware has written so far.
    const std::string& output() const { return output_; }

    // --- with a pace; the port's clock is the counter's ---
    /// The far end hears each character once that is out.
    void connect(Clock& clock, std::function<void(std::uint8_t)> far_end);
    void connect(Dma dma) { dma_ = std::move(dma); }
    /// The far end sends, after what it has sent before. A receiver that is off loses it.
    void send(std::uint8_t character, Error error = none);
    /// The transmit channel has something new.
    void start_transmitting();
    /// In ticks, at the baud rate that is set.
    std::uint64_t character_time() const;

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    std::uint32_t& setting(std::uint64_t offset) { return settings_[offset / 4]; }
    void transmit(char character);
    char receive();
    std::uint32_t received() const;
    void raise(std::uint32_t flag, std::uint32_t enable);
    void report();
    std::uint32_t fifo_levels() const;
    std::uint32_t transmitter_state() const;

    void ring() override;
    void schedule();
    void shift_out_next(std::uint64_t time);
    void character_arrived();
    void line_went_quiet();
    void note(Error error);

    Lines lines_;
    std::uint32_t settings_[size / 4] = {};
    std::uint32_t flags_ = 0;
    std::deque<char> input_;
    std::string output_;

    struct Character {
        std::uint8_t value;
        Error error;
    };
    Clock* clock_ = nullptr; ///< null: no pace
    std::function<void(std::uint8_t)> far_end_;
    std::optional<Dma> dma_;
    std::deque<std::uint8_t> transmit_fifo_;
    std::deque<Character> on_their_way_;
    std::uint8_t shifted_ = 0; ///< the character that is going out
    std::uint64_t out_at_ = Clock::never, in_at_ = Clock::never, quiet_at_ = Clock::never;
};

} // namespace chip
