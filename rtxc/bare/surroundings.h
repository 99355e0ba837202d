/*
 * Plays the chip for such a program: characters written to bare_device are printed, and the core's
 * timer 1 is wired to its interrupt input.
 */
#pragma once
// The chip around a program without platform layer.

#include "chip/coprocessor.h"
#include "rtxc/bare/tick.h"

#include <cstdio>

namespace rtxc {

class Surroundings : public chip::Device {
  public:
    explicit Surroundings(chip::Coprocessor& core) {
        core.attach(bare_device, 4, *this);
        core.connect_timer(1, core.irq());
    }
    // Handlers read for the access itself; the value means nothing.
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t value) override {
        std::printf("%c", static_cast<char>(value));
    }
};

} // namespace rtxc
