/*
 * Queues lists of TDs and runs them one at a time, driven by register writes and a single alarm. A
 * write may push a list, and wake() then sets the alarm; ring() ends the TD that runs and starts
 * the next. start() does the layer's arithmetic at once and lets the alarm mark when the TD counts
 * as finished. Along the way raise() fills two FIFOs that register reads drain, and report()
 * derives both interrupt lines from them.
 */
#include "chip/devices/neural/task_manager.h"

#include "chip/devices/core/refuse.h"
#include "platform/kedri/registers.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace chip {

namespace tmr = neural::reg::tm;
namespace td = neural::td;

namespace {

constexpr std::uint32_t abort_tunable = tmr::abort + 4; ///< belongs to the engine's settings
/// Eight cores with 256 multipliers each, at 1 GHz.
constexpr std::uint64_t steps_per_tick = 8 * 256 * 1000 / 24;

template <typename T>
T take(std::deque<T>& fifo) {
    // Reading an empty FIFO is allowed and gives a value-initialized element.
    if (fifo.empty()) return {};
    const T oldest = fifo.front();
    fifo.pop_front();
    return oldest;
}

} // namespace

TaskManager::TaskManager(Coprocessor& coprocessor, Line& events, Line& debug_events,
                         std::function<bool()> ready)
    : coprocessor_(coprocessor), event_line_(events), debug_line_(debug_events),
      ready_(std::move(ready)) {
    at(tmr::config) = tmr::queues_enabled;
}

// Counts, the reach, the hold and the TD time survive. report() comes last: with status and enable
// zeroed and both FIFOs empty, it lowers the lines.
void TaskManager::reset() {
    coprocessor_.set_alarm(*this, Clock::never);
    registers_ = {};
    at(tmr::config) = tmr::queues_enabled;
    queues_ = {};
    task_.reset();
    events_.clear();
    debug_events_.clear();
    report();
}

// A list stays in its queue until its last TD has ended, so this covers the running one as well.
bool TaskManager::has_work() const {
    return std::ranges::any_of(queues_, [](const auto& lists) { return !lists.empty(); });
}

void TaskManager::hold(bool held) {
    held_ = held;
    wake();
}

// --- registers -----------------------------------------------------------------------------------

bool TaskManager::has(std::uint64_t offset) {
    // abort_tunable lies inside the range but is left to the engine's memory, so it needs power
    // and is lost with the other settings.
    return offset >= first && offset < behind && offset != abort_tunable;
}

std::uint32_t TaskManager::pending(std::uint32_t queue) const {
    std::uint32_t tds = 0;
    for (const List& list : queues_[queue])
        tds += list.left;
    // Can't go below 0, because the running TD is still included in its list's `left`. With 3 and
    // 5 TDs left and one of them running, the answer is 8, or 7 when only waiting TDs count.
    if (task_ && task_->queue == queue && !counts_running_) --tds;
    return std::min(tds, 0xffffu);
}

std::uint32_t TaskManager::read(std::uint32_t offset) {
    switch (offset) {
    case tmr::event_count:
        return static_cast<std::uint32_t>(events_.size());
    case tmr::event:
        return take(events_).word;
    case tmr::debug_count:
        return static_cast<std::uint32_t>(debug_events_.size());
    case tmr::debug_event: {
        // Taking the event also stores its time in two registers, so the time has to be read after
        // the event and before the next one is taken.
        const DebugEvent event = take(debug_events_);
        at(tmr::debug_time_low) = static_cast<std::uint32_t>(event.time);
        at(tmr::debug_time_high) = static_cast<std::uint32_t>(event.time >> 32);
        return event.info.word;
    }
    case tmr::status:
        return task_ ? 0 : tmr::idle;
    case tmr::abort: // an abort is done when it has been looked at once
        return std::exchange(at(offset), at(offset) & ~tmr::abort_request);
    }
    for (std::uint32_t queue = 0; queue < tmr::queues; ++queue)
        if (offset == tmr::queue(queue) + tmr::queue_pending) return pending(queue);
    return at(offset);
}

void TaskManager::write(std::uint32_t offset, std::uint32_t value) {
    // Writing ones to the interrupt status clears those bits; elsewhere the value is stored as it
    // is.
    at(offset) = offset == tmr::interrupt_status ? at(offset) & ~value : value;
    // Address, size and slot registers must be written before this one, since push() reads them
    // now. The queue is in bits 8-10: 0x300 pushes to queue 3.
    if (offset == tmr::list_push) push(value >> 8 & 7);
    if (offset == tmr::abort && (value & tmr::abort_request)) abort(value & 7);
    if (offset == tmr::interrupt_status || offset == tmr::interrupt_enable) report();
    wake();
}

/// The list gets the NID of its first TD, and the BARs of the slot that has this NID.
void TaskManager::push(std::uint32_t queue) {
    const std::uint32_t base = tmr::queue(queue), address = at(tmr::list_address);
    const auto* const slot = std::ranges::find_if(
        tmr::slot, [&](const tmr::Slot& it) { return at(base + it.address) == address; });
    // The prepare register is used up here, so each push needs it set to 1 again.
    if (std::exchange(at(base + tmr::queue_prepare), 0) != 1 || slot == std::end(tmr::slot) ||
        !(at(base + slot->nid) & tmr::nid_valid) || (at(tmr::list_size) & 0xffff) == 0)
        refuse("task manager", tmr::list_push, "a list is pushed that no slot describes");

    // The size field holds words less one, and the low half the number of TDs: 0x000B0002 means 2
    // TDs, the first of 48 bytes.
    List list{.nid = at(base + slot->nid) >> 8 & 0xff,
              .bar = {},
              .address = address,
              .size = 4 * ((at(tmr::list_size) >> 16 & 0xff) + 1),
              .left = at(tmr::list_size) & 0xffff};
    // Copied, so the slot's BARs can be rewritten while this list waits.
    std::copy_n(&at(base + slot->bar), tmr::bars, list.bar.begin());
    std::uint32_t Hdr0 = 0;
    if (const std::span bytes = memory(address, 4, layer::Access::read); !bytes.empty())
        std::memcpy(&Hdr0, bytes.data(), sizeof(Hdr0));
    if (td::NetID.of(Hdr0) != list.nid) list.size = 0; // it has no BARs, then, and makes no sense
    queues_[queue].push_back(list);
    ++counts_.pushed;
}

void TaskManager::abort(std::uint32_t queue) {
    // With no TD running, clearing the queue can't remove the list that end() will need.
    if (task_ || (at(tmr::config) & tmr::queues_enabled))
        refuse("task manager", tmr::abort, "a queue is aborted while TDs can run");
    counts_.aborted += queues_[queue].size();
    queues_[queue].clear();
}

// --- running -------------------------------------------------------------------------------------

void TaskManager::wake() {
    // While a TD runs, the alarm marks its end; setting it to now would cut the TD short.
    if (!task_ && has_work()) coprocessor_.set_alarm(*this, coprocessor_.now());
}

void TaskManager::ring() {
    // Comes before the checks, so a TD that has started also ends when the manager is held or its
    // queues are disabled. If nothing can start, no alarm is set and the lists wait for the next
    // wake().
    if (task_) end();
    if (held_ || !(at(tmr::config) & tmr::queues_enabled)) return;
    if (const auto queue = most_urgent_queue(); queue && ready_()) start(*queue);
}

std::optional<std::uint32_t> TaskManager::most_urgent_queue() {
    const auto priority = [this](std::uint32_t queue) {
        return at(tmr::queue(queue) + tmr::queue_priority) & tmr::priority_mask;
    };
    std::optional<std::uint32_t> best;
    // Equal priorities go to the lower queue number. The choice is made anew for each TD, so a
    // more urgent queue can cut in between two TDs of a list.
    for (std::uint32_t queue = 0; queue < tmr::queues; ++queue)
        if (!queues_[queue].empty() && (!best || priority(queue) > priority(*best))) best = queue;
    return best;
}

void TaskManager::start(std::uint32_t queue) {
    const List& list = queues_[queue].front();
    task_ = Task{queue};
    std::optional<std::uint64_t> steps;
    {
        const HeldTime held(coprocessor_);
        steps = execute(list, task_->header);
    }
    task_->makes_sense = steps.has_value();
    if (task_->makes_sense) {
        // A switch is told at a list's first TD, and when another queue ran since. last_queue_ is
        // updated only afterwards, as the event carries the previous queue.
        if (list.done == 0 || queue != last_queue_) raise(NEXO_TM_EVENT_TASK_SWITCH, last_queue_);
        if (list.left == 1) raise(NEXO_TM_EVENT_LAST_TD_FETCHED);
        raise(NEXO_TM_EVENT_START);
    }
    last_queue_ = queue;
    // With the default 48 ticks, 170666 steps at 85333 a tick make 50. A TD that makes no sense
    // takes just the fixed part.
    coprocessor_.set_alarm(*this,
                           coprocessor_.now() + td_time_ + steps.value_or(0) / steps_per_tick);
}

std::span<std::byte> TaskManager::memory(std::uint64_t address, std::uint64_t size,
                                         layer::Access access) {
    // Reads may go below shared memory, but not to address 0. An empty span is how a refusal
    // reaches the callers.
    const std::uint64_t lowest = access == layer::Access::write ? kedri::shared_base : 1;
    constexpr std::uint64_t limit = std::uint64_t{kedri::shared_base} + kedri::shared_size;
    if (size == 0 || address < lowest || address + size > limit) return {};
    if (reach_ && !reach_(address, size, access)) return {};
    return coprocessor_.memory(address, size);
}

std::optional<std::uint64_t> TaskManager::execute(const List& list, nexo_TD_HEADER_t& header) {
    std::array<std::uint32_t, layer::register_count> words = {};
    const auto write = [&](std::uint32_t index, std::uint32_t value) {
        // An index below first_register wraps to a huge number and fails the next check, so one
        // comparison covers both ends. Words that the TD doesn't write stay 0.
        const std::uint32_t place = index - layer::first_register;
        if (place < words.size()) words[place] = value;
    };
    // The header's last flag has to agree with the count given at the push, in both directions.
    if (!td::parse(memory(list.address, list.size, layer::Access::read), header, write) ||
        td::Last.of(header.Hdr0) != (list.left == 1))
        return std::nullopt;

    const auto through_bar = [&](layer::Place place, std::uint64_t size, layer::Access access) {
        // A BAR of 0 counts as unset, and the layer gets no memory through it.
        const bool is_set = place.bar < list.bar.size() && list.bar[place.bar] != 0;
        return is_set ? memory(std::uint64_t{list.bar[place.bar]} + place.offset, size, access)
                      : std::span<std::byte>{};
    };
    return layer::compute(std::bit_cast<layer::Registers>(words), through_bar);
}

void TaskManager::end() {
    std::deque<List>& lists = queues_[task_->queue];
    List& list = lists.front();
    nexo_TD_HEADER_t& header = task_->header;
    ++counts_.tds;
    // The header can't be relied on, so a new one is made that enables just these two events, with
    // the number of TDs done as its ID. Setting `left` to 1 drops the rest of the list below.
    if (!task_->makes_sense) {
        ++counts_.senseless;
        header = {};
        td::TaskID.put(header.Hdr0, list.done);
        header.Hdr2 = 1 << NEXO_TM_EVENT_FINISH;
        header.Hdr3 = 1 << NEXO_TM_EVENT_DEBUG_FIRST;
        raise(NEXO_TM_EVENT_DEBUG_FIRST);
        list.left = 1;
    }
    // Must come before the list is popped and task_ is reset, because raise() takes the NID and
    // the header from them.
    raise(NEXO_TM_EVENT_FINISH);
    at(tmr::last_committed) = _sEventInfo::of(0, list.nid, td::TaskID.of(header.Hdr0)).word;

    ++list.done;
    // Each TD names its successor: an offset from BAR 0, and a size in words less one.
    list.address = std::uint64_t{list.bar[0]} + header.Hdr5;
    list.size = 4 * (td::NextSize.of(header.Hdr1) + 1);
    if (--list.left == 0) {
        lists.pop_front();
        ++counts_.finished;
    }
    task_.reset();
}

// --- events --------------------------------------------------------------------------------------

/// Tells of the TD that runs. A full FIFO loses the event.
void TaskManager::raise(eNexoTMEvent type, std::uint32_t extra) {
    // An event's type is its bit number in the header: Hdr3 enables it for the debug FIFO, Hdr2
    // for the other. One event can enter both, but only the debug entry keeps the time and
    // `extra`.
    const nexo_TD_HEADER_t& header = task_->header;
    const std::uint32_t nid = queues_[task_->queue].front().nid, tid = td::TaskID.of(header.Hdr0);
    if ((header.Hdr3 >> type & 1) && debug_events_.size() < tmr::debug_count_mask)
        debug_events_.push_back(
            {_sEventInfo::of(type, nid, tid, extra), neural_time_code(coprocessor_.now())});
    if ((header.Hdr2 >> type & 1) && events_.size() < tmr::event_fifo_size)
        events_.push_back(_sEventInfo::of(type, nid, tid));
    report();
}

/// An interrupt that is acknowledged before its FIFO is empty comes again.
void TaskManager::report() {
    // Bits are only added here. Draining a FIFO leaves its bit and line up until the status is
    // written, and a disabled interrupt still sets its bit, so enabling it later raises the line.
    std::uint32_t& status = at(tmr::interrupt_status);
    if (!events_.empty()) status |= tmr::event_interrupt;
    if (!debug_events_.empty()) status |= tmr::debug_interrupt;
    const std::uint32_t raised = status & at(tmr::interrupt_enable);
    event_line_.set(raised & tmr::event_interrupt);
    debug_line_.set(raised & tmr::debug_interrupt);
}

} // namespace chip
