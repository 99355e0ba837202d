// The benchmark on the kernel of the encoder and the neural accelerator.

#include "chip/monitor/bench/firmware.h"
#include "kernel/image.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/vm.h"
#include "pellum/bench/results.h"
#include "pellum/tasks/pools.h"

namespace {
constexpr kor_image image{.client_version = "framework benchmark",
                          .layout = {.init_stack_size = 16384, .heap_size = 12 << 20}};
}
KOR_IMAGE(image)

int main() {
    KOR_enable_all_interrupts();
    pellum::start_pools(nullptr);
    bench::results = KOR_vm_map_device(bench::results_address, 4096);
    count_operations();
    arch::stop();
}
