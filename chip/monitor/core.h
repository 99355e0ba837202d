#pragma once
// A coprocessor on a core of its own, behind an address map of its own.

#include "chip/coprocessor.h"
#include "chip/monitor/interrupts.h"
#include "chip/monitor/translation.h"

#include <array>
#include <atomic>
#include <vector>

namespace chip::monitor {

/// A guest's registers while the monitor works for it. start.S knows the layout.
struct alignas(16) Frame {
    std::array<std::uint64_t, 31> x;
    std::uint64_t fpcr;
    std::uint64_t fpsr;
    std::uint64_t thread_pointer; ///< TPIDR_EL0
    std::array<Word128, 32> q;
};
static_assert(sizeof(Frame) == 784);

class Core final : public Coprocessor {
  public:
    struct Settings {
        const char* name;
        std::uint64_t memory = 0;                  ///< where the image's memory lies, and its entry
        std::size_t memory_size = 16 << 20;        ///< whole pages
        std::uint64_t lent_memory = 0x80000000;    ///< where the host's memory appears
        std::uint32_t identification = 0x610f2400; ///< MIDR_EL1
    };
    explicit Core(const Settings& settings);
    Core(const Core&) = delete;
    Core& operator=(const Core&) = delete;

    /// Puts a file of the machine's user at the start of the image's memory. False when it is
    /// missing or too big.
    bool load(const char* path);

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override;
    Line& irq() override { return irq_; }
    Line& fiq() override { return fiq_; }
    void connect_timer(unsigned timer, Line& line) override { timers_[timer].line = &line; }

    SharedMemory lend(std::size_t size) override;
    void take_back(const SharedMemory& memory) override;
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override;

    void start(std::uint64_t argument = 0) override;
    bool stopped() override { return stopped_; }

    std::uint64_t now() override;
    void pause() override;

    // --- what runs on the coprocessor's own processor (guest.cpp) ---
    [[noreturn]] void run();
    void trapped(Frame& frame);
    void interrupted(Frame& frame);

  private:
    struct Window {
        std::uint64_t address;
        std::uint64_t size;
        Device* device;
    };
    struct Access;
    struct Memory {
        std::uint64_t address;
        std::span<std::byte> bytes;
    };
    /// An interrupt input of the processor. Any core may raise it.
    class Input : public Line {
      public:
        explicit Input(Core& core) : core_(core) {}
        void set(bool level) override;
        bool raised() const { return level_; }

      private:
        Core& core_;
        std::atomic<bool> level_ = false;
    };
    /// A generic timer of the guest.
    struct Timer {
        interrupts::Source source;
        Line* line = nullptr;
        bool due = false; ///< reported to the line, and quiet until the guest has dealt with it
    };

    void reset(Frame& frame);
    void prepare_return(Frame& frame);
    void configure(std::uint64_t configuration);
    void take_interrupts();
    void watch_timers();
    void reach_device(Frame& frame);
    void move(Frame& frame, const Access& access);
    void move_pair(Frame& frame, Device& device, std::uint64_t offset);
    void sleep();
    /// Ends the run with a report. The caller holds the world.
    [[noreturn]] void fail(const Frame& frame, const char* what);

    const Settings settings_;
    const unsigned index_;
    Translation translation_;
    std::vector<Window> windows_;
    std::vector<Memory> memories_;

    Input irq_{*this};
    Input fiq_{*this};
    std::array<Timer, 2> timers_{
        {{interrupts::Source::physical_timer}, {interrupts::Source::virtual_timer}}};
    std::uint64_t configuration_ = 0; ///< HCR_EL2 as it stands

    bool powered_ = false;
    std::uint64_t argument_ = 0;
    std::atomic<bool> restart_ = false;
    std::atomic<bool> stopped_ = true;
};

} // namespace chip::monitor
