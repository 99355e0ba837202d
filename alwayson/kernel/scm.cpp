// A script controller's power and channels. scm_interrupts.cpp has its interrupts.

#include "alwayson/kernel/scm.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/platform.h"
#include "arch/processor.h"
#include "arch/tag.h"
#include "kernel/diagnostics/crashlog.h"

#include <optional>

namespace scm = scm_registers;

namespace {

std::optional<std::uint32_t> spi_word(const kor_spi_configuration& spi) {
    const std::uint32_t width = spi.select_width, bits = spi.word_bits;
    if (spi.mode > 2 || (spi.mode == 1 && width != 1 && width != 4 && width != 8) ||
        (bits != 8 && bits != 16 && bits != 32) || spi.clock == 0 ||
        (spi.clock_source | spi.phase | spi.polarity) > 1)
        return std::nullopt;
    const std::uint32_t modes[] = {0x40000, width << 17 | 0x1fa0, 0x40040};
    return modes[spi.mode] | (bits == 16 ? scm::spi_16_bits : 0) |
           (bits == 32 ? scm::spi_32_bits : 0) | (spi.most_significant_first ? 0 : 0x2000) |
           (spi.select_high ? 0x80000 : 0) | (spi.clock_source == 0 ? 0x4000 : 0) | spi.phase << 2 |
           spi.polarity << 1;
}

} // namespace

// --- registers --------------------------------------------------------------------------------

std::uint32_t dev_scm::get(std::uint32_t channel, std::uint32_t offset) const {
    return read(scm::channel(channel) + offset);
}

std::uint64_t dev_scm::get_wide(std::uint32_t channel, std::uint32_t offset) const {
    return get(channel, offset) | std::uint64_t{get(channel, offset + 4)} << 32;
}

void dev_scm::put(std::uint32_t channel, std::uint32_t offset, std::uint32_t value) {
    channels_[channel].settings[offset / 4] = value;
    write(scm::channel(channel) + offset, value);
}

/// The low word comes last: the block takes a position when that is written.
void dev_scm::put_wide(std::uint32_t channel, std::uint32_t offset, std::uint64_t value) {
    put(channel, offset + 4, static_cast<std::uint32_t>(value >> 32));
    put(channel, offset, static_cast<std::uint32_t>(value));
}

/// Starts from the setting, not from the register, whose other bits are events and commands.
void dev_scm::set_bits(std::uint32_t channel, std::uint32_t offset, std::uint32_t field,
                       std::uint32_t value) {
    const arch::IrqMask masked;
    put(channel, offset, (channels_[channel].settings[offset / 4] & ~field) | value);
}

/// Writes command bits, which don't become part of the setting.
void dev_scm::pulse(std::uint32_t channel, std::uint32_t offset, std::uint32_t bits) {
    const arch::IrqMask masked;
    write(scm::channel(channel) + offset, channels_[channel].settings[offset / 4] | bits);
}

/// `offset` counts from the block's start.
void dev_scm::wait_for(std::uint32_t channel, std::uint32_t offset, std::uint32_t bits,
                       std::uint32_t value) const {
    const std::uint64_t deadline = OSPRY_get_current_timestamp() + wait_limit;
    // The last look comes after the deadline, so that a thread that was preempted isn't misled.
    for (bool is_late = false; (read(offset) & bits) != value; arch::relax()) {
        if (is_late) KOR_abort("SCMto:%u", channel);
        is_late = OSPRY_get_current_timestamp() > deadline;
    }
}

// --- power and ownership ----------------------------------------------------------------------

kor_status dev_scm::start() {
    if (const kor_status status = KOR_dev_map_registers(this)) return status;
    if (const kor_status status = KOR_dev_pmgr.set_power_state(block_.power_key, dev_pmgr::on))
        return status;
    configuration_ = read(scm::block_configuration);
    set_power(false);
    attach_interrupts();
    constexpr std::uint32_t tag = arch::tag("Cscm"), flags = 256;
    const auto write_section = [](void* self, std::byte* out, std::size_t room) {
        return static_cast<dev_scm*>(self)->dump({out, room});
    };
    return KOR_crashlog_register_handler(tag, flags, write_section, this);
}

void dev_scm::set_power(bool on) {
    KOR_dev_pmgr.set_power_state(block_.power_key, on ? dev_pmgr::on : dev_pmgr::off);
    if (!on) return;
    write(scm::block_configuration, configuration_);
    write(scm::block_options, scm::notifications);
    write(scm::block_control, scm::run);
}

kor_status dev_scm::configure(std::uint64_t number, const kor_spi_configuration* spi) {
    constexpr std::uint32_t i2c_word = 0, i2c_divider = 0x10001;
    const auto word = block_.is_i2c ? i2c_word : spi ? spi_word(*spi) : std::nullopt;
    if (number >= channels_.size() || !word) return KOR_ST_INVALID_ARGUMENT;
    const auto channel = static_cast<std::uint32_t>(number);

    const kor_lock_guard guard(lock_);
    if (suspended_) return KOR_ST_NOT_ACTIVE;
    if (!channels_[channel].in_use && users_++ == 0) set_power(true);
    channels_[channel] = {.in_use = true};
    write(scm::channel(channel) + scm::control, scm::overflow);
    put(channel, scm::bus_configuration, *word);
    put(channel, scm::bus_divider,
        block_.is_i2c ? i2c_divider : zeph::board::script_clock / spi->clock);
    return KOR_ST_OK;
}

kor_status dev_scm::release(std::uint32_t channel) {
    const kor_lock_guard guard(lock_);
    if (const kor_status status = enable(channel, false)) return status;
    put(channel, scm::control, 0);
    put(channel, scm::period, 0);
    channels_[channel] = {};
    if (--users_ == 0) set_power(false);
    return KOR_ST_OK;
}

kor_status dev_scm::set_suspended(bool suspended) {
    const kor_lock_guard guard(lock_);
    if (suspended && users_ != 0) return KOR_ST_NOT_ACTIVE;
    suspended_ = suspended;
    return KOR_ST_OK;
}

kor_status dev_scm::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    switch (operation) {
    case KOR_DEV_START:
        return start();
    case KOR_SCM_RECOVER:
        return recover(argument != 0);
    case KOR_DEV_HIBERNATE:
    case KOR_DEV_RESUME:
        return set_suspended(operation == KOR_DEV_HIBERNATE);
    case KOR_SCM_CONFIGURE:
        return configure(argument, static_cast<const kor_spi_configuration*>(out));
    case KOR_SCM_WATCH_POWER:
        return _kor_dev_configure_start(
            static_cast<std::uint32_t>(argument),
            [](void* self) { static_cast<dev_scm*>(self)->serve_power_loss(); }, this);
    case KOR_SCM_BLOCK_DUMP_SIZE:
    case KOR_SCM_CHANNEL_DUMP_SIZE:
        *static_cast<std::uint32_t*>(out) =
            operation == KOR_SCM_BLOCK_DUMP_SIZE ? scm::block_size : scm::channel_size;
        return KOR_ST_OK;
    default:
        return dispatch_common(operation, argument, out);
    }
}

// --- scripts ----------------------------------------------------------------------------------

kor_status dev_scm::load_commands(std::uint32_t channel, std::uint64_t physical,
                                  std::uint32_t words) {
    if (const kor_status status = enable(channel, false)) return status;
    put_wide(channel, scm::commands, physical);
    put(channel, scm::command_count, words);
    return KOR_ST_OK;
}

kor_status dev_scm::set_ring(std::uint32_t channel, std::uint64_t physical, std::uint32_t words,
                             std::uint32_t data_words, std::uint32_t entries) {
    if (!is_in_use(channel) || entries == 0) return KOR_ST_INVALID_ARGUMENT;
    const std::uint32_t stride = data_words + scm::header_words;
    if (words < std::uint64_t{entries} * stride) return KOR_ST_BUFFER_TOO_SMALL;
    Channel& record = channels_[channel];
    record.ring = physical;
    record.stride = stride;
    record.ring_words = entries * stride;
    put_wide(channel, scm::ring, physical);
    put(channel, scm::ring_words, record.ring_words);
    put(channel, scm::ring_entries, entries);
    restart_ring(channel);
    return KOR_ST_OK;
}

void dev_scm::restart_ring(std::uint32_t channel) {
    channels_[channel].read_index = 0;
    pulse(channel, scm::ring_words, scm::restart_ring);
    wait_for(channel, scm::channel(channel) + scm::ring_words, scm::restart_ring, 0);
}

kor_status dev_scm::set_period(std::uint32_t channel, bool on, std::uint32_t count, bool at_once) {
    if (!is_in_use(channel) || count > scm::period_count) return KOR_ST_INVALID_ARGUMENT;
    if (on && at_once) pulse(channel, scm::period_options, scm::start_at_once);
    put(channel, scm::period, on ? count | scm::periodic : 0);
    return KOR_ST_OK;
}

kor_status dev_scm::enable(std::uint32_t channel, bool on) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    set_bits(channel, scm::control, scm::enable, on ? scm::enable : 0);
    if (!on) wait_for(channel, scm::channel(channel) + scm::control, scm::idle, scm::idle);
    return KOR_ST_OK;
}

kor_status dev_scm::set_trigger(std::uint32_t channel, bool on_pin, bool while_high) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    if (on_pin) set_bits(channel, scm::pin_options, scm::pin_high, while_high ? scm::pin_high : 0);
    set_bits(channel, scm::control, scm::on_pin, on_pin ? scm::on_pin : 0);
    return KOR_ST_OK;
}

kor_status dev_scm::set_threshold(std::uint32_t channel, std::uint32_t entries) {
    if (!is_in_use(channel) || entries > scm::threshold >> scm::threshold_shift)
        return KOR_ST_INVALID_ARGUMENT;
    set_bits(channel, scm::control, scm::threshold, entries << scm::threshold_shift);
    return KOR_ST_OK;
}

kor_status dev_scm::kick(std::uint32_t channel) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    wait_for(channel, scm::channel(channel) + scm::control, scm::kick, 0);
    pulse(channel, scm::control, scm::kick | scm::overflow);
    return KOR_ST_OK;
}

kor_status dev_scm::restart(std::uint32_t channel) {
    if (!is_in_use(channel)) return KOR_ST_INVALID_ARGUMENT;
    const bool was_enabled = channels_[channel].settings[scm::control / 4] & scm::enable;
    enable(channel, false);
    restart_ring(channel);
    return enable(channel, was_enabled);
}

std::uint32_t dev_scm::new_entries(std::uint32_t channel) const {
    const Channel& record = channels_[channel];
    if (record.ring_words == 0) return 0;
    const std::uint32_t written =
        (get(channel, scm::write_position) - static_cast<std::uint32_t>(record.ring)) / 4;
    const std::uint32_t words =
        (written + record.ring_words - record.read_index) % record.ring_words;
    if (words == 0 && (get(channel, scm::control) & scm::wrapped))
        return record.ring_words / record.stride;
    return words / record.stride;
}

void dev_scm::consume(std::uint32_t channel, std::uint32_t entries) {
    Channel& record = channels_[channel];
    if (entries == 0 || record.ring_words == 0) return;
    record.read_index = (record.read_index + entries * record.stride) % record.ring_words;
    put_wide(channel, scm::read_position, record.ring + 4 * record.read_index);
}
