// The chip's side: what its interrupts mean for the requests.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"

#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>

using Bridge = CSMBusControllerHollinBridge;

void Bridge::SmbTask() {
    auto& self = *static_cast<Bridge*>(CTaskPool::InqTaskArg());
    {
        const CScopedLock lock(self.mutex);
        pellum::port::signal(self.waitSema);
        self.Bridge::Reset();
    }
    const SEMA events[] = {self.lpXenSema, self.hpXenSema, self.errSema,
                           self.warnSema,  self.nackSema,  0};
    for (;;) {
        const SEMA event = pellum::port::wait_any(events);
        const CScopedLock lock(self.queueMutex);
        if (event == self.lpXenSema) self.XenProcess(HOLLIN_SIB_LP);
        if (event == self.hpXenSema) self.XenProcess(HOLLIN_SIB_HP);
        if (event == self.errSema) self.ErrProcess();
        if (event == self.warnSema) self.WarnProcess();
        if (event == self.nackSema) self.NackProcess();
    }
}

// --- commands that are done ----------------------------------------------------------------------

void Bridge::XenProcess(Priority priority) {
    Lane& lane = lanes_[priority];
    if (lane.outOfStep || lane.requestQueue.empty()) return;
    unsigned char lastDone = 0;
    if (!Get(At(hollin::LAST_INT_CMD_ID + priority), std::span(&lastDone, 1))) {
        PELLUM_ERROR(debugLevel_, "%s: %s %s LAST_INT_CMD_ID read failed", NameGet(), __func__,
                     NameOf(priority));
        return;
    }
    std::size_t count = (lastDone - lane.processedId) & IdMask();
    if (count == 0 && AllIdsAreDone(priority)) count = IdMask() + 1u;
    if (count > lane.requestQueue.size()) {
        PELLUM_ERROR(debugLevel_, "%s: %s %s CMD ID mismatch! ID req %u cnt %u\n", NameGet(),
                     __func__, NameOf(priority), lane.lastId, lastDone);
        lane.outOfStep = true;
    }
    for (; count > 0 && !lane.outOfStep; --count) {
        const sSMBRequest request = lane.requestQueue.pop();
        lane.processedId = request.cmdId;
        if (request.notiSema != 0) OneReqProcess(request);
    }
}

/// With every ID in use, the last processed one means that none is done, or all. The bytes that the
/// chip has left tell which.
bool Bridge::AllIdsAreDone(Priority priority) {
    const std::size_t ids = IdMask() + 1u;
    if (lanes_[priority].requestQueue.size() < ids) return false;
    const auto left = CmdFifoOccupancyGet(priority);
    return left && *left <= BytesFrom(priority, ids);
}

void Bridge::OneReqProcess(const sSMBRequest& request) {
    const bool whole = !request.IsRead() || Get(At(hollin::READ_FIFO + request.priority),
                                                {request.destination, request.dataLen}, false);
    if (!whole) {
        PELLUM_ERROR(debugLevel_, "%s: %s SPMI rd %u B fail", NameGet(), "ReadFifoDrain",
                     static_cast<unsigned>(request.dataLen));
        lanes_[request.priority].outOfStep = true;
        if (!request.synchronous) return;
    }
    if (whole && request.IsRead()) TraceRead(request, request.dataLen);
    if (request.synchronous) result_ = whole ? Result::completed : Result::failed;
    PELLUM_MESSAGE(debugLevel_, "%s: Notification sent.", NameGet());
    pellum::port::signal(request.notiSema);
}

// --- refusals: all four blocks share their interrupt ---------------------------------------------

void Bridge::NackProcess() {
    using namespace hollin;
    const auto own = static_cast<std::uint8_t>(1 << id_);
    const auto event = Get(EVENT, "%s: %s EVENT read failed", __func__);
    if (!event) return;
    if ((*event & own) == 0) {
        PELLUM_MESSAGE(debugLevel_, "%s: %s EVENT %#02x, NACK not on SIB_%zu, skip", NameGet(),
                       __func__, *event, id_);
        return;
    }
    // While the block still rests: the very next command may be refused, too.
    if (!Put(EVENT, {&own, 1}))
        PELLUM_ERROR(debugLevel_, "%s: %s SIB_%zu EVENT clear failed", NameGet(), __func__, id_);

    const auto info = Get(At(NACK_INFO0), "%s: NACK_INFO0 read failed", __func__);
    if (!info) return;
    if ((*info & nack_valid) == 0) {
        PELLUM_ERROR(debugLevel_, "%s: %s EVENT %#02x, INFO %#02x, Invalid NACK!", NameGet(),
                     __func__, *event, *info);
        return;
    }
    PELLUM_MESSAGE(debugLevel_, "%s: %s EVENT %#02x, INFO %#02x, Valid NACK.", NameGet(), __func__,
                   *event, *info);
    CounterAdd(1);
    const auto refused = Get(At(NACK_INFO1), "%s: NACK_INFO1 read failed", __func__);
    if (!refused || !AwaitIdle(__func__)) return;
    const Priority priority = (*refused & of_high_priority) != 0 ? HOLLIN_SIB_HP : HOLLIN_SIB_LP;
    XenProcess(priority); // so that the ID names one request only
    if (!Put(At(MAN_FIFO_CTRL), flush_commands[priority], "%s: %s FIFO ctrl skip cmd failed, %#02x",
             __func__))
        lanes_[priority].outOfStep = true;
    ErrNackSignal(*refused & IdMask(), priority);
}

/// The request stays in its queue until the chip's IDs have passed it.
void Bridge::ErrNackSignal(std::uint8_t cmdId, Priority priority) {
    auto& sent = lanes_[priority].requestQueue;
    for (std::size_t i = 0; i < sent.size(); ++i) {
        sSMBRequest& request = sent[i];
        if ((request.cmdId & IdMask()) != cmdId) continue;
        if (request.synchronous) result_ = Result::failed;
        if (request.notiSema == 0) {
            PELLUM_ERROR(debugLevel_, "%s: %s Async transaction ID %u failed ((%#02x) @ %#04x)!\n",
                         NameGet(), __func__, cmdId, request.dev, request.Register(~0u));
            return;
        }
        PELLUM_MESSAGE(debugLevel_, "%s: %s notify", NameGet(), __func__);
        pellum::port::signal(request.notiSema);
        request.notiSema = 0;
        return;
    }
    PELLUM_ERROR(debugLevel_, "%s: %s no matching nack CMD_ID (%u), possible flush?\n", NameGet(),
                 __func__, cmdId);
}

// --- errors: a caller isn't woken, it runs out of time and tries again ---------------------------

void Bridge::ErrProcess() {
    using namespace hollin;
    PELLUM_ERROR(debugLevel_, "%s Recieved error IRQ\n", NameGet());
    CounterAdd(1);
    const std::uint8_t first =
        Get(At(SIB_EVENT_ERROR_0), "%s: %s SIB_EVENT_ERROR_0 read failed\n", __func__).value_or(0);
    const std::uint8_t second =
        Get(At(SIB_EVENT_ERROR_1), "%s: %s SIB_EVENT_ERROR_1 read failed\n", __func__).value_or(0);
    if (const auto last =
            Get(At(LAST_COMMAND_INFO), "%s: %s LAST_COMMAND_INFO read failed", __func__))
        PELLUM_ERROR(debugLevel_, "%s: %s LAST_COMMAND_INFO ID %u PRIO %s", NameGet(), __func__,
                     *last & IdMask(), (*last & of_high_priority) != 0 ? "HP" : "LP");
    if (first != 0) {
        Put(At(SIB_EVENT_ERROR_0), 0, "%s: %s SIB_EVENT_ERROR_0 clear failed\n", __func__);
        PELLUM_ERROR(debugLevel_, "%s: %s Got an ERROR_0 event %#02x", NameGet(), __func__, first);
    }
    if (second == 0) return;
    if ((second & 0xF) != 0) FifosRecover(second);
    Put(At(SIB_EVENT_ERROR_1), 0, "%s: %s SIB_EVENT_ERROR_1 clear failed\n", __func__);
    PELLUM_ERROR(debugLevel_, "%s: %s Got an ERROR_1 event %#02x, occ LP %u HP %u", NameGet(),
                 __func__, second, CmdFifoOccupancyGet(HOLLIN_SIB_LP).value_or(0),
                 CmdFifoOccupancyGet(HOLLIN_SIB_HP).value_or(0));
}

/// A command that is skipped, or whose bytes are flushed, must not count as done.
void Bridge::FifosRecover(std::uint8_t errors) {
    using namespace hollin;
    const bool idle = AwaitIdle("ErrProcess");
    std::uint8_t reads = 0;
    for (const Priority priority : {HOLLIN_SIB_LP, HOLLIN_SIB_HP}) {
        if (errors & (command_error[priority] | read_error[priority]))
            lanes_[priority].outOfStep = true;
        if (errors & read_error[priority]) reads |= flush_reads[priority];
        if (idle && (errors & command_error[priority]))
            Put(At(MAN_FIFO_CTRL),
                CmdFifoOccupancyGet(priority).value_or(0) != 0 ? skip_command[priority]
                                                               : flush_commands[priority],
                "%s: %s Cmd FIFO ctrl skip cmd failed, %#02x", "ErrProcess");
    }
    if (idle && reads != 0)
        Put(At(MAN_FIFO_CTRL), reads, "%s: %s Read FIFO ctrl flush cmd failed, %#02x",
            "ErrProcess");
}

void Bridge::WarnProcess() {
    constexpr const char* fifos[] = {"HPW", "LPW", "HPR", "LPR"};
    std::array<unsigned char, std::size(fifos)> bytes;
    if (Get(At(hollin::LPW), bytes))
        PELLUM_WARNING(debugLevel_, "%s: %s Occupancy: LPW %u HPW %u LPR %u HPR %u\n", NameGet(),
                       __func__, bytes[0], bytes[1], bytes[2], bytes[3]);
    else
        PELLUM_ERROR(debugLevel_, "%s: %s SIB_OCCUPANCY read failed\n", NameGet(), __func__);
    if (!Get(At(hollin::SIB_EVENT_OFLOW_WARN), bytes)) {
        PELLUM_ERROR(debugLevel_, "%s: %s SIB_EVENT_OFLOW_WARN read failed\n", NameGet(), __func__);
        return;
    }
    for (std::size_t i = 0; i < bytes.size(); ++i)
        if (bytes[i] != 0)
            PELLUM_WARNING(debugLevel_, "%s: %s %s overflow warning, watermark reached!\n",
                           NameGet(), __func__, fifos[i]);
    bytes = {};
    if (!Put(At(hollin::SIB_EVENT_OFLOW_WARN), bytes))
        PELLUM_ERROR(debugLevel_, "%s: %s SIB_EVENT_OFLOW_WARN write failed\n", NameGet(),
                     __func__);
}
