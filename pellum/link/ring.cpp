/*
 * Passes messages through rings of slots, where the owner bit in a slot's first word hands it to
 * the other side. A two-way ring has two cursors that bound each other, and none marks a cursor
 * with nowhere to go; a one-way ring moves one cursor on each side and relies on the owner bit
 * alone. Message calls work under one lock shared by all rings, and the doorbell rings after its
 * release. IOProcessorInit has to come before the first channel, whose memory comes from the
 * hooks.
 */
#include "pellum/link/ring.h"

#include "arch/processor.h"
#include "pellum/board.h"

#include <cstring>

namespace {

using Slot = pellumIOPMessageEntry;

struct Hooks {
    void* (*allocate)(std::size_t, std::size_t);
    void (*release)(void*);
    void (*lock)(void*);
    void (*unlock)(void*);
    void* context;
    void (*clean)(const void*, std::size_t);
    void (*invalidate)(const void*, std::size_t);
};
Hooks hooks;

class Lock {
  public:
    Lock() {
        if (hooks.lock != nullptr) hooks.lock(hooks.context);
    }
    ~Lock() {
        if (hooks.unlock != nullptr) hooks.unlock(hooks.context);
    }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
};

constexpr std::int32_t none = -1;

std::int32_t next(const sIOPChannel& ring, std::int32_t position) {
    return position + 1 == ring.count ? 0 : position + 1;
}
Slot& slot(const sIOPChannel& ring, std::int32_t position) { return ring.slots[position]; }

/// What this side's slots show in their first word, and what the other side's do.
std::uint32_t own_word(const sIOPChannel& ring) { return static_cast<std::uint32_t>(ring.type); }
std::uint32_t others_word(const sIOPChannel& ring) { return own_word(ring) ^ Slot::owner; }

/// The first word of a slot, before anything else in it.
std::uint32_t word(Slot& from) {
    // A cached copy would hide the other side's change. The acquire load then keeps the later
    // reads of size and argument behind this one.
    if (hooks.invalidate != nullptr) hooks.invalidate(&from, sizeof(Slot));
    return __atomic_load_n(&from.address, __ATOMIC_ACQUIRE);
}
/// The first word gives the slot to its new owner, after everything else in it.
void set_word(Slot& to, std::uint32_t value) {
    // The release store shows the new owner only with size and argument already in place. Cleaning
    // comes last so that it writes back this word too.
    __atomic_store_n(&to.address, value, __ATOMIC_RELEASE);
    arch::barrier(); // the doorbell comes later
    if (hooks.clean != nullptr) hooks.clean(&to, sizeof(Slot));
}
// Only the owner bit counts: a one_way sender, whose own word is 3, reads 1 in a returned slot; 1
// ^ 3 is 2, its owner bit is 0, and the slot is its own.
bool is_own(const sIOPChannel& ring, std::uint32_t first_word) {
    return ((first_word ^ own_word(ring)) & Slot::owner) == 0;
}

// The address must have its two low bits clear, as the flags are OR-ed in: 0x1000 from a one_way
// sender becomes 0x1002.
void fill(const sIOPChannel& ring, Slot& to, std::uint32_t address, std::uint32_t size,
          std::uint32_t argument) {
    to.size = size;
    to.argument = argument;
    set_word(to, others_word(ring) | address);
}

int ring_the_bell(const sIOPChannel& ring) {
    if (ring.doorbell != nullptr) ring.doorbell(ring.argument);
    return 0;
}

/// `prepare` answers the address to send once the slot is known.
template <typename Prepare>
int send_one_way(sIOPChannel* ring, std::uint32_t size, std::uint32_t argument, Prepare prepare) {
    {
        const Lock lock;
        Slot& to = slot(*ring, ring->send);
        if (!is_own(*ring, word(to))) return -1;
        // prepare runs under the lock and after the owner test, so no other sender can be
        // preparing the same slot.
        fill(*ring, to, prepare(static_cast<std::size_t>(ring->send)), size, argument);
        ring->send = next(*ring, ring->send);
        ++ring->sent;
    }
    return ring_the_bell(*ring);
}

} // namespace

void IOProcessorInit(void* (*allocate)(std::size_t, std::size_t), void (*release)(void*),
                     void (*lock)(void*), void (*unlock)(void*), void* context,
                     void (*clean)(const void*, std::size_t),
                     void (*invalidate)(const void*, std::size_t)) {
    hooks = {allocate, release, lock, unlock, context, clean, invalidate};
}

sIOPChannel* IOProcessorChannelCreate(RingType type, Slot* slots, std::int32_t count,
                                      sIOPChannel::DoorBell doorbell, void* argument) {
    auto* const ring = static_cast<sIOPChannel*>(hooks.allocate(1, sizeof(sIOPChannel)));
    if (ring == nullptr) return nullptr;
    *ring = {.doorbell = doorbell,
             .argument = argument,
             .type = type,
             .count = count,
             .slots = slots,
             .receive = 0,
             .send = none,
             .received = 0,
             .sent = 0};
    if (type == RingType::receives_first) return ring; // the other side prepares the slots
    // The sending side owns all slots at the start, so nothing can come until the first Send sets
    // receive.
    ring->receive = none;
    ring->send = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        slots[i].size = slots[i].argument = 0;
        set_word(slots[i], own_word(*ring));
    }
    return ring;
}

void IOProcessorChannelDelete(sIOPChannel* ring) { hooks.release(ring); }

int IOProcessorChannelMessageAvailable(const sIOPChannel* ring) {
    const Lock lock;
    return ring->receive != none && is_own(*ring, word(slot(*ring, ring->receive)));
}

int IOProcessorChannelSend(sIOPChannel* ring, std::uint32_t address, std::uint32_t size,
                           std::uint32_t argument) {
    {
        const Lock lock;
        if (ring->send == none) return -1;
        // No look at the owner bit is needed: in a two-way ring send points only to a slot that
        // creation or a receive has given to this side.
        fill(*ring, slot(*ring, ring->send), address, size, argument);
        if (ring->receive == none) ring->receive = ring->send; // where the answer will come
        const std::int32_t following = next(*ring, ring->send);
        // With two slots and sends_first, the first Send makes receive 0 and send 1; the second
        // finds slot 0 still unanswered and makes send none, so a third gets -1.
        ring->send = following == ring->receive ? none : following;
        ++ring->sent;
    }
    return ring_the_bell(*ring);
}

int IOProcessorChannelReceive(sIOPChannel* ring, std::uint64_t* address, std::uint32_t* size,
                              std::uint32_t* argument) {
    const Lock lock;
    if (ring->receive == none) return -1;
    Slot& from = slot(*ring, ring->receive);
    const std::uint32_t first_word = word(from);
    if (!is_own(*ring, first_word)) return -1;
    *address = first_word & ~Slot::flags;
    *size = from.size;
    *argument = from.argument;
    // Must precede the comparison below: in a ring of one slot, send and following are then both
    // 0, and receive becomes none until an answer is sent.
    if (ring->send == none) ring->send = ring->receive; // the oldest message to answer
    const std::int32_t following = next(*ring, ring->receive);
    ring->receive = following == ring->send ? none : following;
    ++ring->received;
    return 0;
}

int IOProcessorChannelUnidirectionalSend(sIOPChannel* ring, std::uint32_t address,
                                         std::uint32_t size, std::uint32_t argument) {
    return send_one_way(ring, size, argument, [&](std::size_t) { return address; });
}

int IOProcessorChannelUnidirectionalSendText(sIOPChannel* ring, std::byte* pool, std::size_t piece,
                                             const char* text, std::uint32_t size,
                                             std::uint32_t argument) {
    return send_one_way(ring, size, argument, [&](std::size_t position) {
        std::byte* const place = pool + position * piece;
        // With pieces of 128, size 10 copies 11 bytes, so text needs its NUL there; size 128
        // copies 128 and leaves no NUL in the piece.
        const std::size_t with_nul = size < piece ? size + 1 : piece;
        std::memcpy(place, text, with_nul);
        return pellum::board.address_of(place);
    });
}

int IOProcessorChannelUnidirectionalReceive(sIOPChannel* ring, std::uint64_t* address,
                                            std::uint32_t* size, std::uint32_t* argument) {
    const Lock lock;
    Slot& from = slot(*ring, ring->receive);
    const std::uint32_t first_word = word(from);
    if (!is_own(*ring, first_word)) return -1;
    *address = first_word & ~Slot::flags;
    *size = from.size;
    *argument = from.argument;
    // Only after the fields are copied out, because the other side may refill the slot at once.
    set_word(from, others_word(*ring));
    ring->receive = next(*ring, ring->receive);
    ++ring->received;
    return 0;
}

RingStats IOProcessorChannelStats(const sIOPChannel* ring) {
    // The copy is built before the lock goes, so the four values belong to one moment.
    const Lock lock;
    return {ring->sent, ring->received, ring->receive, ring->send};
}
