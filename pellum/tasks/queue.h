#pragma once
// Queues of entries of one size, copied in and out by value. Any number of threads may use a queue
// at both ends; who waits longest among the most urgent is served first. Nothing allocates.
//
// A queue may carry events that follow its state, which is how a thread waits for several queues
// and other things at once.

#include "pellum/types.h"

#include <span>

namespace pellum {

enum class QueueCondition : std::uint8_t { not_empty, not_full, full, empty };

class Queue {
  public:
    /// Over the caller's storage of depth * entry_size bytes, the first `present` entries of which
    /// are in the queue from the start.
    void define(std::size_t entry_size, std::size_t depth, void* storage, std::size_t present = 0);

    /// False when the time is up. With a time-out of 0 both may be called with interrupts masked or
    /// in one.
    bool put(const void* entry, int timeout = 0);
    bool take(void* entry, int timeout = 0);

    /// From now on the event is signalled while the condition holds and pending while it doesn't. 0
    /// detaches.
    void attach(QueueCondition condition, SEMA event);
    SEMA attached(QueueCondition condition) const {
        return events_[static_cast<std::size_t>(condition)];
    }

    /// Signals the event once, as soon as there are that many entries: for a thread that looks into
    /// several queues and takes what it needs from all or none. Two events may wait here.
    void announce(std::size_t entries, SEMA event);

    /// The task has been ended while it may have waited here.
    void forget(TASK task);

    std::size_t count() const { return count_; }
    std::size_t depth() const { return depth_; }

  private:
    /// A thread that waits for an entry, or for room for the one it brings. Whoever ends the wait
    /// moves the entry for it, so that nobody comes in between.
    struct Waiter {
        void* entry = nullptr;
        TASK task = 0;
        SEMA event = 0;
        Waiter* next = nullptr;
        bool done = false;

        void enter(Waiter*& list, void* its_entry);
        bool wait(Waiter*& list, int timeout);
    };
    /// Takes the next waiter out and wakes it once `move` has served its entry.
    template <typename Move>
    static bool serve(Waiter*& list, Move move);
    struct Announcement {
        SEMA event = 0;
        std::size_t entries = 0;
    };

    void append(const void* entry);
    void remove(void* entry);
    bool holds(QueueCondition condition) const;
    void watch();
    void tell();

    std::byte* storage_ = nullptr;
    std::size_t entry_size_ = 0;
    std::size_t depth_ = 0;
    std::size_t first_ = 0;
    std::size_t count_ = 0;
    Waiter* takers_ = nullptr;
    Waiter* givers_ = nullptr;
    SEMA events_[4] = {};
    Announcement announcements_[2] = {};
    bool has_events_ = false;
};

/// The queues that CQueuePool hands out, by number from 1 on.
bool create_queues(std::size_t count);
Queue& queue(PELLUMQUEUE number);
std::size_t queues();

} // namespace pellum

inline std::size_t pellumQueueCount(PELLUMQUEUE queue) { return pellum::queue(queue).count(); }
