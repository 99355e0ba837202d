#pragma once
// The machine for a benchmark's firmware that counts by itself.

#include "chip/monitor/bench/results.h"
#include "chip/monitor/core.h"

#include <array>

namespace bench {

struct Machine final : private chip::Device {
    Machine() { core.attach(results_address, 4 * words.size(), *this); }

    /// Comes back when the firmware has stopped. False when there is no such image.
    bool run(const char* image) {
        if (!core.load(image)) return false;
        core.start();
        while (!core.stopped())
            core.pause();
        return true;
    }
    /// A result that was counted in tenths.
    double instructions(std::uint32_t result) const { return words[result] / 10.0; }

    chip::monitor::Core core{{.name = "benchmark"}};
    std::array<std::uint32_t, 16> words = {};

  private:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        words.at(offset / 4) = static_cast<std::uint32_t>(value);
    }
};

} // namespace bench
