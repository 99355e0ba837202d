#pragma once
// One direction of a mailbox between the core and its host: eight entries of 128 bits, the inbox
// filled by the host, the outbox by the firmware. What stands in an entry is its users' business
// (link/route.h).

#include "arch/mmio.h"
#include "kernel/devices/device.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/sync/semaphore.h"

#include <cstdint>

/// How messages go through a mailbox: with 64 bits an entry, or with 128.
enum class kor_mailbox_kind : std::uint32_t { word_1 = 1, word_2 = 2, word_18 = 18, pair = 256 };

struct dev_mailbox128 : kor_device {
    enum class Direction : std::uint8_t { sending, receiving };

    /// Interrupt identifiers.
    struct Interrupts {
        std::uint32_t data;
        std::uint32_t space;
        std::uint32_t overflow;
        std::uint32_t underflow;
        std::uint32_t doorbell = 0; ///< firmware's own, in place of the one for space; 0: none
    };

    /// Places in the register window, and the sources' bits in its masks.
    struct Registers {
        std::uint32_t control, enqueue, dequeue;
        std::uint32_t space_bit, data_bit;
        std::uint32_t sources() const { return space_bit | data_bit; }
    };

    constexpr dev_mailbox128(Direction direction, const Interrupts& interrupts,
                             std::uint32_t ap_distance);

    Direction direction;
    Interrupts interrupts;
    kor_mailbox_kind kind = kor_mailbox_kind::pair;

    // For blocks with several mailboxes, and those that several processors share.
    std::uint8_t bank = 0;          ///< which of the block's inboxes, beside the first one
    bool shared = false;            ///< another processor owns the masks
    kor_device remote_doorbell_reg; ///< tells the other side that a bank is empty
    std::uint8_t remote_doorbell_bit = 0;

    /// The host's view of the interrupts, so far behind the registers; 0: not reachable.
    std::uint32_t ap_distance;
    kor_device ap_instance;
    std::uint32_t ap_enable = 0; ///< kept over a loss of power, and the masks with it
    std::uint32_t ap_masks = 0;

    Registers at{};
    bool xmt_only = false, rcv_only = false;
    bool active = false;                          ///< an entry has gone through
    _kor_semaphore semaphore{};                   ///< signalled whenever there may be room again
    kor_interrupt_handler room_handler = nullptr; ///< who else waits for that
    void* room_argument = nullptr;
};
extern dev_mailbox128 _kor_inbox, _kor_outbox;
extern kor_device* const KOR_DEV_WRAPPER_INBOX;
extern kor_device* const KOR_DEV_WRAPPER_OUTBOX;
extern kor_device* const KOR_DEV_WISP_OUTBOX; ///< the same one

namespace kor_mbox {
/// Handles the arrival of entries, in interrupt context. Null removes the handler.
using attach = kor_slot<3, kor_status(kor_interrupt_handler, void* argument)>;
/// A time limit in microseconds: 0 never waits, KOR_FOREVER never gives up. KOR_ST_FULL or
/// KOR_ST_TIMED_OUT when the entry found no room.
using send = kor_slot<4, kor_status(const arch::Word128* entry, std::uint32_t time)>;
/// KOR_ST_NO_MEMORY when there is none; what is stored is then zero.
using receive = kor_slot<5, kor_status(arch::Word128* entry)>;
/// As many as there are, up to `count`, which then tells how many they were. Answers
/// more_waiting, KOR_ST_OK when the mailbox is empty now, KOR_ST_NO_MEMORY when it was before.
using receive_many = kor_slot<6, kor_status(arch::Word128* entries, std::uint32_t* count)>;
inline constexpr kor_status more_waiting = 1;
/// 1 when an entry would find room. Otherwise 0, and the handler is called once, in interrupt
/// context, as soon as there may be room again.
using ask_for_room = kor_slot<7, std::uint32_t(kor_interrupt_handler, void* argument)>;
} // namespace kor_mbox

/// Operations besides the common ones.
enum : std::uint32_t {
    KOR_MBOX_STOP = 2,
    KOR_MBOX_READ_REGISTER = 10, ///< argument: which; stores 32 bits
    KOR_MBOX_SET_CONTROL = 20,   ///< argument: 0 or 1
    KOR_MBOX_ENABLE_DATA = 21,   ///< argument: whether arriving entries interrupt
    KOR_MBOX_DRAIN = 22,         ///< drops what is in the inbox
    KOR_MBOX_GET_KIND = 23,      ///< stores 32 bits
    KOR_MBOX_AP_DOORBELL = 24,   ///< argument: whether entries interrupt the host
};
enum class kor_mbox_register : std::uint32_t { control = 1, masks, ap_status };
