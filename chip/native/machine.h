#pragma once
// A coprocessor inside this process: firmware that is linked into the test runs on a model of the
// processor, and the test is its host.

#include "arch/native/control.h"
#include "chip/alarms.h"
#include "chip/coprocessor.h"
#include "chip/native/lender.h"
#include "chip/windows.h"

#include <array>
#include <chrono>
#include <exception>
#include <functional>
#include <string>

namespace chip {

/// Whether a firmware may start more than once in a process. Its static data are right only the
/// first time, unless it puts them in order by itself, as for a cold restart.
enum class Starts : std::uint8_t { once, again };

class Machine final : public Coprocessor, private arch::native::Surroundings {
  public:
    using Firmware = std::function<void(std::uint64_t argument)>;

    /// The firmware starts as the processor's reset leaves it: thread context, all interrupts
    /// masked. Its return is a stop; an exception that it throws reaches the host in pause().
    explicit Machine(Firmware firmware, Starts starts = Starts::once);
    ~Machine() override;
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override;
    Line& irq() override { return irq_; }
    Line& fiq() override { return fiq_; }
    void connect_timer(unsigned timer, Line& line) override { timers_.at(timer) = &line; }

    SharedMemory lend(std::size_t size) override;
    void take_back(const SharedMemory& memory) override;
    /// With another process, since there is one coprocessor in each: `memory` is a shared mapping,
    /// made before they parted, of whole pages of the firmware's.
    SharedMemory share(const SharedMemory& memory) override;
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override;

    void start(std::uint64_t argument = 0) override;
    bool stopped() override { return turn_ == arch::native::Turn::stopped; }
    std::uint64_t now() override { return arch::native::now(); }
    void set_alarm(Alarm& alarm, std::uint64_t time) override;
    /// Throws when the host waits for something that can't happen any more.
    void pause() override;

    /// Starts the firmware and waits until it stops.
    void run(std::uint64_t argument = 0);
    /// What the firmware said before it stopped.
    std::string stop_text() const { return arch::native::stop_text(); }
    /// Virtual time from the start until pause() gives up; ten minutes unless set.
    void limit_time(std::chrono::seconds limit) { limit_ = limit; }

  private:
    struct Input final : Line {
        explicit Input(void (*pin)(bool)) : pin_(pin) {}
        void set(bool to) override { pin_(level = to); }
        bool level = false;

      private:
        void (*pin_)(bool);
    };

    bool read(std::uint64_t address, unsigned bytes, Word128& value) override;
    bool write(std::uint64_t address, unsigned bytes, Word128 value) override;
    void timer_output(arch::Timer timer, bool level) override;
    void alarm() override;

    static SharedMemory describe(const arch::native::Range& range, std::size_t size);
    void power_off();
    bool waits() const;
    void let_time_pass();
    [[noreturn]] void give_up(const std::string& reason) const;

    Firmware firmware_;
    Starts starts_;
    std::exception_ptr thrown_;
    Windows windows_;
    Alarms alarms_;
    Lender lender_;
    Input irq_{arch::native::set_irq};
    Input fiq_{arch::native::set_fiq};
    std::array<Line*, 2> timers_ = {};
    arch::native::Turn turn_ = arch::native::Turn::stopped;
    std::uint64_t started_at_ = 0;
    std::uint64_t nothing_since_ = 0; ///< since when no event is in sight
    std::chrono::seconds limit_ = std::chrono::minutes(10);
};

} // namespace chip
