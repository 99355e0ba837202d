/*
 * Carries out SMBus transactions on an I2C controller that takes lists of command words. Each kind
 * of transaction becomes such a list; the last word gets the stop, and under the lock the list
 * goes into the FIFO, the end is awaited and the answer is read out. The interrupt handler and the
 * waiting thread both gather status bits into events_. Control operations take the same lock, so
 * they can't change settings or power amid a transaction. The block is programmed afresh whenever
 * it gets power.
 */
#include "alwayson/kernel/smbus.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/platform.h"
#include "arch/tag.h"
#include "kernel/boot/patchbay.h"
#include "kernel/diagnostics/crashlog.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

namespace smbus = i2c_registers;

constexpr std::uint32_t smbus_enable = 0xf00;                       ///< of the control register
constexpr std::uint32_t smbus_mode = 0x10, smbus_master = 1u << 31; ///< a register, and its value
constexpr std::uint32_t smbus_stalled = 0x800040;                   ///< events
/// With a callback only failures interrupt, and the end is polled for.
constexpr std::uint32_t smbus_failures = 0x6a00040;

// The 7-bit address sits above the direction bit: chip 0x50 gives 0xa0 in the low byte, before the
// direction is added.
constexpr std::uint32_t address_word(std::uint8_t chip, bool reads) {
    return i2c_word::start | (chip & 0x7fu) << 1 | (reads ? i2c_word::for_reading : 0);
}

} // namespace

// --- the device -------------------------------------------------------------------------------

kor_status dev_smbus::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    if (operation == KOR_DEV_START) return start();
    if (operation == KOR_DEV_GET_METHOD) return dispatch_common(operation, argument, out);
    if (!KOR_dev_is_mapped(this)) return KOR_ST_NOT_ACTIVE;
    const kor_lock_guard guard(lock_);
    switch (operation) {
    case KOR_DEV_RESTART:
        return program();
    case KOR_DEV_HIBERNATE:
    case KOR_DEV_RESUME:
        return use_power(operation == KOR_DEV_RESUME);
    case KOR_SMBUS_SET_DIVIDER:
        // The limit keeps the divider clear of smbus_enable when program adds the two: 0x3c gives
        // 0xf3c.
        if (argument == 0 || argument > 0xff) return KOR_ST_INVALID_ARGUMENT;
        settings_.divider = static_cast<std::uint32_t>(argument);
        return program();
    case KOR_SMBUS_ON_COMPLETION:
        callback_ = reinterpret_cast<kor_smbus_callback>(argument);
        callback_argument_ = out;
        // Setting or removing a callback changes which events interrupt, so the enable register
        // has to be written again.
        return program();
    default:
        return KOR_ST_UNKNOWN_OPERATION;
    }
}

kor_status dev_smbus::start() {
    // program dereferences these optionals without a check, so each needs a value before anything
    // else happens.
    if (!settings_.divider ||
        !std::ranges::all_of(settings_.configuration, &std::optional<std::uint32_t>::has_value))
        return KOR_ST_INVALID_ARGUMENT;
    if (const kor_status status = KOR_dev_map_registers(this)) return status;
    const auto interrupt = [](void* device) {
        auto& self = *static_cast<dev_smbus*>(device);
        // The events are stored before the signal, so the thread it wakes finds them.
        self.collect_events();
        KOR_semaphore_signal(&self.interrupted_);
    };
    if (const kor_status status = _kor_dev_configure_start(settings_.interrupt, interrupt, this))
        return status;
    // Comes after the handler is in place, since it enables interrupts. If the block is still
    // without power it writes nothing, and use_power programs it later.
    program();
    constexpr std::uint32_t tag = arch::tag("Csmb"), section_flags = 256;
    const auto write_section = [](void* self, std::byte* out, std::size_t room) {
        return static_cast<dev_smbus*>(self)->dump({out, room});
    };
    return KOR_crashlog_register_handler(tag, section_flags, write_section, this);
}

kor_status dev_smbus::use_power(bool takes) {
    if (!takes && users_ == 0) return KOR_ST_NOT_ACTIVE;
    // Only the first user switches the power on and only the last one off; those between just
    // change the count.
    if (takes ? users_++ != 0 : --users_ != 0) return KOR_ST_OK;
    const kor_status status =
        KOR_dev_pmgr.set_power_state(settings_.power_key, takes ? dev_pmgr::on : dev_pmgr::off);
    // After switching off, program finds no power and returns without writing.
    return status == KOR_ST_OK ? program() : status;
}

bool dev_smbus::has_power() const {
    // Starting from unknown, a query that stores nothing counts as no power.
    dev_pmgr::State state = dev_pmgr::unknown;
    KOR_dev_pmgr.get_power_state(settings_.power_key, &state);
    return state == dev_pmgr::on;
}

/// A block without power is programmed when that comes.
kor_status dev_smbus::program() {
    if (!has_power()) return KOR_ST_OK;
    for (std::uint32_t i = 0; i < settings_.configuration.size(); ++i)
        write(smbus::configuration + 4 * i, *settings_.configuration[i]);
    write(smbus::control, *settings_.divider + smbus_enable);
    write(smbus_mode, smbus_master);
    // Writing ones clears old events, which could otherwise interrupt as soon as the next line
    // enables them.
    write(smbus::status, ~0u);
    write(smbus::interrupt_enable, callback_ ? smbus_failures : smbus::ended);
    return KOR_ST_OK;
}

dev_smbus::Flags dev_smbus::flags() const {
    const std::uint32_t status = read(smbus::status);
    return {(status >> 3 & 1) != 0, (status >> 4 & 1) != 0};
}

std::size_t dev_smbus::dump(std::span<std::byte> room) const {
    CrashRecord record{};
    // The registers are read only with power on; otherwise the section is left out.
    if (room.size() < sizeof record || !has_power()) return 0;
    record = {{},
              read(smbus::status),
              read(smbus::levels),
              read(smbus::configuration),
              read(smbus::interrupt_enable)};
    if (settings_.name)
        std::snprintf(record.name, sizeof record.name, "%s", settings_.name);
    else
        std::snprintf(record.name, sizeof record.name, "%p", static_cast<const void*>(this));
    std::memcpy(room.data(), &record, sizeof record);
    return sizeof record;
}

// --- one transaction --------------------------------------------------------------------------

std::uint32_t dev_smbus::collect_events() {
    // The handler and the waiting thread both come here. With interrupts masked, the handler can't
    // slip into the thread's update of events_ and have its bits lost. Only the bits that were
    // read are cleared, so an event that arrives in between stays for the next call.
    const arch::IrqMask masked;
    const std::uint32_t raised = read(smbus::status);
    write(smbus::status, raised);
    return events_ |= raised;
}

kor_status dev_smbus::await_end() {
    // In microseconds. The SMBus lets a chip hold the clock for 35 ms.
    constexpr std::uint64_t patience = 50'000, poll_interval = 100;
    const std::uint64_t deadline = OSPRY_get_current_timestamp() + patience;
    // Events are collected before each wait and again after it, so an end that came early, or
    // during the last wait, is still seen. A signal left from before costs just one more turn.
    // With a callback the end doesn't interrupt, hence the short waits.
    while (!(collect_events() & (smbus::ended | smbus::errors))) {
        if (OSPRY_get_current_timestamp() >= deadline) return KOR_ST_TIMED_OUT;
        KOR_semaphore_wait_timeout(&interrupted_, callback_ ? poll_interval : patience);
    }
    // Several bits may be set together, so the order decides: a stall outweighs a jam, and that a
    // missing acknowledgement.
    if (events_ & smbus_stalled) return KOR_ST_TIMED_OUT;
    if (events_ & smbus::jammed) return KOR_ST_BAD_CONFIGURATION;
    return events_ & smbus::no_acknowledge ? KOR_ST_NOT_FOUND : KOR_ST_OK;
}

kor_status dev_smbus::execute(std::span<const std::uint32_t> words,
                              std::span<std::uint8_t> answer) {
    if (!has_power() || (read(smbus::status) & smbus::in_progress)) return KOR_ST_NOT_ACTIVE;
    // Clears the register and then the gathered bits. A late event of the previous transaction
    // would otherwise end this wait at once.
    collect_events();
    events_ = 0;
    for (const std::uint32_t word : words)
        write(smbus::command_fifo, word);
    kor_status status = await_end();
    // Bits 8 to 15 count the bytes received. They must match exactly, so a transaction without an
    // answer has to show 0.
    if (status == KOR_ST_OK && (read(smbus::levels) >> 8 & 0xff) != answer.size())
        status = KOR_ST_COUNT_MISMATCH;
    if (status != KOR_ST_OK) {
        // Words not yet sent and bytes not read would otherwise mix with the next transaction.
        change(smbus::control, 0, smbus::reset_fifos);
        return status;
    }
    for (std::uint8_t& byte : answer)
        byte = static_cast<std::uint8_t>(read(smbus::receive_fifo));
    return KOR_ST_OK;
}

kor_status dev_smbus::run(std::span<std::uint32_t> words, std::span<std::uint8_t> answer) {
    if (!KOR_dev_is_mapped(this)) return KOR_ST_NOT_ACTIVE;
    // The list must not be empty. The stop goes into the caller's own last word, whatever kind of
    // word that is.
    words.back() |= i2c_word::stop;
    const kor_lock_guard guard(lock_);
    const kor_status status = execute(words, answer);
    // Runs in the caller's thread with lock_ still held, and hears of failures as well.
    if (callback_) callback_(callback_argument_, status);
    return status;
}

/// Writes head and body, and then reads the answer after a repeated start. Either may be missing.
kor_status dev_smbus::transact(std::uint8_t chip, std::initializer_list<std::uint8_t> head,
                               Bytes body, std::span<std::uint8_t> answer) {
    // The longest list is write_block's: an address, the command, the count and up to
    // longest_block bytes. fifo_size must have room for it.
    std::array<std::uint32_t, fifo_size> words;
    auto end = words.begin();
    // The body goes out only behind a head. Reading a word from chip 0x50 with command 7 gives
    // four words: the address for writing, 7, the address for reading, and a read of 2.
    if (head.size() != 0) {
        *end++ = address_word(chip, false);
        end = std::ranges::copy(body, std::ranges::copy(head, end).out).out;
    }
    if (!answer.empty()) {
        *end++ = address_word(chip, true);
        *end++ = i2c_word::read | static_cast<std::uint32_t>(answer.size());
    }
    return run({words.begin(), end}, answer);
}

// --- the nine kinds ---------------------------------------------------------------------------

kor_status dev_smbus::quick_command(std::uint8_t chip, bool reads) {
    // The one word carries both start and stop, and the direction bit is all the chip is told.
    std::uint32_t word = address_word(chip, reads);
    return run({&word, 1}, {});
}

kor_status dev_smbus::send_byte(std::uint8_t chip, std::uint8_t value) {
    return transact(chip, {value}, {}, {});
}

kor_status dev_smbus::receive_byte(std::uint8_t chip, std::uint8_t* value) {
    // Without a head there is no write part, and the transaction starts with the address for
    // reading.
    return transact(chip, {}, {}, {value, 1});
}

kor_status dev_smbus::write_byte(std::uint8_t chip, std::uint8_t command, std::uint8_t value) {
    return transact(chip, {command, value}, {}, {});
}

kor_status dev_smbus::read_byte(std::uint8_t chip, std::uint8_t command, std::uint8_t* value) {
    return transact(chip, {command}, {}, {value, 1});
}

kor_status dev_smbus::write_word(std::uint8_t chip, std::uint8_t command, std::uint16_t value) {
    // The bytes go out in memory order, which on a little-endian processor is the low byte first
    // that SMBus asks for: 0x1234 goes as 0x34, 0x12.
    return transact(chip, {command}, {reinterpret_cast<std::uint8_t*>(&value), sizeof value}, {});
}

kor_status dev_smbus::read_word(std::uint8_t chip, std::uint8_t command, std::uint16_t* value) {
    return transact(chip, {command}, {}, {reinterpret_cast<std::uint8_t*>(value), sizeof *value});
}

kor_status dev_smbus::write_block(std::uint8_t chip, std::uint8_t command, Bytes bytes) {
    if (bytes.empty() || bytes.size() > longest_block) return KOR_ST_INVALID_ARGUMENT;
    // The chip gets the count before the data: three bytes go out as command, 3 and the three.
    return transact(chip, {command, static_cast<std::uint8_t>(bytes.size())}, bytes, {});
}

kor_status dev_smbus::read_block(std::uint8_t chip, std::uint8_t command,
                                 std::span<std::uint8_t> bytes) {
    if (bytes.empty() || bytes.size() > longest_block) return KOR_ST_INVALID_ARGUMENT;
    std::uint8_t counted[1 + longest_block];
    // The chip sends its count first, so one byte more is read: for 4 bytes, 5 are asked for and
    // the first must be 4. The caller's buffer is filled only once that holds.
    if (const kor_status status = transact(chip, {command}, {}, {counted, 1 + bytes.size()}))
        return status;
    if (counted[0] != bytes.size()) return KOR_ST_COUNT_MISMATCH;
    std::copy_n(counted + 1, bytes.size(), bytes.begin());
    return KOR_ST_OK;
}
