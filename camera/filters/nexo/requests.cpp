// What the client's task does for its callers.

#include "camera/common/SysUtil.h"
#include "camera/filters/nexo/commands.h"
#include "pellum/check.h"
#include "pellum/mediabus/CDMediaBusManager.h"

// --- properties, buffers and users ---------------------------------------------------------------

void CNexoClient::CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value) {
    CLogger::Print("CNexoClient Property Operation(%s): id %d \n", "W", id);
    if (id != bypassProperty) return;
    // Any value but 0 is kept as 1, so a written 4 is read back as 1.
    bypassFlagBits = value != 0;
    CLogger::Print("\t [NexoClient] bypassFlagBits = 0x%x\n", bypassFlagBits);
}

void CNexoClient::CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value) {
    CLogger::Print("CNexoClient Property Operation(%s): id %d \n", "R", id);
    // For another id the answer keeps what it held before.
    if (id != bypassProperty) return;
    value = bypassFlagBits;
    CLogger::Print("\t [NexoClient] bypassFlagBits = 0x%x\n", bypassFlagBits);
}

/// Without an address: the host has no memory.
void CNexoClient::CmdGetIpcSharedBuffer(const Head&, SharedMem& it) {
    PELLUM_MESSAGE(debugLevel_, "%s : GetBuffer size = 0x%zx\n", NameGet(), std::size_t{it.size});
    // The bus has as many blocks as this table, and the programs have some of them.
    if (std::ranges::count(sharedMem_, nullptr, &SharedMem::address) <= maxNexoProgramItem)
        return CAMERA_REFUSE("%s: all shared buffers are lent", NameGet());
    const std::uint64_t start = IspCounterMicrosecondsGet();
    const int rc = pDMBus->IpcSharedMemoryMalloc(neural::link::endpoint, it.size, it.index,
                                                 it.handle, it.address);
    if (rc != 0) {
        // The address alone tells of the failure, so it is cleared whatever the bus has left in
        // it.
        it.address = nullptr;
        return;
    }
    // The refusal above came while more than maxNexoProgramItem entries had to be free, so there
    // is one here, and the table never holds more than maxNexoSharedMem - maxNexoProgramItem.
    SharedMem* const entry = std::ranges::find(sharedMem_, nullptr, &SharedMem::address);
    PELLUM_CHECK_TEXT(ASSERT, "i < maxNexoSharedMem", entry != std::end(sharedMem_));
    *entry = it;
    if (debugLevel_ >= 40)
        CLogger::Print("IPC Alloc %zu use %.3fms", std::size_t{it.size},
                       static_cast<double>(IspCounterMicrosecondsGet() - start) / 1000);
}

void CNexoClient::CmdReturnIpcSharedBuffer(const Head&, void* address, std::uint32_t index,
                                           int& rc) {
    PELLUM_MESSAGE(debugLevel_, "%s : ReturnBuffer %p index %d\n", NameGet(), address, index);
    SharedMem* const entry = std::ranges::find_if(sharedMem_, [&](const SharedMem& it) {
        return it.address != nullptr && it.address == address && it.index == index;
    });
    // Address and index must both match an entry; otherwise `rc` stays as the caller has set it.
    if (entry == std::end(sharedMem_)) return;
    entry->isReturned = true;
    // While calls have the buffer, 0 only means that the return is noted; TakeBuffersBack frees it
    // with the last answer.
    rc = entry->calls == 0 ? Free(*entry) : 0;
}

int CNexoClient::Free(SharedMem& buffer) {
    const int rc =
        pDMBus->IpcSharedMemoryFree(neural::link::endpoint, buffer.address, buffer.index);
    // Clearing the address is what frees the entry. If the bus refuses, the entry stays taken and
    // the buffer can be returned again.
    if (rc == 0) buffer = {};
    return rc;
}

void CNexoClient::CmdRegIpcSap(const Head&, const SapInfo& info) {
    PELLUM_MESSAGE(debugLevel_, "%s : NexoIpcSap Register userId = 0x%x sapId = 0x%x\n", NameGet(),
                   info.userId, info.sapId);
    // A user whose network hasn't answered tries again, and shall not take the others' places.
    if (std::ranges::find(sapInfo_, info) != std::end(sapInfo_)) return;
    // The comparison above covers all fields, so the same user with another context gets a second
    // entry, and FindSap takes whichever stands first. `info` must come with inUse set, or its
    // entry would still count as free.
    SapInfo* const entry = std::ranges::find(sapInfo_, false, &SapInfo::inUse);
    if (entry == std::end(sapInfo_)) return CAMERA_REFUSE("Couldn't find spare SapInfo !!!\n");
    *entry = info;
}

void CNexoClient::CmdUnRegIpcSap(const Head&, void* context) {
    // Goes through the whole table, because one context may have registered several users.
    for (SapInfo& it : sapInfo_)
        if (it.context == context) it = {};
}

// --- programs ------------------------------------------------------------------------------------

CNexoClient::ProgramItem* CNexoClient::FindProgram(std::uint32_t sapId,
                                                   std::uint32_t builtinProgramId) {
    // There is one service, and the program's number is its place in the table. Numbers in the
    // server's answers pass through here as well, so null has to be expected.
    const bool exists = sapId == neural::link::sap && builtinProgramId < maxNexoProgramItem;
    return exists ? &nexoProgramTbl[builtinProgramId] : nullptr;
}

CNexoClient::ProgramItem& CNexoClient::ProgramOf(const Request& it, const char* what) {
    PELLUM_MESSAGE(debugLevel_, "%s : %s userId = 0x%x sapId = 0x%x builtinProgramId = %d\n",
                   NameGet(), what, it.userId, it.sapId, it.builtinProgramId);
    ProgramItem* const pItem = FindProgram(it.sapId, it.builtinProgramId);
    if (pItem == nullptr)
        CLogger::Print("Couldn't find builtinProgramId %d !!!\n", it.builtinProgramId);
    // An unknown program or one without its block is the caller's error and is caught here, so the
    // handlers can use the item and its block without a test.
    PELLUM_CHECK(ASSERT, pItem);
    PELLUM_CHECK_TEXT(ASSERT, "pItem->memPtr", pItem->block.address != nullptr);
    return *pItem;
}

/// The answer to this request, or to another's that is still pending.
void CNexoClient::Await(neural::link::Command cmd, bool& pending, Request& request,
                        ProgramItem& item) {
    // Set first, so that a request that can't be sent ends as a failure and isn't put on the list.
    request.rc = -1;
    // While a request is pending nothing more is sent: two callers who want the same description
    // cause one message, and its answer wakes both.
    pending = pending || SendProgramRequest(cmd, request, item);
    if (!pending) return;
    // Must not be 0, which means that the record is filled in. Program 3 gives 0x30001, and the 1
    // keeps program 0 from giving 0.
    request.rc = static_cast<int>(request.builtinProgramId << 16 | 1);
    request.next = std::exchange(item.waiting, &request);
}

void CNexoClient::CmdGetProgramDescription(const Head&, Request* request) {
    ProgramItem* const pItem = &ProgramOf(*request, "GetProgDesc");
    // The first request only sends and waits. Once woken, the caller asks again, finds the program
    // valid and gets its copy below; later requests need no message at all.
    if (!pItem->valid) return Await(neural::link::describe, pItem->validPending, *request, *pItem);
    // TakeProgramAnswer sets `valid` and clears `validPending` together, so both can't be set
    // here.
    PELLUM_CHECK(ASSERT, !pItem->validPending);
    *static_cast<sNexoProgramDescription*>(request->record) =
        static_cast<const sNexoProgramBlock*>(pItem->block.address)->description;
    request->rc = 0;
}

// The host may have bound the link anew since the caller's last request. Nothing is loaded then.

void CNexoClient::CmdLoadProgram(const Head&, Request* request) {
    ProgramItem* const pItem = &ProgramOf(*request, "LoadProg");
    // The refusal below returns without touching `rc`, so it has to say failure already.
    request->rc = -1;
    if (!pItem->valid) return CAMERA_REFUSE("%s: a program without its description", NameGet());
    if (!pItem->loaded) return Await(neural::link::load, pItem->loadPending, *request, *pItem);
    *static_cast<sNexoProgramContext*>(request->record) =
        static_cast<const sNexoProgramBlock*>(pItem->block.address)->context;
    request->rc = 0;
}

/// One that has been woken meanwhile isn't there any more, and asks again.
void CNexoClient::CmdWithdraw(const Head&, Request* request) {
    // `it` points to the link that leads to a request, so the first of the list is taken out in
    // the same way as a later one. The number is used unchecked: a request can only wait after
    // ProgramOf has accepted it.
    for (Request** it = &nexoProgramTbl[request->builtinProgramId].waiting; *it != nullptr;
         it = &(*it)->next) {
        if (*it != request) continue;
        *it = request->next;
        // Tells the caller that the request is off the list and that no answer will touch it. For
        // one already woken, `failed` keeps what WakeAll wrote.
        request->failed = true;
        return;
    }
}

void CNexoClient::CmdUnloadProgram(const Head&, Request* request) {
    ProgramItem* const pItem = &ProgramOf(*request, "UnloadProg");
    PELLUM_CHECK(ASSERT, pItem->valid);
    PELLUM_CHECK(ASSERT, pItem->loaded);
    if (!SendProgramRequest(neural::link::unload, *request, *pItem)) return CmdRefuse();
    // Cleared at once and not with the answer, so that no call is sent behind the unload.
    pItem->loaded = false;
}

/// Their number and sizes are what the server has said of its network, which may be wrong.
bool CNexoClient::HasAllBuffers(const sNexoIpcProgramCallParam& call) const {
    for (std::uint32_t i = 1; i < call.bufNbr; ++i) { // the first is the program's block
        const SharedMem* const it = std::ranges::find_if(sharedMem_, [&](const SharedMem& lent) {
            return lent.address != nullptr && lent.index == call.bufIndex[i];
        });
        if (it == std::end(sharedMem_)) return false;
        // An address below the block's start wraps to a huge offset, which the first test below
        // refuses. After that test the subtraction can't wrap: in a block of 0x1000 bytes, offset
        // 0xC00 leaves 0x400, so a size of 0x400 passes and 0x401 doesn't. Adding offset and size
        // instead could overflow.
        const std::uint64_t offset = reinterpret_cast<std::uintptr_t>(call.bufAddr[i]) -
                                     reinterpret_cast<std::uintptr_t>(it->address);
        if (offset > it->size || call.bufSize[i] == 0 || call.bufSize[i] > it->size - offset)
            return false;
    }
    return true;
}

void CNexoClient::CmdCallProcedure(const Head&, Request* request) {
    const ProgramItem* const pItem = &ProgramOf(*request, "CallProc");
    if (!pItem->loaded) return CAMERA_REFUSE("%s: a program that isn't loaded", NameGet());
    auto& call = *static_cast<sNexoIpcProgramCallParam*>(request->record);
    // Place 0 and the header are written here, whatever the caller had in them. The user's number
    // matters for the answer: ProcessSubPacket finds the callback by it.
    call.bufAddr[0] = pItem->block.address;
    call.bufSize[0] = pItem->block.size;
    call.bufIndex[0] = pItem->block.index;
    call.progCallPacket.hdr.cmd = neural::link::call;
    call.progCallPacket.hdr.userId = request->userId;

    if (bypassFlagBits == 0) {
        if (!HasAllBuffers(call))
            return CAMERA_REFUSE("%s: a call without all its buffers", NameGet());
        if (!Send(request->sapId, &call.progCallPacket, sizeof(call.progCallPacket), call))
            return CmdRefuse();
        // Raised only after a successful send, since a failed one brings no answer to lower the
        // counts again. The answer can't get in between, because this same task processes it. IsIn
        // adds 0 or 1 for each buffer.
        for (SharedMem& it : sharedMem_)
            it.calls += IsIn(call, it);
    } else if (const SapInfo* const user = FindSap(request->userId, request->sapId)) {
        // The callback runs within the request and gets the caller's own record, with the command
        // still `call`. Nothing is sent, so no buffer is counted and no timer started.
        user->callback(&call, sizeof(call), user->context);
    }
    // Bypassed calls count here but not in received_, so the two totals drift apart while the
    // bypass is on.
    ++requested_[neural::link::call];
    if (debugLevel_ >= 40)
        CLogger::Print("[NexoIpc] total requestCallProc+ %zu receiveCallProc %zu",
                       requested_[neural::link::call], received_[neural::link::call]);
}

bool CNexoClient::SendProgramRequest(neural::link::Command cmd, const Request& request,
                                     const ProgramItem& item) {
    // TakeProgramAnswer compares the answer's size with this same type. The only buffer is the
    // program's block, where the description and context are read later.
    const sNexoIpcProgDescSubPacket packet{
        .hdr = {.cmd = cmd, .userId = request.userId, .size = sizeof(packet)},
        .builtinProgramId = request.builtinProgramId};
    const bool is_sent = Send(request.sapId, &packet, sizeof(packet),
                              {.bufNbr = 1,
                               .bufAddr = {item.block.address},
                               .bufSize = {item.block.size},
                               .bufIndex = {item.block.index}});
    if (is_sent) ++requested_[cmd];
    return is_sent;
}

/// False when the server has stopped reading, as after a crash.
bool CNexoClient::Send(std::uint32_t sapId, const void* subPacket, unsigned size,
                       const sNexoIpcProgramCallParam& buffers) {
    // Each send starts the time afresh for all: with requests at 0 and 150 ms, the time-out comes
    // at 350 ms.
    pellum::port::stop_timer(cmdTimeoutTimer);
    pellum::port::start_timer(cmdTimeoutTimer, timeoutMs, 0, cmdTimeoutSema);
    ++outstanding_;
    ++unanswered_;
    if (pDMBus->SendBufMsg(neural::link::endpoint, sapId, subPacket, size, buffers.bufNbr,
                           buffers.bufAddr, buffers.bufSize, buffers.bufIndex) == 0)
        return true;
    // No answer will come, so both counters are put back. The timer stops only if no other
    // request's time is running.
    CountDown();
    --unanswered_;
    return false;
}
