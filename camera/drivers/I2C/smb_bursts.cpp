// The callers' side: requests are queued, and go into the hardware as one burst.

#include "camera/drivers/I2C/smb_master.h"

#include "arch/processor.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

constexpr int smb_default_ticks = 100;

std::uint64_t fifo_words(const sSMBRequest& request) {
    return request.subAddrLen + (request.IsRead() ? 3 : request.dataLen + 1);
}

sSMBRequest synchronous(sSMBRequest request) {
    request.synchronous = true;
    return request;
}

/// What has arrived of a read that has failed must not pass for the next one's.
void drain(const RegisterBlock& registers) {
    constexpr int tries = 11;
    for (int reads = 0; (registers.read(smb::receive) & smb::receive_empty) == 0; ++reads) {
        if (reads == tries) {
            CLogger::Print("SMB_REQUEST_DONE Fail \n");
            return;
        }
        pellum::port::sleep(1);
    }
}

} // namespace

// --- the queue -----------------------------------------------------------------------------------

void CSMBusController::EnqueueOps(const sSMBRequest& request) {
    Master& master = *master_;
    const CScopedLock lock(master.mutex);
    const auto full = [&] {
        return master.triggerQueue.size() + master.requestQueue.size() == Master::requests;
    };
    if (full()) {
        PELLUM_ERROR(debugLevel_, "%s: FIFO almost full, flush the queue to recover", NameGet());
        PELLUM_ERROR(debugLevel_, "%s: requestQueue (%zu), triggerQueue (%zu)", NameGet(),
                     master.requestQueue.size(), master.triggerQueue.size());
        CSMBusController::Wait(smb_default_ticks, 0); // what is on its way isn't cut off
        Abandon(nullptr);
    }
    const CScopedLock queueLock(master.queueMutex);
    PELLUM_CHECK_TEXT(ASSERT, "pElem != 0", !full());
    master.triggerQueue.push(request).owner = pellum::port::self();
}

int CSMBusController::EnqueueWrite(unsigned short dev, const unsigned char* reg,
                                   unsigned long regLen, const unsigned char* data,
                                   unsigned long dataLen, unsigned int) {
    EnqueueOps(sSMBRequest::Write(dev, {reg, regLen}, data, dataLen));
    return SMB_OK;
}

int CSMBusController::EnqueueQuickWrite(unsigned short dev, unsigned short reg,
                                        unsigned long regLen, unsigned int value,
                                        unsigned long dataLen, unsigned int) {
    EnqueueOps(sSMBRequest::QuickWrite(dev, reg, regLen, value, dataLen));
    return SMB_OK;
}

void CSMBusController::Send(const sSMBRequest& request) const {
    const auto put = [registers = Registers()](std::size_t word) {
        registers.write(smb::transmit, static_cast<std::uint32_t>(word));
    };
    put(smb::start | request.AddressByte(false));
    for (const unsigned char byte : request.SubAddr())
        put(byte);
    if (request.IsRead()) {
        put(smb::start | request.AddressByte(true));
        put(smb::read | smb::stop | request.dataLen);
        return;
    }
    for (const unsigned char byte : request.Data().first(request.dataLen - 1))
        put(byte);
    put(smb::stop | request.Data().back());
}

int CSMBusController::Trigger(bool checkTime, eDeviceI2CUpdateType type, SEMA semaphore) {
    Master& master = *master_;
    const CScopedLock lock(master.mutex), queueLock(master.queueMutex);
    auto& burst = master.triggerQueue;
    if (burst.empty()) return SMB_OK;

    std::uint64_t words = 0;
    for (std::size_t i = 0; i < burst.size(); ++i)
        words += fifo_words(burst[i]);
    if (words + (Registers().read(smb::fifo_status) >> 8) > smb::transmit_capacity) {
        burst.drop(pellum::port::self());
        PELLUM_ERROR(debugLevel_, "%s: (Trigger) FIFO full.", NameGet());
        return SMB_FIFO_FULL;
    }
    if (checkTime && !FitsBlanking(static_cast<std::uint32_t>(words), type)) {
        burst.drop(pellum::port::self());
        return SMB_NO_TIME;
    }
    for (std::size_t i = 0; debugLevel_ >= traceLevel && i < burst.size(); ++i)
        if (!burst[i].IsRead()) TraceWrite(burst[i]);
    burst.back().notiSema = semaphore;

    // The interrupt flushes the FIFO after an error. It must not take half of this burst along, and
    // an earlier burst that has failed must be out of the queue before this one is in it.
    for (;; Service()) {
        const arch::IrqMask mask;
        if (master.failed) continue;
        result_ = Result::pending;
        while (!burst.empty())
            Send(master.requestQueue.push(burst.pop()));
        return SMB_OK;
    }
}

int CSMBusController::Wait(int maxTries, unsigned int) {
    const CScopedLock lock(master_->mutex);
    if (maxTries == 0) return SMB_FAILED;
    for (int tries = 0;; ++tries) {
        const std::uint32_t pendingCount = Registers().read(smb::fifo_status) & 0xFF;
        if (pendingCount == 0) return SMB_OK;
        if (tries >= maxTries) {
            PELLUM_MESSAGE(debugLevel_,
                           "%s: Exceeds maximum tries while waiting!, pendingCount = %d", NameGet(),
                           pendingCount);
            return SMB_FAILED;
        }
        pellum::port::sleep(1);
    }
}

// --- reads and writes ----------------------------------------------------------------------------

/// False: the time is up.
bool CSMBusController::AwaitResult(unsigned int timeout) {
    const int ticks = timeout >= defaultTimeout ? smb_default_ticks : static_cast<int>(timeout);
    return pellum::port::wait(master_->waitSema, std::max(ticks, 1)) == PELLUM_OK;
}

/// A lost read is tried again, but not a late one, for its caller has said how long to wait. Either
/// way a failure counts as one error, which those who look for a chip take back.
int CSMBusController::Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                           unsigned char* data, unsigned long dataLen, unsigned int timeout) {
    constexpr int read_attempts = 3;
    PELLUM_CHECK(ASSERT, dataLen < SMB_RECEIVE_FIFO_MAX_SIZE);
    const CScopedLock lock(master_->mutex);
    const sSMBRequest request = synchronous(sSMBRequest::Read(dev, {reg, regLen}, data, dataLen));
    const std::uint32_t before = CounterGet();
    std::uint32_t errors = 0;
    for (int attempt = 1;; ++attempt) {
        EnqueueOps(request);
        if (const int refusal = Trigger(false, I2C_UPDATE_UNTIMED, 0)) return refusal;
        const bool isLate = !AwaitResult(timeout);
        if (isLate) {
            const std::uint64_t now = IspTimeCodeGet();
            const std::uint32_t number = request.Register(0xFFFF);
            PELLUM_ERROR(debugLevel_,
                         "%s: TS: %f TSdelta: %f, I2C read (%#04x, %#02x%02x) timed out!",
                         NameGet(), TimeCodeSeconds(now), TimeCodeSeconds(now - request.enqueued),
                         dev, number >> 8, number & 0xFF);
            Abandon("D");
        }
        if (result_ == Result::completed) return SMB_OK;
        drain(Registers());
        if (attempt > 1)
            CounterAdd(errors - CounterGet());
        else if (CounterGet() == before)
            CounterAdd(1); // no interrupt has come that would have counted it
        if (isLate || attempt == read_attempts) return SMB_FAILED;
        errors = CounterGet();
    }
}

int CSMBusController::ReadAsync(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                                unsigned char* data, unsigned long dataLen, SEMA semaphore,
                                unsigned int) {
    PELLUM_CHECK(ASSERT, dataLen < SMB_RECEIVE_FIFO_MAX_SIZE);
    const CScopedLock lock(master_->mutex);
    EnqueueOps(sSMBRequest::Read(dev, {reg, regLen}, data, dataLen));
    return Trigger(false, I2C_UPDATE_UNTIMED, semaphore);
}

int CSMBusController::Write(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                            const unsigned char* data, unsigned long dataLen,
                            unsigned int timeout) {
    const CScopedLock lock(master_->mutex);
    const sSMBRequest request = synchronous(sSMBRequest::Write(dev, {reg, regLen}, data, dataLen));
    int refusal = SMB_OK;
    for (int attempt = 1; attempt <= attempts; ++attempt) {
        EnqueueOps(request);
        refusal = Trigger(false, I2C_UPDATE_UNTIMED, 0);
        if (refusal == SMB_OK && !AwaitResult(timeout)) {
            Abandon(nullptr);
            CounterAdd(1); // with all that was queued before it
            PELLUM_ERROR(debugLevel_, "%s: TS: %f I2C write operation timed out!", NameGet(),
                         TimeCodeSeconds());
        }
        if (refusal == SMB_OK && result_ == Result::completed) return SMB_OK;
        const std::uint32_t number = request.Register(0xFFFF);
        PELLUM_ERROR(debugLevel_, "%s: TS: %f I2C write (%#04x, %#02x%02x) failed, retry %d.",
                     NameGet(), TimeCodeSeconds(), dev, number >> 8, number & 0xFF, attempt);
    }
    return refusal != SMB_OK ? refusal : SMB_FAILED;
}

int CSMBusController::WriteValue(unsigned short dev, sSMBRequest::Bytes reg,
                                 sSMBRequest::Bytes value, unsigned int) {
    return Write(dev, reg.data(), reg.size(), value.data(), value.size(), defaultTimeout);
}

int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned char value,
                            unsigned int option) {
    return WriteValue(dev, HighByteFirst(reg), HighByteFirst(value), option);
}
int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned short value,
                            unsigned int option) {
    return WriteValue(dev, HighByteFirst(reg), HighByteFirst(value), option);
}
int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned int value,
                            unsigned int option) {
    return WriteValue(dev, HighByteFirst(reg), HighByteFirst(value), option);
}
