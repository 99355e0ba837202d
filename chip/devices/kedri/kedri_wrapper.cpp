#include "chip/devices/kedri/kedri_wrapper.h"

#include "platform/kedri/registers.h"

namespace chip {

namespace {

constexpr auto scratch_words = words<8>("scratch register");
constexpr std::uint64_t doorbell_places[] = {
    kedri::doorbell::host_sets, kedri::doorbell::firmware_clears, kedri::doorbell::firmware_sets,
    kedri::doorbell::host_clears};

} // namespace

KedriWrapper::KedriWrapper(Coprocessor& coprocessor)
    : core_(coprocessor, {.wrapper = kedri::wrapper, .core = kedri::core}),
      scratch_("scratch registers", scratch_words),
      doorbells_(std::array<Line*, 1>{&any_doorbell_}),
      doorbell_registers_{{{doorbells_, Doorbells::host_sets},
                           {doorbells_, Doorbells::firmware_clears},
                           {doorbells_, Doorbells::firmware_sets},
                           {doorbells_, Doorbells::host_clears}}} {
    coprocessor.attach(kedri::scratch_registers, 4 * scratch_words.size(), scratch_);
    for (std::size_t n = 0; n < doorbell_registers_.size(); ++n)
        coprocessor.attach(doorbell_places[n], 4, doorbell_registers_[n]);
    coprocessor.attach(kedri::console_uart, Uart::size, console_);
    set_clock();
}

void KedriWrapper::reset() {
    core_.reset();
    doorbells_.reset();
    set_clock();
}

void KedriWrapper::set_clock() {
    constexpr std::uint64_t time_code_frequency = 0x160020, ticks_a_microsecond = 6;
    core_.core()[time_code_frequency] = ticks_a_microsecond;
}

void KedriWrapper::SharedLine::set(bool) {
    const bool any = wrapper.doorbells_.read(Doorbells::firmware_clears, 4) != 0;
    wrapper.line(kedri::source::all_doorbells).set(any);
}

} // namespace chip
