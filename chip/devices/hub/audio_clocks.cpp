/*
 * Works out which clock reaches the microphones, from the clock registers, the power of the
 * references and the pins. A register write or a power change runs update(), which stores the new
 * rate and tells the listener. The pins are looked at just then, so they have to be set before the
 * last of those changes.
 */
#include "chip/devices/hub/audio_clocks.h"

#include "alwayson/kernel/pmgr_registers.h"
#include "chip/surroundings/surroundings.h"

#include <utility>

namespace chip::hub {

namespace clocks = audio_registers::clocks;

AudioClocks::AudioClocks(Coprocessor& coprocessor, PowerManager& power,
                         const std::deque<Pins>& pins)
    : clock_(coprocessor), power_(power), pins_(pins) {
    // The window of the small clocks lies inside the generator's.
    using namespace audio_registers;
    coprocessor.attach(clock_generator.base, clock_generator.size, generator);
    coprocessor.attach(audio_registers::configuration.base, audio_registers::configuration.size,
                       configuration);
    generator.written = configuration.written = [this](std::uint64_t) { update(); };
    for (const std::uint32_t reference : {0, 1})
        power.connect(ZEPH_PMGR_DEVICE_PDM_REF0 + reference, [this](bool) { update(); });
}

void AudioClocks::update() {
    // A change from one rate to another keeps the start time; a clock that was off gets a new one.
    if (std::exchange(microphone_hertz_, find_hertz()) == 0) started_ = seconds_of(clock_.now());
    changed();
}

std::uint32_t AudioClocks::selected_divider() const {
    // The comparison gives 1 or 0: a selection other than PDM1's counts as divider 0.
    return (generator[clocks::microphones] & clocks::select) >> clocks::select_shift ==
           clocks::kPDM1DIVN;
}

bool AudioClocks::microphones_use_pll() const {
    return generator[clocks::input(selected_divider())] >> clocks::select_shift & 1;
}

/// Each divider has the reference of its own number, whose domain powers it.
double AudioClocks::find_hertz() const {
    const std::uint32_t number = selected_divider(), divider = generator[clocks::divider(number)];
    // The test of the divisor also guards the division below. The reference's own enable bit
    // matters just when the PLL is selected.
    if (!(generator[clocks::microphones] & clocks::enable) || !(divider & clocks::divider_enable) ||
        !(divider & clocks::divisor) ||
        power_.state(ZEPH_PMGR_DEVICE_PDM_REF0 + number) != pmgr_registers::state_on ||
        (microphones_use_pll() && !(generator[clocks::reference(number)] & clocks::enable)))
        return 0;
    // Pins below 32 need function 1, the others function 2; one pin that differs leaves no clock.
    for (const std::uint32_t pin : {28, 29, 30, 33, 34, 35, 37})
        if (pins_[0].function(pin) != (pin < 32 ? 1 : 2)) return 0;
    // The divisor counts in halves: 2 gives the reference itself, 8 a quarter of it.
    return 2.0 * clocks::reference_hertz / (divider & clocks::divisor);
}

bool AudioClocks::feeds_controller() const {
    return (generator[clocks::controller] & generator[clocks::sense] & clocks::enable) &&
           (configuration[audio_registers::pdm_clock] & audio_registers::pdm_clock_enable);
}

bool AudioClocks::feeds_dsp() const { return generator[clocks::dsp] & clocks::enable; }

} // namespace chip::hub
