#pragma once
// The machine's processors: the first is the host's, the others wait for a coprocessor.

namespace chip::monitor {

class Guest;

namespace processors {

/// Reserves one. Ends the run when all are taken.
unsigned take();
void give_back(unsigned processor);
/// Several coprocessors have one each, and the machine's time is divided among them.
bool are_shared();

/// The processor enters guest.run().
void switch_on(unsigned processor, Guest& guest);
/// Switches the calling processor off.
[[noreturn]] void switch_off();
bool is_on(unsigned processor);

} // namespace processors
} // namespace chip::monitor
