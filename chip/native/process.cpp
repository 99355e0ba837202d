#include "chip/native/process.h"

#include "arch/round_up.h"

#include <stdexcept>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace chip {

using namespace process_link;

namespace {

std::vector<Process*> processes;

/// The host's memory, which all processes have.
struct Memory {
    Memory() {
        if (ftruncate(file, memory_size) != 0) throw std::runtime_error("no memory file");
    }
    const int file = memfd_create("host memory", MFD_CLOEXEC);
    std::byte* const start = map_memory(file);
    std::size_t used = 0;
};
Memory& host_memory() {
    static Memory memory;
    return memory;
}

std::size_t whole_granules(std::size_t size) {
    constexpr std::size_t granule = 16 * 1024;
    return arch::round_up(size, granule);
}

} // namespace

Process::Process(const char* program) {
    const int memory = host_memory().file;
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0 || (process_ = fork()) < 0)
        throw std::runtime_error("no process for a coprocessor");
    if (process_ == 0) {
        dup2(ends[1], socket_file);
        dup2(memory, memory_file);
        execl(program, program, nullptr);
        std::perror(program);
        _exit(1);
    }
    close(ends[1]);
    socket_ = ends[0];
    processes.push_back(this);
}

Process::~Process() {
    std::erase(processes, this);
    close(socket_); // which ends it
    waitpid(process_, nullptr, 0);
}

Process::Word Process::ask(Word word) {
    for (;;) {
        word.irq = irq_.level;
        word.fiq = fiq_.level;
        if (!say(socket_, word) || !hear(socket_, word))
            throw std::runtime_error("the process of a coprocessor has died");
        now_ = word.now;
        if (word.kind == Kind::answer) break;
        word = {.kind = Kind::answer, .value = serve(word)};
    }
    stopped_ = word.stopped;
    return word;
}

Word128 Process::serve(const Word& word) {
    if (word.kind == Kind::timer) {
        if (Line* const line = timers_.at(word.address)) line->set(word.size != 0);
        return {};
    }
    const Window& window = *windows_.find(word.address);
    const std::uint64_t offset = word.address - window.begin;
    const auto bytes = static_cast<unsigned>(word.size);
    const bool is_pair = bytes == sizeof(Word128);
    if (word.kind == Kind::read)
        return is_pair ? window.device->read128(offset)
                       : Word128{window.device->read(offset, bytes), 0};
    if (is_pair)
        window.device->write128(offset, word.value);
    else
        window.device->write(offset, bytes, word.value.low);
    return {};
}

void Process::attach(std::uint64_t address, std::uint64_t size, Device& device) {
    const Window window{address, address + size, &device};
    if (windows_.has(window)) return;
    if (!windows_.add(window)) throw std::logic_error("two devices at one address");
    ask({Kind::attach, address, size});
}

SharedMemory Process::lend(std::size_t size) {
    Memory& all = host_memory();
    if (size > memory_size - all.used) return {};
    const SharedMemory memory = share({all.start + all.used, 0, size});
    if (memory) all.used += whole_granules(size);
    return memory;
}

SharedMemory Process::share(const SharedMemory& memory) {
    const auto place = static_cast<std::uint64_t>(memory.data - host_memory().start);
    const std::uint64_t address = ask({Kind::share, place, memory.size}).address;
    if (address == 0) return {};
    return lent_.emplace_back(SharedMemory{memory.data, address, memory.size});
}

void Process::take_back(const SharedMemory& memory) {
    std::erase_if(lent_, [&](const SharedMemory& it) { return it.address == memory.address; });
    // Destructors do this, also after a death.
    Word word = {.kind = Kind::take_back, .address = memory.address};
    if (say(socket_, word)) hear(socket_, word);
}

std::span<std::byte> Process::memory(std::uint64_t address, std::size_t size) {
    for (const SharedMemory& it : lent_) {
        const std::uint64_t offset = address - it.address;
        if (offset < it.size && size <= it.size - offset) return {it.data + offset, size};
    }
    Memory& all = host_memory();
    if (size > memory_size - all.used) return {};
    const auto [copy, is_new] = copies_.try_emplace({address, size}, all.used);
    if (is_new) all.used += whole_granules(size);
    if (ask({Kind::copy, address, size, {copy->second, 0}}).address == 0) return {};
    return {all.start + copy->second, size};
}

void Process::start(std::uint64_t argument) { ask({Kind::start, argument}); }

void Process::pause() {
    for (Process* const process : processes) {
        process->ask({Kind::run});
        process->alarms_.ring(process->now_);
    }
}

} // namespace chip
