#include "chip/monitor/core.h"

#include "arch/processor.h"
#include "chip/monitor/semihosting.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

extern "C" {
void monitor_start_core(chip::monitor::Core** stack);
extern std::byte __heap_start[];
}

namespace chip::monitor {

namespace {

constexpr std::size_t stack_size = 0x10000;
constexpr std::size_t lent_alignment =
    0x4000;         // the largest page that firmware shares with its host
unsigned cores = 1; // the first is the host's

std::byte* allocate(std::size_t alignment, std::size_t size) {
    void* const memory = std::aligned_alloc(alignment, size);
    if (memory == nullptr) {
        std::printf("the machine has no %zu bytes left\n", size);
        std::abort();
    }
    return static_cast<std::byte*>(memory);
}

void power_on(unsigned number, Core* core) {
    auto** const stack = reinterpret_cast<Core**>(allocate(16, stack_size) + stack_size - 16);
    *stack = core;
    arch::barrier();
    register std::uint64_t result asm("x0") = 0xc4000003; // PSCI CPU_ON
    register std::uint64_t target asm("x1") = number;
    register auto* entry asm("x2") = monitor_start_core;
    register auto* context asm("x3") = stack;
    asm volatile("smc #0" : "+r"(result) : "r"(target), "r"(entry), "r"(context) : "memory");
    if (result != 0) {
        std::printf("the machine has no core %u\n", number);
        std::abort();
    }
}

} // namespace

Core::Core(const Settings& settings) : settings_(settings), index_(cores++) {
    const std::span memory(allocate(Translation::page, settings.memory_size), settings.memory_size);
    memories_.push_back({settings.memory, memory});
    translation_.map(settings.memory, memory.data(), memory.size());
}

bool Core::load(const char* path) {
    const auto size = semihosting::file_size(path);
    const auto memory = memories_.front().bytes;
    return size >= 0 && static_cast<std::size_t>(size) <= memory.size() &&
           semihosting::read_file(path, memory.first(static_cast<std::size_t>(size)));
}

void Core::attach(std::uint64_t address, std::uint64_t size, Device& device) {
    windows_.push_back({address, size, &device});
}

SharedMemory Core::lend(std::size_t size) {
    const auto whole = (size + lent_alignment - 1) & ~(lent_alignment - 1);
    auto* const data = static_cast<std::byte*>(std::aligned_alloc(lent_alignment, whole));
    if (data == nullptr) return {};
    std::memset(data, 0, whole);
    // The host's memory appears as one window, so each piece has its address already.
    const auto base = reinterpret_cast<std::uintptr_t>(__heap_start) & ~(lent_alignment - 1);
    const auto address = settings_.lent_memory + reinterpret_cast<std::uintptr_t>(data) - base;
    memories_.push_back({address, {data, whole}});
    translation_.map(address, data, whole);
    return {data, address, size};
}

void Core::take_back(const SharedMemory& memory) {
    const auto found = std::ranges::find(memories_, memory.address, &Memory::address);
    if (found == memories_.end()) return;
    translation_.unmap(found->address, found->bytes.size());
    memories_.erase(found);
    std::free(memory.data);
}

std::span<std::byte> Core::memory(std::uint64_t address, std::size_t size) {
    for (const Memory& memory : memories_) {
        const auto offset = address - memory.address;
        if (offset < memory.bytes.size() && size <= memory.bytes.size() - offset)
            return memory.bytes.subspan(offset, size);
    }
    return {};
}

void Core::start(std::uint64_t argument) {
    argument_ = argument;
    if (!powered_) {
        powered_ = true;
        stopped_ = false;
        power_on(index_, this);
        return;
    }
    restart_ = true;
    interrupts::wake(index_);
    while (restart_)
        pause();
}

std::uint64_t Core::now() { return arch::counter(); }

void Core::pause() { world::pause(); }

void Core::Input::set(bool level) {
    if (level_.exchange(level) == level) return;
    // On its own processor the guest sees the change when it goes on; elsewhere it is interrupted.
    if (ARCH_READ(tpidr_el2) != reinterpret_cast<std::uint64_t>(&core_) && core_.powered_)
        interrupts::wake(core_.index_);
}

} // namespace chip::monitor
