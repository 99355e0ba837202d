/*
 * Takes interrupts from a controller and passes them to attached handlers. service reads an
 * identifier from the event register, Line::decode turns it into register offsets and bits, and
 * serve looks up the handler under that identifier, calls it and unmasks the line. While a handler
 * runs, current and unmask_after let enable act on the line in service without touching its
 * hardware mask. The handler table outlives a loss of power in memory, whereas the masks have to
 * go through hibernate and resume.
 */
#include "kernel/devices/wrapper_icu.h"

#include "arch/processor.h"
#include "arch/wrapper/interrupt_registers.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/tracekit.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/memory/malloc.h"
#include "kernel/power/power_state.h"

namespace {

using namespace interrupt_registers;

constexpr std::uint32_t local_running = 10;

// Records hold pointers, so their addresses are aligned and bit 0 is free to carry this flag.
constexpr std::uint64_t software_triggered = 1; ///< in an entry of the handler table

dev_wisp_icu& self(kor_device* device) { return *static_cast<dev_wisp_icu*>(device); }

std::uint32_t read(const kor_device* handle, std::uint32_t offset) {
    return arch::read32(KOR_DEV_REGISTER("icu", handle, offset));
}
void write(const kor_device* handle, std::uint32_t offset, std::uint32_t value) {
    arch::write32(KOR_DEV_REGISTER("icu", handle, offset), value);
}

/// An identifier taken apart.
struct Line {
    enum Type : std::uint32_t { external = 1, internal = 4, local = 7 };
    std::uint32_t identifier = kor_interrupt::none;
    std::uint32_t type = 0;
    std::uint32_t number = 0;

    static Line decode(std::uint32_t identifier) {
        Line line{identifier, identifier >> 16 & 7, identifier & 0x3ff};
        const std::uint32_t count = line.type == external   ? 128
                                    : line.type == internal ? 12
                                    : line.type == local    ? 16
                                                            : 0;
        // An unlisted type has a count of 0, so each of its numbers fails here. The answer is then
        // a line of type 0, which valid() refuses.
        if (line.number >= count) return {};
        if (line.type == local) { // served by eights
            // Eight local numbers share one mask and one handler: 0x7000b becomes 0x70008 with
            // number 8, whose group offset is 4. Attaching to either identifier therefore reaches
            // the same table entry.
            line.identifier &= ~7u;
            line.number &= ~7u;
        }
        return line;
    }
    bool valid() const { return type != 0; }
    // Internal lines have no mask here, so enable answers 0 for them and serve leaves out the
    // unmasking.
    bool can_be_masked() const { return type == external || type == local; }
    std::uint32_t bank() const { return number / 32 * 4; }
    std::uint32_t bit() const { return 1u << number % 32; }
    std::uint32_t group() const { return number / 8 * 4; }
};

bool is_masked(const kor_device* device, const Line& line) {
    return line.type == Line::external ? read(device, mask_set + line.bank()) & line.bit()
                                       : read(device, local_mask_set + line.group()) & local_masked;
}
// Setting and clearing go through separate registers, so writing one bit leaves the other lines
// alone and needs no read first. For a local line the whole group of eight changes.
void set_mask(const kor_device* device, const Line& line, bool masked) {
    if (line.type == Line::external)
        write(device, (masked ? mask_set : mask_clear) + line.bank(), line.bit());
    else
        write(device, (masked ? local_mask_set : local_mask_clear) + line.group(), local_masked);
}

// The flag must come off before the entry is used as an address.
kor_interrupt_record* record_of(std::uint64_t entry) {
    return reinterpret_cast<kor_interrupt_record*>(entry & ~software_triggered);
}

/// The table's entry for the line, made when there is none. 0 when memory is short.
std::uint64_t find_or_make(dev_wisp_icu& icu, const Line& line) {
    std::uint64_t entry = 0;
    // An entry that is found comes back with its flag still in bit 0, so callers need record_of to
    // reach the record.
    if (_kor_hash_lookup(&icu.handlers, line.identifier, &entry) == KOR_ST_OK) return entry;
    auto* const record =
        static_cast<kor_interrupt_record*>(_kor_malloc(sizeof(kor_interrupt_record)));
    if (!record) return 0;
    *record = {};
    entry = reinterpret_cast<std::uintptr_t>(record);
    // The record belongs to the table only once this succeeds; otherwise it is freed below and the
    // caller gets 0.
    if (_kor_hash_insert(&icu.handlers, line.identifier, entry) == KOR_ST_OK) return entry;
    _kor_free(record);
    return 0;
}

void serve(dev_wisp_icu& icu, const Line& line) {
    // From here until current is reset, a call of enable for this line changes unmask_after
    // instead of the hardware.
    icu.current = line.identifier;
    icu.unmask_after = true;
    std::uint64_t entry = 0;
    if (_kor_hash_lookup(&icu.handlers, line.identifier, &entry) != KOR_ST_OK) {
        icu.unmask_after = false; // nobody would make it quiet
    } else {
        const kor_interrupt_record record = *record_of(entry);
        // The trigger is cleared before the handler runs, so that one raised during the handler is
        // not wiped out with it.
        if (line.type == Line::external && (entry & software_triggered))
            write(&icu, trigger_clear + line.bank(), line.bit());
        // configure can make a record before anything is attached, so the handler may be null.
        if (record.handler) {
            record.handler(record.argument);
            _kor_tracekit_add_trace_vector_event(line.identifier);
        }
    }
    icu.current = kor_interrupt::none;
    // The handler may have switched its own line off through enable; the mask set by the event
    // read then simply stays.
    if (icu.unmask_after && line.can_be_masked()) set_mask(&icu, line, false);
}

kor_status service(kor_device* device, kor_icu::Kind kind) {
    // This call does not return, so a fast interrupt never gets to the event register.
    if (kind == kor_icu::Kind::fiq) _kor_fiq_crash();
    do {
        const Line line = Line::decode(read(device, event));
        // An event that does not decode ends the loop with an error, even when earlier rounds have
        // served interrupts.
        if (!line.valid()) return KOR_ST_INVALID_ARGUMENT;
        serve(self(device), line);
    } while (arch::irq_pending());
    return KOR_ST_OK;
}

std::uint32_t current(kor_device* device) { return self(device).current; }

std::uint32_t is_current(kor_device* device, std::uint32_t identifier) {
    const Line line = Line::decode(identifier);
    // Both sides are rounded for local lines, so 0x7000b counts as current while 0x70008 is
    // served.
    return line.valid() && line.identifier == self(device).current;
}

std::uint32_t enable(kor_device* device, std::uint32_t identifier, std::uint32_t wanted) {
    const Line line = Line::decode(identifier);
    // 0 stands both for a line that was disabled and for one that cannot be switched.
    if (!line.valid() || !line.can_be_masked()) return 0;
    // Keeps an interrupt from changing the mask between reading the old state and writing the new
    // one.
    const arch::IrqMask masked;
    dev_wisp_icu& icu = self(device);
    // The event read has masked this line already, so its hardware mask says nothing about what
    // was wanted. The answer comes from unmask_after, and the new wish takes effect when serve
    // ends.
    if (line.identifier == icu.current) {
        const bool was_enabled = icu.unmask_after;
        icu.unmask_after = wanted != 0;
        return was_enabled;
    }
    const bool was_enabled = !is_masked(device, line);
    set_mask(device, line, wanted == 0);
    return was_enabled;
}

kor_status trigger(kor_device* device, std::uint32_t identifier) {
    const Line line = Line::decode(identifier);
    if (line.type != Line::external) return KOR_ST_INVALID_ARGUMENT;
    // Starts at 0 so that a line without an entry fails the flag test below like one that lacks
    // the flag.
    std::uint64_t entry = 0;
    _kor_hash_lookup(&self(device).handlers, line.identifier, &entry);
    if (!(entry & software_triggered)) return KOR_ST_NOT_SUPPORTED;
    write(device, trigger_set + line.bank(), line.bit());
    return KOR_ST_OK;
}

kor_status attach(kor_device* device, std::uint32_t identifier, kor_interrupt_handler handler,
                  void* argument) {
    const Line line = Line::decode(identifier);
    if (!line.valid()) return KOR_ST_INVALID_ARGUMENT;
    const std::uint64_t entry = find_or_make(self(device), line);
    if (entry == 0) return KOR_ST_NO_MEMORY;
    // serve must not see a new handler with an old argument. Attaching again replaces both and
    // keeps the software flag, which lives in the entry and not in the record.
    const arch::IrqMask masked;
    *record_of(entry) = {handler, argument};
    return KOR_ST_OK;
}

kor_status configure(kor_device* device, std::uint32_t identifier, std::uint32_t flags) {
    const Line line = Line::decode(identifier);
    if (!line.valid()) return KOR_ST_INVALID_ARGUMENT;
    // Without change_software the software bit is ignored and the table stays as it is.
    if (flags & kor_icu::change_software) {
        const bool wanted = flags & kor_icu::software;
        kor_hash_table& handlers = self(device).handlers;
        std::uint64_t entry = 0;
        if (wanted) {
            entry = find_or_make(self(device), line);
            if (entry == 0) return KOR_ST_NO_MEMORY;
        } else {
            // Switching off makes no entry: for a line the table does not know, entry stays 0 and
            // nothing is inserted.
            _kor_hash_lookup(&handlers, line.identifier, &entry);
        }
        // The same key gets the same record address with another bit 0: 0x1000 becomes 0x1001 when
        // software triggers are wanted.
        if (entry != 0)
            _kor_hash_insert(&handlers, line.identifier,
                             (entry & ~software_triggered) | (wanted ? software_triggered : 0));
    }
    return flags & kor_icu::unsupported ? KOR_ST_NOT_SUPPORTED : KOR_ST_OK;
}

// --- power ------------------------------------------------------------------------------------

void hibernate(dev_wisp_icu& icu, std::uint32_t state) {
    // States below KOR_POWER_IDLE lose the registers. In the others the masks are saved but the
    // lines stay as they were.
    const bool loses_context = state < KOR_POWER_IDLE;
    for (std::uint32_t bank = 0; bank < icu.saved_masks.size(); ++bank) {
        icu.saved_masks[bank] = read(&icu, mask_set + 4 * bank);
        if (loses_context) write(&icu, mask_set + 4 * bank, ~0u);
    }
    for (std::uint32_t group = 0; group < icu.saved_local_masks.size(); ++group) {
        icu.saved_local_masks[group] = read(&icu, local_mask_set + 4 * group) & local_masked;
        if (loses_context) write(&icu, local_mask_set + 4 * group, local_masked);
    }
    // The loop below takes out events that were already pending and drops them without calling a
    // handler. It ends at the first one that is invalid or cannot be masked.
    if (!loses_context) return;
    // What the host sends now is masked in the mailbox alone, and lost with it.
    while (Line::decode(read(&icu, event)).can_be_masked())
        arch::relax();
}

void resume(const dev_wisp_icu& icu) {
    for (std::uint32_t bank = 0; bank < icu.saved_masks.size(); ++bank) {
        write(&icu, mask_set + 4 * bank, icu.saved_masks[bank]);
        write(&icu, mask_clear + 4 * bank, ~icu.saved_masks[bank]);
    }
    for (std::uint32_t group = 0; group < icu.saved_local_masks.size(); ++group) {
        // Each group gets its setting before its mask may be cleared.
        write(&icu, local_setting + 4 * group, local_running);
        write(&icu, (icu.saved_local_masks[group] ? local_mask_set : local_mask_clear) + 4 * group,
              local_masked);
    }
}

kor_status start(dev_wisp_icu& icu) {
    if (const kor_status status = KOR_dev_map_registers(&icu); KOR_ST_IS_ERROR(status))
        return status;
    icu.current = kor_interrupt::none;
    // Resuming from full masks starts the external and local lines masked, so a line needs enable
    // as well as attach before it is served.
    icu.saved_masks.fill(~0u);
    icu.saved_local_masks.fill(local_masked);
    resume(icu);
    return KOR_ST_OK;
}

kor_status restart(kor_device* device) {
    if (const kor_status status = KOR_dev_map_registers(device); KOR_ST_IS_ERROR(status))
        return status;
    for (const std::uint32_t level : {1u, 0u}) {
        // Reading back after each write makes sure that the 1 has reached the device before the 0
        // follows.
        write(device, pulse, level);
        read(device, pulse);
    }
    return KOR_ST_OK;
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    switch (operation) {
    case KOR_DEV_START:
        return start(self(device));
    case KOR_DEV_NOTHING:
        return KOR_ST_OK;
    case KOR_DEV_RESTART:
        return restart(device);
    case KOR_DEV_HIBERNATE:
        hibernate(self(device), static_cast<std::uint32_t>(argument));
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        resume(self(device));
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

// Methods are found by their position, so unused places need _kor_dev_bad_method to keep the later
// ones in their slots.
KOR_METHOD_TABLE kor_method block[] = {
    KOR_METHOD(dispatch), _kor_dev_bad_method,    _kor_dev_bad_method, KOR_METHOD(service),
    KOR_METHOD(current),  KOR_METHOD(enable),     KOR_METHOD(trigger), KOR_METHOD(attach),
    _kor_dev_bad_method,  KOR_METHOD(configure),  _kor_dev_bad_method, _kor_dev_bad_method,
    _kor_dev_bad_method,  _kor_dev_bad_method,    _kor_dev_bad_method, _kor_dev_bad_method,
    _kor_dev_bad_method,  KOR_METHOD(is_current),
};

} // namespace

// The table works on the buckets of the same object, which are declared first and so constructed
// first. Identifiers serve as their own hash.
constexpr dev_wisp_icu::dev_wisp_icu()
    : kor_device(block), handlers{buckets, [](std::uint64_t key) { return key; }},
      current(kor_interrupt::none) {}

constinit dev_wisp_icu _kor_wrapper_icu;
constinit kor_device* const KOR_dev_wrapper_icu = &_kor_wrapper_icu;
