/*
 * Starts the kernel, then the neural side's station, in a process serving a host.
 */
#include "camera/neighbour/neural_side.h"
#include "chip/native/process.h"
#include "kernel/native/start.h"

int main() {
    return chip::serve_host([](std::uint64_t) {
        _kor_native_start();
        neighbour::neural_main();
    });
}
