/*
 * Lays out the register blocks around a coprocessor's core and wires their interrupts together.
 * The constructor attaches each block at its address and connects the mailbox events and the
 * timers to inputs of the interrupt controller. The first page of the wrapper has two owners, and
 * Page decides for each access which of them gets it.
 */
#include "chip/devices/core/wrapper.h"

#include "arch/wrapper/mailbox_registers.h"

namespace chip {

namespace {

constexpr RegisterDescription core_registers[] = {
    {"tunable a", 0x51c20, 8},
    {"setting a", 0x120008},
    {"setting b", 0x120010},
    {"status 0", 0x140008, 8},
    {"status 1", 0x140010, 8, 0, true},
    {"status 2", 0x140018, 8, 0, true},
    {"setting c", 0x140020, 8},
    {"tunable b", 0x140040, 8},
    {"tunable 0", 0x140100, 8},
    {"tunable 1", 0x140108, 8},
    {"tunable 2", 0x140110, 8},
    {"tunable 3", 0x140118, 8},
    {"control", 0x150000, 8},
    {"system clock in MHz", 0x160020, 4, 24, true},
};
constexpr std::uint64_t core_size = 0x164000;

constexpr RegisterDescription configuration_registers[] = {
    {"settings", 0x40},   {"power", 0x48, 4, 0, true}, {"option", 0x400},   {"tunable 0", 0x410},
    {"tunable 1", 0x414}, {"tunable 2", 0x418},        {"start-up", 0x808}, {"enable", 0x80c},
};
constexpr std::uint64_t page_size = 0x4000;
constexpr std::uint64_t mailbox_place = 0x4000;

constexpr std::uint64_t host_window_place = 0x8000;

} // namespace

// The mailbox is given lines of interrupts_, so that member has to be declared before mailbox_:
// members are built in the order of their declaration, not of this list.
Wrapper::Wrapper(Coprocessor& coprocessor, const Settings& settings)
    : core_("core control", core_registers),
      configuration_("wrapper configuration", configuration_registers),
      interrupts_(coprocessor.irq()),
      mailbox_(events(mailbox_registers::inbox_events, mailbox_registers::inbox_errors),
               events(mailbox_registers::outbox_events, mailbox_registers::outbox_errors)) {
    coprocessor.attach(settings.core, core_size, core_);
    coprocessor.attach(settings.wrapper, page_size, page_);
    coprocessor.attach(settings.wrapper + mailbox_place, page_size, mailbox_);
    coprocessor.attach(settings.wrapper + host_window_place, page_size, host_window_);
    // An interrupt of 0 means that the timer is not connected. With the default settings only
    // timer 1 gets a line.
    for (unsigned timer = 0; timer < settings.timers.size(); ++timer)
        if (settings.timers[timer] != 0)
            coprocessor.connect_timer(timer, interrupt(settings.timers[timer]));
}

void Wrapper::reset() {
    core_.reset();
    configuration_.reset();
    interrupts_.reset();
    mailbox_.reset();
    host_window_.reset();
}

// Each argument is the first of two neighbouring interrupts: levels 10 and errors 20 would give
// 10, 11, 20 and 21.
Mailbox::Events Wrapper::events(std::uint32_t levels, std::uint32_t errors) {
    return {interrupt(levels), interrupt(levels + 1), interrupt(errors), interrupt(errors + 1)};
}

// Whatever the configuration table doesn't list goes to the interrupt controller. Both count
// offsets from the start of the page, so they are passed on unchanged.
Device& Wrapper::Page::owner(std::uint64_t offset) {
    return configuration_.has(offset) ? static_cast<Device&>(configuration_) : interrupts_;
}
std::uint64_t Wrapper::Page::read(std::uint64_t offset, unsigned bytes) {
    return owner(offset).read(offset, bytes);
}
void Wrapper::Page::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    owner(offset).write(offset, bytes, value);
}

} // namespace chip
