/*
 * Moves 128-bit entries through a mailbox's hardware queues, with one device for each direction.
 * Start picks registers and bits by direction and bank, maps the windows and attaches the
 * handlers, with the mailbox's sources masked. A sender that meets a full queue unmasks the space
 * interrupt and waits on the semaphore, or leaves a handler; the interrupt masks itself again and
 * tells them to try anew. A receiver doesn't wait but gets a status when the queue is empty. The
 * outbox also reaches the host's side and carries its settings over a loss of power.
 */
#include "kernel/devices/mailbox.h"

#include "arch/processor.h"
#include "arch/wrapper/mailbox_registers.h"
#include "kernel/power/power.h"
#include "kernel/power/power_state.h"
#include "kernel/sync/wait.h"

#include <algorithm>
#include <utility>

namespace {

using namespace mailbox_registers;

constexpr std::size_t window = 0x4000; // also the distance of what follows a mailbox

dev_mailbox128& self(kor_device* device) { return *static_cast<dev_mailbox128*>(device); }

bool is_receiving(const dev_mailbox128& mailbox) {
    return mailbox.direction == dev_mailbox128::Direction::receiving;
}

std::uint32_t read(const kor_device* handle, std::uint32_t offset) {
    return arch::read32(KOR_DEV_REGISTER("mailbox", handle, offset));
}
void write(const kor_device* handle, std::uint32_t offset, std::uint32_t value) {
    arch::write32(KOR_DEV_REGISTER("mailbox", handle, offset), value);
}

// Setting and clearing have a register each, so one write changes the given sources and leaves the
// rest. The masks of a shared block are left alone.
void mask(const dev_mailbox128& mailbox, std::uint32_t sources, bool masked) {
    if (!mailbox.shared) write(&mailbox, masked ? mask_set : mask_clear, sources);
}

// --- start and stop ---------------------------------------------------------------------------

dev_mailbox128::Registers registers_of(const dev_mailbox128& mailbox) {
    if (!is_receiving(mailbox))
        return {outbox_control, outbox_enqueue, outbox_dequeue, outbox_space, outbox_data};
    const dev_mailbox128::Registers first{inbox_control, inbox_enqueue, inbox_dequeue, inbox_space,
                                          inbox_data};
    const std::uint32_t bank = mailbox.bank;
    if (bank == 0) return first;
    // Each bank has four bits: bank 1 has its space in bit 16 and its data in bit 18, bank 2 in
    // bits 20 and 22.
    const std::uint32_t space_bit = 1u << (12 + 4 * bank), data_bit = 1u << (14 + 4 * bank);
    // Who shares a block sees its own bank as the first one.
    if (mailbox.shared) return {first.control, first.enqueue, first.dequeue, space_bit, data_bit};
    // The others follow the outbox.
    return {outbox_control + 4 * bank, outbox_enqueue + 32 * bank, outbox_dequeue + 32 * bank,
            space_bit, data_bit};
}

/// Whoever waits looks for room again, and asks anew if there is none.
void tell_of_room(dev_mailbox128& mailbox) {
    KOR_semaphore_signal(&mailbox.semaphore);
    // The handler is taken out before it is called. It serves once, and if it asks for room again
    // from within, its new request isn't wiped out.
    if (const auto handler = std::exchange(mailbox.room_handler, nullptr))
        handler(mailbox.room_argument);
}

void handle_space(void* device) {
    dev_mailbox128& mailbox = *static_cast<dev_mailbox128*>(device);
    // Source and interrupt go off before anyone is told. A handler may ask again at once, and
    // masking after that would undo its request.
    mask(mailbox, mailbox.at.space_bit, true);
    KOR_interrupt_disable(mailbox.interrupts.space);
    tell_of_room(mailbox);
}

void handle_error(void* device) {
    dev_mailbox128* const handle = static_cast<dev_mailbox128*>(device);
    const std::uint32_t control = read(handle, handle->at.control);
    if (!(control & (overflow | underflow))) return;
    // With the flag cleared, read_register answers that the mailbox isn't present and touches no
    // register.
    handle->rdi_mapped = 0; // the crash log leaves it alone
    KOR_abort("Mbox:%s (h=%p %x=%x)", control & overflow ? "overflow" : "underflow",
              static_cast<void*>(handle), handle->at.control, control);
}

void power_changed(void* device, std::uint32_t previous, std::uint32_t next);

kor_status map_windows(dev_mailbox128& mailbox) {
    // The host's window is reckoned from the physical address, so this has to come before the
    // mailbox is moved to its bank and before it is mapped.
    if (mailbox.ap_distance)
        KOR_dev_configure_mmio(&mailbox.ap_instance, mailbox.registers + mailbox.ap_distance,
                               window);
    // Bank 1 of a shared block lies two windows on, at 0x8000, and bank 2 three, at 0xc000.
    if (mailbox.shared && mailbox.bank) mailbox.registers += (mailbox.bank + 1u) * window;
    mailbox.size = window;
    // A bank without a doorbell interrupt of its own rings a remote register when it runs empty;
    // only then is that register mapped.
    const bool rings = mailbox.bank && !mailbox.interrupts.doorbell;
    for (kor_device* const device :
         {static_cast<kor_device*>(&mailbox), rings ? &mailbox.remote_doorbell_reg : nullptr,
          mailbox.ap_distance ? &mailbox.ap_instance : nullptr})
        if (device)
            if (const kor_status status = KOR_dev_map_registers(device)) return status;
    return KOR_ST_OK;
}

kor_status attach_handlers(dev_mailbox128& mailbox) {
    struct Interrupt {
        std::uint32_t identifier;
        kor_interrupt_handler handler;
        bool enabled;
    };
    const dev_mailbox128::Interrupts& own = mailbox.interrupts;
    // Errors are enabled at once, while the space interrupt waits for announce_room. An identifier
    // of 0 means that the mailbox has no such line.
    for (const Interrupt& interrupt : {Interrupt{own.space, handle_space, false},
                                       {own.overflow, handle_error, true},
                                       {own.underflow, handle_error, true},
                                       {own.doorbell, handle_space, false}}) {
        if (interrupt.identifier == 0) continue;
        if (const kor_status status =
                KOR_interrupt_attach(interrupt.identifier, interrupt.handler, &mailbox))
            return status;
        if (interrupt.enabled) KOR_interrupt_enable(interrupt.identifier);
    }
    if (own.doorbell == 0) return KOR_ST_OK;
    // The doorbell is a line that firmware triggers, so the interrupt controller has to treat it
    // as a software one.
    return KOR_DEV_CALL("mailbox", kor_icu::configure, KOR_dev_wrapper_icu, own.doorbell,
                        kor_icu::software);
}

kor_status start(dev_mailbox128& mailbox) {
    // The setup is done once. A later start finds the window mapped and only wakes whoever waits.
    if (!KOR_dev_is_mapped(&mailbox)) {
        // Only inboxes have further banks.
        if (mailbox.bank && !is_receiving(mailbox)) return KOR_ST_INVALID_ARGUMENT;
        // The registers have to be known before masking, which takes the sources from here.
        mailbox.at = registers_of(mailbox);
        mailbox.rcv_only = is_receiving(mailbox);
        mailbox.xmt_only = !mailbox.rcv_only;
        mailbox.active = false;
        if (const kor_status status = map_windows(mailbox)) return status;
        if (const kor_status status = KOR_semaphore_init(&mailbox.semaphore, 0)) return status;
        // The host's settings are kept by a mailbox that has the host's window and doesn't share
        // its block.
        if (mailbox.ap_distance && !mailbox.shared)
            KOR_power_register_callback(power_changed, &mailbox);
        // Needs the mapped window, and comes before the handlers so that no source left on from
        // earlier interrupts unasked.
        mask(mailbox, mailbox.at.sources(), true);
        if (const kor_status status = attach_handlers(mailbox)) return status;
    }
    // The first sender doesn't wait. Nor does one from before a stop, which has masked what would
    // wake it.
    tell_of_room(mailbox);
    return KOR_ST_OK;
}

void stop(dev_mailbox128& mailbox) {
    // An unmapped mailbox has no registers to write to, but its interrupts are switched off all
    // the same.
    if (KOR_dev_is_mapped(&mailbox)) mask(mailbox, mailbox.at.sources(), true);
    const dev_mailbox128::Interrupts& own = mailbox.interrupts;
    // Disabled before the handler goes, so that no interrupt arrives without one.
    KOR_interrupt_disable(own.data);
    KOR_interrupt_attach(own.data, nullptr, nullptr);
    KOR_interrupt_disable(mailbox.bank ? own.doorbell : own.space);
}

kor_status attach(kor_device* device, kor_interrupt_handler handler, void* argument) {
    const std::uint32_t data = self(device).interrupts.data;
    const kor_status status = KOR_interrupt_attach(data, handler, argument);
    // A null handler detaches and so disables the line. The line is enabled only after the handler
    // stands, and stays as it was if attaching fails.
    if (status == KOR_ST_OK) (handler ? KOR_interrupt_enable : KOR_interrupt_disable)(data);
    return status;
}

// --- entries ----------------------------------------------------------------------------------

bool shows(const dev_mailbox128& mailbox, std::uint32_t bits) {
    return read(&mailbox, mailbox.at.control) & bits;
}

bool put(dev_mailbox128& mailbox, const arch::Word128& entry) {
    {
        const arch::IrqMask masked; // nobody else may take the room meanwhile
        // Writing to a full queue is an overflow, which ends in the abort of handle_error. So the
        // look and the write stay under one mask.
        if (shows(mailbox, full)) return false;
        arch::write128(mailbox.registers + mailbox.at.enqueue, entry);
    }
    // There may be room for the next sender, too. A thread that has masked interrupts must not wake
    // it: whoever waits hears of room from the interrupt, or from the sender before.
    if (!arch::in_thread_context() || arch::irq_enabled()) KOR_semaphore_signal(&mailbox.semaphore);
    return true;
}

// Both steps are needed, because handle_space has switched off both the source and the interrupt.
void announce_room(const dev_mailbox128& mailbox) {
    mask(mailbox, mailbox.at.space_bit, false);
    KOR_interrupt_enable(mailbox.interrupts.space);
}

std::uint32_t ask_for_room(kor_device* device, kor_interrupt_handler handler, void* argument) {
    dev_mailbox128& mailbox = self(device);
    // 1 means that there is room now and the handler isn't kept; 0 means that it will be called.
    if (!shows(mailbox, full)) return 1;
    // The interrupt must not find a handler without its argument. There is one place for a
    // handler, so a later request replaces an earlier one.
    const arch::IrqMask masked;
    mailbox.room_handler = handler;
    mailbox.room_argument = argument;
    announce_room(mailbox);
    return 0;
}

/// False when the time is over.
bool wait_for_space(dev_mailbox128& mailbox, const kor_time_limit& limit) {
    const std::uint32_t left = limit.left();
    if (left == 0) return false;
    if (!shows(mailbox, full)) return true;
    announce_room(mailbox);
    const kor_status status = left == KOR_FOREVER
                                  ? KOR_semaphore_wait(&mailbox.semaphore)
                                  : KOR_semaphore_wait_timeout(&mailbox.semaphore, left);
    if (status == KOR_ST_TIMED_OUT) return false;
    KOR_ASSERT("mailbox", KOR_ST_OK == status);
    return true;
}

kor_status send(kor_device* device, const arch::Word128* entry, std::uint32_t time) {
    dev_mailbox128* const instance = &self(device);
    if (!KOR_dev_is_mapped(instance)) return KOR_ST_NOT_PRESENT;
    KOR_ASSERT("mailbox", !instance->rcv_only);
    instance->active = true;
    if (put(*instance, *entry)) return KOR_ST_OK;
    // A caller that doesn't want to wait learns that the queue is full; one that has waited in
    // vain gets KOR_ST_TIMED_OUT.
    if (time == 0) return KOR_ST_FULL;
    // One limit covers all rounds, so a sender that is woken in vain doesn't get its full time
    // again.
    const kor_time_limit limit(time);
    do {
        if (!wait_for_space(*instance, limit)) return KOR_ST_TIMED_OUT;
    } while (!put(*instance, *entry));
    return KOR_ST_OK;
}

/// IRQ is masked, and there is an entry.
arch::Word128 take(dev_mailbox128& mailbox) {
    // Lets read_register look at a shared mailbox from now on.
    mailbox.active = true;
    // Reading takes the entry out of the queue, so nobody can read it a second time.
    return arch::read128(mailbox.registers + mailbox.at.dequeue);
}

kor_status receive(kor_device* device, arch::Word128* entry) {
    dev_mailbox128* const instance = &self(device);
    if (!KOR_dev_is_mapped(instance)) return KOR_ST_NOT_PRESENT;
    KOR_ASSERT("mailbox", !instance->xmt_only);
    // Otherwise an interrupt handler could take the last entry between the look and the read,
    // which would then underflow.
    const arch::IrqMask masked;
    if (!shows(*instance, empty)) {
        *entry = take(*instance);
        return KOR_ST_OK;
    }
    *entry = {};
    // Such a bank tells the other side by its remote doorbell that it is empty. Bit 3, for
    // example, is written as 8.
    if (instance->bank && !instance->interrupts.doorbell)
        write(&instance->remote_doorbell_reg, 0, 1u << instance->remote_doorbell_bit);
    return KOR_ST_NO_MEMORY;
}

kor_status receive_many(kor_device* device, arch::Word128* entries, std::uint32_t* count) {
    dev_mailbox128& mailbox = self(device);
    // The count comes in as room and goes out as entries taken. Set to 0 here, it is right for
    // each early return.
    const std::uint32_t room = std::exchange(*count, 0);
    if (room == 0) return KOR_ST_FULL;
    if (!KOR_dev_is_mapped(&mailbox)) return KOR_ST_NOT_PRESENT;
    const arch::IrqMask masked;
    if (shows(mailbox, empty)) return KOR_ST_NO_MEMORY;
    bool more;
    do {
        arch::Word128& entry = entries[(*count)++];
        entry = take(mailbox);
        // An entry itself tells whether another follows, which spares a look at the control
        // register in each round.
        more = entry.high & waiting;
    } while (more && *count < room);
    // With room for 4 and 6 entries queued, the count is 4 and more are waiting; with 3 queued,
    // the count is 3 and the status KOR_ST_OK.
    return more ? kor_mbox::more_waiting : KOR_ST_OK;
}

void drain(dev_mailbox128& mailbox) {
    const arch::IrqMask masked;
    if (mailbox.shared || shows(mailbox, empty)) return;
    // Draining that was on before is left on; the control register is written only if this
    // function has to switch it on itself.
    const bool was_draining = shows(mailbox, draining);
    if (!was_draining) write(&mailbox, mailbox.at.control, draining);
    while (!shows(mailbox, empty))
        take(mailbox);
    if (!was_draining) write(&mailbox, mailbox.at.control, 0);
}

// --- the host's side --------------------------------------------------------------------------

std::uint32_t ap_control(const dev_mailbox128& mailbox) {
    // The first inbox has its own control register; the other banks follow the outbox's at 4 bytes
    // each, so bank 2 stands 8 beyond it.
    return is_receiving(mailbox) && !mailbox.bank ? inbox_control
                                                  : outbox_control + 4u * mailbox.bank;
}

kor_status set_ap_doorbell(dev_mailbox128& mailbox, bool on) {
    if (!mailbox.ap_distance) return KOR_ST_INVALID_ARGUMENT;
    dev_mailbox128* const instance = &mailbox;
    // Control goes on before the source is unmasked, and off only after it is masked, so the
    // source is open only while the mailbox is on.
    if (on) write(&instance->ap_instance, ap_control(mailbox), 1);
    write(&instance->ap_instance, on ? mask_clear : mask_set, mailbox.at.data_bit);
    if (!on) write(&instance->ap_instance, ap_control(mailbox), 0);
    return KOR_ST_OK;
}

/// Nobody but the firmware keeps the host's settings over a loss of power.
void power_changed(void* device, std::uint32_t previous, std::uint32_t next) {
    constexpr std::uint32_t deepest = 7;
    dev_mailbox128& mailbox = *static_cast<dev_mailbox128*>(device);
    const std::uint32_t sleep = std::min(previous, next);
    // One side of the change has to be KOR_POWER_ON, and the smaller number is the sleep state,
    // whether power goes or comes. States below 7, beyond KOR_POWER_IDLE or with their context
    // kept need nothing here.
    if (std::max(previous, next) != KOR_POWER_ON || sleep < deepest || sleep > KOR_POWER_IDLE ||
        _kor_power_state_retains_context(sleep))
        return;
    const kor_device* const host = &mailbox.ap_instance;
    if (next != KOR_POWER_ON) {
        mailbox.ap_enable = read(host, ap_control(mailbox));
        mailbox.ap_masks = read(host, mask_set);
    } else if (mailbox.ap_enable && !read(host, ap_control(mailbox))) { // they are lost
        // Reached only if control was on before and reads 0 now, so settings that have survived or
        // been made anew aren't overwritten.
        write(host, ap_control(mailbox), mailbox.ap_enable);
        // The masks go back in two halves, limited to this mailbox's sources. With sources 3 and
        // saved masks 1, bit 0 is set and bit 1 cleared.
        write(host, mask_set, mailbox.ap_masks & mailbox.at.sources());
        write(host, mask_clear, ~mailbox.ap_masks & mailbox.at.sources());
    }
}

// --- methods ----------------------------------------------------------------------------------

kor_status read_register(dev_mailbox128& mailbox, std::uint64_t which, std::uint32_t* value) {
    if (!KOR_dev_is_mapped(&mailbox)) return KOR_ST_NOT_PRESENT;
    // A shared mailbox is read only after an entry has been sent or taken here.
    if (mailbox.shared && !mailbox.active) return KOR_ST_NOT_ACTIVE;
    switch (static_cast<kor_mbox_register>(which)) {
    case kor_mbox_register::control:
        *value = read(&mailbox, mailbox.at.control);
        return KOR_ST_OK;
    case kor_mbox_register::masks:
        *value = read(&mailbox, mask_set);
        return KOR_ST_OK;
    case kor_mbox_register::ap_status:
        *value = mailbox.ap_distance ? read(&mailbox.ap_instance, ap_control(mailbox)) : 0;
        return mailbox.ap_distance ? KOR_ST_OK : KOR_ST_NOT_PRESENT;
    }
    return KOR_ST_INVALID_ARGUMENT;
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    dev_mailbox128& mailbox = self(device);
    switch (operation) {
    case KOR_DEV_START:
        return start(mailbox);
    case KOR_MBOX_STOP:
        stop(mailbox);
        return KOR_ST_OK;
    case KOR_DEV_RESTART:
        // Stop removes the data handler and start doesn't bring it back, so the caller has to
        // attach it again after a restart.
        stop(mailbox);
        write(&mailbox, mailbox.at.control, 0);
        return start(mailbox);
    case KOR_DEV_HIBERNATE:
    case KOR_DEV_RESUME:
        // Nothing to do here: power_changed looks after the host's settings as a callback of its
        // own.
        return KOR_ST_OK;
    case KOR_MBOX_READ_REGISTER:
        return read_register(mailbox, argument, static_cast<std::uint32_t*>(out));
    case KOR_MBOX_SET_CONTROL:
        write(&mailbox, mailbox.at.control, argument ? 1 : 0);
        return KOR_ST_OK;
    case KOR_MBOX_ENABLE_DATA:
        // An argument of 0 masks the data source, any other opens it.
        mask(mailbox, mailbox.at.data_bit, argument == 0);
        return KOR_ST_OK;
    case KOR_MBOX_DRAIN:
        drain(mailbox);
        return KOR_ST_OK;
    case KOR_MBOX_GET_KIND:
        *static_cast<std::uint32_t*>(out) = static_cast<std::uint32_t>(mailbox.kind);
        return KOR_ST_OK;
    case KOR_MBOX_AP_DOORBELL:
        return set_ap_doorbell(mailbox, argument != 0);
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

// Slot 1 answers with a status, while the empty slot 2 stops the kernel.
kor_status unknown(kor_device*) { return KOR_ST_UNKNOWN_OPERATION; }

KOR_METHOD_TABLE kor_method block[] = {
    KOR_METHOD(dispatch), KOR_METHOD(unknown), _kor_dev_bad_method,      KOR_METHOD(attach),
    KOR_METHOD(send),     KOR_METHOD(receive), KOR_METHOD(receive_many), KOR_METHOD(ask_for_room),
};

} // namespace

constexpr dev_mailbox128::dev_mailbox128(Direction which, const Interrupts& identifiers,
                                         std::uint32_t distance)
    : kor_device(block), direction(which), interrupts(identifiers), remote_doorbell_reg(block),
      ap_distance(distance), ap_instance(block) {}

// A distance of 0 means that the inbox has no window to the host's side.
constinit dev_mailbox128
    _kor_inbox(dev_mailbox128::Direction::receiving,
               {inbox_events, inbox_events + 1, inbox_errors, inbox_errors + 1}, 0);
constinit dev_mailbox128
    _kor_outbox(dev_mailbox128::Direction::sending,
                {outbox_events, outbox_events + 1, outbox_errors, outbox_errors + 1}, window);
constinit kor_device* const KOR_DEV_WRAPPER_INBOX = &_kor_inbox;
constinit kor_device* const KOR_DEV_WRAPPER_OUTBOX = &_kor_outbox;
// A second name for the same device, so both share one state.
constinit kor_device* const KOR_DEV_WISP_OUTBOX = &_kor_outbox;
