// holds IMAGE: two coprocessors watch their clocks while a model calculates, once on a
// coprocessor's processor and once on the host's. holds IMAGE again: one is replaced at work.
// holds files: a host program's files.
#include "chip/files.h"
#include "chip/monitor/counted_core.h"
#include "chip/monitor/test/stopwatch.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

constexpr std::uint64_t tolerance = 24 * 20; // ticks; a hold lasts 5 million

/// 200 ms of the machine's time.
void calculate(chip::Clock& clock) {
    const chip::HeldTime held{clock};
    const chip::HeldTime again{clock};
    for (unsigned step = 0; step < 100'000'000; ++step)
        asm volatile("");
}

bool is_near(std::uint64_t ticks, std::uint64_t expected) {
    return ticks + tolerance >= expected && ticks <= expected + tolerance;
}

struct Watched : chip::Device {
    Watched(const char* called, const char* image) : core({.name = called}), name(called) {
        if (!core.load(image)) std::printf("there is no %s\n", image);
        counted.attach(stopwatch::address, 0x1000, *this);
    }
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        if (offset == stopwatch::work) calculate(counted);
        told[offset / 8] = value;
    }

    bool saw_no_hold() {
        using namespace stopwatch;
        while (!core.stopped())
            core.pause();
        const auto physical = told[physical_ticks / 8], virtual_ = told[virtual_ticks / 8];
        std::printf("%s: timers after %lu and %lu ticks, longest step %lu, %lu instructions\n",
                    name, physical, virtual_, told[longest_step / 8], counted.instructions());
        return is_near(physical, physical_period) && is_near(virtual_, virtual_period) &&
               told[longest_step / 8] < tolerance && counted.instructions() < 5'000'000;
    }

    chip::monitor::Core core;
    chip::monitor::CountedCore counted{core};
    const char* name;
    std::uint64_t told[4] = {};
};

/// The busy one also reaches a coprocessor that stands still.
struct Bell : chip::Alarm {
    Bell(chip::monitor::Core& core, bool is_busy_) : clock(core), is_busy(is_busy_) {}
    void ring() override {
        rang = clock.now();
        if (!is_busy) return;
        const chip::HeldTime held{clock};
        calculate(clock);
        clock.look_inside([this] { ++visits; });
    }
    chip::monitor::Core& clock;
    bool is_busy;
    unsigned visits = 0;
    std::uint64_t rang = 0;
};

bool holds_time(const char* image) {
    Watched first("first", image), second("second", image);
    Bell busy(first.core, true), later(first.core, false);
    const auto start = first.core.now();
    first.core.set_alarm(busy, start + 12'000);
    first.core.set_alarm(later, start + 36'000);
    first.core.start(0);
    second.core.start(1);
    const bool unnoticed = first.saw_no_hold() & second.saw_no_hold();
    std::printf("alarms after %lu and %lu ticks\n", busy.rang - start, later.rang - start);
    return unnoticed && busy.visits == 1 && is_near(busy.rang - start, 12'000) &&
           is_near(later.rang - start, 36'000);
}

/// Its turn would have ended while it was off, and its new life begins during a hold.
bool starts_again(const char* image) {
    constexpr std::uint64_t millisecond = 24'000;       // ticks
    Watched busy("busy", image), other("other", image); // only several of them have turns
    const auto pass = [&] {
        for (const auto end = other.core.now() + millisecond; other.core.now() < end;)
            other.core.pause();
    };
    busy.core.start();
    pass();
    busy.core.switch_off();
    pass();
    if (busy.core.stopped() || !renew(busy.core, image)) return false;
    const chip::HeldTime held{other.core};
    busy.core.start();
    bool is_there = false;
    busy.core.look_inside([&] { is_there = true; });
    return is_there;
}

bool keeps_files() {
    const auto content = std::as_bytes(std::span("zero\0and\nline"));
    const char* const name = "machines/holds.file";
    if (!chip::write_file(name, content) || !chip::write_file(name, content.first(5)) ||
        !chip::append_file(name, content.subspan(5)))
        return false;
    const auto read = chip::read_file(name);
    return read && std::ranges::equal(*read, content) && !chip::read_file("no/such/file") &&
           !chip::write_file("no/such/file", content);
}

} // namespace

int main(int count, char** arguments) {
    const char* const what = arguments[1];
    if (std::strcmp(what, "files") == 0) return !keeps_files();
    return !(count > 2 ? starts_again(what) : holds_time(what));
}
