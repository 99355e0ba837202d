// The callers' side: requests are queued, and become commands in the chip's FIFOs.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"

#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

using Bridge = CSMBusControllerHollinBridge;

namespace {

constexpr unsigned int bridge_default_timeout = 10;
constexpr std::uint32_t command_head = 3; // header, count, address
/// Every so many commands interrupt, so that their IDs and their room come free.
constexpr int notify_every[] = {3, 5};
/// What the firmware stops with, by the chip's revision: for a write, and for a read.
constexpr const char* count_limits[2][2] = {
    {"(subAddrLen + dataLen) <= 64", "dataLen <= 64"},
    {"(subAddrLen + dataLen) <= BYTE_COUNT_MAX", "dataLen <= BYTE_COUNT_MAX"}};

eHollinSibPriority priority_of(unsigned int argument) {
    return argument == HOLLIN_SIB_HP ? HOLLIN_SIB_HP : HOLLIN_SIB_LP;
}

} // namespace

Bridge::Priority Bridge::Allowed(unsigned int priority) const {
    return lowPriorityOnly_ ? HOLLIN_SIB_LP : priority_of(priority);
}

/// A read of a register is a write of its address and a read.
std::uint32_t Bridge::FifoByteSize(const sSMBRequest& request) {
    const std::size_t written = request.subAddrLen + (request.IsRead() ? 0 : request.dataLen);
    return static_cast<std::uint32_t>((written != 0 ? command_head + written : 0) +
                                      (request.IsRead() ? command_head : 0));
}

// --- the queue -----------------------------------------------------------------------------------

void Bridge::EnqueueOps(sSMBRequest request, Priority priority) {
    const CScopedLock lock(mutex);
    if (const auto& sent = lanes_[priority].requestQueue; sent.full()) {
        PELLUM_ERROR(debugLevel_, "%s: %s %s SW queue full, flush to recover %zu\n", NameGet(),
                     __func__, NameOf(priority), sent.size());
        QueueFlush(priority);
    }
    PELLUM_CHECK_TEXT(ASSERT, "pElem != 0", PendingRequests() < poolSize);
    request.priority = priority;
    triggerQueue.push(request).owner = pellum::port::self();
}

int Bridge::EnqueueWrite(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                         const unsigned char* data, unsigned long dataLen, unsigned int priority) {
    EnqueueOps(sSMBRequest::Write(dev, {reg, regLen}, data, dataLen), Allowed(priority));
    return SMB_OK;
}

int Bridge::EnqueueQuickWrite(unsigned short dev, unsigned short reg, unsigned long regLen,
                              unsigned int value, unsigned long dataLen, unsigned int priority) {
    EnqueueOps(sSMBRequest::QuickWrite(dev, reg, regLen, value, dataLen), Allowed(priority));
    return SMB_OK;
}

int Bridge::Trigger(bool checkTime, eDeviceI2CUpdateType type, SEMA semaphore) {
    const CScopedLock lock(mutex);
    if (triggerQueue.empty()) return SMB_OK;
    for (const Priority priority : {HOLLIN_SIB_LP, HOLLIN_SIB_HP})
        if (lanes_[priority].outOfStep) QueueFlush(priority);
    int result = Admit(checkTime, type); // a refusal concerns only who asked
    if (result != SMB_OK) {
        triggerQueue.drop(pellum::port::self());
        return result;
    }
    triggerQueue.back().notiSema = semaphore;
    while (result == SMB_OK && !triggerQueue.empty())
        if (!Dispatch(triggerQueue.pop())) result = SMB_FAILED;
    triggerQueue.clear();
    return result;
}

int Bridge::Admit(bool checkTime, eDeviceI2CUpdateType type) {
    ByPriority need = {};
    for (std::size_t i = 0; i < triggerQueue.size(); ++i)
        need[triggerQueue[i].priority] += FifoByteSize(triggerQueue[i]);
    const auto [lp, hp] = need;
    if (lp > hollin::command_fifo_size[HOLLIN_SIB_LP] ||
        hp > hollin::command_fifo_size[HOLLIN_SIB_HP]) {
        const sSMBRequest& last = triggerQueue.back();
        PELLUM_ERROR(debugLevel_,
                     "%s: %s FIFO full fail need LP %u HP %u, last req %s (%#02x, %#04x)\n",
                     NameGet(), "Trigger", lp, hp, last.IsRead() ? "READ" : "WRITE", last.dev,
                     last.Register(~0u));
        return SMB_FAILED;
    }
    if (!FindRoom(need)) return SMB_FIFO_FULL;
    return checkTime && !FitsBlanking(lp + hp, type) ? SMB_NO_TIME : SMB_OK;
}

/// What hasn't been reported done counts as still in the chip, until the chip says otherwise.
bool Bridge::FindRoom(ByPriority need) {
    constexpr Priority lp = HOLLIN_SIB_LP, hp = HOLLIN_SIB_HP;
    ByPriority used = {};
    {
        const CScopedLock lock(queueMutex);
        for (const Priority priority : {lp, hp})
            used[priority] = BytesFrom(priority, 0);
    }
    const auto fits = [&](Priority priority) {
        return need[priority] == 0 ||
               used[priority] + need[priority] < hollin::command_fifo_size[priority];
    };
    for (int check = 1; check <= attempts && !(fits(lp) && fits(hp)); ++check) {
        PELLUM_MESSAGE(debugLevel_, "%s: %s FIFO full occu LP %u HP %u, need LP %u HP %u try %u\n",
                       NameGet(), "Trigger", used[lp], used[hp], need[lp], need[hp], check);
        for (const Priority priority : {lp, hp})
            if (const auto bytes = CmdFifoOccupancyGet(priority)) used[priority] = *bytes;
    }
    if (!fits(hp)) {
        PELLUM_WARNING(debugLevel_, "%s: %s HP FIFO will overflow, redirect %u to LP\n", NameGet(),
                       "Trigger", need[hp]);
        for (std::size_t i = 0; i < triggerQueue.size(); ++i)
            triggerQueue[i].priority = lp;
        need[lp] += need[hp];
    }
    return fits(lp);
}

/// Counts the sent commands from the n-th oldest on.
std::uint32_t Bridge::BytesFrom(Priority priority, std::size_t n) {
    std::uint32_t bytes = 0;
    for (auto& sent = lanes_[priority].requestQueue; n < sent.size(); ++n)
        bytes += FifoByteSize(sent[n]);
    return bytes;
}

/// The lanes' lock isn't held while the chip is asked: the task must be able to complete the
/// commands before this one.
bool Bridge::Dispatch(sSMBRequest request) {
    const auto priority = static_cast<Priority>(request.priority);
    Lane& lane = lanes_[priority];
    PELLUM_CHECK_TEXT(ASSERT, "pElem->notiSema != (SEMA)nullptr",
                      !request.IsRead() || request.notiSema != 0);
    if (lane.outOfStep || (priority == HOLLIN_SIB_LP && !LpCmdFifoReady())) {
        PELLUM_ERROR(debugLevel_,
                     request.IsRead() ? "%s: %s Dropping READ from (%#02x) Reg: %#04x\n"
                                      : "%s: %s Dropping WRITE to (%#02x) Reg: %#04x\n",
                     NameGet(), request.IsRead() ? "SendReadOps" : "SendWriteOps", request.dev,
                     request.Register(~0u));
        return false;
    }
    const CScopedLock lock(queueMutex);
    request.cmdId = static_cast<std::uint8_t>(lane.lastId + 1);
    request.notify =
        request.notiSema != 0 || (lane.requestQueue.size() + 1) % notify_every[priority] == 0;
    if (lane.requestQueue.full()) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Enqueue req cmdId %d %s failed, %s queue full",
                     NameGet(), "Trigger", request.cmdId, request.IsRead() ? "READ" : "WRITE",
                     NameOf(priority));
        return false;
    }
    if (!CmdFifoFill(request)) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Send%sOps error %x", NameGet(), "Trigger",
                     request.IsRead() ? "Read" : "Write", SMB_FAILED);
        lane.outOfStep = true; // a part of it may be in the FIFO
        return false;
    }
    lane.lastId = lane.requestQueue.push(request).cmdId;
    lastLane_ = priority;
    return true;
}

bool Bridge::CmdFifoFill(const sSMBRequest& request) {
    using hollin::BYTE_COUNT_MAX;
    const std::size_t subAddrLen = request.subAddrLen, dataLen = request.dataLen;
    const bool reads = request.IsRead();
    std::array<unsigned char, command_head + BYTE_COUNT_MAX> command;
    unsigned char* next = command.data();
    const auto head = [&](std::size_t count, bool readPart) {
        const bool notify = request.notify && readPart == reads;
        const auto header =
            static_cast<unsigned char>(request.cmdId << (8 - revision_.idBits) | 2 | notify);
        const auto length = static_cast<unsigned>(count - revision_.countOffset);
        const std::uint8_t address = request.AddressByte(readPart);
        if (count > BYTE_COUNT_MAX)
            PELLUM_ERROR(debugLevel_,
                         readPart ? "%s: R Exceed 64 B! SIB hdr %#02x len %u addr %#02x (%#02x)\n"
                                  : "%s: W Exceed 64 B! SIB hdr %#02x len %u addr %#02x (%#02x)\n",
                         NameGet(), header, length, address, request.dev);
        PELLUM_CHECK_TEXT(ASSERT, count_limits[&revision_ == &hollin::b0][readPart],
                          count <= BYTE_COUNT_MAX);
        PELLUM_TRACE(debugLevel_, " %s: SIB hdr %#02x len %u addr %#02x", NameGet(), header, length,
                     address);
        *next++ = header;
        *next++ = static_cast<unsigned char>(length);
        *next++ = address;
    };
    PELLUM_CHECK(ASSERT, subAddrLen <= 2);
    if (!reads || subAddrLen != 0) head(subAddrLen + (reads ? 0 : dataLen), false);
    next = std::ranges::copy(request.SubAddr(), next).out;
    if (reads)
        head(dataLen, true);
    else
        next = std::ranges::copy(request.Data(), next).out;
    TraceCommand(request);

    const auto fifo = HighByteFirst(At(hollin::COMMAND_FIFO + request.priority));
    const auto size = static_cast<unsigned>(next - command.data());
    if (m_spmi->WriteInternal(false, 0, 0, hollin::slave, fifo.data(), fifo.size(), command.data(),
                              size, false) == SPMI_OK)
        return true;
    PELLUM_ERROR(debugLevel_, "%s: %s SPMI wr %u B fail", NameGet(), __func__, size);
    return false;
}

/// With one to three commands left, it has to finish them first.
bool Bridge::LpCmdFifoReady() {
    if (!revision_.lpNeedsCare) return true;
    const auto info =
        Get(At(hollin::LAST_COMMAND_INFO), "%s: %s LAST_COMMAND_INFO read failed", __func__);
    if (!info) return false;
    const unsigned bottom = lanes_[HOLLIN_SIB_LP].lastId & IdMask(), done = *info & IdMask();
    const unsigned left = (bottom - done) & IdMask();
    if (left == 0 || left > 3) return true;

    // Short commands are over within the quick polls; three of the longest take two ticks.
    constexpr int slow_polls = 4;
    for (int poll = 0; poll < revision_.busyPolls + slow_polls; ++poll) {
        if (poll >= revision_.busyPolls) pellum::port::sleep(1);
        if (Get(At(hollin::BUSY), nullptr, nullptr) == 0 && CmdFifoOccupancyGet(HOLLIN_SIB_LP) == 0)
            return true;
    }
    PELLUM_ERROR(debugLevel_, "%s: %s timeout ID FIFO top %u, bottom %u\n", NameGet(), __func__,
                 (done + 1) & IdMask(), bottom);
    PELLUM_ERROR(debugLevel_, "%s: %s last LP CMD dropped! Increae retries?\n", NameGet(),
                 "CmdFifoFill");
    return false;
}

void Bridge::TraceCommand(const sSMBRequest& request) const {
    if (!Traces(request, traceLevel + (request.IsRead() ? 2 : 1))) return;
    const HexText reg(request.SubAddr());
    if (request.IsRead())
        CLogger::Print("%s: READ (0x%x) -> Reg: 0x%s\n", NameGet(), request.dev, reg.c_str());
    else if (const HexText value(request.Data()); request.quick)
        CLogger::Print("%s: WRITE (%#02x) -> Reg: %#04x, Val: 0x%s @ %f\n", NameGet(), request.dev,
                       request.Register(0), value.c_str(), TimeCodeSeconds());
    else if (request.dataLen <= 8)
        CLogger::Print("%s: S-WRI (%#02x) -> Reg: 0x%s Val: 0x%s @%f\n", NameGet(), request.dev,
                       reg.c_str(), value.c_str(), TimeCodeSeconds());
    else
        CLogger::Print("%s: S-WRI (%#02x) -> Reg: 0x%s @%f\nVal:0x%s\n", NameGet(), request.dev,
                       reg.c_str(), TimeCodeSeconds(), value.c_str());
}

/// The flag may be left from an earlier burst, so the FIFO must be empty as well.
int Bridge::Wait(int maxTries, unsigned int argument) {
    const CScopedLock lock(mutex);
    const Priority priority = Allowed(argument);
    const std::uint16_t flag = At(hollin::DONE + priority);
    for (int tries = 0; tries < maxTries; ++tries) {
        if (Get(flag, nullptr, nullptr) == 1 && CmdFifoOccupancyGet(priority) == 0) {
            Put(flag, 0, nullptr, nullptr);
            const CScopedLock queueLock(queueMutex);
            XenProcess(priority);
            return SMB_OK;
        }
        pellum::port::sleep(1);
    }
    PELLUM_MESSAGE(debugLevel_, "%s: Exceeds maximum tries %i while waiting!, occupancy level = %d",
                   NameGet(), maxTries, CmdFifoOccupancyGet(priority).value_or(0));
    return SMB_FAILED;
}

// --- reads and writes ----------------------------------------------------------------------------

int Bridge::Transfer(sSMBRequest request, Priority priority, unsigned int timeout) {
    const CScopedLock lock(mutex);
    const char* const operation = request.IsRead() ? "ReadInternal" : "WriteInternal";
    timeout = timeout >= defaultTimeout ? bridge_default_timeout : std::max(timeout, 1u);
    request.synchronous = true;
    int failure = SMB_OK;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        if (attempt > 0)
            PELLUM_ERROR(debugLevel_, "%s: TS: %f wr (%#02x, %#04x, %zu B) fail, retry %d\n",
                         NameGet(), TimeCodeSeconds(), request.dev, request.Register(~0u),
                         request.dataLen, attempt);
        EnqueueOps(request, priority);
        pellum::port::clear(waitSema);
        failure = Trigger(false, I2C_UPDATE_UNTIMED, waitSema);
        if (failure == SMB_FIFO_FULL) pellum::port::sleep(1);
        if (failure != SMB_OK) continue;
        if (pellum::port::wait(waitSema, static_cast<int>(timeout)) == PELLUM_OK) {
            if (result_ == Result::completed) return SMB_OK;
            if (request.IsRead()) ReadFifoFlush(lastLane_);
            return SMB_FAILED;
        }
        const std::uint64_t now = IspTimeCodeGet();
        PELLUM_ERROR(debugLevel_, "%s:%s TS: %f delta: %.2fms (%#02x, %#04x) %ums TO\n", NameGet(),
                     operation, TimeCodeSeconds(now),
                     1000 * TimeCodeSeconds(now - request.enqueued), request.dev,
                     request.Register(~0u), timeout);
        QueueFlush(lastLane_);
        failure = SMB_TIMED_OUT;
    }
    PELLUM_ERROR(debugLevel_, "    %s:%s Over RETRYCOUNT\n", NameGet(), operation);
    return failure;
}

void Bridge::ReadFifoFlush(Priority priority) {
    constexpr int tries = 10;
    for (int attempt = 0; attempt < tries; ++attempt) {
        if (Put(At(hollin::MAN_FIFO_CTRL), hollin::flush_reads[priority], nullptr, nullptr) &&
            Get(At(hollin::LPR + priority), nullptr, nullptr) == 0)
            return;
        pellum::port::sleep(1);
    }
    PELLUM_ERROR(debugLevel_, "%s: %s Read FIFO flush fail after %u tries\n", NameGet(),
                 "ReadInternal", tries);
}

int Bridge::ReadWithPriority(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                             unsigned char* data, unsigned long dataLen, int priority,
                             unsigned int timeout) {
    PELLUM_CHECK_TEXT(ASSERT, "dataLen <= readFifoSize", dataLen <= hollin::readFifoSize);
    return Transfer(sSMBRequest::Read(dev, {reg, regLen}, data, dataLen),
                    priority_of(static_cast<unsigned int>(priority)), timeout);
}

int Bridge::WriteWithPriority(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                              const unsigned char* data, unsigned long dataLen, int priority,
                              unsigned int timeout) {
    return Transfer(sSMBRequest::Write(dev, {reg, regLen}, data, dataLen),
                    priority_of(static_cast<unsigned int>(priority)), timeout);
}

int Bridge::WriteValue(unsigned short dev, Bytes reg, Bytes value, unsigned int priority) {
    return Transfer(sSMBRequest::Write(dev, reg, value.data(), value.size()), Allowed(priority),
                    bridge_default_timeout);
}

int Bridge::ReadAsync(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                      unsigned char* data, unsigned long dataLen, SEMA notiSema,
                      unsigned int priority) {
    PELLUM_CHECK_TEXT(ASSERT, "notiSema != (SEMA)nullptr", notiSema != 0);
    PELLUM_CHECK_TEXT(ASSERT, "dataLen <= readFifoSize", dataLen <= hollin::readFifoSize);
    const CScopedLock lock(mutex);
    EnqueueOps(sSMBRequest::Read(dev, {reg, regLen}, data, dataLen), Allowed(priority));
    return Trigger(false, I2C_UPDATE_UNTIMED, notiSema);
}
