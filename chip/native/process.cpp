/*
 * Drives a coprocessor in a child process by exchanging Words over a socket, strictly in turns.
 * ask() sends a request and, until the answer comes, serves the register accesses and timer
 * changes that the child sends instead; only take_back() goes past it. Memory is a file that both
 * sides map, so a block is named by its place in the file and the child answers with the address
 * it has there. pause() gives every Process of this host a turn, while run() drives one alone.
 */
#include "chip/native/process.h"

#include "arch/round_up.h"

#include <algorithm>
#include <stdexcept>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace chip {

using namespace process_link;

namespace {

// Kept in the order of construction, which is also the order of turns in pause().
std::vector<Process*> processes;

/// The host's memory, which all processes have when there is no machine in this one.
struct Memory : arch::native::MemoryFile {
    Memory() {
        file = memfd_create("host memory", MFD_CLOEXEC);
        if (ftruncate(file, memory_size) != 0) throw std::runtime_error("no memory file");
        host_window = map_memory(file);
    }
    std::size_t used = 0;
};
Memory& host_memory() {
    // Made at first use and kept until the host ends. All processes without a neighbour take their
    // parts from it, so `used` must be common to them.
    static Memory memory;
    return memory;
}

std::size_t whole_granules(std::size_t size) {
    constexpr std::size_t granule = 16 * 1024;
    return arch::round_up(size, granule);
}

} // namespace

// With a neighbour the file is that machine's, so that blocks it has lent can be shared with the
// child too.
Process::Process(const char* program, Machine* neighbour)
    : neighbour_(neighbour),
      memory_(neighbour != nullptr ? arch::native::memory_file() : host_memory()) {
    int ends[2];
    // SOCK_SEQPACKET keeps each Word in one piece. SOCK_CLOEXEC keeps the sockets out of programs
    // started later: a copy of the host's end there would hide from this child that the host has
    // closed it.
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0 || (process_ = fork()) < 0)
        throw std::runtime_error("no process for a coprocessor");
    if (process_ == 0) {
        // Copies made by dup2() don't close on exec, so the program finds both files under their
        // fixed numbers.
        dup2(ends[1], socket_file);
        dup2(memory_.file, process_link::memory_file);
        execl(program, program, nullptr);
        // Reached only if the program couldn't be started. The host learns of it from its first
        // ask(), which throws.
        std::perror(program);
        _exit(1);
    }
    // While the host held this end too, it would never notice the child's death.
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
        // Goes with every word, answers included, so the child learns at once when a register
        // access has raised or lowered a line.
        word.irq = irq_.level;
        word.fiq = fiq_.level;
        if (!say(socket_, word) || !hear(socket_, word))
            throw std::runtime_error("the process of a coprocessor has died");
        // Set before alarms and devices are called, which may ask for the time.
        now_ = word.now;
        if (word.kind == Kind::answer) break;
        alarms_.ring(now_); // firmware that polls waits for one
        word = {.kind = Kind::answer, .value = serve(word)};
    }
    stopped_ = word.stopped;
    return word;
}

Word128 Process::serve(const Word& word) {
    if (word.kind == Kind::timer) {
        // Here `address` is the timer's number and `size` its level.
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
    // Attaching the same window again is allowed, and the child isn't told twice.
    if (windows_.has(window)) return;
    if (!windows_.add(window)) throw std::logic_error("two devices at one address");
    ask({Kind::attach, address, size});
}

/// Nobody has had any part of it.
std::byte* Process::take_memory(std::size_t size) {
    const std::size_t whole = whole_granules(size);
    if (neighbour_ != nullptr) return neighbour_->lend(whole).data;
    Memory& all = host_memory();
    // Written as a subtraction, since a sum could overflow. `used` never exceeds memory_size.
    if (whole > memory_size - all.used) return nullptr;
    // Takes the old value as the place and moves on: with 16 KiB in use, a request for 20 lies at
    // 16 and leaves 48 in use.
    return all.host_window + std::exchange(all.used, all.used + whole);
}

SharedMemory Process::lend(std::size_t size) {
    std::byte* const memory = take_memory(size);
    return memory != nullptr ? share({memory, 0, size}) : SharedMemory();
}

SharedMemory Process::share(const SharedMemory& memory) {
    // The block must lie in the mapping that begins at host_window, or its place would mean
    // nothing to the child.
    const auto place = static_cast<std::uint64_t>(memory.data - memory_.host_window);
    const std::uint64_t address = ask({Kind::share, place, memory.size}).address;
    if (address == 0) return {};
    return lent_.emplace_back(SharedMemory{memory.data, address, memory.size});
}

void Process::take_back(const SharedMemory& memory) {
    std::erase_if(lent_, [&](const SharedMemory& it) { return it.address == memory.address; });
    // Destructors do this, also after a death.
    Word word = {.kind = Kind::take_back, .address = memory.address};
    // ask() would throw if the child were dead, but this lets it pass. The answer must still be
    // heard, or the next ask() would take it for its own.
    if (say(socket_, word)) hear(socket_, word);
}

std::span<std::byte> Process::memory(std::uint64_t address, std::size_t size) {
    for (const SharedMemory& it : lent_) {
        const std::uint64_t offset = address - it.address;
        // An address below the block wraps to a huge offset and fails the first test. In a block
        // of 0x100 bytes at 0x1000, 16 bytes at 0x10f0 fit, but 17 don't.
        if (offset < it.size && size <= it.size - offset) return {it.data + offset, size};
    }
    // One buffer for each address and size, as memory from take_memory() is never given back.
    // Every call fills it anew, so an earlier span of the same piece changes as well.
    std::byte*& copy = copies_[{address, size}];
    if (copy == nullptr) copy = take_memory(size);
    if (copy == nullptr) return {};
    const auto place = static_cast<std::uint64_t>(copy - memory_.host_window);
    if (ask({Kind::copy, address, size, {place, 0}}).address == 0) return {};
    return {copy, size};
}

void Process::start(std::uint64_t argument) { ask({Kind::start, argument}); }

void Process::pause() {
    for (Process* const process : processes)
        process->run(0);
}

void Process::run(std::uint64_t until) {
    // Stops at the next alarm even if `until` is later, so that no alarm of the host's models is
    // passed over.
    ask({Kind::run, std::min(until, alarms_.next())});
    alarms_.ring(now_);
}

} // namespace chip
