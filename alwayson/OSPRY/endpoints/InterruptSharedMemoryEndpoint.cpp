/*
 * Turns an interrupt from the other side into work on a run loop: the interrupt handler merely
 * signals the event source, and the loop's thread then takes commands from the ring one at a time.
 * At least one ring and the interrupt line have to be set before the start, which aborts
 * otherwise. Reports go out only while the endpoint is powered on, and one lock covers laying out
 * the rings, power changes and sends.
 */
#include "alwayson/OSPRY/endpoints/InterruptSharedMemoryEndpoint.h"

#include "kernel/interrupts/handlers.h"

OSPRYResult InterruptSharedMemoryEndpoint::setRings(std::span<std::byte> reports,
                                                    std::span<std::byte> commands) {
    if (reports.empty() && commands.empty()) return OSPRY_ERR_GENERAL;
    const kor_lock_guard guard(lock_);
    const bool fit = (reports.empty() || initReportRing(reports)) &&
                     (commands.empty() || command_ring_.init(commands));
    return fit ? OSPRY_OK : OSPRY_ERR_BAD_ARGUMENT;
}

void InterruptSharedMemoryEndpoint::resetRings() {
    report_ring_.reset();
    command_ring_.reset();
}

void InterruptSharedMemoryEndpoint::initInterrupt(std::uint32_t line, const Doorbell& doorbell) {
    line_ = line;
    doorbell_ = doorbell;
    const auto arrived = [](void* self) {
        static_cast<InterruptSharedMemoryEndpoint*>(self)->source_.signal();
    };
    OSPRY_require("InterruptSharedMemoryEndpoint", __LINE__,
                  KOR_interrupt_attach(line, arrived, this));
    // The camera rings by the controller's trigger register, which the kernel then has to clear.
    KOR_DEV_CALL("InterruptSharedMemoryEndpoint", kor_icu::configure, KOR_dev_wrapper_icu, line,
                 kor_icu::software);
}

void InterruptSharedMemoryEndpoint::start(RunLoop* loop) {
    if (!isReady()) KOR_abort("interrupt endpoint failed");
    source_.init<&InterruptSharedMemoryEndpoint::serve>(this);
    loop->addEventSource(&source_);
    ready_ = true;
    adapter.registerServices();
}

void InterruptSharedMemoryEndpoint::serve() {
    // One command a turn: while another waits, the source signals itself instead of looping here,
    // so the loop gets control back in between.
    if (serveCommand()) source_.signal();
}

void InterruptSharedMemoryEndpoint::power(bool on) {
    // Held over both state changes, so another thread's send finds the endpoint running or
    // stopped, but not halfway.
    const kor_lock_guard guard(lock_);
    enter(on ? State::starting : State::stopping);
    on ? source_.enable() : source_.disableAndClear();
    if (line_) on ? KOR_interrupt_enable(*line_) : KOR_interrupt_disable(*line_);
    enter(on ? State::running : State::stopped);
}

bool InterruptSharedMemoryEndpoint::send(std::uint32_t channel, OSPRYPieces pieces,
                                         std::uint32_t reportFlags, std::uint32_t wakeReason) {
    const kor_lock_guard guard(lock_);
    // Outside running a report is refused here, not stored. Without the check for a ring, an
    // endpoint that has commands alone would log a full queue.
    return state() == State::running && report_ring_.exists() &&
           enqueueReport(channel, pieces, reportFlags, wakeReason);
}

void InterruptSharedMemoryEndpoint::ringDoorbell(std::uint32_t) {
    if (doorbell_.ring) doorbell_.ring(doorbell_.context, doorbell_.argument);
}
