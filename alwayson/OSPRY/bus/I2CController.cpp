/*
 * Runs lists of I2C command words on a hardware block, one list at a time for each controller. A
 * caller reserves a slot, and run marks it ready and sleeps on the slot's semaphore while schedule
 * feeds the words to the FIFO. The interrupt records levels and status and signals the worker
 * loop, where completionHandler judges the run, fetches the bytes, wakes the caller and starts the
 * next slot. A timeout takes the same path when no interrupt ends the run. The lock guards slots
 * and scheduling, but the interrupt handler doesn't take it. start must come before any run.
 */
#include "alwayson/OSPRY/bus/I2CController.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/platform.h"
#include "kernel/power/power.h"
#include "kernel/sync/once.h"

#include <bit>
#include <utility>

namespace {

namespace i2c = i2c_registers;

constexpr std::uint64_t run_time_limit = 10'000; ///< microseconds
/// The errors that interrupt a run of several transactions.
constexpr std::uint32_t error_interrupts = 0xa00040;

// The low byte counts commands and the next one received bytes: 0x0302 means 2 commands waiting
// and 3 bytes received.
constexpr std::uint32_t commands_waiting(std::uint32_t levels) { return levels & 0xff; }
constexpr std::uint32_t bytes_received(std::uint32_t levels) { return levels >> 8 & 0xff; }

// All controllers share this one loop, created by the first that starts, so a slow callback from
// one delays the completions of the others.
RunLoop& i2c_worker() {
    static constinit kor_once once;
    static constinit RunLoop* loop = nullptr;
    alignas(16) static std::byte stack[2048];
    KOR_call_once(&once, [] { loop = RunLoop::create("i2c_worker", stack, sizeof stack, 21); });
    if (!loop) OSPRY_abort("I2CController", 328);
    return *loop;
}

void call_back(const I2CController::Callback& callback) {
    if (callback.function) callback.function(callback.argument);
}

} // namespace

void I2CController::start(std::uint32_t flags) {
    fatal_timeouts_ = flags & timeouts_are_fatal;
    for (_kor_semaphore& semaphore : finished_)
        KOR_semaphore_init(&semaphore, 0);
    KOR_interrupt_attach(
        description_.interrupt,
        [](void* self) { static_cast<I2CController*>(self)->interruptHandler(); }, this);
    completion_.init<&I2CController::completionHandler>(this);
    timeout_.init<&I2CController::timeoutHandler>(this);
    timeout_.interval = run_time_limit;
    i2c_worker().addEventSource(&completion_);
    i2c_worker().addEventSource(&timeout_);
    setUpBlock();

    // The report reads counts_ by the same index, so the legends must keep the order of the
    // counters.
    static constexpr const char* legends[counters] = {"transCnt", "success", "errorCnt", "bytesCnt",
                                                      "intrCnt",  "eAbort",  "eNoDev",   "eJammed",
                                                      "eTimeout", "eOther"};
    _kor_report_add_named_entry(
        &traffic_, {0, description_.name, "I2C traffic"}, legends,
        [](void* self, std::uint32_t index, std::uint64_t*) -> std::uint64_t {
            return static_cast<I2CController*>(self)->counts_[index];
        },
        this);
    power_log_.setUp(PowerStateLog::off_on);
    power_log_.publish({0, description_.name, "I2C Power"});
}

void I2CController::setUpBlock() {
    registers_ = _kor_vm_map_physical(description_.address, i2c::size);
    KOR_dev_pmgr.set_power_state(description_.power_key, dev_pmgr::on);
    std::uint32_t offset = i2c::configuration;
    // The timing words go into consecutive registers, four bytes apart, beginning with the
    // configuration register.
    for (const std::uint32_t word : description_.timing)
        write(std::exchange(offset, offset + 4), word);
    write(i2c::control, description_.divider | i2c::start_up);
    clearStatus();
    write(i2c::interrupt_enable, i2c::ended);
    // Kept as the base from which armInterrupt derives each run's FIFO thresholds, so it must be
    // read after the timing words are written and before the block is gated.
    thresholds_ = read(i2c::configuration);
    KOR_dev_pmgr.set_power_state(description_.power_key, dev_pmgr::gated);
}

void I2CController::setPowered(bool on) {
    // Only a real change goes further, which keeps the power votes balanced although schedule asks
    // for off whenever it finds nothing to run.
    if (std::exchange(powered_, on) == on) return;
    _kor_power_vote(on);
    power_log_.enter(on);
    KOR_dev_pmgr.set_power_state(description_.power_key, on ? dev_pmgr::on : dev_pmgr::gated);
}

// --- slots ------------------------------------------------------------------------------------

OSPRYResult I2CController::reserveSlot(std::uint32_t index, std::uint32_t* reserved) {
    const kor_lock_guard guard(lock_);
    // The search goes down from the highest slot and ends once index has been replaced. As
    // schedule prefers low numbers, callers that don't name a slot get the least urgent free one.
    // If none is free, index stays any_slot and is refused below.
    for (std::uint32_t each = slot_count; index == any_slot && each-- > 0;)
        if (slots_[each].state == Slot::State::free) index = each;
    if (index >= slot_count) return OSPRY_ERR_NO_CHANNELS;
    if (slots_[index].state != Slot::State::free) return OSPRY_ERR_INTERNAL;
    slots_[index] = {.state = Slot::State::idle};
    *reserved = index;
    return OSPRY_OK;
}

void I2CController::freeSlot(std::uint32_t index) {
    const kor_lock_guard guard(lock_);
    // A slot that is ready or running stays reserved.
    if (slots_[index].state == Slot::State::idle) slots_[index].state = Slot::State::free;
}

OSPRYResult I2CController::run(std::uint32_t index, std::span<const std::uint32_t> words,
                               BusDevice::Buffer received) {
    if (index >= slot_count) OSPRY_abort("I2CController", 1200, index);
    Slot& slot = slots_[index];
    {
        const kor_lock_guard guard(lock_);
        if (slot.state != Slot::State::idle) return OSPRY_ERR_GENERAL;
        // Clears the counts and the timeout mark of the last run but keeps the options. The buffer
        // must hold all the bytes that the read words ask for, since the copy goes by that count.
        slot = {.options = slot.options, .words = words, .received = received.data()};
        prepareRun(index);
        schedule();
    }
    // The lock must be released by now, because completionHandler needs it to finish the run.
    KOR_semaphore_wait(&finished_[index]);
    return slot.result;
}

void I2CController::prepareRun(std::uint32_t index) {
    Slot& slot = slots_[index];
    // A read word carries the number of bytes to read, while any other word stands for one byte on
    // the wire. Three plain words and a read of 4 with a stop give on_wire 7, to_read 4 and
    // transactions 1.
    for (const std::uint32_t word : slot.words) {
        const bool reads = word & i2c_word::read;
        slot.to_read += reads ? word & i2c_word::byte : 0;
        slot.on_wire += reads ? word & i2c_word::byte : 1;
        slot.transactions += word & i2c_word::stop ? 1 : 0;
    }
    slot.state = Slot::State::ready;
    ready_ |= 1u << index;
}

/// The caller holds the lock.
void I2CController::schedule() {
    // Empty and aborted runs finish at once and leave the controller free, so the loop goes on
    // until a run is really on the wire or nothing is ready.
    while (!busy_ && ready_ != 0) {
        current_ = static_cast<std::uint32_t>(std::countr_zero(ready_));
        // Drops the lowest set bit, the slot just chosen: 0b1010 gives slot 1 and leaves 0b1000.
        ready_ &= ready_ - 1;
        Slot& slot = slots_[current_];
        busy_ = true;
        slot.state = Slot::State::running;
        // Called with the lock held, and before the abort option is looked at.
        call_back(slot.options.started);
        if (slot.words.empty())
            finishSlot(OSPRY_OK);
        else if (slot.options.abort)
            finishSlot(OSPRY_ERR_ABORTED);
        else
            startRun(slot);
    }
    if (!busy_) setPowered(false);
}

void I2CController::finishSlot(OSPRYResult result) {
    Slot& slot = slots_[current_];
    slot.result = result;
    slot.state = Slot::State::idle;
    // An abort counts for one run only.
    slot.options.abort = false;
    ++counts_[transCnt];
    ++counts_[result == OSPRY_OK ? success : errorCnt];
    if (result == OSPRY_ERR_ABORTED) ++counts_[eAbort];
    busy_ = false;
    call_back(slot.options.finished);
    // Comes last, because the caller reads the result without the lock as soon as it wakes.
    KOR_semaphore_signal(&finished_[current_]);
}

// --- the wire ---------------------------------------------------------------------------------

void I2CController::startRun(Slot& slot) {
    setPowered(true);
    timeout_.start();
    const arch::IrqMask masked;
    // Clears an end left by an earlier run before the first word goes in, so that it can't pass
    // for the end of this one.
    write(i2c::status, i2c::ended);
    for (const std::uint32_t word : slot.words)
        write(i2c::command_fifo, word);
    armInterrupt(slot.transactions == 1, slot.to_read);
}

/// Several transactions end several times, so then a FIFO's level tells of the last one.
void I2CController::armInterrupt(bool single, std::uint32_t toRead) const {
    if (single) {
        write(i2c::interrupt_enable, i2c::ended);
    } else {
        // To read 6 bytes, bits 8 to 15 become 6 and the interrupt comes with the sixth byte. With
        // nothing to read, the low byte becomes 0, so it comes when the command FIFO is empty.
        write(i2c::configuration,
              toRead != 0 ? (thresholds_ & ~0xff00u) | toRead << 8 : thresholds_ & ~0xffu);
        write(i2c::interrupt_enable,
              error_interrupts | (toRead != 0 ? i2c::bytes_arrived : i2c::commands_taken));
        write(i2c::status, i2c::bytes_arrived | i2c::commands_taken);
    }
    KOR_interrupt_enable(description_.interrupt);
}

void I2CController::interruptHandler() {
    if (!busy_) OSPRY_fail("I2CController", 617, OSPRY_ERR_NOT_READY);
    ++counts_[intrCnt];
    Slot& slot = slots_[current_];
    if (slot.state != Slot::State::running) OSPRY_abort("I2CController", 623, current_);

    // Errors are left standing, so that the status read below still shows them to judge.
    if (const std::uint32_t status = read(i2c::status); !(status & i2c::errors))
        write(i2c::status, status);
    slot.levels = read(i2c::levels);
    slot.status = read(i2c::status);
    const std::uint32_t received = bytes_received(slot.levels);
    // With two transactions and 6 bytes to read, 5 received bytes mean waiting on and 6 mean done.
    // Otherwise the commands must be gone as well.
    const bool is_done = slot.transactions > 1 && slot.to_read != 0
                             ? received >= slot.to_read
                             : commands_waiting(slot.levels) == 0 && received == slot.to_read;
    if (!(slot.status & i2c::errors)) {
        // The time limit starts anew here, so it runs from the latest progress, not from the start
        // of the run.
        if (!is_done) return timeout_.start();
        // The FIFO level can tell of the last transaction before its stop is on the wire, so the
        // end interrupt is awaited too.
        if (slot.status & i2c::in_progress) return armInterrupt(true, 0);
    }
    write(i2c::interrupt_enable, 0);
    KOR_interrupt_disable(description_.interrupt);
    timeout_.cancel();
    completion_.signal();
}

void I2CController::timeoutHandler() {
    const kor_lock_guard guard(lock_);
    if (!busy_) return schedule();
    KOR_interrupt_disable(description_.interrupt);
    // With the interrupt off, this can't change any more. The levels and status that the handler
    // recorded must not be overwritten.
    if (completion_.pending) return; // the interrupt has just made it
    Slot& slot = slots_[current_];
    slot.timed_out = true;
    slot.status = read(i2c::status);
    slot.levels = read(i2c::levels);
    write(i2c::status, slot.status);
    completion_.signal();
}

OSPRYResult I2CController::judge(const Slot& slot) {
    const auto counted = [this](Counter counter, OSPRYResult result) {
        ++counts_[counter];
        return result;
    };
    if (slot.status & i2c::no_acknowledge) return counted(eNoDev, OSPRY_ERR_NO_DEVICE);
    if (slot.status & i2c::jammed) return counted(eJammed, OSPRY_ERR_BUS_JAMMED);
    if (slot.status & i2c::errors) return counted(eOther, OSPRY_ERR_DEVICE);
    // A run that hung without an error bit ends here after its timeout. It adds to errorCnt but to
    // no counter of its own.
    if (commands_waiting(slot.levels) != 0 || bytes_received(slot.levels) != slot.to_read)
        return OSPRY_ERR_INTERNAL;
    if (!slot.timed_out) return OSPRY_OK;
    // All went well, but for the interrupt.
    if (fatal_timeouts_) KOR_abort("unexpected i2c timeout");
    return counted(eTimeout, OSPRY_OK);
}

void I2CController::completionHandler() {
    const kor_lock_guard guard(lock_);
    if (!busy_) return;
    const Slot& slot = slots_[current_];
    if (slot.state != Slot::State::running) OSPRY_abort("I2CController", 704, current_);
    timeout_.cancel();

    const OSPRYResult result = judge(slot);
    if (result == OSPRY_OK) {
        counts_[bytesCnt] += slot.on_wire;
        // judge has made sure that exactly this many bytes are waiting, so the FIFO is left empty.
        for (std::uint32_t i = 0; i < slot.to_read; ++i)
            slot.received[i] = static_cast<std::byte>(read(i2c::receive_fifo));
    } else {
        // Commands and bytes left over from the failed run would otherwise mix with those of the
        // next.
        arch::change32(registers_ + i2c::control, 0, i2c::reset_fifos);
        clearStatus();
    }
    finishSlot(result);
    schedule();
}
