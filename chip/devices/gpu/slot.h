#pragma once
// A slot of a data master: the place of one job, with registers of its own.

#include "chip/devices/gpu/job.h"
#include "chip/devices/gpu/mmu.h"
#include "chip/devices/gpu/parameter_manager.h"

#include <functional>
#include <span>

namespace chip {

/// What happens to a job.
struct GpuActivity {
    enum class What : std::uint8_t {
        started,
        withdrawn, ///< before it had begun
        stopped,
        out_of_memory,
        resumed, ///< after one of the last two
        finished,
        faulted,
    };
    GpuDataMaster data_master;
    std::uint32_t slot;
    std::uint32_t job; ///< its name
    What what;
};

/// The rest of the GPU, as its slots see it.
struct GpuParts {
    Clock& clock;
    GpuMmu& mmu;
    GpuParameterManager& parameters;
    std::function<void(std::uint32_t bits)> interrupt;
    std::function<void(GpuDataMaster who, std::uint32_t context)> page_fault;
    std::function<void(const GpuActivity&)> report;
};

class GpuSlot : private Alarm {
  public:
    /// Registers, both ends included.
    struct Range {
        std::uint32_t first;
        std::uint32_t last = first;
    };
    /// In what the data masters differ, besides their behaviour.
    struct Description {
        GpuDataMaster data_master;
        std::span<const Range> registers; ///< those that each slot has for itself
        std::uint32_t job;
        std::uint32_t context;
        std::uint32_t current_work; ///< tells the job's address while it runs
        std::uint32_t progress;     ///< counts its steps
        std::uint32_t busy_time;    ///< since it was read last
        std::uint32_t time_stamps;  ///< of the start, and in the next one of the end
        unsigned done;              ///< the interrupt of slot 0
    };

    GpuSlot(const Description& description, GpuParts& parts, std::uint32_t number)
        : parts_(parts), description_(description), number_(number) {}
    ~GpuSlot() override { parts_.clock.set_alarm(*this, Clock::never); }
    GpuSlot(const GpuSlot&) = delete;
    GpuSlot& operator=(const GpuSlot&) = delete;

    /// With the same parameter buffer, what is started second begins when the first has ended.
    void take_turns_with(GpuSlot& other) {
        partner_ = &other;
        other.partner_ = this;
    }

    bool has(std::uint64_t offset) const;
    virtual std::uint64_t read(std::uint64_t offset);
    virtual void write(std::uint64_t offset, std::uint64_t value) { registers_[offset] = value; }
    /// As after power was lost.
    virtual void reset();

  protected:
    enum class State : std::uint8_t { idle, queued, starting, running, waiting, frozen };

    /// One step of the job. False when it has to wait for memory.
    virtual bool step() = 0;
    /// The job ends, after its last step or because it was asked to.
    virtual void end(bool is_complete) = 0;
    /// Whether a step would get in the firmware's way now.
    virtual bool is_held_up() { return false; }

    void start(std::uint32_t steps_done);
    void go_on();
    /// Stops after the current step.
    void ask_to_stop() { is_stop_wanted_ = true; }
    /// Stops within a step, which is lost.
    void break_off();
    /// Work that hasn't begun is taken back. The answer stands in the register that starts work.
    std::uint64_t try_to_withdraw();

    /// Slot 0 has the bit with this number, the others follow.
    void interrupt(unsigned first) const { parts_.interrupt(1u << (first + number_)); }
    void signal_done() const { interrupt(description_.done); }

    std::uint32_t context() { return registers_[description_.context] >> 8 & 0x3f; }
    template <typename T>
    T& memory(std::uint64_t address) {
        return parts_.mmu.at<T>(context(), address);
    }
    GpuJob& job_in_memory() { return memory<GpuJob>(registers_[description_.job]); }
    /// Asks the memory whether everything has gone well; if not, the slot stands still for good.
    bool has_faulted();

    GpuParts& parts_;
    std::map<std::uint64_t, std::uint64_t> registers_;
    GpuJob job_{};
    State state_ = State::idle;
    std::uint32_t steps_done_ = 0;

  private:
    void ring() override;
    void wake_in(std::uint32_t microseconds);
    void finish(bool is_complete);
    void become_idle();
    bool has_to_queue();
    void report(GpuActivity::What what) const;

    const Description& description_;
    const std::uint32_t number_;
    GpuSlot* partner_ = nullptr;
    std::uint64_t busy_time_ = 0;
    bool is_stop_wanted_ = false;
};

/// Vertex work chains its pages, the latest first. The count and the first page pass through the
/// firmware on their way to the render.
struct GpuGeometry {
    std::uint32_t next; ///< page
    std::uint32_t value;
};

/// A slot whose work has a parameter buffer.
class GpuGeometrySlot : public GpuSlot {
  public:
    GpuGeometrySlot(const Description& description, GpuParts& parts, std::uint32_t number,
                    std::uint32_t buffer_register)
        : GpuSlot(description, parts, number), buffer_register_(buffer_register) {}

    std::uint64_t read(std::uint64_t offset) override;

  protected:
    bool is_held_up() override { return parts_.parameters.is_held(descriptor()); }
    std::uint32_t descriptor() { return registers_[buffer_register_] & 0x7f; }
    GpuGeometry& geometry(std::uint64_t page);
    void give_back(std::uint64_t first_page, std::uint64_t count);

  private:
    const std::uint32_t buffer_register_;
};

} // namespace chip
