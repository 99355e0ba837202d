/*
 * Puts the wrapper, scratch registers, doorbells and serial port at the addresses from the
 * settings, and joins the doorbells into one interrupt line. A change of a doorbell calls
 * SharedLine::set(), which looks at them together and drives the wrapper's line.
 */
#include "chip/devices/core/scratch_wrapper.h"

namespace chip {

namespace {

constexpr auto scratch_words = words<8>("scratch register");

} // namespace

ScratchWrapper::ScratchWrapper(Coprocessor& coprocessor, const Settings& settings)
    : settings_(settings), core_(coprocessor, {.wrapper = settings.wrapper, .core = settings.core}),
      scratch_("scratch registers", scratch_words),
      doorbells_(std::array<Line*, 1>{&any_doorbell_}),
      doorbell_registers_{{{doorbells_, Doorbells::host_sets},
                           {doorbells_, Doorbells::firmware_clears},
                           {doorbells_, Doorbells::firmware_sets},
                           {doorbells_, Doorbells::host_clears}}} {
    coprocessor.attach(settings.scratch_registers, 4 * scratch_words.size(), scratch_);
    // The order must match that of doorbell_registers_ above, since the loop pairs the two by
    // index.
    const std::uint64_t doorbell_places[] = {settings.host_sets, settings.firmware_clears,
                                             settings.firmware_sets, settings.host_clears};
    for (std::size_t n = 0; n < doorbell_registers_.size(); ++n)
        coprocessor.attach(doorbell_places[n], 4, doorbell_registers_[n]);
    coprocessor.attach(settings.console_uart, Uart::size, console_);
    set_clock();
}

void ScratchWrapper::reset() {
    core_.reset();
    doorbells_.reset();
    // Comes after core_.reset(), so the configured frequency is what remains.
    set_clock();
}

void ScratchWrapper::set_clock() {
    constexpr std::uint64_t time_code_frequency = 0x160020;
    core_.core()[time_code_frequency] = settings_.ticks_a_microsecond;
}

// The level passed in is ignored, as it concerns one doorbell only. With two rung and one cleared,
// the register still reads nonzero and the line stays up.
void ScratchWrapper::SharedLine::set(bool) {
    const bool any = wrapper.doorbells_.read(Doorbells::firmware_clears, 4) != 0;
    wrapper.line(wrapper.settings_.doorbell_line).set(any);
}

} // namespace chip
