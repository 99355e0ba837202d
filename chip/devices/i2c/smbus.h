#pragma once
// One of the camera's I2C masters with its bus. Firmware puts whole transfers into a FIFO; each
// takes the time of its bits, and ends with an interrupt. A transfer doesn't end before firmware
// has acknowledged the end of the one before, so firmware can count them.

#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"

#include <deque>

namespace chip {

class Smbus final : public Device, public SmbusWire, private Alarm {
  public:
    static constexpr std::uint64_t size = 0x40;

    Smbus(Clock& clock, Line& interrupt) : clock_(clock), interrupt_(interrupt) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    // --- what can go wrong ---
    /// Transfers wait while somebody holds a line low.
    void hold_low(bool scl, bool sda = false);
    /// Every transfer on a jammed bus fails. The general call's reset ends a jam that is `passing`.
    enum class Jam { none, passing, lasting };
    void jam(Jam jam) { jam_ = jam; }
    /// The next read leaves so many bytes too few in the FIFO.
    void shorten_next_read(std::size_t missing) { missing_ = missing; }
    /// The next transfer to start, and with it its interrupt, ends so much later.
    void delay_next_end(std::uint64_t ticks) { delay_ = ticks; }
    /// The next transfers take place, but their ends aren't announced.
    void lose_interrupts(unsigned count) { lost_interrupts_ = count; }

  private:
    void ring() override;
    void flush_fifos();
    Transfer take_transfer();
    void finish(Transfer& transfer);
    void start_next();
    void update();

    Clock& clock_;
    Line& interrupt_;
    std::array<std::uint32_t, size / 4> settings_ = {}; ///< what only reads back
    std::deque<std::uint16_t> to_send_;
    std::deque<std::uint8_t> received_;
    std::uint32_t events_ = 0;
    enum class State { idle, sending, sent } state_ = State::idle;

    std::uint32_t low_lines_ = 0;
    Jam jam_ = Jam::none;
    std::size_t missing_ = 0;
    std::uint64_t delay_ = 0;
    unsigned lost_interrupts_ = 0;
};

} // namespace chip
