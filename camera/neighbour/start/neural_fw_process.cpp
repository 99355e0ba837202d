/*
 * Starts the kernel and then neural-fw in a process serving a host.
 */
#include "chip/native/process.h"
#include "kernel/native/start.h"
#include "neural/target/firmware.h"

int main() {
    return chip::serve_host([](std::uint64_t) {
        _kor_native_start();
        neural::start().Idle();
    });
}
