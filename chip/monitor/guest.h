#pragma once
// The firmware's side of a processor: enters it, takes what traps, and brings interrupts. The
// functions of the first part are the host's; the others run on the guest's own processor.

#include "chip/device.h"
#include "chip/monitor/interrupts.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <functional>

namespace chip::monitor {

class AddressMap;

/// The guest's registers while the monitor works for it. start.S knows the layout.
struct alignas(16) Frame {
    std::array<std::uint64_t, 31> x;
    std::uint64_t fpcr;
    std::uint64_t fpsr;
    std::uint64_t thread_pointer; ///< TPIDR_EL0
    std::array<Word128, 32> q;
};
static_assert(sizeof(Frame) == 784);

class Guest {
  public:
    struct Settings {
        const char* name;
        std::uint64_t entry;
        std::uint32_t identification; ///< MIDR_EL1
    };
    Guest(const Settings& settings, AddressMap& map);
    /// Switches the processor off.
    ~Guest();
    Guest(const Guest&) = delete;
    Guest& operator=(const Guest&) = delete;

    /// Resets the processor and enters the firmware. Returns when it runs.
    void start(std::uint64_t argument);
    bool stopped() const { return stopped_; }
    /// Finds out whether the firmware has stopped while an interrupt was pending. A processor
    /// doesn't sleep then, so nothing traps. Answered in stopped(), later.
    void look_after();
    void switch_off();
    /// While time is held: returns when the processor has left the firmware. It waits for go_on().
    void leave_firmware();
    void go_on();
    /// Prints where the firmware is and what is in its registers.
    void show();
    /// Calls the function on the guest's processor while that is on.
    void look_inside(const std::function<void()>& function);

    Line& irq() { return irq_; }
    Line& fiq() { return fiq_; }
    void connect_timer(unsigned timer, Line& line) { timers_[timer].line = &line; }

    [[noreturn]] void run();
    void trapped(Frame& frame);
    void interrupted(Frame& frame);

  private:
    /// What the host wants of the processor, awake or asleep.
    enum class Call : std::uint8_t { none, start, show, look_inside, switch_off };
    void call(Call what);

    /// An interrupt input. Any processor may raise it.
    class Input : public Line {
      public:
        explicit Input(Guest& guest) : guest_(guest) {}
        void set(bool level) override;
        bool raised() const { return level_; }

      private:
        Guest& guest_;
        std::atomic<bool> level_ = false;
    };
    struct Timer {
        interrupts::Source source;
        Line* line = nullptr;
        bool due = false; ///< reported to the line, and quiet until the firmware has dealt with it
    };

    void reset(Frame& frame);
    void prepare_return(Frame& frame);
    void limit_turn();
    void wait_out_hold();
    void answer_call(Frame& frame);
    void configure(std::uint64_t configuration);
    void take_interrupts();
    static bool is_due(const Timer& timer);
    void watch_timers();
    void sleep(Frame& frame);
    void stop(Frame& frame);
    bool interrupt_is_pending() const { return irq_.raised() || fiq_.raised(); }
    void reach_device(Frame& frame);

    // Whoever prints holds the world.
    void print(const Frame& frame, const char* what) const;
    [[noreturn]] void fail(const Frame& frame, const char* what) const;

    const Settings settings_;
    AddressMap& map_;
    const unsigned processor_;

    Input irq_{*this};
    Input fiq_{*this};
    std::array<Timer, 2> timers_{
        {{interrupts::Source::physical_timer}, {interrupts::Source::virtual_timer}}};
    std::uint64_t configuration_ = 0; ///< HCR_EL2 as it stands

    bool is_on_ = false;
    bool turn_is_limited_ = false; ///< by the monitor's timer of this processor
    std::uint64_t argument_ = 0;
    const std::function<void()>* function_ = nullptr; ///< of a look inside
    std::atomic<Call> call_ = Call::none;
    std::atomic<bool> stopped_ = true;
    std::atomic<bool> in_firmware_ = false;
    std::atomic<bool> waits_out_hold_ = false;
};

} // namespace chip::monitor
