#pragma once
// The four microphones and the PDM controller, whose decimators fill a channel of the shim. It
// works lazily: frames are made up to the present whenever somebody looks or something changes.

#include "chip/devices/hub/decimator.h"
#include "chip/devices/hub/shim.h"
#include "chip/surroundings/sound.h"

namespace chip::hub {

class PdmController final : Alarm {
  public:
    enum class Detail { bits, samples };
#ifdef FW_IMAGE
    static constexpr Detail usual_detail = Detail::samples;
#else
    static constexpr Detail usual_detail = Detail::bits;
#endif
    /// For so many seconds after its clock has started, a microphone's output is far off.
    static constexpr double thump_time = 0.02;

    PdmController(Coprocessor& coprocessor, const Sound& sound, AudioClocks& clocks,
                  PowerManager& power, Shim::Channel& channel, Detail detail);

    bool is_running() const { return bit_time_ != 0; }
    /// Hears every frame that has found room in the FIFO.
    std::function<void(std::span<const std::uint8_t> frame)> listener = [](auto) {};

  private:
    void ring() override;
    void set_power(bool on);
    void update();
    void catch_up();
    void make_frame();
    double air(double time, unsigned microphone) const;

    Clock& clock_;
    const Sound& sound_;
    const AudioClocks& clocks_;
    Shim::Channel& channel_;
    const Detail detail_;
    WordRegisters registers_;
    std::array<Decimator, audio_registers::decimators> decimators_;

    bool has_power_ = false;
    // As they were at the last change.
    std::uint32_t active_ = 0, ratio_ = 0, sample_size_ = 0;
    double bit_time_ = 0; ///< 0: it doesn't run
    double clock_started_ = 0, next_frame_ = 0;
};

} // namespace chip::hub
