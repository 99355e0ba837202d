/*
 * Sets up pins and passes their interrupts on to listeners. configure() turns a request into the
 * pin's register word; a pin with an interrupt also gets a slot, which holds its listener, and a
 * place in one of the interrupt groups. When a group's interrupt fires, serve_group() finds the
 * raised pins and lets their slots filter, debounce and notify. Slots are shared between callers
 * and interrupts, so configure() changes them with interrupts masked. The device must be started
 * first, which maps its registers and powers it.
 */
#include "alwayson/kernel/gpio.h"

#include "alwayson/kernel/platform.h"
#include "arch/processor.h"
#include "kernel/interrupts/handlers.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

namespace pins = gpio_registers;

// One past the last real group, it also goes into the group field of a pin without an interrupt.
constexpr std::uint32_t no_group = pins::groups;

// The test relies on the interrupt modes lying side by side, from level_high to both_edges.
constexpr bool has_interrupt(std::uint32_t mode) {
    return mode >= kor_gpio::level_high && mode <= kor_gpio::both_edges;
}

constexpr std::uint32_t mode_bits(std::uint32_t mode) {
    constexpr std::uint32_t masked = pins::masked << pins::mode_shift;
    constexpr std::uint32_t output = pins::output << pins::mode_shift;
    if (mode == kor_gpio::output) return output;
    if (mode == kor_gpio::off) return masked;
    // This test has to come before the one for functions, which would take every mode from
    // function_1 upwards.
    if (mode == kor_gpio::output_read_back) return pins::input_enable | output;
    if (mode >= kor_gpio::function_1)
        return pins::input_enable | masked | (mode - kor_gpio::both_edges) << pins::function_shift;
    // The remaining modes go into the field unchanged, so their numbers must be those of the
    // register. mask_interrupt() relies on that as well.
    return pins::input_enable | mode << pins::mode_shift;
}
// A changed mode number or shift that alters these words no longer compiles.
static_assert(mode_bits(kor_gpio::function_1) == 558 && mode_bits(kor_gpio::function_3) == 622);

/// The pin's register as the request wants it, without the interrupt group.
constexpr std::uint32_t pin_word(std::uint32_t request, std::uint32_t before) {
    // Bits 9 to 11 of the request choose the pull: 1 gives 0x180, and 4 keeps what the register
    // has.
    const std::uint32_t pulls[] = {0, 0x180, 0x80, 0x100, before & pins::pull, 0, 0, 0};
    // Here a choice of 0 keeps the present drive, so a request that says nothing about it changes
    // nothing.
    const std::uint32_t drives[] = {before & pins::drive, 0x2000, 0x8000, 0};
    const bool sets_option = (request >> 20 & 3) != 0;
    // The word is built anew: apart from pull, drive and option, nothing of the earlier register
    // is carried over. Request bits 16 and 17 move to 10 and 11, and bits 18 and 19 to 22 and 23.
    return mode_bits(request & kor_gpio::mode) |
           (request & kor_gpio::start_high ? pins::level : 0) | pulls[request >> 9 & 7] |
           drives[request >> 12 & 3] | ((sets_option ? request : before) & pins::option) |
           (request >> 16 & 3) << 10 | (request >> 18 & 3) << 22;
}

} // namespace

kor_status dev_gpio::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    if (operation == KOR_DEV_START || operation == KOR_DEV_RESTART) return start();
    return dispatch_common(operation, argument, out);
}

kor_status dev_gpio::start() {
    if (group_count_ == 0 || group_count_ > pins::groups) return KOR_ST_INVALID_ARGUMENT;
    if (const kor_status status = KOR_dev_map_registers(this)) return status;
    // The power comes on before the write that enables the block.
    if (const kor_status status = KOR_dev_pmgr.set_power_state(power_key_, dev_pmgr::on))
        return status;
    write(pins::enable, 1);
    return KOR_ST_OK;
}

dev_gpio::Slot* dev_gpio::slot_of(std::uint32_t pin) {
    const auto slot = std::ranges::find_if(
        slots_, [pin](const Slot& each) { return each.owner && each.pin == pin; });
    return slot == slots_.end() ? nullptr : &*slot;
}

// If two groups serve banks 0b011 and 0b100, bank 3 goes to the second, which has one bank against
// two, while bank 0 stays with the first at -1. Among equals the lowest number wins.
std::uint32_t dev_gpio::choose_group(std::uint32_t bank) const {
    // A group that serves the bank already goes before all others.
    const auto burden = [bank](const Group& group) {
        return group.banks >> bank & 1 ? -1 : std::popcount(group.banks);
    };
    const Group* const first = groups_.data();
    return static_cast<std::uint32_t>(
        std::ranges::min_element(first, first + group_count_, {}, burden) - first);
}

void dev_gpio::join_group(std::uint32_t number, std::uint32_t bank) {
    Group& group = groups_[number];
    // Only a group's first bank attaches the handler; later banks just add their bit, which
    // serve_group() then sees.
    if (std::exchange(group.banks, group.banks | 1u << bank) != 0) return;
    // The handler goes through the owner, so this is set before the interrupt can arrive.
    group.owner = this;
    const auto serve = [](void* argument) {
        const auto* const which = static_cast<Group*>(argument);
        which->owner->serve_group(static_cast<std::uint32_t>(which - which->owner->groups_.data()));
    };
    KOR_interrupt_attach(first_interrupt_ + number, serve, &group);
    KOR_interrupt_enable(first_interrupt_ + number);
}

void dev_gpio::write_pin(std::uint32_t pin, std::uint32_t request, std::uint32_t group) {
    // A request without a pull takes the one from the device's configuration.
    if (!(request & kor_gpio::pull)) request |= configuration & kor_gpio::pull;
    const std::uint32_t before = read(pins::pin(pin));
    const std::uint32_t word = pin_word(request, before) | group << pins::group_shift;
    // The input buffer comes on first, so that its settling isn't taken for an edge.
    if (word & ~before & pins::input_enable) write(pins::pin(pin), before | pins::input_enable);
    write(pins::pin(pin), word);
}

kor_status dev_gpio::configure(std::uint32_t pin, std::uint32_t request,
                               const kor_gpio_listener* listener) {
    const std::uint32_t mode = request & kor_gpio::mode, bank = pin / pins::pins_per_bank;
    if (pin >= pins::pins || mode > kor_gpio::output_read_back ||
        (has_interrupt(mode) && !listener))
        return KOR_ST_INVALID_ARGUMENT;
    // Pins without an interrupt take neither group nor slot, and a listener given for them is
    // ignored.
    const std::uint32_t group = has_interrupt(mode) ? choose_group(bank) : no_group;
    if (group != no_group) join_group(group, bank); // may allocate

    const arch::IrqMask masked;
    // A pin that is set up again gives up its old slot first. The timer is cancelled because it
    // points into that slot, and the pending status is cleared so that an old event doesn't reach
    // the new listener.
    if (Slot* const earlier = slot_of(pin)) {
        KOR_timer_cancel(&earlier->debounce_timer);
        write(pins::status(earlier->group, bank), 1u << pin % pins::pins_per_bank);
        *earlier = {};
    }
    if (group == no_group) {
        write_pin(pin, request, group);
        return KOR_ST_OK;
    }
    const auto slot = std::ranges::find(slots_, nullptr, &Slot::owner);
    // Only a pin that had no slot can end here, since one that was just given up is free again.
    // The pin's register is left as it was.
    if (slot == slots_.end()) return KOR_ST_FULL;
    *slot = {.owner = this, .pin = pin, .mode = mode, .group = group, .listener = *listener};
    write_pin(pin, request, group);
    // The present level becomes the one to compare with, so the first interrupt is judged against
    // it. Interrupts are still masked, so none can come before.
    slot->note_level();
    return KOR_ST_OK;
}

kor_status dev_gpio::set_output(std::uint32_t pin, bool high) {
    if (pin >= pins::pins) return KOR_ST_INVALID_ARGUMENT;
    const arch::IrqMask masked;
    // Changing one bit reads and rewrites the whole register, which an interrupt could also do,
    // hence the mask.
    change(pins::pin(pin), pins::level, high ? pins::level : 0);
    return KOR_ST_OK;
}

kor_status dev_gpio::read_level(std::uint32_t pin, bool* high) const {
    if (pin >= pins::pins) return KOR_ST_INVALID_ARGUMENT;
    *high = read(pins::pin(pin)) & pins::level;
    return KOR_ST_OK;
}

kor_status dev_gpio::mask_interrupt(std::uint32_t pin, bool masked) {
    const arch::IrqMask interrupts_off;
    // Only a pin with a slot can be masked, because the slot remembers the mode that unmasking
    // puts back.
    const Slot* const slot = slot_of(pin);
    if (!slot) return KOR_ST_NOT_FOUND;
    change(pins::pin(pin), pins::mode, (masked ? pins::masked : slot->mode) << pins::mode_shift);
    return KOR_ST_OK;
}

void dev_gpio::serve_group(std::uint32_t group) {
    // Each round takes the lowest bank and then drops its bit: 0b101 serves bank 0, then bank 2.
    for (std::uint32_t banks = groups_[group].banks; banks; banks &= banks - 1) {
        const auto bank = static_cast<std::uint32_t>(std::countr_zero(banks));
        const std::uint32_t raised = read(pins::status(group, bank));
        for (Slot& slot : slots_)
            if (slot.owner && slot.group == group && slot.pin / pins::pins_per_bank == bank &&
                (raised >> slot.pin % pins::pins_per_bank & 1))
                slot.serve();
        // Only the bits that were read are written back, so another pin raised in the meantime
        // stays pending.
        write(pins::status(group, bank), raised);
    }
}

/// True when the level differs from the one seen last.
bool dev_gpio::Slot::note_level() {
    const bool level = owner->read(pins::pin(pin)) & pins::level;
    return std::exchange(last_level, level) != level;
}

// A listener may have a semaphore, a callback or both, and the semaphore is signalled first.
void dev_gpio::Slot::notify() const {
    if (listener.semaphore) KOR_semaphore_signal(listener.semaphore);
    if (listener.callback) listener.callback(listener.argument);
}

void dev_gpio::Slot::serve() {
    if (bouncing) return;
    // The level is noted first, so last_level stays current even for listeners that want every
    // interrupt.
    if (!note_level() && listener.only_changes) return;
    if (mode == kor_gpio::level_high || mode == kor_gpio::level_low)
        owner->mask_interrupt(pin, false);
    // The first event is reported at once, and further ones are ignored until the timer fires.
    // Then a second report follows only if the level differs from the noted one: a short pulse
    // that has returned to the old level gives two reports, a lasting change gives one.
    if (listener.debounce != 0) {
        bouncing = true;
        debounce_timer.argument = this;
        debounce_timer.callback = [](void* argument) {
            Slot& slot = *static_cast<Slot*>(argument);
            slot.bouncing = false;
            if (slot.note_level()) slot.notify();
        };
        KOR_timer_call_after(&debounce_timer, listener.debounce);
    }
    notify();
}
