/*
 * Passes commands by value through a queue and carries the receiver's answer back to a caller that
 * waits. call links a record on its own stack into senders_ under a new ticket; acknowledge finds
 * it by that ticket, copies the command back and wakes the caller. Both change the list inside
 * port::Section, as do the other methods that search it. open has to come first, since it provides
 * the storage and the command size.
 */
#include "pellum/tasks/mailbox.h"

#include "pellum/port/port.h"

#include <cstring>
#include <new>

namespace pellum {

struct Mailbox::Sender {
    std::uint64_t ticket;
    void* command;
    TASK task;
    SEMA event;
    Sender* next;
    bool answered = false;
};

namespace {

Mailbox* all_mailboxes = nullptr;
std::size_t mailbox_count = 0;

std::uint64_t& ticket_of(void* command) { return static_cast<Mailbox::Header*>(command)->ticket; }

} // namespace

bool create_mailboxes(std::size_t count) {
    delete[] all_mailboxes;
    // Numbers start at 1, so a count of 3 needs four elements.
    all_mailboxes = new (std::nothrow) Mailbox[count + 1];
    mailbox_count = all_mailboxes != nullptr ? count : 0;
    return all_mailboxes != nullptr;
}

Mailbox& mailbox(MBOX number) { return all_mailboxes[number]; }
std::size_t mailboxes() { return mailbox_count; }

bool Mailbox::open(std::size_t command_size, std::size_t depth) {
    close();
    storage_ = new (std::nothrow) std::byte[command_size * depth];
    if (storage_ == nullptr) return false;
    command_size_ = command_size;
    queue_.define(command_size, depth, storage_);
    return true;
}

void Mailbox::close() {
    delete[] storage_;
    *this = {};
}

bool Mailbox::send(void* command) {
    ticket_of(command) = 0;
    return queue_.put(command);
}

int Mailbox::call(void* command, int timeout) {
    Sender sender{0, command, port::self(), port::own_event(), nullptr};
    {
        const port::Section section;
        // Counting up before use makes the first ticket 1, as 0 means that nobody waits.
        sender.ticket = ticket_of(command) = ++last_ticket_;
        sender.next = senders_;
        senders_ = &sender;
    }
    // The record is linked by now. Otherwise a receiver could take the command at once, miss the
    // ticket and drop the command as withdrawn.
    bool waits = queue_.put(command, timeout < 0 ? PELLUM_FOR_EVER : 0);
    while (waits && !sender.answered)
        waits = port::wait(sender.event, timeout) == PELLUM_OK;

    // An answer may still arrive between the time-out and this section, so the flag decides, not
    // the wait.
    const port::Section section;
    if (sender.answered) return PELLUM_OK;
    *find(sender.ticket) = sender.next;
    return PELLUM_WAIT_TIMEOUT;
}

bool Mailbox::receive(void* command, int timeout) {
    while (queue_.take(command, timeout)) {
        const port::Section section;
        if (ticket_of(command) == 0 || *find(ticket_of(command)) != nullptr) return true;
    }
    return false;
}

void Mailbox::acknowledge(const void* command) {
    const std::uint64_t ticket = static_cast<const Header*>(command)->ticket;
    if (ticket == 0) return;
    const port::Section section;
    Sender** const at = find(ticket);
    Sender* const sender = *at;
    if (sender == nullptr) return;
    *at = sender->next;
    // The copy comes before the flag, because the caller may return as soon as it sees that.
    std::memcpy(sender->command, command, command_size_);
    sender->answered = true;
    port::signal(sender->event);
}

void Mailbox::forget(TASK task) {
    queue_.forget(task);
    const port::Section section;
    Sender** at = &senders_;
    while (*at != nullptr && (*at)->task != task)
        at = &(*at)->next;
    if (*at != nullptr) *at = (*at)->next;
}

/// Where the sender with this ticket is linked; the end of the list when he has gone.
Mailbox::Sender** Mailbox::find(std::uint64_t ticket) {
    Sender** at = &senders_;
    while (*at != nullptr && (*at)->ticket != ticket)
        at = &(*at)->next;
    return at;
}

} // namespace pellum
