#include "chip/monitor/core.h"

#include "arch/processor.h"
#include "chip/alarms.h"
#include "chip/monitor/semihosting.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <optional>
#include <vector>

namespace chip::monitor {

namespace {

std::vector<Guest*> guests;
Alarms alarms;

// A host that waits for longer than any firmware needs waits in vain. The first limit is the
// machine's time, in which idle minutes pass quickly; the second is for firmware that never rests.
constexpr std::uint64_t longest_wait = std::uint64_t{600} * 24'000'000;
constexpr std::uint64_t longest_work = 600; // seconds of the computer that runs the machine
constexpr unsigned pauses_between_looks = 256;
std::uint64_t waits_since, works_since; // in these units

constexpr std::uint64_t rounds_pause = 24'000; // a millisecond

void look_after_guests() {
    static std::uint64_t next_round;
    if (arch::counter() < next_round) return;
    next_round = arch::counter() + rounds_pause;
    for (Guest* const guest : guests)
        guest->look_after();
}

} // namespace

Core::Core(const Settings& settings)
    : settings_(settings), map_(settings.lent_memory),
      memory_(map_.add_memory(settings.memory, settings.memory_size)),
      guest_({settings.name, settings.memory, settings.identification}, map_) {
    guests.push_back(&guest_);
}

Core::~Core() {
    std::erase(guests, &guest_);
    for (Alarm* const alarm : alarms_)
        alarms.set(*alarm, never); // its model may be gone
}

bool Core::load(const char* path) {
    const auto size = semihosting::file_size(path);
    return size >= 0 && static_cast<std::size_t>(size) <= memory_.size() &&
           semihosting::read_file(path, memory_.first(static_cast<std::size_t>(size)));
}

SharedMemory Core::lend(std::size_t size) {
    // Clearing much memory takes this host milliseconds, in which it would serve no other core.
    constexpr std::size_t much = 1 << 20;
    std::optional<HeldTime> held;
    if (size >= much && guests.size() > 1) held.emplace(*this);
    return map_.lend(size);
}

std::uint64_t Core::now() { return world::now(); }

void Core::hold() {
    if (!world::hold_time()) return;
    for (Guest* const guest : guests)
        guest->leave_firmware();
}

void Core::release() {
    if (!world::release_time()) return;
    for (Guest* const guest : guests)
        guest->go_on();
}

void Core::set_alarm(Alarm& alarm, std::uint64_t time) {
    if (std::ranges::find(alarms_, &alarm) == alarms_.end()) alarms_.push_back(&alarm);
    alarms.set(alarm, time);
    world::wake_host_at(alarms.next());
}

void Core::pause() {
    static unsigned pauses;
    const bool looks = ++pauses % pauses_between_looks == 0;
    if (now() - waits_since > longest_wait ||
        (looks && semihosting::processor_seconds() - works_since > longest_work))
        give_up();
    look_after_guests();
    world::pause();
    if (now() < alarms.next()) return;
    alarms.ring(now());
    world::wake_host_at(alarms.next());
}

void Core::be_patient() {
    waits_since = now();
    works_since = semihosting::processor_seconds();
}

void Core::give_up() {
    std::printf("the host waits in vain\n");
    for (Guest* const guest : guests)
        guest->show();
    semihosting::exit(1);
}

bool renew(Core& core, const char* path) {
    const Core::Settings settings = core.settings();
    std::destroy_at(&core);
    return std::construct_at(&core, settings)->load(path);
}

} // namespace chip::monitor
