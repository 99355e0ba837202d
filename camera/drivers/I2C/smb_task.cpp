// The hardware's side: the interrupt counts the ends of transfers, and the task completes as many
// requests, oldest first.

#include "camera/drivers/I2C/smb_master.h"

#include "arch/processor.h"
#include "camera/common/CMemoryDump.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

int CSMBusController::SmbISR(void* controller) {
    auto& self = *static_cast<CSMBusController*>(controller);
    Master& master = *self.master_;
    const RegisterBlock registers = self.Registers();
    const std::uint32_t status = registers.read(smb::SMSTA);
    master.lastStatus = status;
    master.lastTransferStatus = registers.read(smb::XFSTA);
    if ((status & smb::errors) != 0) {
        registers.write(smb::control, self.divider_ | smb::enable | smb::flush);
        master.errorPending = true;
        master.errorStatus = status;
        self.CounterAdd(1);
    }
    registers.write(smb::SMSTA, status);
    if ((status & smb::JAM) != 0) {
        self.CounterAdd(1);
        pellum::port::signal(master.jamSema);
    }
    if ((status & smb::XEN) != 0 && master.errorPending.exchange(false)) {
        master.failed = true;
        pellum::port::signal(master.errSema);
    } else if ((status & smb::XEN) != 0) {
        ++master.ends;
        pellum::port::signal(master.xenSema);
    }
    if (const CMemoryDump* const dump = CMemoryDump::instance) {
        constexpr std::size_t word = 5;
        PELLUM_CHECK_TEXT(ASSERT, "offset < memSize", word < dump->Words().size());
        dump->Words()[word] = master.ends;
    }
    return 1;
}

void CSMBusController::SmbTask() {
    auto& self = *static_cast<CSMBusController*>(CTaskPool::InqTaskArg());
    Master& master = *self.master_;
    {
        const CScopedLock lock(master.mutex);
        pellum::port::signal(master.waitSema);
        self.CSMBusController::Reset();
        master.smbIsrHandle = CISRManager::Instance()->Register(master.line, SmbISR, &self);
        PELLUM_CHECK_TEXT(ASSERT, "thisp->smbIsrHandle != 0", master.smbIsrHandle != 0);
        CISRManager::Instance()->Unmask(master.line);
    }
    const SEMA events[] = {master.xenSema, master.errSema, master.jamSema, 0};
    for (;;) {
        const SEMA event = pellum::port::wait_any(events);
        const CScopedLock lock(master.queueMutex);
        if (event == master.jamSema)
            PELLUM_ERROR(self.debugLevel_, "%s: I2C bus jammed!", self.NameGet());
        else
            self.Service();
    }
}

/// With the queues' lock. Nothing ends after a failure, so that is the last thing to look at.
void CSMBusController::Service() {
    const bool failed = master_->failed;
    XenProcess();
    if (failed) ErrProcess();
}

void CSMBusController::XenProcess() {
    Master& master = *master_;
    const std::uint32_t count = master.ends - master.processed;
    if (count == 0) return;
    if (count >= 2)
        PELLUM_MESSAGE(debugLevel_, "%s: multiple requests (%d) done in ISR!\n", NameGet(), count);
    master.processed += count;
    bool anyRead = false;
    for (std::uint32_t n = 0; n < count && !master.requestQueue.empty(); ++n) {
        const sSMBRequest request = master.requestQueue.pop();
        anyRead |= request.IsRead();
        OneReqProcess(request);
    }
    // A read that has ended since the count leaves bytes, too; its turn is next.
    if (!anyRead && (master.lastStatus & smb::MRNE) != 0 &&
        (master.lastTransferStatus & smb::transferring) == 0 &&
        (Registers().read(smb::SMSTA) & smb::MRNE) != 0 && master.ends == master.processed)
        LeftoverProcess();
}

/// The bus is idle, yet there are bytes that no read has taken: the end of a transfer went unseen.
void CSMBusController::LeftoverProcess() {
    Master& master = *master_;
    PELLUM_WARNING(debugLevel_, "Data left in read fifo, #%zu reques %f",
                   master.requestQueue.size(), TimeCodeSeconds());
    while (!master.requestQueue.empty()) {
        const sSMBRequest request = master.requestQueue.pop();
        if (!request.IsRead()) {
            OneReqProcess(request);
            continue;
        }
        PELLUM_WARNING(debugLevel_, "Potential timed out, WR request skipped - #%d %x %x @ %llu\n",
                       0, request.dev, request.Register(0),
                       static_cast<unsigned long long>(TimeCodeSeconds(request.enqueued)));
        OneReqProcess(request);
        ++errDetected_;
        return;
    }
    std::size_t bytesInFifo = 0;
    for (std::uint32_t entry;
         ((entry = Registers().read(smb::receive)) & smb::receive_empty) == 0;) {
        PELLUM_WARNING(debugLevel_, "%s: drain read fifo, 0x%x \n", NameGet(), entry);
        ++bytesInFifo;
        PELLUM_CHECK(ASSERT, bytesInFifo < 256);
    }
    PELLUM_WARNING(debugLevel_, "%s: MRNE (%zu) w/o read request, smsta=%#x, xfsta=%#x", NameGet(),
                   bytesInFifo, master.lastStatus.load(), master.lastTransferStatus.load());
}

/// A read that finds too few bytes has failed.
void CSMBusController::OneReqProcess(const sSMBRequest& request) {
    Master& master = *master_;
    bool whole = true;
    if (request.IsRead()) {
        std::size_t received = 0;
        while (whole && received < request.dataLen) {
            const std::uint32_t entry = Registers().read(smb::receive);
            whole = (entry & smb::receive_empty) == 0;
            if (whole) request.destination[received++] = static_cast<unsigned char>(entry);
        }
        if (!whole)
            PELLUM_ERROR(debugLevel_, "%s: smsta=%#x, xfxta=%#x\n", NameGet(),
                         master.lastStatus.load(), master.lastTransferStatus.load());
        TraceRead(request, received);
    }
    if (whole && request.notiSema != 0) {
        PELLUM_TRACE(debugLevel_, " %s: Notification sent.", NameGet());
        pellum::port::signal(request.notiSema);
    }
    if (request.synchronous) {
        PELLUM_TRACE(debugLevel_, " %s: All requests in pending queue are done!", NameGet());
        result_ = whole ? Result::completed : Result::failed;
        pellum::port::signal(master.waitSema);
    }
}

/// The oldest request has failed, and the interrupt has flushed all behind it out of the hardware.
void CSMBusController::ErrProcess() {
    Master& master = *master_;
    auto& queue = master.requestQueue;
    master.failed = false;
    const auto name = [&](std::uint32_t bit, const char* text) {
        return (master.errorStatus & bit) != 0 ? text : "";
    };
    PELLUM_WARNING(debugLevel_, "%s: reqs %zu, smsta=%#x, xfsta=%#x, ((%#02x)  0x%x)", NameGet(),
                   queue.size(), master.lastStatus.load(), master.lastTransferStatus.load(), 0,
                   0xBEEF);
    PELLUM_WARNING(debugLevel_, "%s: %s %s %s %s", NameGet(), name(smb::NACK, "NACK"),
                   name(smb::MRNE, "MRNE"), name(smb::MTO, "MTO"), name(smb::MTF, "MTF"));
    if (queue.empty()) return;

    const bool waitedFor = queue.back().synchronous;
    if (const sSMBRequest request = queue.pop(); !request.synchronous)
        PELLUM_ERROR(debugLevel_, "%s: Async transaction failed ((%#02x) @ %#04x) !", NameGet(),
                     request.dev, request.Register(0));
    Discard("Discard");
    result_ = Result::failed;
    if (waitedFor) pellum::port::signal(master.waitSema);
}

/// Empties the queue of sent requests; with a label each is logged.
void CSMBusController::Discard(const char* label) {
    while (!master_->requestQueue.empty()) {
        const sSMBRequest request = master_->requestQueue.pop();
        if (label != nullptr)
            PELLUM_WARNING(debugLevel_, "%s #%d %x - %x\n", label, 0, request.flags, request.dev);
    }
}

/// Gives up all that has been sent, in the hardware too: the late end of a transfer would otherwise
/// complete the next request.
void CSMBusController::Abandon(const char* label) {
    const CScopedLock lock(master_->queueMutex);
    Service();
    Flush();
    Discard(label);
    pellum::port::clear(master_->waitSema);
}

void CSMBusController::Flush() {
    Master& master = *master_;
    const arch::IrqMask mask;
    Registers().write(smb::control, divider_ | smb::enable | smb::flush);
    Registers().acknowledge(smb::SMSTA);
    master.processed = master.ends;
    master.errorPending = master.failed = false;
}
