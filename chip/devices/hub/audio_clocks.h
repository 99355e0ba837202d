#pragma once
// The always-on clock generator and the audio configuration block: what of their clocks reaches the
// microphones, the PDM controller and the DSP. Every change is done at once.

#include "alwayson/audio/registers.h"
#include "chip/devices/hub/pins.h"
#include "chip/devices/hub/power.h"

#include <deque>

namespace chip::hub {

/// Words that read back what was written, and as 0 before that.
class WordRegisters final : public Device {
  public:
    std::uint32_t operator[](std::uint64_t offset) const {
        const auto word = words_.find(offset);
        return word == words_.end() ? 0 : word->second;
    }
    void clear() { words_.clear(); }

    std::uint64_t read(std::uint64_t offset, unsigned) override { return reader(offset); }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        words_[offset] = static_cast<std::uint32_t>(value);
        written(offset);
    }

    /// For the block that they belong to.
    std::function<std::uint32_t(std::uint64_t offset)> reader = [this](std::uint64_t offset) {
        return (*this)[offset];
    };
    std::function<void(std::uint64_t offset)> written = [](std::uint64_t) {};

  private:
    std::map<std::uint64_t, std::uint32_t> words_;
};

class AudioClocks {
  public:
    AudioClocks(Coprocessor& coprocessor, PowerManager& power, const std::deque<Pins>& pins);

    /// The clock at the microphones; 0 when there is none, or they lack their pins.
    double microphone_hertz() const { return microphone_hertz_; }
    /// In seconds: when it last started.
    double microphones_started() const { return started_; }
    bool microphones_use_pll() const;
    bool feeds_controller() const;
    bool feeds_dsp() const;

    /// Called when any of these may have changed.
    std::function<void()> changed = [] {};

    WordRegisters generator, configuration;

  private:
    void update();
    std::uint32_t selected_divider() const;
    double find_hertz() const;

    Clock& clock_;
    PowerManager& power_;
    const std::deque<Pins>& pins_;
    double microphone_hertz_ = 0, started_ = 0;
};

} // namespace chip::hub
