/*
 * Keeps two rings of eight 128-bit entries and turns their state into interrupt levels. Entries
 * pass through write128 and read128, while masks and control pass through the 32-bit read and
 * write. Each path that changes a queue or the masks ends in report(), which works the levels out
 * anew from counts, masks and error bits, so they can't drift from the registers. The host window
 * keeps masks and enable bits of its own and doesn't touch the queues.
 */
#include "chip/devices/core/mailbox.h"

#include "arch/wrapper/mailbox_registers.h"
#include "chip/devices/core/refuse.h"

namespace chip {

namespace {

using namespace mailbox_registers;

} // namespace

Mailbox::Mailbox(const Events& inbox, const Events& outbox)
    : inbox_{.events = inbox, .room_bit = inbox_space, .data_bit = inbox_data},
      outbox_{.events = outbox, .room_bit = outbox_space, .data_bit = outbox_data} {
    reset();
}

void Mailbox::reset() {
    for (Queue* const queue : {&inbox_, &outbox_}) {
        queue->first = queue->count = 0;
        queue->control = 0;
    }
    // Starts with both kinds of level masked. Empty queues have room, so the room lines would
    // otherwise rise at once.
    masks_ = inbox_.room_bit | inbox_.data_bit | outbox_.room_bit | outbox_.data_bit;
    report();
}

// Full and empty follow from the count at each read and are never stored; control holds only what
// was written and the errors.
std::uint32_t Mailbox::Queue::status() const {
    return control | (count == capacity ? full : 0) | (count == 0 ? empty : 0);
}

void Mailbox::Queue::put(Word128 entry) {
    if (count == capacity) {
        control |= overflow;
        return;
    }
    // The ring wraps: with first at 6 and three entries waiting, the new one lands in slot 9 % 8 =
    // 1.
    entries[(first + count++) % capacity] = entry;
}

// An empty queue yields a zero entry and notes the underflow, which stays until the control
// register is written.
Word128 Mailbox::Queue::take() {
    if (count == 0) {
        control |= underflow;
        return {};
    }
    Word128 entry = entries[first];
    first = (first + 1) % capacity;
    --count;
    // The count goes into the entry after the decrement, so it tells how many still wait: the
    // first of eight carries 7, the last 0. Whatever the sender left in those bits is lost.
    entry.high = (entry.high & ~waiting) | std::uint64_t{count} << waiting_shift;
    return entry;
}

void Mailbox::Queue::report(std::uint32_t masks) const {
    events.data.set(count != 0 && !(masks & data_bit));
    events.room.set(count != capacity && !(masks & room_bit));
    events.overflow.set(control & overflow);
    events.underflow.set(control & underflow);
}

void Mailbox::report() const {
    inbox_.report(masks_);
    outbox_.report(masks_);
}

std::uint64_t Mailbox::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4) refuse("mailbox", offset, "an entry moves as a whole, the rest has 32 bits");
    switch (offset) {
    case mask_set:
        return masks_;
    case mask_clear:
        return masks_;
    case inbox_control:
        return inbox_.status();
    case outbox_control:
        return outbox_.status();
    default:
        refuse("mailbox", offset, "there is no such register");
    }
}

void Mailbox::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4) refuse("mailbox", offset, "an entry moves as a whole, the rest has 32 bits");
    const auto bits = static_cast<std::uint32_t>(value);
    switch (offset) {
    case mask_set:
        masks_ |= bits;
        break;
    case mask_clear:
        masks_ &= ~bits;
        break;
    case inbox_control:
        // The assignment replaces the whole word, so any write, even of zero, drops the overflow
        // and underflow bits; report() then lowers their lines.
        inbox_.control = bits & draining; // kept for the firmware, without effect here
        break;
    case outbox_control:
        outbox_.control = bits & draining;
        break;
    default:
        refuse("mailbox", offset, "there is no such register");
    }
    report();
}

Word128 Mailbox::read128(std::uint64_t offset) {
    if (offset != inbox_dequeue && offset != outbox_dequeue)
        refuse("mailbox", offset, "no entry can be read here");
    const auto entry = offset == inbox_dequeue ? inbox_.take() : outbox_.take();
    report();
    return entry;
}

void Mailbox::write128(std::uint64_t offset, Word128 value) {
    if (offset != inbox_enqueue && offset != outbox_enqueue)
        refuse("mailbox", offset, "no entry can be written here");
    (offset == inbox_enqueue ? inbox_ : outbox_).put(value);
    report();
}

std::uint64_t MailboxHostWindow::read(std::uint64_t offset, unsigned bytes) {
    if (bytes == 4 && (offset == mask_set || offset == mask_clear)) return masks_;
    // The enable bits answer at the offset where the coprocessor's side has the outbox control.
    if (bytes == 4 && offset == outbox_control) return enable_;
    refuse("mailbox's host window", offset, "there is no such register of 32 bits");
}

void MailboxHostWindow::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    const auto bits = static_cast<std::uint32_t>(value);
    if (bytes == 4 && offset == mask_set)
        masks_ |= bits;
    else if (bytes == 4 && offset == mask_clear)
        masks_ &= ~bits;
    else if (bytes == 4 && offset == outbox_control)
        enable_ = bits;
    else
        refuse("mailbox's host window", offset, "there is no such register of 32 bits");
}

} // namespace chip
