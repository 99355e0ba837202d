// The firmware as for a board that has no host yet. Its loader leaves address and size of some
// memory in the first two scratch registers.

#include "arch/mmio.h"
#include "kernel/memory/vm.h"
#include "neural/target/firmware.h"
#include "platform/kedri/host_mode.h"
#include "platform/kedri/registers.h"

int main() {
    const std::uintptr_t scratch = KOR_vm_map_device(kedri::scratch_registers, 8);
    kedri::memory_without_host = {
        reinterpret_cast<std::byte*>(std::uintptr_t{arch::read32(scratch)}),
        arch::read32(scratch + 4)};
    neural::start().Idle();
    return 0; // never
}
