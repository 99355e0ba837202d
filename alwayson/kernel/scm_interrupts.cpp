// A script controller's interrupts, its recovery, and its part of a crash log.

#include "alwayson/kernel/platform.h"
#include "alwayson/kernel/scm.h"
#include "arch/processor.h"
#include "kernel/sync/wait.h"

#include <bit>
#include <cstring>

namespace scm = scm_registers;

void dev_scm::Channel::call(Event event) const {
    const Handler& handler = handlers[static_cast<std::size_t>(event)];
    if (handler.function) handler.function(handler.argument);
}

kor_status dev_scm::set_handler(std::uint32_t channel, Event event, const Handler& handler) {
    if (!is_in_use(channel) || event > Event::threshold) return KOR_ST_INVALID_ARGUMENT;
    const arch::IrqMask masked;
    channels_[channel].handlers[static_cast<std::size_t>(event)] = handler;
    return handler.function ? acknowledge(channel, event) : KOR_ST_OK;
}

kor_status dev_scm::acknowledge(std::uint32_t channel, Event event) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    set_bits(channel, scm::control, 0,
             event == Event::error ? scm::error_interrupt : scm::done_interrupt);
    return KOR_ST_OK;
}

kor_status dev_scm::disable_interrupts(std::uint32_t channel) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    set_bits(channel, scm::control, scm::done_interrupt | scm::error_interrupt, 0);
    return KOR_ST_OK;
}

std::uint64_t dev_scm::error_status() const {
    return read(scm::error_status) | std::uint64_t{read(scm::error_status + 4)} << 32;
}

void dev_scm::attach_interrupts() {
    const kor_interrupt_handler handlers[] = {
        [](void* self) { static_cast<dev_scm*>(self)->serve_error(); },
        [](void* self) {
            static_cast<dev_scm*>(self)->serve_channels(scm::done_status, Event::done);
        },
        [](void* self) {
            static_cast<dev_scm*>(self)->serve_channels(scm::threshold_status, Event::threshold);
        },
    };
    std::uint32_t interrupt = block_.first_interrupt;
    for (const kor_interrupt_handler handler : handlers)
        _kor_dev_configure_start(interrupt++, handler, this);
}

void dev_scm::serve_channels(std::uint32_t status_register, Event event) {
    for (std::uint32_t raised = read(status_register); raised; raised &= raised - 1) {
        const auto channel = static_cast<std::uint32_t>(std::countr_zero(raised)) / 2;
        if (!is_in_use(channel)) continue;
        set_bits(channel, scm::control, scm::done_interrupt, 0);
        if (event == Event::threshold) pulse(channel, scm::pin_options, scm::threshold_seen);
        channels_[channel].call(event);
    }
}

/// The one whose fault is the latest; the count of channels when none has had one.
std::uint32_t dev_scm::failing_channel() const {
    auto failing = static_cast<std::uint32_t>(channels_.size());
    std::uint64_t latest = 0;
    for (std::uint32_t channel = 0; channel < channels_.size(); ++channel) {
        const std::uint64_t time = is_in_use(channel) ? get_wide(channel, scm::fault_time) : 0;
        if (time <= latest) continue;
        latest = time;
        failing = channel;
    }
    return failing;
}

void dev_scm::report(const kor_scm_fault& fault, std::uint64_t status) {
    if (!on_fault || !on_fault(owner, fault))
        KOR_abort("SCMErr:0x%llx,%u", static_cast<unsigned long long>(status), fault.channel);
}

void dev_scm::serve_error() {
    write(scm::block_control, 0);
    const std::uint64_t status = error_status();
    const std::uint32_t channel = failing_channel();
    report({channel, status & scm::while_reading ? kor_scm_fault::reading : kor_scm_fault::writing,
            status & scm::bus_error ? KOR_ST_BAD_CONFIGURATION : KOR_ST_TIMED_OUT, status >> 2},
           status);
    if (is_in_use(channel)) {
        set_bits(channel, scm::control, scm::enable, 0);
        channels_[channel].call(Event::error);
    }
    // The other channels go on.
    write(scm::error_status, static_cast<std::uint32_t>(status));
    write(scm::error_status + 4, static_cast<std::uint32_t>(status >> 32));
    write(scm::block_control, scm::run);
}

/// Results that nobody has taken are lost; settings come back.
void dev_scm::reset_block() {
    KOR_dev_pmgr.pulse_reset(block_.power_key, true, 1);
    set_power(true);
    for (std::uint32_t channel = 0; channel < channels_.size(); ++channel) {
        if (!is_in_use(channel)) continue;
        for (const std::uint32_t offset :
             {scm::bus_configuration, scm::bus_divider, scm::pin_options, scm::commands,
              scm::commands + 4, scm::command_count, scm::ring, scm::ring + 4, scm::ring_entries})
            pulse(channel, offset, 0);
        restart_ring(channel);
        pulse(channel, scm::period, 0);
        pulse(channel, scm::control, 0);
    }
}

void dev_scm::serve_power_loss() {
    if (users_ == 0) return;
    std::uint32_t caught = 0; ///< a bit for each channel whose run won't end
    for (std::uint32_t channel = 0; channel < channels_.size(); ++channel) {
        if (!is_in_use(channel)) continue;
        if ((get(channel, scm::control) & (scm::idle | scm::kick)) == scm::idle) continue;
        caught |= 1u << channel;
        ++channels_[channel].losses;
    }
    reset_block();
    if (caught == 0)
        report(
            {zeph::board::script_channels, kor_scm_fault::power_lost, KOR_ST_BAD_CONFIGURATION, 0},
            0);
    for (; caught; caught &= caught - 1) {
        const auto channel = static_cast<std::uint32_t>(std::countr_zero(caught));
        report({channel, kor_scm_fault::power_lost_in_run, KOR_ST_BAD_CONFIGURATION, 0}, 0);
        channels_[channel].call(Event::error);
    }
}

kor_status dev_scm::recover(bool with_reset) {
    const kor_lock_guard guard(lock_);
    if (users_ == 0) return KOR_ST_OK;
    constexpr std::uint32_t whole_block = zeph::board::script_channels;
    write(scm::block_control, scm::halt);
    wait_for(whole_block, scm::block_control, scm::halt | scm::run, scm::halt);
    _kor_delay_us(1);
    write(scm::block_control, 0);
    wait_for(whole_block, scm::block_control, scm::halt | scm::run, 0);
    const arch::IrqMask masked;
    if (with_reset)
        reset_block();
    else
        write(scm::block_control, scm::run);
    return KOR_ST_OK;
}

std::size_t dev_scm::dump(std::span<std::byte> out) const {
    struct [[gnu::packed]] Header {
        char name[16];
        std::uint16_t channels, block_bytes, channel_bytes, unused;
        std::uint32_t failures;
        std::uint64_t errors;
    } header{{}, 0, scm::block_size, scm::channel_size, 0, 0, 0};
    static_assert(sizeof header == 36);
    if (out.size() <= sizeof header) return 0;
    std::strncpy(header.name, block_.name, sizeof header.name - 1);

    std::size_t used = sizeof header;
    const auto copy = [&](std::uint32_t first, std::uint32_t bytes) {
        if (out.size() - used <= bytes) return false;
        for (std::uint32_t offset = first; offset < first + bytes; offset += 4, used += 4) {
            const std::uint32_t word = read(offset);
            std::memcpy(&out[used], &word, sizeof word);
        }
        return true;
    };
    // A block without power doesn't answer.
    constexpr std::uint32_t no_registers = 1, no_status = 2;
    if (users_ != 0 && copy(0, scm::block_size)) {
        header.errors = error_status();
        while (header.channels < channels_.size() &&
               copy(scm::channel(header.channels), scm::channel_size))
            ++header.channels;
        if (header.channels < channels_.size()) header.failures = no_registers;
    } else {
        header.failures = no_registers | no_status;
    }
    std::memcpy(out.data(), &header, sizeof header);
    return used;
}
