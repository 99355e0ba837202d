/*
 * Runs each channel's command list from memory over I2C or SPI and puts timestamped results into
 * that channel's ring, one run at a time for the whole block. Register writes, input changes,
 * power loss and alarms all end in update(), which starts the next run, sets the alarm and derives
 * the interrupt lines. The bus traffic happens when a run begins, but its results wait in run_
 * until finish() delivers them at the computed end. A stalled run holds the block until
 * stall(false) or until it is dropped.
 */
#include "chip/devices/hub/script_controller.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace chip::hub {

namespace scm = scm_registers;

ScriptController::ScriptController(Coprocessor& coprocessor, const zeph::board::ScriptBlock& block,
                                   const Lines& lines)
    : coprocessor_(coprocessor), block_(block), lines_(lines) {
    // Input::set() uses the owner, so it has to be set before a line can change.
    for (Input& input : inputs_)
        input.owner = this;
    coprocessor.attach(block.address, zeph::board::window_size, *this);
}

void ScriptController::Input::set(bool to) {
    if (std::exchange(level, to) != to) owner->update();
}

void ScriptController::set_power(bool on) {
    powered_ = on;
    if (on) return;
    // Losing power drops the run without results; the levels of the inputs stay, as they come from
    // outside. update() then lowers the interrupt lines.
    registers_ = {};
    channels_ = {};
    run_.reset();
    update();
}

std::uint32_t ScriptController::Channel::stride() {
    return (*this)[scm::ring_words] / std::max((*this)[scm::ring_entries], 1u);
}

// Equal indices mean empty or full, which the flag tells apart. With 24 words in strides of 6,
// writing at 6 and reading at 18 leaves (6 + 24 - 18) % 24 = 12 words, or 2 entries. A zero stride
// returns early, which also avoids dividing by zero for an unset ring.
std::uint32_t ScriptController::Channel::entries() {
    const std::uint32_t size = (*this)[scm::ring_words];
    if (stride() == 0) return 0;
    return (full ? size : (write_index + size - read_index) % size) / stride();
}

// --- registers --------------------------------------------------------------------------------

void ScriptController::check(std::uint64_t offset, unsigned bytes) const {
    if (!powered_) refuse(block_.name, offset, "the block has no power");
    if (bytes != 4 || offset >= scm::channel(zeph::board::script_channels) ||
        (offset >= scm::block_size && offset < scm::channel(0)))
        refuse(block_.name, offset, "there is no such register");
}

// A channel reports in just one of the two registers, depending on whether it has a threshold;
// without one, a single entry is enough. Channel 3 uses bit 6. Nothing is latched: the bit goes
// once the ring is read far enough.
std::uint32_t ScriptController::status(bool withThreshold) {
    std::uint32_t bits = 0;
    for (std::uint32_t number = 0; number < channels_.size(); ++number) {
        Channel& channel = channels_[number];
        const std::uint32_t threshold =
            (channel[scm::control] & scm::threshold) >> scm::threshold_shift;
        if ((channel[scm::control] & scm::done_interrupt) && (threshold != 0) == withThreshold &&
            channel.entries() >= std::max(threshold, 1u))
            bits |= 1u << 2 * number;
    }
    return bits;
}

std::uint32_t ScriptController::read_channel(std::uint32_t number, std::uint32_t offset) {
    Channel& channel = channels_[number];
    const std::uint64_t position = channel.address(scm::ring) + 4 * channel.write_index;
    switch (offset) {
    case scm::control:
        // Idle, kick, overflow and wrapped come from the live state, as write_channel() strips
        // them from the stored word.
        return channel[offset] | (run_ && run_->channel == number ? 0 : scm::idle) |
               (channel.kicked ? scm::kick : 0) | (channel.overflow ? scm::overflow : 0) |
               (channel.full ? scm::wrapped : 0);
    case scm::write_position:
        return static_cast<std::uint32_t>(position);
    case scm::write_position + 4:
        return static_cast<std::uint32_t>(position >> 32);
    default:
        return channel[offset];
    }
}

std::uint64_t ScriptController::read(std::uint64_t offset, unsigned bytes) {
    check(offset, bytes);
    const auto place = static_cast<std::uint32_t>(offset);
    if (place >= scm::channel(0))
        return read_channel((place - scm::channel(0)) / scm::channel_size,
                            place % scm::channel_size);
    if (place == scm::done_status || place == scm::threshold_status)
        return status(place == scm::threshold_status);
    return registers_[place / 4] | (place == scm::block_control && !run_ ? scm::block_idle : 0);
}

void ScriptController::write_channel(Channel& channel, std::uint32_t offset, std::uint32_t value) {
    channel[offset] = value;
    switch (offset) {
    case scm::control:
        channel[offset] &= ~(scm::idle | scm::kick | scm::overflow | scm::wrapped);
        // A kick lasts until its run begins, and is dropped when the channel is disabled. Overflow
        // is cleared by writing a one.
        channel.kicked = (value & scm::enable) && (channel.kicked || (value & scm::kick));
        if (value & scm::overflow) channel.overflow = false;
        break;
    case scm::period: {
        // The options are used up by this write, so they have to be set before each period that
        // should start at once. The count is one less than the period: 23999 means 24000 ticks.
        const bool at_once = std::exchange(channel[scm::period_options], 0) & scm::start_at_once;
        channel.due = !(value & scm::periodic)
                          ? Clock::never
                          : coprocessor_.now() + (at_once ? 0 : (value & scm::period_count) + 1);
        break;
    }
    case scm::ring_words:
        channel[offset] &= ~scm::restart_ring;
        // Setting the size always empties the ring, even if the size is the same.
        channel.write_index = channel.read_index = 0;
        channel.full = false;
        break;
    case scm::read_position:
        // The position is a byte address: 0x1018 in a ring at 0x1000 is word 6. An address below
        // the ring wraps to a huge index, which the check refuses. Any write here ends the full
        // state, so equal indices then mean that everything was read.
        channel.read_index = (value - channel[scm::ring]) / 4;
        channel.full = false;
        if (channel.read_index >= channel[scm::ring_words])
            refuse(block_.name, offset, "the position lies outside the ring");
        break;
    default:
        break;
    }
}

void ScriptController::write(std::uint64_t offset, unsigned bytes, std::uint64_t wide) {
    check(offset, bytes);
    const auto place = static_cast<std::uint32_t>(offset), value = static_cast<std::uint32_t>(wide);
    if (place >= scm::channel(0))
        write_channel(channels_[(place - scm::channel(0)) / scm::channel_size],
                      place % scm::channel_size, value);
    else if (place == scm::error_status || place == scm::error_status + 4)
        registers_[place / 4] &= ~value;
    else
        registers_[place / 4] = value;
    // Halting discards the current run: its results never reach the ring.
    if (place == scm::block_control && (value & scm::halt)) run_.reset();
    update();
}

// --- runs -------------------------------------------------------------------------------------

std::span<std::byte> ScriptController::words_at(std::uint64_t address, std::size_t count) {
    const std::span<std::byte> memory = coprocessor_.memory(address, 4 * count);
    if (memory.size() != 4 * count)
        refuse(block_.name, address, "there is no memory at this address");
    return memory;
}

bool ScriptController::wants_to_run(std::uint32_t number) {
    Channel& channel = channels_[number];
    if (!(channel[scm::control] & scm::enable)) return false;
    const bool pin_is_active =
        inputs_[number].level == ((channel[scm::pin_options] & scm::pin_high) != 0);
    // A kick, an active pin or a due period is enough by itself.
    if (!channel.kicked && !((channel[scm::control] & scm::on_pin) && pin_is_active) &&
        channel.due > coprocessor_.now())
        return false;
    // Wanting to run with a full ring counts as an overflow. The kick or due time is kept, so the
    // run starts once there is room.
    channel.overflow |= channel.full;
    return !channel.full;
}

void ScriptController::begin(std::uint32_t number) {
    Channel& channel = channels_[number];
    const std::uint64_t now = coprocessor_.now();
    if (channel.stride() < scm::header_words)
        refuse(block_.name, scm::channel(number), "a run without a ring");
    // Set before the bus is used: carry_out() fills it, and an update() in the meantime can't
    // start a second run.
    run_ = Run{number, now};
    channel.kicked = false;
    // Skips missed periods but keeps the rhythm: due at 100 with a period of 100, a start at 350
    // moves it to 400.
    if (const std::uint64_t period = (channel[scm::period] & scm::period_count) + 1;
        channel.due <= now)
        channel.due += ((now - channel.due) / period + 1) * period;
    if (stalls_) return;
    carry_out();
    constexpr std::uint64_t too_long = 24 * 60'000;
    // The run that finds the counter at 0 ends 1,440,000 ticks late.
    if (runs_in_time-- == 0) run_->ends += too_long;
}

void ScriptController::stall(bool stalls) {
    stalls_ = stalls;
    // Only a run that was held back has no end yet; one already carried out isn't repeated.
    if (stalls || !run_ || run_->ends != Clock::never) return;
    carry_out();
    update();
}

void ScriptController::carry_out() {
    Channel& channel = channels_[run_->channel];
    const std::uint64_t now = coprocessor_.now();
    std::vector<std::uint32_t> words(channel[scm::command_count]);
    if (!words.empty())
        std::memcpy(words.data(), words_at(channel.address(scm::commands), words.size()).data(),
                    4 * words.size());
    if (block_.is_i2c) {
        // The end is set whether or not the transfer works. Without bytes, run_->words stays
        // empty, which finish() takes as a bus error.
        run_->ends = now + i2c_ticks(words);
        if (const auto bytes = run_i2c_words(wire_, words))
            run_->words.emplace(bytes->begin(), bytes->end());
        return;
    }

    const std::uint32_t format = channel[scm::bus_configuration];
    const unsigned bits = format & scm::spi_32_bits ? 32 : format & scm::spi_16_bits ? 16 : 8;
    SpiTarget* const chip = inputs_[run_->channel].chip;
    // Without a chip each word reads as all ones, cut to the word size: 0xFFFF for 16 bits.
    for (std::uint32_t& word : words)
        word = (chip ? word : ~0u) & ~0u >> (32 - bits);
    if (chip) chip->exchange(words);
    // Four words of 16 bits with a divider of 10 take 640 ticks.
    run_->ends = now + words.size() * bits * channel[scm::bus_divider];
    run_->words = std::move(words);
}

void ScriptController::finish() {
    Run run = std::move(*run_);
    run_.reset();
    Channel& channel = channels_[run.channel];
    if (!run.words) {
        // A failed channel is disabled so that it doesn't run again by itself. Only with its error
        // interrupt on does the failure also stop the whole block, by clearing the run bit that
        // update() requires.
        channel[scm::control] &= ~scm::enable;
        channel[scm::fault_time] = static_cast<std::uint32_t>(run.ends);
        channel[scm::fault_time + 4] = static_cast<std::uint32_t>(run.ends >> 32);
        if (!(channel[scm::control] & scm::error_interrupt)) return;
        registers_[scm::error_status / 4] |= scm::bus_error;
        registers_[scm::block_control / 4] &= ~scm::run;
        return;
    }

    std::vector<std::uint32_t>& entry = *run.words;
    // The start time goes first, high word before low, so four result words need a stride of 6.
    entry.insert(entry.begin(), {static_cast<std::uint32_t>(run.began >> 32) & scm::time_high_bits,
                                 static_cast<std::uint32_t>(run.began)});
    if (entry.size() != channel.stride())
        refuse(block_.name, scm::channel(run.channel),
               "a run's results don't fill an entry of its ring");
    std::memcpy(words_at(channel.address(scm::ring) + 4 * channel.write_index, entry.size()).data(),
                entry.data(), 4 * entry.size());
    channel.write_index = (channel.write_index + channel.stride()) % channel[scm::ring_words];
    // Catching up with the reader means full here, since an entry was just added.
    channel.full = channel.write_index == channel.read_index;
    ++runs_;
}

void ScriptController::update() {
    // Must match exactly: any other bit in the register keeps new runs from starting.
    const bool may_run = registers_[scm::block_control / 4] == scm::run;
    // The lowest channel that wants to run wins.
    for (std::uint32_t number = 0; may_run && !run_ && number < channels_.size(); ++number)
        if (wants_to_run(number)) begin(number);

    std::uint64_t next = run_ ? run_->ends : Clock::never;
    // During a run only its end matters, as the others are looked at again then. Times already
    // past are left out, or a disabled or full channel would ring without end.
    for (const Channel& channel : channels_)
        if (!run_ && channel.due > coprocessor_.now()) next = std::min(next, channel.due);
    coprocessor_.set_alarm(*this, next);
    lines_.error.set(registers_[scm::error_status / 4] != 0);
    lines_.done.set(status(false) != 0);
    lines_.threshold.set(status(true) != 0);
}

void ScriptController::ring() {
    // Finishing first frees the block, so update() can begin the next run in the same call.
    if (run_ && run_->ends <= coprocessor_.now()) finish();
    update();
}

} // namespace chip::hub
