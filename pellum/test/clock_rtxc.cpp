/*
 * Connects timer 1 to the machine's interrupt and starts the tick.
 */
#include "chip/native/machine.h"
#include "pellum/test/clock.h"
#include "rtxc/tick/tick.h"

void pellum::test::connect_clock(chip::Machine& machine) {
    machine.connect_timer(1, machine.irq());
}
void pellum::test::start_clock() { rtxc::start_tick(); }
