/*
 * Keeps entries of one size in a ring over the caller's storage and passes them straight to
 * waiting threads where it can. put serves the first of takers_, else appends, else waits in
 * givers_; take removes the oldest entry and lets the first giver fill the room. Both work inside
 * port::Section and leave it before they wait. A waiter's record lives on its own stack, so it has
 * to be off the list before the call returns.
 */
#include "pellum/tasks/queue.h"

#include "pellum/check.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

namespace pellum {

namespace {

/// Most queues carry pointers or numbers, which need no call.
void copy(void* to, const void* from, std::size_t size) {
    if (size == sizeof(std::uint64_t))
        std::memcpy(to, from, sizeof(std::uint64_t));
    else
        std::memcpy(to, from, size);
}

Queue* all_queues = nullptr;
std::size_t queue_count = 0;
} // namespace

bool create_queues(std::size_t count) {
    delete[] all_queues;
    // Number 0 is left over: with a count of 3 the valid numbers are 1 to 3.
    all_queues = new (std::nothrow) Queue[count + 1];
    queue_count = all_queues != nullptr ? count : 0;
    return all_queues != nullptr;
}

Queue& queue(PELLUMQUEUE number) { return all_queues[number]; }
std::size_t queues() { return queue_count; }

// Runs inside the section of put or take. It goes past everybody who is at least as urgent, so
// equals keep their order of arrival: a normal task that finds high, normal and low goes between
// normal and low.
void Queue::Waiter::enter(Waiter*& list, void* its_entry) {
    entry = its_entry;
    task = port::self();
    event = port::own_event(); // a signal left over from another wait does no harm
    Waiter** at = &list;
    while (*at != nullptr && !port::is_more_urgent(task, (*at)->task))
        at = &(*at)->next;
    next = *at;
    *at = this;
}

bool Queue::Waiter::wait(Waiter*& list, int timeout) {
    while (!done) {
        if (port::wait(event, timeout) == PELLUM_OK) continue;
        const port::Section section;
        // Between the time-out and the section somebody may have served this waiter and unlinked
        // it. The search below has no check for the end of the list, so it may only run while the
        // waiter is still in it.
        if (done) break;
        Waiter** at = &list;
        while (*at != this)
            at = &(*at)->next;
        *at = next;
        return false;
    }
    return true;
}

template <typename Move>
bool Queue::serve(Waiter*& list, Move move) {
    Waiter* const waiter = list;
    if (waiter == nullptr) return false;
    // The waiter is unlinked and its entry moved before it is marked as done and signalled, for
    // its thread may then return and take the record with it.
    list = waiter->next;
    move(waiter->entry);
    waiter->done = true;
    port::signal(waiter->event);
    return true;
}

void Queue::define(std::size_t entry_size, std::size_t depth, void* storage, std::size_t present) {
    *this = {};
    storage_ = static_cast<std::byte*>(storage);
    entry_size_ = entry_size;
    depth_ = depth;
    count_ = present;
}

bool Queue::put(const void* entry, int timeout) {
    Waiter waiter;
    {
        const port::Section section;
        // Takers wait only while the queue is empty, so the direct way overtakes no older entry.
        // count_ stays 0, and the events have nothing to learn.
        if (serve(takers_, [&](void* place) { copy(place, entry, entry_size_); })) return true;
        if (count_ < depth_) {
            append(entry);
            if (has_events_) tell();
            return true;
        }
        if (timeout == 0) return false;
        waiter.enter(givers_, const_cast<void*>(entry));
    }
    return waiter.wait(givers_, timeout);
}

bool Queue::take(void* entry, int timeout) {
    Waiter waiter;
    {
        const port::Section section;
        if (count_ > 0) {
            remove(entry);
            // Givers wait only while the queue is full. At a depth of 4 the count goes to 3 and
            // back to 4 within one section, so no other thread gets the room first.
            serve(givers_, [&](const void* brought) { append(brought); });
            if (has_events_) tell();
            return true;
        }
        if (timeout == 0) return false;
        waiter.enter(takers_, entry);
    }
    return waiter.wait(takers_, timeout);
}

void Queue::forget(TASK task) {
    const port::Section section;
    for (Waiter** at : {&takers_, &givers_}) {
        while (*at != nullptr && (*at)->task != task)
            at = &(*at)->next;
        if (*at != nullptr) *at = (*at)->next;
    }
}

void Queue::append(const void* entry) {
    // With depth 4, first_ 3 and count_ 2 the sum is 5, and the entry goes to place 1. Callers
    // make sure of room, so one subtraction is enough.
    const std::size_t at = first_ + count_ < depth_ ? first_ + count_ : first_ + count_ - depth_;
    copy(storage_ + at * entry_size_, entry, entry_size_);
    ++count_;
}

void Queue::remove(void* entry) {
    copy(entry, storage_ + first_ * entry_size_, entry_size_);
    first_ = first_ + 1 < depth_ ? first_ + 1 : 0;
    --count_;
}

void Queue::attach(QueueCondition condition, SEMA event) {
    const port::Section section;
    events_[static_cast<std::size_t>(condition)] = event;
    watch();
}

void Queue::announce(std::size_t entries, SEMA event) {
    const port::Section section;
    auto place = std::ranges::find(announcements_, event, &Announcement::event);
    if (place != std::end(announcements_))
        entries = std::min(entries, place->entries); // the thread then looks at all that it wants
    else
        place = std::ranges::find(announcements_, SEMA{0}, &Announcement::event);
    PELLUM_CHECK_TEXT(ASSERT, "place != end", place != std::end(announcements_), return );
    *place = {event, entries};
    watch();
}

void Queue::watch() {
    // put and take call tell only while this is set. The call below gives a new event the present
    // state at once instead of after the next change.
    has_events_ = std::ranges::any_of(events_, [](SEMA it) { return it != 0; }) ||
                  std::ranges::any_of(announcements_, [](const auto& it) { return it.event != 0; });
    tell();
}

bool Queue::holds(QueueCondition condition) const {
    switch (condition) {
    case QueueCondition::not_empty:
        return count_ > 0;
    case QueueCondition::not_full:
        return count_ < depth_;
    case QueueCondition::full:
        return count_ == depth_;
    default:
        return count_ == 0;
    }
}

// A signal may let another thread run, which may change the queue: each condition is looked at when
// its turn comes.
void Queue::tell() {
    for (std::size_t i = 0; i < std::size(events_); ++i) {
        if (events_[i] == 0) continue;
        if (holds(static_cast<QueueCondition>(i)))
            port::signal(events_[i]);
        else
            port::clear(events_[i]);
    }
    // The place is emptied before the signal, so the event comes once, and a thread that runs at
    // once may announce again.
    for (Announcement& it : announcements_)
        if (it.event != 0 && count_ >= it.entries) port::signal(std::exchange(it, {}).event);
}

} // namespace pellum
