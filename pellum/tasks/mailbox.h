#pragma once
// Commands from any thread to the one that serves a mailbox. A command is copied when it is sent,
// so that it outlives its sender's patience. Whoever waits gets what the receiver has made of the
// command back into his own record; a command whose sender has given up before it was received is
// never seen.

#include "pellum/tasks/queue.h"

namespace pellum {

class Mailbox {
  public:
    /// Every command starts with this. It belongs to the mailbox.
    struct Header {
        std::uint64_t ticket; ///< of a sender who waits; 0: nobody does
        std::uint64_t reserved[3];
    };

    /// False without memory.
    bool open(std::size_t command_size, std::size_t depth);
    /// The mailbox must be out of use; senders are not told.
    void close();

    /// Doesn't wait for the receiver. False when the mailbox is full.
    bool send(void* command);
    /// Sends and waits until the receiver acknowledges. PELLUM_OK or PELLUM_WAIT_TIMEOUT; the
    /// latter also when the mailbox is full, unless the sender waits for ever.
    int call(void* command, int timeout);

    /// The next command. False when none has come in time; an event may well have announced one
    /// that was withdrawn since.
    bool receive(void* command, int timeout = 0);
    /// Gives the received command back to its sender, if that still waits.
    void acknowledge(const void* command);

    /// The task has been ended while it may have waited here. It counts as having given up.
    void forget(TASK task);

    /// Signalled while there are commands; 0 detaches.
    void attach(SEMA event) { queue_.attach(QueueCondition::not_empty, event); }
    SEMA attached() const { return queue_.attached(QueueCondition::not_empty); }

  private:
    struct Sender;
    Sender** find(std::uint64_t ticket);

    Queue queue_;
    std::byte* storage_ = nullptr;
    std::size_t command_size_ = 0;
    std::uint64_t last_ticket_ = 0;
    Sender* senders_ = nullptr;
};

/// The mailboxes that CMailboxPool hands out, by number from 1 on.
bool create_mailboxes(std::size_t count);
Mailbox& mailbox(MBOX number);
std::size_t mailboxes();

} // namespace pellum
