// The server's answers, and the time that they have.

#include "camera/filters/nexo/commands.h"

/// On the media bus's task.
int CNexoClient::SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* pMsg, unsigned,
                                        void* subPacket, unsigned subPacketSize, void* pContext) {
    PELLUM_CHECK(ASSERT, pContext);
    CNexoClient& it = *static_cast<CNexoClient*>(pContext);
    Trace(trace_received);
    // The bus's task only stores the answer and signals. The rest happens in SignalProcessor on
    // the client's task, where the requests are handled too, so the two don't change the tables at
    // once.
    ++it.posted_;
    if (it.debugLevel_ >= 40)
        CLogger::Print(
            "sapId 0x%x with nbrOfBuf %d subPacketSize %d send %zu post+ %zu receive %zu",
            pMsg->sapId, pMsg->bufNbr, subPacketSize, it.requested_[neural::link::call], it.posted_,
            it.received_[neural::link::call]);
    PELLUM_CHECK_TEXT(ASSERT, "cmdBuf->Size() >= sizeof(*pMsg) + subPacketSize",
                      subPacketSize <= neural::link::longest_sub_packet);
    const bool has_room = it.answers_.Put(*pMsg, subPacket, subPacketSize);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != cmdBuf", has_room);
    // Signalled after Put, so that the client's task finds the letter when it wakes.
    pellum::port::signal(it.answerSema_);
    return 0;
}

/// After a time-out the callers go on waiting, and a late answer is as good as any.
int CNexoClient::SignalProcessor(SEMA semaphore) {
    if (semaphore == cmdTimeoutSema) {
        CLogger::Print("\033[34mNEXO IPC command 200ms timeout\033[39m\n");
        CountDown();
    }
    // Each signal empties the inbox, the timer's too, so a later one may find nothing to do. A
    // letter is dropped only after its processing, because `answer` points into the inbox until
    // then.
    for (const Letter* answer; (answer = answers_.Oldest()) != nullptr; answers_.DropOldest())
        ProcessSubPacket(*answer);
    return 0;
}

// A time-out takes one request off, and its late answer takes off another, hence the test for 0:
// with two requests out, a time-out leaves 1, the first late answer 0, and the second changes
// nothing. `unanswered_` is left alone by time-outs and goes on counting the late ones.
void CNexoClient::CountDown() {
    if (outstanding_ != 0 && --outstanding_ == 0) pellum::port::stop_timer(cmdTimeoutTimer);
}

// The first entry that matches decides: if it has no callback the result is null, even if a later
// entry for the same user has one.
const CNexoClient::SapInfo* CNexoClient::FindSap(std::uint32_t userId, std::uint32_t sapId) const {
    for (const SapInfo& it : sapInfo_)
        if (it.inUse && it.userId == userId && it.sapId == sapId)
            return it.callback != nullptr ? &it : nullptr;
    return nullptr;
}

void CNexoClient::ProcessSubPacket(const Letter& answer) {
    namespace link = neural::link;
    // Answers about programs are read through the call's type too, so the header and
    // builtinProgramId must lie at the same place in both sub-packets.
    sNexoIpcProgCallSubPacket packet;
    std::memcpy(static_cast<void*>(&packet), answer.subPacket,
                std::min<std::size_t>(answer.size, sizeof(packet)));
    const std::uint16_t cmd = packet.hdr.cmd;
    PELLUM_CHECK_TEXT(ASSERT, "maxCmdBufSize >= sizeof(*pMsg) + pCmdHdr->size",
                      packet.hdr.size <= link::longest_sub_packet);
    PELLUM_MESSAGE(debugLevel_, "NexoClient BufferProcessor cmd %d", cmd);

    // An answer without a user still counts, and wakes those who wait for its program.
    const SapInfo* const user = FindSap(packet.hdr.userId, answer.message.sapId);
    if (user == nullptr) CLogger::Print("ERROR: Could find NEXO user SAP service\n");
    if (user != nullptr && (cmd < link::described || cmd > link::called))
        CLogger::Print("ERROR: NexoClient cmd %d not expected", cmd);
    // A command beyond the last known one answers no request, so it leaves the counters and the
    // timer alone.
    if (cmd > link::called) {
        PELLUM_CHECK_TEXT(ASSERT, "0", user == nullptr);
        return;
    }
    CountDown();
    if (cmd == link::call || cmd == link::called) {
        // Done before the user is looked at: a buffer returned during its call has to be freed
        // even if the user has gone.
        TakeBuffersBack(answer.message);
        // A request's own command coming back means that it wasn't run. The callback can tell this
        // from `called` by the replaced command.
        if (cmd == link::call) packet.hdr.cmd = unserved;
        if (user != nullptr) TakeCallAnswer(*user, link::call_in(answer.message, packet));
    } else if (cmd < link::described) {
        TakeBack(answer.message.sapId, packet);
    } else {
        TakeProgramAnswer(answer.message.sapId, packet);
    }
    // Lowered last, so a call still counts as unanswered while its callback runs.
    if (unanswered_ != 0) --unanswered_;
}

/// The server hasn't served the request: it may have had no memory for the network.
void CNexoClient::TakeBack(std::uint32_t sapId, const sNexoIpcProgCallSubPacket& packet) {
    ProgramItem* const pProgramItem = FindProgram(sapId, packet.builtinProgramId);
    if (pProgramItem == nullptr) return;
    // The packet may be a describe or a load, so both flags go. The next caller then sends a new
    // request instead of waiting for this one.
    pProgramItem->validPending = pProgramItem->loadPending = false;
    WakeAll(*pProgramItem, true);
}

/// Those whose users haven't waited are free now.
void CNexoClient::TakeBuffersBack(const sCDMediaBusManagerRecvBufMsg& call) {
    // A buffer that a call names twice counts once here, just as when CmdCallProcedure raised the
    // count, so the two stay in balance.
    for (SharedMem& it : sharedMem_)
        if (it.calls != 0 && IsIn(call, it) && --it.calls == 0 && it.isReturned) Free(it);
}

void CNexoClient::TakeProgramAnswer(std::uint32_t sapId, const sNexoIpcProgCallSubPacket& packet) {
    const std::uint16_t cmd = packet.hdr.cmd;
    PELLUM_MESSAGE(debugLevel_, "NexoClient ProgramInfo cmd %d", cmd);
    PELLUM_CHECK_TEXT(ASSERT, "pProgDescSubPacket->hdr.size == sizeof(sNexoIpcProgDescSubPacket)",
                      packet.hdr.size == sizeof(sNexoIpcProgDescSubPacket));
    ProgramItem* const pProgramItem = FindProgram(sapId, packet.builtinProgramId);
    PELLUM_CHECK(ASSERT, pProgramItem);
    pProgramItem->valid = true;
    // Any answer other than `loaded` leaves the program unloaded, but with its description.
    pProgramItem->loaded = cmd == neural::link::loaded;
    pProgramItem->validPending = pProgramItem->loadPending = false;
    // Subtracting `answered` turns an answer's command into an index of received_, which has just
    // that many places.
    ++received_[cmd - neural::link::answered];
    WakeAll(*pProgramItem, false);
}

void CNexoClient::TakeCallAnswer(const SapInfo& user, sNexoIpcProgramCallParam record) {
    // The packet is copied before the callback gets its writable record, so both trace points show
    // the same values.
    const auto trace = [packet = record.progCallPacket,
                        buffers = record.bufNbr](std::uint32_t point) {
        Trace(point, buffers, packet.builtinProgramId, packet.frameNbr, packet.frmCtxId);
    };
    trace(trace_callback);
    user.callback(&record, sizeof(record), user.context);
    trace(trace_callback + 1);
    ++received_[neural::link::call];
    if (debugLevel_ >= 40)
        CLogger::Print("[NexoIpc] total requestCallProc %zu receiveCallProc+ %zu",
                       requested_[neural::link::call], received_[neural::link::call]);
}

/// A request is its caller's again as soon as it is signalled.
void CNexoClient::WakeAll(ProgramItem& item, bool failed) {
    while (Request* const request = item.waiting) {
        // `next` is read and `failed` is written before the signal, since the request may be gone
        // right after it. Await puts new requests in front, so the latest is woken first.
        item.waiting = request->next;
        request->failed = failed;
        pellum::port::signal(request->sema);
    }
}
