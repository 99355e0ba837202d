#pragma once
// The engine's task manager with the cores behind it. It takes lists of TDs into eight queues and
// runs one TD at a time, from the queue with the largest priority.
//
// A TD that can't be read, or makes no sense, ends its list with debug event 10 and the finish
// event, whatever its header enables.

#include "chip/coprocessor.h"
#include "chip/devices/neural/layer.h"
#include "neural/drivers/registers.h"
#include "neural/drivers/td/wire.h"

#include <deque>

namespace chip {

class TaskManager final : private Alarm {
  public:
    /// `ready` says whether the cores can run; after it may have become true, wake() looks again.
    TaskManager(Coprocessor& coprocessor, Line& events, Line& debug_events,
                std::function<bool()> ready);
    ~TaskManager() override { coprocessor_.set_alarm(*this, Clock::never); }

    // --- for the engine's block; offsets count from its start ---
    static bool has(std::uint64_t offset);
    std::uint32_t read(std::uint32_t offset);
    void write(std::uint32_t offset, std::uint32_t value);
    void wake();
    void reset();
    bool has_work() const;

    // --- for hosts and tests ---
    /// The engine writes only shared memory. This narrows what it reaches, as the host's I/O MMU
    /// does.
    using Reach = std::function<bool(std::uint64_t address, std::uint64_t size, layer::Access)>;
    void confine(Reach reach) { reach_ = std::move(reach); }
    /// While it is held, no TD starts.
    void hold(bool held);
    /// A queue's count of pending TDs leaves out the one that runs.
    void count_only_waiting(bool on) { counts_running_ = !on; }
    /// Counter ticks that every TD takes beside its arithmetic.
    void set_td_time(std::uint64_t ticks) { td_time_ = ticks; }

    struct Counts {
        std::uint64_t pushed = 0, finished = 0, aborted = 0; ///< lists
        std::uint64_t tds = 0, senseless = 0;
    };
    const Counts& counts() const { return counts_; }

  private:
    struct List {
        std::uint32_t nid;
        std::array<std::uint32_t, neural::reg::tm::bars> bar;
        std::uint64_t address; ///< of the next TD
        std::uint32_t size;    ///< likewise
        std::uint32_t left;    ///< TDs, that one included
        std::uint32_t done = 0;
    };
    struct Task {
        std::uint32_t queue;
        nexo_TD_HEADER_t header = {};
        bool makes_sense = false;
    };
    struct DebugEvent {
        _sEventInfo info;
        std::uint64_t time;
    };

    std::uint32_t& at(std::uint32_t offset) { return registers_[(offset - first) / 4]; }
    std::uint32_t pending(std::uint32_t queue) const;
    std::span<std::byte> memory(std::uint64_t address, std::uint64_t size, layer::Access access);
    void push(std::uint32_t queue);
    void abort(std::uint32_t queue);

    void ring() override;
    std::optional<std::uint32_t> most_urgent_queue();
    void start(std::uint32_t queue);
    std::optional<std::uint64_t> execute(const List& list, nexo_TD_HEADER_t& header);
    void end();
    void raise(eNexoTMEvent type, std::uint32_t extra = 0);
    void report();

    static constexpr std::uint32_t first = neural::reg::tm::list_address;
    static constexpr std::uint32_t behind = neural::reg::tm::queue(neural::reg::tm::queues);

    Coprocessor& coprocessor_;
    Line& event_line_;
    Line& debug_line_;
    const std::function<bool()> ready_;
    Reach reach_;
    bool held_ = false, counts_running_ = true;
    std::uint64_t td_time_ = 48; ///< 2 µs
    Counts counts_;

    std::array<std::uint32_t, (behind - first) / 4> registers_ = {};
    std::array<std::deque<List>, neural::reg::tm::queues> queues_;
    std::optional<Task> task_; ///< the TD that runs, of the first list of its queue
    std::uint32_t last_queue_ = 0;
    std::deque<_sEventInfo> events_;
    std::deque<DebugEvent> debug_events_;
};

/// The accelerator's time code, 6 a microsecond, from the counter's 24.
inline constexpr std::uint64_t neural_time_code(std::uint64_t counter) { return counter / 4; }

} // namespace chip
