#include "pellum/test/kernel.h"

#include "chip/native/machine.h"
#include "rtxc/tick/tick.h"

namespace pellum::test {

void connect_clock(chip::Machine& machine) { machine.connect_timer(1, machine.irq()); }
void start_clock() { rtxc::start_tick(); }
int priority(Urgency urgency) { return 40 + 10 * static_cast<int>(urgency); }

} // namespace pellum::test
