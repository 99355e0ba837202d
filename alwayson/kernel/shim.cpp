/*
 * Drives FIFO memory that a controller shares out among its channels. The controller has to be
 * started first; a channel then claims the next piece of the pool and enters itself in the
 * controller's table, through which interrupts find their listener. A threshold interrupt disarms
 * its channel until the next transfer arms it again. Offsets, thresholds and listeners are kept in
 * the objects, so that the registers can be written anew after a suspension.
 */
#include "alwayson/kernel/shim.h"

#include "alwayson/kernel/platform.h"
#include "arch/tag.h"
#include "kernel/boot/patchbay.h"
#include "kernel/diagnostics/crashlog.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <utility>

namespace {

namespace shim = shim_registers;

constexpr shim::Direction both_directions[] = {shim::Direction::receive, shim::Direction::transmit};

// Encodes a count as mantissa and power of four, rounding down. 100 becomes 25 and then 6 with
// exponent 2, so the word is 6 | 2 << 4 = 38 and stands for 96. From 1024 on the exponent would be
// 4, and there is no encoding.
std::optional<std::uint32_t> threshold_word(std::uint32_t entries) {
    std::uint32_t exponent = 0;
    for (; entries > shim::largest_mantissa; entries >>= 2)
        ++exponent;
    if (exponent > shim::largest_exponent) return std::nullopt;
    return entries | exponent << shim::exponent_shift;
}

} // namespace

// --- the controller ---------------------------------------------------------------------------

kor_status dev_shim::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    if (operation == KOR_DEV_START) return start();
    if (operation != KOR_DEV_HIBERNATE && operation != KOR_DEV_RESUME)
        return dispatch_common(operation, argument, out);
    if (!KOR_dev_is_mapped(this)) return KOR_ST_NOT_ACTIVE;
    set_running(operation == KOR_DEV_RESUME);
    return KOR_ST_OK;
}

kor_status dev_shim::start() {
    if (const kor_status status = KOR_dev_map_registers(this)) return status;
    // Without a key the power is left to the shim's user.
    if (block_.power_key != 0)
        if (const kor_status status = KOR_dev_pmgr.set_power_state(block_.power_key, dev_pmgr::on))
            return status;
    // The order must be that of Group, because set_running works out a group's line as
    // first_interrupt plus the group's value.
    constexpr kor_interrupt_handler handlers[] = {
        [](void* self) { static_cast<dev_shim*>(self)->serve(Group::threshold); },
        [](void* self) { static_cast<dev_shim*>(self)->serve(Group::second); },
        [](void* self) { static_cast<dev_shim*>(self)->stop_for_unavailable(); }};
    for (std::uint32_t i = 0; i < std::size(handlers); ++i)
        if (const kor_status status =
                KOR_interrupt_attach(block_.first_interrupt + i, handlers[i], this))
            return status;
    // This enables the lines, so it comes after the handlers are attached.
    set_running(true);
    constexpr std::uint32_t tag = arch::tag("Cshm"), flags = 256;
    const auto write_section = [](void* self, std::byte* out, std::size_t room) {
        return static_cast<dev_shim*>(self)->dump({out, room});
    };
    return KOR_crashlog_register_handler(tag, flags, write_section, this);
}

/// The shim's index, the bytes of its pool that are taken, and each group's status in both
/// directions. A shim whose user powers it may be off, and isn't read.
std::size_t dev_shim::dump(std::span<std::byte> room) const {
    std::uint32_t words[2 + 2 * std::size(shim::groups)] = {block_.index, pool_used_};
    // Eight words or nothing: a room under 32 bytes gets no partial record.
    if (room.size() < sizeof words || block_.power_key == 0) return 0;
    std::uint32_t* next = words + 2;
    for (const Group group : shim::groups)
        for (const Direction direction : both_directions)
            *next++ = read(interrupts(group, direction) + shim::status);
    std::memcpy(room.data(), words, sizeof words);
    return sizeof words;
}

/// The registers don't last through a suspension.
void dev_shim::set_running(bool runs) {
    for (const Group group : shim::groups) {
        const std::uint32_t line = block_.first_interrupt + static_cast<std::uint32_t>(group);
        for (const Direction direction : both_directions)
            write(interrupts(group, direction) + shim::disable, ~0u);
        runs ? KOR_interrupt_enable(line) : KOR_interrupt_disable(line);
    }
    // The channels come after the loop above, since its writes would disable again whatever a
    // resumed channel has armed.
    for (const auto& table : channels_)
        for (dev_shim_channel* const each : table)
            if (each) each->operate(runs ? KOR_DEV_RESUME : KOR_DEV_HIBERNATE);
}

void dev_shim::serve(Group group) {
    // The highest channel goes first: a status of 0b101000 has bit width 6 and means channel 5.
    // Disarming takes the channel out of the status, which lets the loop end. A callback that
    // transfers arms its threshold again, and may be called once more in this loop if the
    // threshold is still reached.
    for (const Direction direction : both_directions)
        while (const std::uint32_t raised = read(interrupts(group, direction) + shim::status)) {
            dev_shim_channel& source = *channel(direction, std::bit_width(raised) - 1);
            source.arm(group, false);
            auto& listener = source.listener(group);
            // Clearing the flag keeps a later restore from arming a listener that has had its one
            // call. A threshold listener keeps its flag, by which transfer knows to arm it again.
            if (group == Group::second) listener.is_enabled = false;
            if (listener.callback) listener.callback(listener.argument);
        }
}

void dev_shim::stop_for_unavailable() const {
    const std::uint32_t received =
        read(interrupts(Group::unavailable, Direction::receive) + shim::status);
    const std::uint32_t sent =
        read(interrupts(Group::unavailable, Direction::transmit) + shim::status);
    // If neither direction shows a bit, the channel is printed as -1.
    KOR_abort("ShimUnavl:%d,%s,%d", static_cast<int>(block_.index),
              received ? "rx"
              : sent   ? "tx"
                       : "unknown",
              static_cast<int>(std::bit_width(received ? received : sent)) - 1);
}

// --- a channel --------------------------------------------------------------------------------

kor_status dev_shim_channel::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    if (operation == KOR_DEV_START) return start(reinterpret_cast<dev_shim*>(argument));
    // A channel without an owner hasn't been started, and arm would have no controller to write
    // to.
    if (!owner_ && operation != KOR_DEV_GET_METHOD) return KOR_ST_NOT_ACTIVE;
    switch (operation) {
    case KOR_DEV_RESTART:
        return stop();
    case KOR_DEV_HIBERNATE:
        // Only registers are cleared. The piece of the pool, the threshold and the listeners stay
        // for restore.
        write(at(shim::fifo), 0);
        write(at(shim::threshold), 0);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        restore();
        return KOR_ST_OK;
    case KOR_SHIM_ENABLE:
        return listen(Group::threshold, argument, out);
    case KOR_SHIM_ENABLE_SECOND:
        return listen(Group::second, argument, out);
    case KOR_SHIM_DISABLE:
    case KOR_SHIM_DISABLE_SECOND:
        set_enabled(operation == KOR_SHIM_DISABLE ? Group::threshold : Group::second, false);
        return KOR_ST_OK;
    case KOR_SHIM_SET_THRESHOLD:
        return set_threshold(argument);
    case KOR_SHIM_GET_FIFO_LEVEL:
        *static_cast<std::uint32_t*>(out) = read(at(shim::level));
        return KOR_ST_OK;
    default:
        return dispatch_common(operation, argument, out);
    }
}

kor_status dev_shim_channel::start(dev_shim* owner) {
    // The threshold is checked here in full, so restore can ignore the result of set_threshold.
    if (!owner || place_.number >= zeph::board::shim_channels || threshold_ > place_.fifo_size ||
        !threshold_word(threshold_ / place_.entry_size))
        return KOR_ST_INVALID_ARGUMENT;
    if (!KOR_dev_is_mapped(owner)) return KOR_ST_NOT_ACTIVE;
    if (owner->channel(direction_, place_.number)) return KOR_ST_OVERLAP;
    // pool_used_ never exceeds the pool's size, so the subtraction can't wrap, as a sum of the two
    // sizes could.
    if (place_.fifo_size > owner->block_.pool_size - owner->pool_used_) return KOR_ST_NO_MEMORY;
    // Mapping comes before the claim, so a failure leaves the controller's pool and table as they
    // were.
    if (const kor_status status = KOR_dev_map_registers(this)) return status;
    // Pieces are handed out in the order of starting and aren't given back.
    fifo_offset_ = owner->pool_used_ / 4;
    owner->pool_used_ += place_.fifo_size;
    // Both pointers must be set before restore arms interrupts: serve looks the channel up in the
    // table, and arm goes through owner_.
    owner->channel(direction_, place_.number) = this;
    owner_ = owner;
    restore();
    return KOR_ST_OK;
}

void dev_shim_channel::restore() {
    // Both fields count words: a piece of 256 bytes at byte 512 gives 128 | 64 << 16, which is
    // 0x400080.
    write(at(shim::fifo), fifo_offset_ | place_.fifo_size / 4 << shim::fifo_size_shift);
    set_threshold(threshold_);
    // This group has no Listener, as listeners_ has two places only, and is armed whatever the
    // user has enabled.
    arm(Group::unavailable, true);
    for (const Group group : {Group::threshold, Group::second})
        arm(group, listener(group).is_enabled);
}

/// Whoever waits for data hears of it.
kor_status dev_shim_channel::stop() {
    set_enabled(Group::threshold, false);
    write(at(shim::command), shim::flush);
    // The listener is removed before it is called, so one that the callback registers isn't erased
    // afterwards. Without a callback the result is KOR_ST_NOT_SUPPORTED, though the FIFO has been
    // flushed by then.
    const Listener waiting = std::exchange(listener(Group::threshold), {});
    if (!waiting.callback) return KOR_ST_NOT_SUPPORTED;
    waiting.callback(waiting.argument);
    return KOR_ST_OK;
}

kor_status dev_shim_channel::listen(Group group, std::uint64_t callback, void* argument) {
    if (callback == 0) return KOR_ST_INVALID_ARGUMENT;
    // Disarmed first, so that no new interrupt is raised while callback and argument are being
    // replaced.
    set_enabled(group, false);
    listener(group) = {reinterpret_cast<kor_interrupt_handler>(callback), argument};
    set_enabled(group, true);
    return KOR_ST_OK;
}

// Rounds down twice: with entries of 4 bytes, 100 bytes are 25 entries, encoded as 6 times 4, so
// the threshold in force is 96 bytes. threshold_ keeps the 100, from which restore gets the same
// word.
kor_status dev_shim_channel::set_threshold(std::uint64_t bytes) {
    if (bytes > place_.fifo_size) return KOR_ST_INVALID_ARGUMENT;
    const auto word = threshold_word(bytes / place_.entry_size);
    if (!word) return KOR_ST_INVALID_ARGUMENT;
    threshold_ = bytes;
    write(at(shim::threshold), *word);
    return KOR_ST_OK;
}

void dev_shim_channel::set_enabled(Group group, bool enabled) {
    // The flag goes first. If arming did, serve could clear the flag of a second listener, only
    // for it to be set again here.
    listener(group).is_enabled = enabled;
    arm(group, enabled);
}

// Enabling and disabling have registers of their own, so one bit is written without reading the
// other channels' bits. The Listener's flag isn't touched.
void dev_shim_channel::arm(Group group, bool armed) const {
    owner_->write(owner_->interrupts(group, direction_) + (armed ? shim::enable : shim::disable),
                  1u << place_.number);
}

kor_status dev_shim_channel::transfer(kor_transfer_direction direction, std::span<std::byte> buffer,
                                      std::size_t* moved) {
    *moved = 0;
    if (!owner_) return KOR_ST_NOT_ACTIVE;
    if ((direction == KOR_XFER_MEM_TO_DEV) != place_.transmits) return KOR_ST_INVALID_ARGUMENT;
    // An access beyond what the FIFO holds or has room for would raise "unavailable" and end in
    // stop_for_unavailable, so the level bounds the count.
    const std::uint32_t level = read(at(shim::level));
    *moved =
        std::min<std::size_t>(buffer.size(), place_.transmits ? place_.fifo_size - level : level);

    const std::uintptr_t port = registers + at(shim::data);
    std::byte* next = buffer.data();
    std::byte* const end = next + *moved;
    if (place_.transmits) {
        for (; next != end; ++next)
            arch::write(port, static_cast<std::uint8_t>(*next));
    } else {
#pragma GCC unroll 4
        // 39 bytes take two reads of 16 and then seven single ones.
        for (std::byte* const last = next + *moved / 16 * 16; next != last; next += 16) {
            const arch::Word128 entry = arch::read128(port);
            std::memcpy(next, &entry, sizeof entry);
        }
        for (; next != end; ++next)
            *next = static_cast<std::byte>(arch::read<std::uint8_t>(port));
    }
    // Armed only after the data has moved, as before that the old level could raise the interrupt
    // at once. It happens even if nothing was moved.
    if (listener(Group::threshold).is_enabled) arm(Group::threshold, true);
    return KOR_ST_OK;
}
