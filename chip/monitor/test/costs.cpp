// What the monitor costs: a trapped register access, and a doorbell that wakes a coprocessor and is
// answered.
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

constexpr std::uint64_t rounds = 100'000;

struct Bell : chip::Device {
    explicit Bell(chip::Line& line) : interrupt(line) {}
    std::uint64_t read(std::uint64_t, unsigned) override {
        interrupt.set(false);
        return question;
    }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        (offset == 0 ? answer : ticks) = value;
    }
    chip::Line& interrupt;
    std::uint64_t question = 0, answer = 0, ticks = 0;
};

double nanoseconds(std::uint64_t ticks) {
    return static_cast<double>(ticks) * 1000 / 24 / static_cast<double>(rounds);
}

} // namespace

int main(int, char** arguments) {
    chip::monitor::Core core({.name = "guest"});
    Bell bell(core.irq());
    core.attach(0x236400000, 16, bell);
    core.load(arguments[1]);
    core.start(rounds);
    while (bell.ticks == 0)
        core.pause();
    std::printf("register access      %6.0f ns\n", nanoseconds(bell.ticks));

    if (arguments[2]) return 0;
    const auto start = core.now();
    for (bell.question = 1; bell.question <= rounds; ++bell.question) {
        bell.interrupt.set(true);
        while (bell.answer != bell.question + 1)
            core.pause();
    }
    std::printf("doorbell and answer  %6.0f ns\n", nanoseconds(core.now() - start));
    return 0;
}
