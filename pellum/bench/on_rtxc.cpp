// The benchmark on the camera's kernel.

#include "pellum/bench/results.h"
#include "pellum/memory/heap.h"
#include "pellum/tasks/pools.h"

// Only the addresses of these two symbols matter: their distance is the heap's size in bytes.
extern "C" std::byte __heap_start[], __heap_end[];

void firmware_main(std::uint64_t) {
    BSP_heap_init(__heap_start, static_cast<std::size_t>(__heap_end - __heap_start));
    pellum::start_pools(nullptr);
    count_operations();
}
