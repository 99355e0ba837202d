// The controller's life, its interrupts and its task.

#include "camera/drivers/SPMI/CSpmiController.h"

#include "arch/processor.h"
#include "camera/common/SysUtil.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <cstdio>

// Hands this object's address to the interrupt handler and to the task, so it must stay where it
// is until Halt has undone both.
CSpmiController::CSpmiController(const char* name, CObject* parent, void* controllerBase,
                                 unsigned int line, unsigned int taskPriority)
    : CIOController(name, parent, controllerBase), line_(line),
      m_spmiIsrHandle(CISRManager::Instance()->Register(line, SpmiISR, this)) {
    PELLUM_CHECK_TEXT(ASSERT, "thisp->m_spmiIsrHandle != 0", m_spmiIsrHandle != 0);
    // The task fetches the object back with InqTaskArg. The id stored here also serves Halt as the
    // sign that there is something to stop.
    CTaskPool::Instance()->Spawn(NameGet(), static_cast<int>(taskPriority), 2048, SpmiTask, this,
                                 true, &m_spmiTaskId);
    PELLUM_CHECK(ASSERT, m_spmiTaskId != 0);
    PELLUM_MESSAGE(debugLevel_, "%s: Created %p, base = %p", NameGet(), this, controllerBase);
}

// Can be called again without effect, because the task id is 0 after the first time.
void CSpmiController::Halt() {
    if (m_spmiTaskId == 0) return;
    // The task holds the list mutex while it works, so owning it here means that the task isn't
    // ended halfway through a change to the list or with the mutex still locked.
    const CScopedLock lock(m_mutex), listLock(m_requestListMutex);
    // Masked first, so that no interrupt arrives on the line once its handler is gone.
    CISRManager::Instance()->Mask(line_);
    CISRManager::Instance()->Unregister(m_spmiIsrHandle);
    CTaskPool::Instance()->Terminate(m_spmiTaskId);
    m_spmiTaskId = 0;
}

std::uint64_t CSpmiController::SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t,
                                         std::uint64_t) {
    CLogger::Print("  spmiDumpAddrs = %llx, %d\n", 0ull, debugLevel_);
    return 0;
}

int CSpmiController::Info() const {
    CDeviceDriver::Info();
    Outputter()("  line = %d\n", line_);
    // Counts fault interrupts, not fault records: the task may take several records from the queue
    // after one of them.
    return Outputter()("  m_faultCount = %d\n", m_faultCount);
}

int CSpmiController::Standby(bool enter) {
    const CScopedLock lock(m_mutex);
    // Done in both directions, on entering standby as well as on leaving it.
    Reset();
    DeviceStateSet(enter ? DeviceState::standby : DeviceState::active);
    return 0;
}

// --- interrupts ----------------------------------------------------------------------------------

int CSpmiController::SpmiISR(void* controller) {
    auto& self = *static_cast<CSpmiController*>(controller);
    // Without mapped registers the vector can't be read.
    if (!self.mapped_) return 1;
    // Time codes per millisecond divided by 1000 are codes per microsecond, so the time is kept in
    // whole microseconds.
    self.irqTime_ = IspTimeCodeGet() / (ISP_TIME_CODES_PER_MS / 1000);
    const std::uint32_t vector = self.IRQGetVector();
    if (vector == noVector) return 1;
    // Cleared before anyone is signalled, so an interrupt that comes during the handling counts as
    // a new one.
    self.IRQClearVector(vector);
    if (vector == responseVector) {
        // The handler leaves the queue alone; the task empties it under the list mutex.
        pellum::port::signal(self.m_respSema);
    } else if (vector >= firstFaultVector && vector < upperVectors) {
        ++self.m_faultCount;
        pellum::port::signal(self.m_faultSema);
    } else if (vector < responseVector || vector >= upperVectors) {
        // Cuts the controller's own vectors out of the numbering: upperVectors itself becomes
        // index responseVector.
        const std::uint32_t index =
            vector < responseVector ? vector : vector - upperVectors + responseVector;
        for (const SEMA semaphore : self.interrupts_[index].semaphores)
            if (semaphore != 0) pellum::port::signal(semaphore);
    }
    return 1;
}

namespace {
// The way from table index to vector, which skips 32 numbers: 191 stays 191, 192 becomes 224 and
// 255 becomes 287.
constexpr std::uint32_t spmi_vector_of(std::uint8_t index) {
    return index < 192 ? index : index + 32u;
}
} // namespace

int CSpmiController::ExternalInterruptSemaRegister(std::uint8_t owner, std::uint8_t index,
                                                   SEMA semaphore) {
    const CScopedLock lock(m_requestListMutex);
    auto& semaphores = interrupts_[index].semaphores;
    interrupts_[index].owner = owner;
    // One search finds either the same semaphore or the first free place. That works because
    // unregistering closes gaps, so no duplicate can lie behind a free place.
    const auto place = std::ranges::find_if(
        semaphores, [semaphore](SEMA other) { return other == semaphore || other == 0; });
    if (place == semaphores.end()) {
        PELLUM_ERROR(debugLevel_, "%s: %s IRQ %u SEMA list full!\n", NameGet(), __func__, index);
        return 1;
    }
    // A duplicate earns a warning but still succeeds; it is stored over itself and so is signalled
    // once per interrupt.
    if (*place != 0)
        PELLUM_WARNING(debugLevel_, "%s: %s dup IRQ %u idx %u SEMA %p\n", NameGet(), __func__,
                       index, static_cast<unsigned>(place - semaphores.begin()),
                       reinterpret_cast<void*>(semaphore));
    *place = semaphore;
    // Enabled last, so the first interrupt already finds the semaphore in the table.
    IRQEnableVector(spmi_vector_of(index), true);
    return 0;
}

int CSpmiController::ExternalInterruptSemaUnregister(std::uint8_t index, SEMA semaphore) {
    const CScopedLock lock(m_requestListMutex);
    auto& semaphores = interrupts_[index].semaphores;
    interrupts_[index].owner = 0;
    {
        // The interrupt handler walks this list without the mutex, so interrupts stay off while
        // entries move; otherwise it could miss one or signal it twice.
        const arch::IrqMask mask;
        // Taking A from a full list A, B, C leaves B, C, C. The last C is stale and would be
        // signalled a second time, so the tail is set to 0.
        const auto freed = std::ranges::remove(semaphores, semaphore);
        if (freed.empty()) return 1;
        std::ranges::fill(freed, 0);
    }
    // The list has no gaps, so an empty first place means that nobody is left and the vector can
    // be turned off.
    if (semaphores.front() == 0) IRQEnableVector(spmi_vector_of(index), false);
    return 0;
}

// Leaves the vectors enabled; an interrupt that still comes finds no semaphore to signal.
void CSpmiController::InterruptTableClear() { interrupts_.fill({}); }

// --- the task ------------------------------------------------------------------------------------

void CSpmiController::SpmiTask() {
    auto& self = *static_cast<CSpmiController*>(CTaskPool::InqTaskArg());
    const SEMA events[] = {self.m_respSema, self.m_faultSema, 0};
    for (;;) {
        const SEMA event = pellum::port::wait_any(events);
        // Taken after the wait and released at the end of each pass, so callers can reach the list
        // while the task sleeps.
        const CScopedLock lock(self.m_requestListMutex);
        if (event == self.m_respSema) self.ResponsesProcess();
        // The event stays the same within the loop, which runs until the queue has no more faults
        // to give.
        for (CSpmiFault fault; event == self.m_faultSema && self.FaultDequeue(fault) == 0;)
            self.FaultProcess(fault);
    }
}

/// All that are there: those of posted writes come without an interrupt.
void CSpmiController::ResponsesProcess() {
    // Expects the caller to hold the list mutex, since handling a response rearranges the pending
    // requests.
    for (CSpmiResponse response; ResponseWaiting();)
        if (ResponseDequeue(response) == 0) ResponseProcess(response);
}

int CSpmiController::ResponseProcess(CSpmiResponse& response) {
    const std::span list(m_requestList.data(), pending_);
    // The oldest pending request that fits wins, as the list is in the order of sending.
    const auto match =
        std::ranges::find_if(list, [&](const CSpmiRequest& it) { return response.Answers(it); });
    if (match == list.end()) {
        PELLUM_ERROR(debugLevel_, "%s:%s Unexpected response! cmdId 0x%02x", NameGet(), __func__,
                     response.Command());
        return 1;
    }
    // A copy, because closing the gap below overwrites the matched place.
    const CSpmiRequest request = *match;
    // Responses come in order, so older requests that nobody waits for won't get theirs any more.
    const auto kept = std::remove_if(list.begin(), match, [](const CSpmiRequest& older) {
        return older.Destination() == nullptr && !older.InterruptEnabled();
    });
    // With P for a posted write and R for a read, an answer to R4 in P1, R2, P3, R4, P5 drops P1
    // and P3, keeps R2 and moves P5 up behind it, which leaves two pending.
    pending_ = static_cast<std::size_t>(std::copy(match + 1, list.end(), kept) - list.begin());
    // Once no pending request asks for an interrupt, the response vector is turned off; remaining
    // responses are picked up with a later one.
    if (std::ranges::none_of(list.first(pending_), &CSpmiRequest::InterruptEnabled))
        IRQEnableVector(responseVector, false);
    PELLUM_MESSAGE(debugLevel_, "%s: Response match request! cmdId 0x%02x", NameGet(),
                   request.Command());
    // The data must be in place before the semaphore is signalled, or the waiting caller could
    // read its buffer too early. The destination needs room for all the response's data.
    if (request.Destination() != nullptr) std::ranges::copy(response.Data(), request.Destination());
    if (request.InterruptEnabled() && request.Semaphore() != 0)
        pellum::port::signal(request.Semaphore());
    return 0;
}

// Reports the fault and changes no state. Types above queued have no known layout here, so their
// raw word is printed.
void CSpmiController::FaultProcess(const CSpmiFault& fault) const {
    const char* const kind = fault.OfMaster() ? "master" : "slave";
    const std::uint32_t type = fault.TypeGet();
    if (type > CSpmiFault::queued) {
        PELLUM_ERROR(debugLevel_, "%s:%s Fault! Type %#01x err %#08x\n", NameGet(), __func__, type,
                     fault.word);
        return;
    }
    if (type == CSpmiFault::queued) {
        PELLUM_ERROR(
            debugLevel_,
            "%s:%s FAULT! Type %#01x cmdId %#02x %sId %#02x addr %#02x err %#02x qId %01x\n",
            NameGet(), __func__, type, fault.Command(), kind, fault.Id(), fault.Address(),
            fault.Error(), fault.QueueId());
        return;
    }
    char data[16] = "";
    // Stays an empty string when the fault carries no data, so one format serves both cases.
    if (fault.HasData()) std::snprintf(data, sizeof(data), " data %u", fault.Data());
    PELLUM_ERROR(debugLevel_,
                 "%s:%s FAULT! Type %#01x cmdId %#02x %sId %#02x addr %#02x err %#02x%s\n",
                 NameGet(), __func__, type, fault.Command(), kind, fault.Id(), fault.Address(),
                 fault.Error(), data);
    // Adds a note to the error already printed above; it doesn't replace it.
    if (fault.Command() == SPMI_MASTER_WRITE && fault.HasData() && fault.Address() == 0)
        PELLUM_MESSAGE(debugLevel_, "%s IGNORE FAULT, Master write response IRQ recieved %u",
                       NameGet(), fault.Data());
}
