/*
 * Hands a coprocessor and one set of register addresses to the shared scratch wrapper, which does
 * all the work; nothing is added to its behaviour here.
 */
#include "chip/devices/kedri/kedri_wrapper.h"

#include "platform/kedri/registers.h"

namespace chip {

// The names in braces must keep the order in which the settings are declared, or this doesn't
// compile.
KedriWrapper::KedriWrapper(Coprocessor& coprocessor)
    : ScratchWrapper(coprocessor, {.wrapper = kedri::wrapper,
                                   .core = kedri::core,
                                   .scratch_registers = kedri::scratch_registers,
                                   .console_uart = kedri::console_uart,
                                   .host_sets = kedri::doorbell::host_sets,
                                   .firmware_clears = kedri::doorbell::firmware_clears,
                                   .firmware_sets = kedri::doorbell::firmware_sets,
                                   .host_clears = kedri::doorbell::host_clears,
                                   .doorbell_line = kedri::source::all_doorbells,
                                   .ticks_a_microsecond = 6}) {}

} // namespace chip
