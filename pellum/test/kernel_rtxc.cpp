/*
 * Time comes from an object that the caller's pointer keeps alive.
 */
#include "pellum/test/kernel.h"

#include "rtxc/bare/surroundings.h"

namespace pellum::test {

std::shared_ptr<void> connect_clock(chip::Coprocessor& core) {
    return std::make_shared<rtxc::Surroundings>(core);
}
void start_kernel() {}
void start_clock() { rtxc::start_tick(); }
// High gives 40, normal 50, low 60.
int priority(Urgency urgency) { return 40 + 10 * static_cast<int>(urgency); }

} // namespace pellum::test
