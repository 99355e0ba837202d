/*
 * Runs lists of bus steps on a script block. The steps become command words, the block puts its
 * answers into a ring of entries, and the derived classes supply the conversions for their bus.
 * loadScript stops the channel, fills both memories and installs the handlers, then the start
 * methods set the trigger and enable it. An interrupt marks the channel pending and calls the
 * completion; the client takes entries with readResult and then calls kick. transfer packs that
 * path into one blocking call. A channel needs an owner before a script can be loaded.
 */
#include "alwayson/OSPRY/bus/SCMController.h"

#include "alwayson/kernel/log.h"
#include "arch/processor.h"
#include "arch/round_up.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"

#include <utility>

namespace {

using ScmEvent = dev_scm::Event;

void require_block(std::uint32_t line, kor_status status) {
    OSPRY_require("SCMController", line, status);
}

/// Room for so many words, filled with a pattern that shows what the block hasn't written. The
/// three ways to fail are told apart by their lines.
std::span<std::uint32_t> provide(SCMChannel::Area& area, std::size_t words,
                                 const std::array<std::uint32_t, 3>& lines) {
    // Whole cache lines, since cache maintenance works by lines and could otherwise touch a
    // neighbour's data. With 64-byte lines, 17 words are 68 bytes and become 128, and no words at
    // all still get one line.
    const std::size_t line_size = std::max<std::size_t>(KOR_cache_get_line_size(), 4);
    const std::size_t bytes = arch::round_up(std::max<std::size_t>(words, 1) * 4, line_size);
    if (bytes > 0xffff) OSPRY_abort("SCMController", lines[0], bytes);
    // Lent memory has to hold the rounded size: with 64-byte lines, 5 words need 64 bytes and not
    // 20.
    if (!area.lent.empty() && area.lent.size() < bytes)
        OSPRY_abort("SCMController", lines[1], bytes);
    area.words = static_cast<std::uint32_t*>(
        area.lent.empty() ? _kor_aligned_alloc(line_size, bytes) : area.lent.data());
    if (!area.words) OSPRY_abort("SCMController", lines[2], bytes);
    std::memset(area.words, 0xcc, bytes);
    return {area.words, words};
}

/// Hands the words to the block, and answers where it finds them.
std::uint64_t hand_over(std::span<const std::uint32_t> words) {
    // Cleaning puts commands into memory, where the block reads them by physical address. For a
    // ring it also gets rid of the dirty pattern lines, which could later be evicted over results.
    KOR_cache_clean_invalidate(words.data(), words.size_bytes());
    std::uint64_t physical = 0;
    require_block(231,
                  KOR_vm_virt_to_phys(reinterpret_cast<std::uintptr_t>(words.data()), &physical));
    return physical;
}

void dump_steps(const IOSMBDevice& device, BusOperations steps) {
    constexpr char tag[] = "DumpSequence", file[] = "SCMController";
    constexpr std::uint32_t level = OSPRY_level::information;
    const unsigned bits = device.registerWidth * 8u;
    for (const BusOperation& step : steps) {
        if (step.type == BusOperation::read)
            OSPRY_log(level, file, 172, "%s: Read      [%02x]", tag, step.length);
        else if (step.type == BusOperation::write)
            OSPRY_log(level, file, 175, "%s: Write     [%02x] %02x...", tag, step.length,
                      OSPRYRequest{step.bytes()}.word());
        else if (step.type == BusOperation::address_to_read)
            OSPRY_log(level, file, 178, "%s: ReadReg%02u [%02x]", tag, bits, step.value());
        else if (step.type == BusOperation::address_to_write)
            OSPRY_log(level, file, 181, "%s: WriteReg%02u[%02x]", tag, bits, step.value());
        else if (step.type > BusOperation::i2c_word)
            OSPRY_abort(file, 187, step.type);
    }
}

void channel_interrupts(void* argument) {
    SCMChannel& channel = *static_cast<SCMChannel*>(argument);
    // Set before the completion runs, so that a kick from inside it finds the channel pending.
    channel.pending = true;
    // The slot stays the same until kick has added its own time and turned to the other one.
    channel.times[channel.nextTimes].interrupt = OSPRY_get_current_ticks();
    if (channel.completion.function) channel.completion.function(channel.completion.argument);
}

/// The end of a transfer that a thread waits for.
struct Outcome {
    _kor_semaphore known{};
    // Stands unless an interrupt replaces it, so a wait that runs out reads as a timeout.
    volatile kor_status status = KOR_ST_TIMED_OUT;

    template <kor_status result>
    static void set(void* outcome) {
        // Stored before the signal, because the waiting thread may read it as soon as it wakes.
        static_cast<Outcome*>(outcome)->status = result;
        KOR_semaphore_signal(&static_cast<Outcome*>(outcome)->known);
    }
};

} // namespace

void SCMChannel::Errors::record(kor_status status, OSPRYBytes data) {
    // For a status that isn't listed, find answers the end of kinds, which is the index of the
    // extra last counter: 0x80000002 is counted at 1, an unlisted one at 10.
    for (std::uint8_t* const count : {&total, &by_kind[std::ranges::find(kinds, status) - kinds]})
        if (*count != UINT8_MAX) ++*count;
    // The flag flips with each failure, so the two newest are kept. The data is zeroed before the
    // copy.
    Snapshot& snapshot = latest[std::exchange(next, !next)];
    snapshot = {OSPRY_get_current_timestamp(), {}};
    OSPRY_iovec_copy(snapshot.data, {&data, 1});
}

// --- channels ---------------------------------------------------------------------------------

kor_status SCMController::configureBlock(SCMChannel& channel, const kor_spi_configuration* spi) {
    // Owner and handler are in place before the block is configured, so a fault during that can be
    // recorded.
    block_.owner = this;
    block_.on_fault = [](void* owner, const kor_scm_fault& fault) {
        SCMController& self = *static_cast<SCMController*>(owner);
        // The remainder picks the slot: the twelfth fault comes with a count of 11 and overwrites
        // slot 1.
        self.notifications[self.notificationCount++ % self.notifications.size()] = {
            OSPRY_get_current_timestamp(), fault};
        // A channel hears of its own faults. One that nobody has caused can't be put right.
        return fault.channel < zeph::board::script_channels || fault.kind == fault.power_lost;
    };
    return block_.operate(KOR_SCM_CONFIGURE, channel.index,
                          const_cast<kor_spi_configuration*>(spi));
}

kor_status SCMController::releaseChannel(SCMChannel& channel) {
    // The block uses the buffers by itself, so the run ends and the channel is given up before
    // they are freed.
    endRun(channel);
    const kor_status status = block_.release(channel.index);
    releaseBuffers(channel);
    channel.owner = nullptr;
    return status;
}

void SCMController::armPinTrigger(SCMChannel& channel, bool whileHigh) {
    // Kept for startScript, which sets the trigger anew and takes the polarity from here.
    channel.pinIsActiveHigh = whileHigh;
    require_block(108, block_.set_trigger(channel.index, true, whileHigh));
    if (channel.pin == OSPRY_no_pin) return;
    require_block(112, OSPRY_gpio_controller_for(channel.pin)
                           .configure(OSPRY_gpio_pin_index(channel.pin),
                                      channel.pinConfiguration | kor_gpio::keep_pull));
}

// Clears both pointers but frees just what the controller allocated; lent memory stays with its
// lender. A null pointer tells readResult and kick that there is no ring.
void SCMController::releaseBuffers(SCMChannel& channel) {
    for (SCMChannel::Area* const area : {&channel.commands, &channel.results})
        if (std::uint32_t* const words = std::exchange(area->words, nullptr); area->lent.empty())
            _kor_free(words);
}

void SCMController::setBuffers(SCMChannel& channel, std::span<std::byte> commands,
                               std::span<std::byte> results) {
    // releaseBuffers goes by lent to decide whether to free, so the old words have to go before
    // lent changes.
    if (channel.owner) stop(channel);
    channel.commands.lent = commands;
    channel.results.lent = results;
}

// --- starting and stopping --------------------------------------------------------------------

void SCMController::loadCommands(SCMChannel& channel, BusOperations steps) {
    // The first pass has no room and just counts, the second writes into memory of that size.
    // buildCommands therefore has to give the same words both times.
    CommandWriter counter;
    buildCommands(channel, steps, counter);
    CommandWriter writer{provide(channel.commands, counter.count, {208, 213, 221})};
    buildCommands(channel, steps, writer);
    if (busKind() == BusDevice::Kind::i2c_script &&
        (channel.owner->debug & IOSMBDevice::dump_words))
        IOSMBDevice::dumpCommands(writer.room);
    require_block(231, block_.load_commands(channel.index, hand_over(writer.room),
                                            static_cast<std::uint32_t>(writer.count)));
}

void SCMController::loadScript(SCMChannel& channel, const SCMScript& script) {
    if (!channel.owner) OSPRY_abort("SCMController", 231, KOR_ST_INVALID_ARGUMENT);
    if (channel.owner->debug & IOSMBDevice::dump_steps) dump_steps(*channel.owner, script.steps);
    // Comes before provide, which overwrites the areas' pointers: words still held there would be
    // lost.
    stop(channel);
    loadCommands(channel, script.steps);

    // An entry is a header and its data, so 7 data words in a ring of 4 entries take 4 * (7 +
    // header_words) words.
    const auto data_words = static_cast<std::uint32_t>(resultWordCount(channel, script.steps));
    const auto ring = provide(
        channel.results, (data_words + scm_registers::header_words) * std::size_t{script.entries},
        {250, 255, 263});
    require_block(271, block_.set_ring(channel.index, hand_over(ring),
                                       static_cast<std::uint32_t>(ring.size()), data_words,
                                       script.entries));

    // In place before the handlers, since channel_interrupts reads it. The three events share that
    // handler, so the completion isn't told which of them came.
    channel.completion = script.completion;
    require_block(382, block_.set_threshold(channel.index, script.threshold));
    for (const ScmEvent event : {ScmEvent::done, ScmEvent::error, ScmEvent::threshold})
        require_block(382,
                      block_.set_handler(channel.index, event, {channel_interrupts, &channel}));
}

void SCMController::startWithCompletion(SCMChannel& channel, BusOperations steps,
                                        const dev_scm::Handler& completion) {
    startScript(channel, {.steps = steps, .completion = completion, .threshold = 0});
}

void SCMController::startScript(SCMChannel& channel, const SCMScript& script) {
    loadScript(channel, script);
    require_block(455, block_.set_trigger(channel.index, script.onPin, channel.pinIsActiveHigh));
    // Comes last, so that a pin can't start a channel whose script or trigger isn't set yet.
    setEnabled(channel, true);
}

void SCMController::startPeriodic(SCMChannel& channel, const SCMScript& script,
                                  std::uint32_t microseconds, bool atOnce) {
    startScript(channel, script);
    // The block gets the ticks less one: a clock of 1 MHz would turn 1000 microseconds into 999.
    // The product is 64 bits wide so that long periods don't overflow, and the count is capped at
    // UINT32_MAX.
    const std::uint64_t count =
        std::uint64_t{microseconds} * zeph::board::script_clock / 1'000'000 - 1;
    require_block(
        atOnce ? 475 : 493,
        block_.set_period(channel.index, true,
                          static_cast<std::uint32_t>(std::min<std::uint64_t>(count, UINT32_MAX)),
                          atOnce));
}

void SCMController::trigger(SCMChannel& channel) { require_block(146, block_.kick(channel.index)); }

/// A run gets its time. One that doesn't end, as while a chip holds the bus, is halted: the block's
/// driver takes a channel that can't be disabled for a broken block, and stops the firmware.
void SCMController::endRun(const SCMChannel& channel) {
    block_.abandon(channel.index);
    if (block_.is_idle(channel.index)) return;
    // Polls for at most about wait_limit, then asks once more, since the loop also ends when the
    // run does and a finished run needs no recovery.
    const std::uint64_t deadline = OSPRY_get_current_timestamp() + block_.wait_limit;
    while (!block_.is_idle(channel.index) && OSPRY_get_current_timestamp() < deadline)
        arch::relax();
    if (!block_.is_idle(channel.index)) block_.operate(KOR_SCM_RECOVER, recovers);
}

void SCMController::setEnabled(SCMChannel& channel, bool on) {
    // kick reads this flag. For a pending channel that is switched on, nothing else happens here.
    channel.enabled = on;
    if (!on) endRun(channel);
    if (!on || !channel.pending) require_block(517, block_.enable(channel.index, on));
}

void SCMController::setMode(SCMChannel& channel, bool onPin, bool whileHigh) {
    // The polarity is kept for the next startScript, but onPin isn't: that comes from the script.
    channel.pinIsActiveHigh = whileHigh;
    require_block(527, block_.set_trigger(channel.index, onPin, whileHigh));
}

void SCMController::kick(SCMChannel& channel) {
    // pending and nextTimes are shared with channel_interrupts, which could otherwise come between
    // the test and the changes.
    const arch::IrqMask masked;
    if (channel.pending) {
        channel.pending = false;
        channel.times[std::exchange(channel.nextTimes, !channel.nextTimes)].acknowledged =
            OSPRY_get_current_ticks();
        if (channel.enabled) block_.enable(channel.index, true);
    }
    if (channel.results.words)
        require_block(605, block_.acknowledge(channel.index, ScmEvent::done));
}

void SCMController::deviceRestart(SCMChannel& channel) {
    require_block(591, block_.restart(channel.index));
}

// The order matters: the run ends before the channel is disabled, interrupts go off before their
// handlers are removed, and memory is released last. The commands are gone afterwards, so the
// channel needs a start method again and not just setEnabled.
void SCMController::stop(SCMChannel& channel) {
    channel.enabled = false;
    endRun(channel);
    require_block(628, block_.enable(channel.index, false));
    block_.set_period(channel.index, false, 0);
    block_.disable_interrupts(channel.index);
    for (const ScmEvent event : {ScmEvent::done, ScmEvent::error, ScmEvent::threshold})
        block_.set_handler(channel.index, event, {});
    channel.pending = false;
    releaseBuffers(channel);
}

// --- results ----------------------------------------------------------------------------------

kor_status SCMController::transfer(SCMChannel& channel, BusOperations steps,
                                   BusDevice::Buffer received) {
    if (!channel.owner) return KOR_ST_INVALID_ARGUMENT;
    Outcome outcome;
    // Nothing runs before trigger, which leaves time to replace the error handler. The common one
    // would call the completion, and that reports success here.
    startWithCompletion(channel, steps, {Outcome::set<KOR_ST_OK>, &outcome});
    block_.set_handler(channel.index, ScmEvent::error, {Outcome::set<failed>, &outcome});
    trigger(channel);
    KOR_semaphore_wait_timeout(&outcome.known, transfer_time_limit);

    // Taken once, so that a late interrupt can't change the status halfway through.
    const kor_status status = outcome.status;
    if (status == KOR_ST_OK) {
        readResult(channel, steps, received);
    } else {
        // Recorded before the buffer is zeroed, or the snapshot would hold nothing but zeros.
        channel.errors.record(status, received);
        std::ranges::fill(received, std::byte{});
    }
    if (status == KOR_ST_TIMED_OUT) {
        block_.abandon(channel.index);
        // A run that never ends has to be halted: its channel can't be stopped before, and if it is
        // another's, the bus is held up.
        if (recovers || !block_.is_idle()) block_.operate(KOR_SCM_RECOVER, recovers);
        // A loop that has several chips to serve on a held bus turns slowly, and is still alive.
        RunLoop::pauseHeartbeat();
        RunLoop::resumeHeartbeat();
    }
    // Needed whatever the status: the handlers point to outcome, which ends with this call.
    stop(channel);
    return status;
}

bool SCMController::readResult(SCMChannel& channel, BusOperations steps, BusDevice::Buffer received,
                               std::uint64_t* time) {
    ++channel.runs;
    if (!channel.results.words || block_.new_entries(channel.index) == 0) return false;
    // read_index counts words, not entries or bytes.
    const std::uint32_t* const entry = channel.results.words + block_.read_index(channel.index);
    const std::size_t bytes = entryBytes(channel, steps, 1, true);
    // The block writes past the cache, so old contents could be read without this. The size
    // follows from the steps, which have to be those of the loaded script.
    KOR_dcache_invalidate(entry, bytes);
    // High bits of 1 and a low word of 5 make 0x100000005.
    if (time) *time = std::uint64_t{entry[0] & scm_registers::time_high_bits} << 32 | entry[1];
    std::memcpy(channel.lastEntry, entry, std::min(bytes, sizeof channel.lastEntry));
    unpackResult(channel, steps, entry + scm_registers::header_words, received);
    // Gives the place back to the block, so it waits until the entry has been copied out.
    block_.consume(channel.index, 1);
    return true;
}

std::size_t SCMController::entryBytes(const SCMChannel& channel, BusOperations steps,
                                      std::size_t entries, bool withHeaders) const {
    // Three entries of 7 data words are 84 bytes without their headers.
    return entries * 4 *
           (resultWordCount(channel, steps) + (withHeaders ? scm_registers::header_words : 0));
}
