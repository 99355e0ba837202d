#pragma once
// A coprocessor in a process of its own, for firmwares that meet: each has its static data, its
// kernel and its clock. Host and models of all stay in this one, as they do under the monitor.

#include "arch/native/memory_file.h"
#include "chip/alarms.h"
#include "chip/native/machine.h"
#include "chip/native/process_link.h"

#include <map>
#include <sys/types.h>

namespace chip {

/// The main() of such a process.
int serve_host(Machine::Firmware firmware);

class Process final : public Coprocessor {
  public:
    /// The neighbour is a machine of this process that shares memory with it. It may run already,
    /// and may have gone on after a fork.
    explicit Process(const char* program, Machine* neighbour = nullptr);
    ~Process() override;
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override;
    Line& irq() override { return irq_; }
    Line& fiq() override { return fiq_; }
    void connect_timer(unsigned timer, Line& line) override { timers_.at(timer) = &line; }

    // Not from within a register access.
    SharedMemory lend(std::size_t size) override;
    void take_back(const SharedMemory& memory) override;
    SharedMemory share(const SharedMemory& memory) override;
    /// What wasn't lent is the other process's: the host gets a copy, to read.
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override;

    void start(std::uint64_t argument = 0) override;
    bool stopped() override { return stopped_; }
    std::uint64_t now() override { return now_; }
    void set_alarm(Alarm& alarm, std::uint64_t time) override { alarms_.set(alarm, time); }
    /// Gives every process a turn. Throws when one has died; it has printed why.
    void pause() override;
    /// This one alone, at most until its clock is there. Cheaper than many pauses.
    void run(std::uint64_t until);

  private:
    using Word = process_link::Word;
    struct Input final : Line {
        void set(bool to) override { level = to; }
        bool level = false;
    };

    Word ask(Word word);
    Word128 serve(const Word& word);
    std::byte* take_memory(std::size_t size);

    Machine* const neighbour_;
    const arch::native::MemoryFile memory_; ///< the host's
    pid_t process_;
    int socket_;
    Windows windows_;
    Alarms alarms_;
    Input irq_, fiq_;
    std::array<Line*, 2> timers_ = {};
    std::vector<SharedMemory> lent_;
    std::map<std::pair<std::uint64_t, std::size_t>, std::byte*> copies_;
    bool stopped_ = true;
    std::uint64_t now_ = 0;
};

} // namespace chip
