/*
 * Serves the endpoints of the media bus from one task. A request from another task is packed into
 * a Request on the caller's stack; Ask sends its address as a command and waits, CmdProcessor on
 * the manager's task runs it through Execute, and the result comes back in rc. What a peer sends
 * is announced by a semaphore, which SignalProcessor matches to its endpoint on the same task, so
 * commands and signals don't overlap. A mutex lets one request through at a time, and instance
 * stands for the one manager that may exist.
 */
#include "pellum/mediabus/CDMediaBusManager.h"

#include "pellum/make.h"
#include "pellum/mediabus/check.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <cstring>

namespace port = pellum::port;
using namespace pellum::mediabus;

CDMediaBusManager* CDMediaBusManager::instance = nullptr;

// New commands go before total, the bound that CmdProcessor checks. One without a case of its own
// in Execute would be taken for a property read.
enum class CDMediaBusManager::Opcode : std::int32_t {
    propertyWrite,
    propertyRead,
    endpointSet,
    endpointUnset,
    sharedMemoryMalloc,
    sharedMemoryFree,
    sendBufMsg,
    regSAP,
    unRegSAP,
    endpointState,
    total
};

/// It stays with the caller, who waits for ever: a command carries only its address.
struct CDMediaBusManager::Request {
    unsigned endPointId;
    union {
        Property property;
        const Binding* binding;
        Block block;
        Parcel parcel;
        AccessPoint point;
        eCDMediaBusManagerEndPointCBState state;
    };
    // Stands for failure until Execute has answered.
    int rc = -1;
};

namespace {

constexpr std::size_t task_stack = 4096;
// What GetEndPointState hands out when no endpoint was asked.
constexpr auto unknown_state = static_cast<eCDMediaBusManagerEndPointCBState>(0xffff);

} // namespace

CDMediaBusManager::CDMediaBusManager(const char* name, CObject* parent, int priority,
                                     std::size_t cmdDepth, bool initRings, bool handleMarking,
                                     CIOPRingBuffer::TimeStamp timeCode)
    : CFilter(name, parent, priority, 1, 1, 1), bus_{*this, cmdDepth, initRings, handleMarking,
                                                     timeCode},
      mutex_(CResourcePool::Instance()->ObjectAcquire()) {
    PELLUM_CHECK(ASSERT, NULL == instance, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "mutex != (PELLUMMUTEX) 0", mutex_ != 0);
    SEMA serialPortSignal[maxEndpoint];
    for (unsigned i = 0; i < maxEndpoint; ++i) {
        // Each endpoint has a semaphore of its own, since SignalProcessor tells the endpoints
        // apart by nothing else.
        serialPortSignal[i] = CSemaphorePool::Instance()->ObjectAcquire();
        PELLUM_CHECK(ASSERT, serialPortSignal[i] != (SEMA)0);
        const bool signalAvail = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK(ASSERT, signalAvail == true);
        endPointCb_[i] =
            pellum::create<Endpoint>("pResourceIndex[i] != NULL", bus_, i, serialPortSignal[i]);
    }
    // The endpoints must exist by now: commands and signals use endPointCb_ without looking for
    // null.
    Spawn(task_stack, maxEndpoint, serialPortSignal, true);
    Setup();
    // Set last, so that nobody finds a half-built manager through it.
    instance = this;
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CDMediaBusManager::~CDMediaBusManager() {
    PELLUM_CHECK(ASSERT, NULL != instance, (void)0);
    // The manager has to stop before its endpoints are deleted, because its commands and signals
    // go to them.
    Stop();
    TearDown();
    for (Endpoint* const endpoint : endPointCb_)
        delete endpoint;
    CResourcePool::Instance()->ObjectReturn(mutex_);
    instance = nullptr;
}

// --- for other tasks -------------------------------------------------------------------------

int CDMediaBusManager::Ask(Opcode opcode, Request& request) {
    // Held until the answer is there, so a second caller waits here and no two requests are on
    // their way together.
    const CScopedLock guard(mutex_);
    Request* const address = &request;
    sCIOObjectCmd cmd = CmdBuild(static_cast<std::int32_t>(opcode), &address, sizeof(address));
    // -1 covers both a command that didn't get through and a request that failed; rc is read only
    // when the command was carried out.
    return Cmd(&cmd, PELLUM_FOR_EVER) == 0 ? request.rc : -1;
}

int CDMediaBusManager::IpcEndpointSet(unsigned endPointId, std::uintptr_t readRingBufferAddr,
                                      unsigned readRingBufferLen,
                                      std::uintptr_t writeRingBufferAddr,
                                      unsigned writeRingBufferLen,
                                      std::uintptr_t mappedWriteNotifierRegisterAddr,
                                      unsigned writeNotifierValue, unsigned readIrq,
                                      std::uintptr_t readAckRegisterAddr, unsigned readAckValue) {
    const Binding binding = {readRingBufferAddr,
                             readRingBufferLen,
                             writeRingBufferAddr,
                             writeRingBufferLen,
                             mappedWriteNotifierRegisterAddr,
                             writeNotifierValue,
                             readIrq,
                             readAckRegisterAddr,
                             readAckValue};
    // The request holds only a pointer to binding. Both live in this frame, which lasts until Ask
    // has its answer.
    Request request = {.endPointId = endPointId, .binding = &binding};
    return Ask(Opcode::endpointSet, request);
}

int CDMediaBusManager::IpcEndpointUnset(unsigned endPointId) {
    Request request = {.endPointId = endPointId, .binding = nullptr};
    return Ask(Opcode::endpointUnset, request);
}

int CDMediaBusManager::GetEndPointState(unsigned endPointId,
                                        eCDMediaBusManagerEndPointCBState& state) {
    Request request = {.endPointId = endPointId, .state = unknown_state};
    const int rc = Ask(Opcode::endpointState, request);
    // Written on failure too: an endPointId out of range is refused before the state is asked for,
    // so the caller gets unknown_state with -1.
    state = request.state;
    return rc;
}

int CDMediaBusManager::WaitUntilEndPointState(unsigned endPointId,
                                              eCDMediaBusManagerEndPointCBState state) {
    // Asks again with a new command each time and has no time limit: 0 comes with the wanted
    // state, -1 only when a query fails. The mutex is free during the sleep, so other tasks'
    // requests, such as frees, get through.
    for (eCDMediaBusManagerEndPointCBState now; GetEndPointState(endPointId, now) == 0;) {
        if (now == state) return 0;
        port::sleep(1); // whoever holds the last buffer may be less urgent
    }
    return -1;
}

int CDMediaBusManager::IpcSharedMemoryMalloc(unsigned endPointId, std::size_t size,
                                             unsigned& sharedMemIndex, unsigned& handle,
                                             void*& ptr) {
    Request request = {.endPointId = endPointId, .block = {size, 0, 0, nullptr}};
    const int rc = Ask(Opcode::sharedMemoryMalloc, request);
    // These are set even after a failure. When Execute refuses because of unbinding_, the block is
    // untouched and the caller gets index 0, handle 0 and a null pointer.
    sharedMemIndex = request.block.index;
    handle = request.block.handle;
    ptr = request.block.address;
    return rc;
}

int CDMediaBusManager::IpcSharedMemoryFree(unsigned endPointId, void* sharedMemPtr,
                                           unsigned sharedMemIndex) {
    Request request = {.endPointId = endPointId, .block = {0, sharedMemIndex, 0, sharedMemPtr}};
    return Ask(Opcode::sharedMemoryFree, request);
}

int CDMediaBusManager::SendBufMsg(unsigned endPointId, unsigned sapId, const void* pSubPacket,
                                  unsigned subPacketSize, unsigned bufNbr,
                                  const MediaBusAddress* pBufAddr, const MediaBusSize* pBufSize,
                                  const unsigned* pBufIndex) {
    // These checks run on the caller's task, before anything is queued. A size of 0 allows a null
    // pSubPacket, and a bufNbr of 0 allows null arrays; otherwise each of the first bufNbr
    // addresses and sizes must be non-zero.
    MEDIABUS_CHECK(ASSERT, "pSubPacket != NULL", subPacketSize == 0 || pSubPacket != nullptr,
                   return -1);
    MEDIABUS_CHECK(ASSERT, "bufNbr <= maxNexoIpcBufMsg", bufNbr <= maxNexoIpcBufMsg, return -1);
    MEDIABUS_CHECK(ASSERT, "pBufAddr && pBufSize && pBufIndex",
                   bufNbr == 0 || (pBufAddr && pBufSize && pBufIndex), return -1);
    for (unsigned i = 0; i < bufNbr; ++i)
        MEDIABUS_CHECK(ASSERT, "pBufAddr[i] && pBufSize[i]", pBufAddr[i] && pBufSize[i], return -1);
    const std::span subPacket(static_cast<const std::byte*>(pSubPacket), subPacketSize);
    // The parcel refers to the caller's packet and arrays without copying them, so they must stay
    // unchanged until Ask returns.
    Request request = {.endPointId = endPointId,
                       .parcel = {sapId, bufNbr, subPacket, pBufAddr, pBufSize, pBufIndex}};
    return Ask(Opcode::sendBufMsg, request);
}

int CDMediaBusManager::RegSAP(unsigned endPointId, unsigned sapId, MediaBusSapCallback callback,
                              void* context) {
    Request request = {.endPointId = endPointId, .point = {sapId, true, callback, context}};
    return Ask(Opcode::regSAP, request);
}

int CDMediaBusManager::UnRegSAP(unsigned endPointId, unsigned sapId) {
    Request request = {.endPointId = endPointId, .point = {.sapId = sapId}};
    return Ask(Opcode::unRegSAP, request);
}

int CDMediaBusManager::PropertyWrite(std::uint32_t id, std::uint32_t value) {
    // The property handler gets no endpoint; 0 is there only to pass the range check in Execute.
    Request request = {.endPointId = 0, .property = {id, value}};
    return Ask(Opcode::propertyWrite, request);
}

int CDMediaBusManager::PropertyRead(std::uint32_t id) {
    Request request = {.endPointId = 0, .property = {id, 0}};
    return Ask(Opcode::propertyRead, request);
}

// --- on the manager's task -------------------------------------------------------------------

int CDMediaBusManager::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                    void* arguments) {
    if (opcode >= static_cast<std::size_t>(Opcode::total)) {
        CLogger::Print("CDM: Got an unknown Command %zu\n", opcode);
        return -1;
    }
    Request* pCmd = nullptr;
    // With any other size the pointer stays null and the check below refuses the command, so
    // arguments of the wrong length are not read as an address.
    if (size == sizeof(pCmd)) std::memcpy(&pCmd, arguments, sizeof(pCmd));
    MEDIABUS_CHECK(ASSERT, "pCmd", pCmd != nullptr, return -1);
    // There are two answers: the return value says that the command was carried out, rc how the
    // request ended. Ask needs both.
    pCmd->rc = Execute(static_cast<Opcode>(opcode), *pCmd);
    return 0;
}

inline int CDMediaBusManager::Execute(Opcode opcode, Request& request) {
    // Comes before the range check, so the log also shows a number that is refused just after.
    if (debugLevel_ >= 50) Announce(opcode, request);
    MEDIABUS_CHECK(ASSERT, "pCmd->endPointId < maxEndpoint", request.endPointId < maxEndpoint,
                   return -1);
    Endpoint& endpoint = *endPointCb_[request.endPointId];
    switch (opcode) {
    case Opcode::endpointSet:
        return endpoint.CmdIpcEndpointSet(*request.binding);
    case Opcode::endpointUnset:
        return endpoint.CmdIpcEndpointUnset();
    case Opcode::sharedMemoryMalloc:
        // While unbinding_ is set no new block is handed out, yet frees still go through.
        return unbinding_ ? -1 : endpoint.CmdIpcSharedMemoryMalloc(request.block);
    case Opcode::sharedMemoryFree:
        return endpoint.CmdIpcSharedMemoryFree(request.block);
    case Opcode::sendBufMsg:
        return endpoint.CmdSendBufMsg(request.parcel);
    case Opcode::regSAP:
        return endpoint.CmdRegSAP(request.point);
    case Opcode::unRegSAP:
        return endpoint.CmdUnRegSAP(request.point.sapId);
    case Opcode::endpointState:
        request.state = endpoint.State();
        return 0;
    default:
        return CmdPropertyAccess(opcode == Opcode::propertyWrite, request.property);
    }
}

void CDMediaBusManager::Announce(Opcode opcode, const Request& request) const {
    // Puts the name and endPointId first, so a format has to begin with %s and an integer
    // conversion, followed by those for its own arguments.
    const auto say = [&](const char* format, auto... more) {
        PELLUM_MESSAGE(debugLevel_, format, NameGet(), request.endPointId, more...);
    };
    switch (opcode) {
    case Opcode::endpointSet:
        return say("%s : Configure pCmd endPointId = %d\n");
    case Opcode::endpointUnset:
        return say("%s : Unset pCmd endPointId = %d\n");
    case Opcode::sharedMemoryMalloc:
        return say("%s : Malloc Shared Memory endPointId = %d\n");
    case Opcode::sharedMemoryFree:
        return say("%s : Free Shared Memory endPointId = %d at %p\n", request.block.address);
    case Opcode::sendBufMsg:
        return say("%s : Send Buf endPointId %d sapId 0x%x %d\n", request.parcel.sapId,
                   request.parcel.bufNbr);
    case Opcode::regSAP:
        return say("%s : SAP Register endPointId = %d sapId = 0x%x\n", request.point.sapId);
    case Opcode::unRegSAP:
        return say("%s : SAP UnRegister endPointId = %d sapId = 0x%x\n", request.point.sapId);
    case Opcode::endpointState:
        return say("%s : Get EndPoint Status %d\n");
    default:
        return;
    }
}

int CDMediaBusManager::CmdPropertyAccess(bool write, const Property& property) {
    CLogger::Print("CDMediaBusManager Property Operation(%s): id %d \n", write ? "W" : "R",
                   property.id);
    if (!write || property.id != pingProperty || property.value == 0) return 0;
    int rc = 0;
    bool pinged = false;
    for (Endpoint* const endpoint : endPointCb_) {
        if (!endpoint->Running()) continue;
        // A running endpoint without a ticket ends the round at once: those before it have had
        // their ping, those behind it get none. A Ping that fails only sets the result, so if the
        // first of two running endpoints fails, the second is still pinged and the answer is -1.
        if (!endpoint->HasTicket()) return -1;
        pinged = true;
        if (endpoint->Ping() != 0) rc = -1;
    }
    // Tells a round in which pings were tried, even failed ones, from one where no endpoint was
    // running.
    if (pinged) return rc;
    PELLUM_ERROR(debugLevel_, "No Endpoint is running to send the Ping Message\n");
    return -1;
}

int CDMediaBusManager::SignalProcessor(SEMA semaphore) {
    PELLUM_MESSAGE(debugLevel_, "Received Signal %p\n", reinterpret_cast<void*>(semaphore));
    for (Endpoint* const endpoint : endPointCb_) {
        if (endpoint->NewMessage() != semaphore) continue;
        // A signal for an endpoint that isn't running is dropped. The semaphore belongs to one
        // endpoint, so the search ends here either way.
        if (endpoint->Running()) endpoint->ProcessEndpointCmd();
        break;
    }
    return 0;
}

/// A stopped object forgets its signals, and the peer won't ring again for the same messages.
void CDMediaBusManager::Started() {
    CFilter::Started();
    for (Endpoint* const endpoint : endPointCb_)
        if (endpoint->Running()) port::signal(endpoint->NewMessage());
}

// Takes no mutex, so the counts can move on between two lines while the task works.
int CDMediaBusManager::Info() const {
    const PellumPrinter print = Outputter();
    const int result = CFilter::Info();
    print("  total command acked = %d\n", static_cast<int>(bus_.acked));
    print("  total command processed = %d\n", static_cast<int>(bus_.processed));
    print("  total command failed = %d\n", static_cast<int>(bus_.failed));
    for (const Endpoint* const endpoint : endPointCb_)
        endpoint->Info(print);
    return result;
}
