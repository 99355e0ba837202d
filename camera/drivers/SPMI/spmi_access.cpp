// The callers' side: an access is cut into requests, of which only the last raises an interrupt.

#include "arch/big_endian.h"
#include "camera/drivers/SPMI/CSpmiController.h"

#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

// One caller's access before it is cut up. The spans point at the caller's memory. A null
// `destination` marks a write; a read has its buffer in `data` too, for the length.
struct CSpmiController::Access {
    const char* operation; ///< for the log
    bool requestFlag;
    SEMA semaphore;
    unsigned int timeoutMs;
    unsigned short slave;
    std::span<const unsigned char> addr;
    std::span<const unsigned char> data;
    unsigned char* destination; ///< of a read
    bool increment;

    /// The shortest that does it.
    eSpmiCommand Command() const {
        const bool reads = destination != nullptr;
        if (addr.size() == 2) return reads ? SPMI_EXT_READ_LONG : SPMI_EXT_WRITE_LONG;
        // A single byte at an address up to 0x1F needs no payload words in its request: a read at
        // 0x05 takes SPMI_REG_READ, one at 0x20 takes SPMI_EXT_READ.
        if (data.size() > 1 || addr[0] > 0x1F) return reads ? SPMI_EXT_READ : SPMI_EXT_WRITE;
        if (reads) return SPMI_REG_READ;
        // SPMI_REG0_WRITE carries only seven data bits, so values from 0x80 on take the other.
        return addr[0] == 0 && data[0] < 0x80 ? SPMI_REG0_WRITE : SPMI_REG_WRITE;
    }
};

namespace {

constexpr unsigned int spmi_usual_timeout = 10;
// Shared by all requests of one RequestProcess() call, not counted afresh for each.
constexpr int spmi_attempts = 5;

} // namespace

int CSpmiController::Read(unsigned short slave, const unsigned char* addr, unsigned long addrLen,
                          unsigned char* data, unsigned long dataLen, unsigned int timeout) {
    return ReadInternal(true, m_syncReqWaitSema, timeout, slave, addr, addrLen, data, dataLen,
                        true);
}

int CSpmiController::Write(unsigned short slave, const unsigned char* addr, unsigned long addrLen,
                           const unsigned char* data, unsigned long dataLen, unsigned int timeout) {
    return WriteInternal(true, m_syncReqWaitSema, timeout, slave, addr, addrLen, data, dataLen,
                         true);
}

int CSpmiController::WriteValue(unsigned short slave, unsigned short reg,
                                std::span<const unsigned char> value) {
    // The register goes as two bytes, so these writes use the long command. The requests keep
    // copies of the bytes, so the temporaries need last no longer than the call.
    return Write(slave, HighByteFirst(reg).data(), sizeof(reg), value.data(), value.size(),
                 spmi_usual_timeout);
}
int CSpmiController::Write(unsigned short slave, unsigned short reg, unsigned char value,
                           unsigned int) {
    return WriteValue(slave, reg, HighByteFirst(value));
}
int CSpmiController::Write(unsigned short slave, unsigned short reg, unsigned short value,
                           unsigned int) {
    return WriteValue(slave, reg, HighByteFirst(value));
}
int CSpmiController::Write(unsigned short slave, unsigned short reg, unsigned int value,
                           unsigned int) {
    return WriteValue(slave, reg, HighByteFirst(value));
}

int CSpmiController::ReadInternal(bool requestFlag, SEMA semaphore, unsigned int timeoutMs,
                                  unsigned short slave, const unsigned char* addr,
                                  std::size_t addrLen, unsigned char* data, std::size_t dataLen,
                                  bool increment) {
    // Without a semaphore nothing would tell the caller when its buffer is filled.
    if (semaphore == 0) {
        PELLUM_ERROR(debugLevel_, "%s:%s Read must have notification SEMA\n", NameGet(), __func__);
        return SPMI_FAILED;
    }
    return Transfer({__func__,
                     requestFlag,
                     semaphore,
                     timeoutMs,
                     slave,
                     {addr, addrLen},
                     {data, dataLen},
                     data,
                     increment});
}

int CSpmiController::WriteInternal(bool requestFlag, SEMA semaphore, unsigned int timeoutMs,
                                   unsigned short slave, const unsigned char* addr,
                                   std::size_t addrLen, const unsigned char* data,
                                   std::size_t dataLen, bool increment) {
    return Transfer({__func__,
                     requestFlag,
                     semaphore,
                     timeoutMs,
                     slave,
                     {addr, addrLen},
                     {data, dataLen},
                     nullptr,
                     increment});
}

// Builds all requests in batch_ before it sends the first, so a bad parameter fails before
// anything reaches the bus.
int CSpmiController::Transfer(const Access& access) {
    const auto& [operation, requestFlag, semaphore, timeoutMs, slave, addr, data, destination,
                 increment] = access;
    // Has to come first: Command() would take a read with a null buffer for a write.
    if (addr.data() == nullptr || data.data() == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s:%s Slave %#01x invalid nullptr param", NameGet(), operation,
                     slave);
        return SPMI_FAILED;
    }
    // The order matters, as Command() may read the first byte of both spans. The limit of 64
    // requests means 1024 bytes with a one-byte address, 512 with two.
    if (addr.empty() || addr.size() > 2 || data.empty() ||
        data.size() > maxRequests * SpmiShape::Of(access.Command()).maxSize) {
        PELLUM_ERROR(debugLevel_, "%s:%s Slave %#01x invalid addrLen %zu or dataLen %zu", NameGet(),
                     operation, slave, addr.size(), data.size());
        return SPMI_FAILED;
    }

    // batch_ is shared, so the mutex is held until the requests are sent and, with
    // SyncSemaphore(), answered or given up.
    const CScopedLock lock(m_mutex);
    const eSpmiCommand command = access.Command();
    const std::size_t chunk = SpmiShape::Of(command).maxSize;
    const std::size_t start = arch::big_endian(addr);
    std::size_t count = 0;
    // Twenty bytes at the one-byte address 0x40 become 16 at 0x40 and 4 at 0x50.
    for (std::size_t done = 0; done < data.size(); done += chunk) {
        const auto size = static_cast<std::uint8_t>(std::min(chunk, data.size() - done));
        const auto address = static_cast<std::uint16_t>(start + (increment ? done : 0));
        const SEMA announce = done + size == data.size() ? semaphore : 0;
        CSpmiRequest& request = batch_[count++];
        request.DbgLevelSet(debugLevel_);
        // Capped, not cut: slave 0x105 becomes 0xFF, which Initialize() refuses, where a plain
        // cast would address slave 5.
        if (request.Initialize(command, static_cast<std::uint8_t>(std::min<int>(slave, 0xFF)),
                               requestFlag, announce != 0, announce) != 0 ||
            (destination != nullptr
                 ? request.InitializeReadInternal(address, destination + done, size)
                 : request.InitializeWriteInternal(address, &data[done], size)) != 0) {
            PELLUM_ERROR(debugLevel_, "%s:%s Slave %#01x request init failed", NameGet(), operation,
                         slave);
            return SPMI_FAILED;
        }
    }
    const int result = RequestProcess(std::span(batch_).first(count), timeoutMs);
    if (result != SPMI_OK)
        PELLUM_ERROR(debugLevel_,
                     destination != nullptr ? "%s:%s Slave %#01x reg read failed, cmdId %#02x"
                                            : "%s:%s Slave %#01x reg write failed, cmdId %#02x",
                     NameGet(), operation, slave, command);
    return result;
}

/// Posted writes keep their places until somebody takes their responses. Those that have none after
/// a whole tick won't get one.
bool CSpmiController::MakeRoom(std::size_t count) {
    for (int ticks = 0; ticks <= 2; ++ticks) {
        // Sleeps before it takes the list's mutex, so that responses can be processed meanwhile.
        // The first sleep may end with a tick already begun; two contain a whole one.
        if (ticks > 0) pellum::port::sleep(1);
        const CScopedLock lock(m_requestListMutex);
        if (pending_ + count > maxRequests) ResponsesProcess();
        if (pending_ + count <= maxRequests) return true;
    }
    PELLUM_ERROR(debugLevel_, "%s:%s request list full, wait for pending requests", NameGet(),
                 __func__);
    RequestsDrop();
    return false;
}

int CSpmiController::Send(const CSpmiRequest& request) {
    const CScopedLock lock(m_requestListMutex);
    // Comes before the request leaves, since RequestsDrop() and Reset() switch the vector off.
    if (request.InterruptEnabled()) IRQEnableVector(responseVector, true);
    const int result = RequestEnqueue(request);
    // Listed under the same lock as it was queued, so that its response can't be handled before it
    // is in the list. MakeRoom() has seen to the space, and m_mutex keeps other callers from using
    // it up.
    if (result == SPMI_OK) m_requestList[pending_++] = request;
    return result;
}

/// In the hardware too: a late response would otherwise pass for that of the next request like it.
void CSpmiController::RequestsDrop() {
    const CScopedLock lock(m_requestListMutex);
    QueuesClear();
    IRQEnableVector(responseVector, false);
    PELLUM_MESSAGE(debugLevel_, "%s: Clearing request list %zu", NameGet(), pending_);
    pending_ = 0;
    // A signal that came just after a wait had ended would otherwise end the next caller's wait at
    // once.
    pellum::port::clear(m_syncReqWaitSema);
}

int CSpmiController::RequestProcess(std::span<const CSpmiRequest> requests,
                                    unsigned int timeoutMs) {
    const CScopedLock lock(m_mutex);
    if (requests.empty() || requests.size() > maxRequests || !MakeRoom(requests.size()))
        return SPMI_FAILED;
    int tries = 1;
    for (const CSpmiRequest& request : requests) {
        PELLUM_CHECK_TEXT(ASSERT, "!req->InterruptEnabled()",
                          &request == &requests.back() || !request.InterruptEnabled());
        for (; Send(request) != SPMI_OK; ++tries) {
            if (tries < spmi_attempts) continue;
            const CScopedLock listLock(m_requestListMutex);
            // Those already sent are the newest in the list: if the third request fails with five
            // pending, entries 3 and 4 are disowned. The caller is about to leave, and a late
            // response mustn't write into its buffer.
            const auto sent = std::min<std::size_t>(&request - requests.data(), pending_);
            for (CSpmiRequest& orphan : std::span(m_requestList).subspan(pending_ - sent, sent))
                orphan.Disown();
            return SPMI_FAILED;
        }
    }
    // Posted writes and callers with a semaphore of their own go back at once; such a reader's
    // buffer must last until the signal.
    if (requests.back().Semaphore() != m_syncReqWaitSema) return SPMI_OK;

    if (timeoutMs >= defaultTimeout) timeoutMs = spmi_usual_timeout;
    // The list's mutex must be free during the wait, for the task that handles the response.
    const bool answered =
        pellum::port::wait(m_syncReqWaitSema, static_cast<int>(timeoutMs)) == PELLUM_OK;
    const CScopedLock listLock(m_requestListMutex);
    // The last request's response doesn't vouch for the others'.
    const auto isOurs = [&](const CSpmiRequest& listed) {
        // Only reads count, recognised by their buffers. If a 20-byte read is signalled while its
        // first 16 bytes are still outstanding, the buffer isn't complete and the call ends as a
        // timeout. Writes have no destination and may stay in the list.
        return listed.Destination() != nullptr &&
               std::ranges::count(requests, listed.Destination(), &CSpmiRequest::Destination) != 0;
    };
    if (answered && std::ranges::none_of(std::span(m_requestList).first(pending_), isOurs))
        return SPMI_OK;
    // Done before the caller gets its buffer back, so that no late response is written there.
    // Posted requests from earlier calls go as well.
    RequestsDrop();
    PELLUM_ERROR(debugLevel_, "%s:%s TS: %f timed out after %u ms!", NameGet(), __func__,
                 TimeCodeSeconds(), timeoutMs);
    for (const CSpmiRequest& request : requests)
        PELLUM_ERROR(debugLevel_, "%s:%s TS: %f cmd %#02x (%#02x, %#04x), tries %d.", NameGet(),
                     __func__, TimeCodeSeconds(), request.Command(), request.Id(),
                     request.Address(), tries);
    return SPMI_TIMED_OUT;
}
