#pragma once
// The audio DSP as the hub sees it: memory and registers that last only while it has power, and the
// DMA FIFO behind it. It runs no code. Once it has been started and routed, it passes the
// microphones on to the FIFO at 48 kHz.

#include "chip/devices/hub/audio_clocks.h"
#include "chip/surroundings/sound.h"

#include <array>

namespace chip::hub {

class AudioDsp final : public Device {
  public:
    static constexpr std::uint32_t version = 0x0976; ///< a placeholder
    static constexpr std::size_t fifo_size = 64;     ///< samples

    AudioDsp(Coprocessor& coprocessor, const Sound& sound, const AudioClocks& clocks,
             PowerManager& power, Line& fifo_interrupt);

    bool has_power() const { return has_power_; }
    std::uint32_t word(std::uint64_t offset) const;
    bool is_streaming() const;
    /// The samples in the FIFO, the channels of a frame one after another.
    const std::deque<std::int32_t>& fifo() { return fill(), fifo_; }
    /// Sets bits in the first FIFO's interrupt status. What they mean isn't modelled.
    void raise_fifo_events(std::uint32_t bits);
    /// Hears every write that reaches the window.
    std::function<void(std::uint32_t offset, std::uint32_t value)> listener = [](auto, auto) {};

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    static constexpr std::uint32_t page_size = 0x1000;

    void set_power(bool on);
    void fill();
    void report();
    std::uint32_t read_fifo(std::uint64_t offset);

    Clock& clock_;
    const Sound& sound_;
    const AudioClocks& clocks_;
    Line& fifo_interrupt_;
    std::uint32_t fifo_events_ = 0;
    bool has_power_ = false, shim_has_power_ = false;
    std::map<std::uint64_t, std::array<std::uint32_t, page_size / 4>> pages_;
    WordRegisters wrapper_, dma_, serial_ports_, serial_port_;
    std::deque<std::int32_t> fifo_;
    double next_frame_ = 0;
};

} // namespace chip::hub
