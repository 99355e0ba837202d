// A request's way from the bus, and its answer's way back. Of the peer's program block only the
// context of an unload is ever read: all that a call needs comes from the slot.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/server/CNexoServer.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

using neural::link::Command;

/// The part of a program block's context that is in use.
struct ContextIds {
    static constexpr std::size_t offset = offsetof(sNexoProgramBlock, context);
    std::uint32_t programId, processId;
    bool operator==(const ContextIds&) const = default;
};
constexpr const char* short_block = "its program block is too short";

bool has_context(std::span<std::byte> block) {
    return block.size() >= ContextIds::offset + sizeof(ContextIds);
}
void write_context(std::span<std::byte> block, ContextIds ids) {
    std::memcpy(&block[ContextIds::offset], &ids, sizeof(ids));
}

const char* out_of_range_text(std::uint32_t slot) {
    switch (slot) {
    case NEXO_NET_KESTO_TRK_EXEMPLAR:
        return "kesto trk E procedureId is out of range %d";
    case NEXO_NET_KESTO_TRK_XCORR:
        return "kesto trk X procedureId is out of range %d";
    case NEXO_NET_KESTO_ATTR:
        return "kesto attr procedureId is out of range %d";
    default:
        return "procedureId is out of range %d";
    }
}

} // namespace

// --- on other tasks ------------------------------------------------------------------------------

int CNexoServer::SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* message, unsigned,
                                        void* subPacket, unsigned subPacketSize, void* server) {
    CNexoServer& it = *static_cast<CNexoServer*>(server);
    Trace(trace_received);
    if (!it.requests_.Put(*message, subPacket, subPacketSize))
        PELLUM_ERROR(it.debugLevel_, "%s: no memory for a request", it.NameGet());
    pellum::port::signal(it.news_);
    return 0;
}

/// After the watchdog's event the call is still with the engine.
void CNexoServer::myProcCb(std::uint32_t programId, std::uint32_t processId,
                           std::uint32_t procedureId, std::uint64_t uuid,
                           eEngineRequestCallBackEvent event, void* server, std::uintptr_t call) {
    CNexoServer& it = *static_cast<CNexoServer*>(server);
    NEURAL_TRACE(it.debugLevel_, "Events Received in Server: %d %d %d %llu 0x%x\n", programId,
                 processId, procedureId, static_cast<unsigned long long>(uuid), event);
    const bool done = event == eNexoRequestCallBackEvent_done;
    if (!done && event != eNexoRequestCallBackEvent_aborted) return;
    it.calls_[call].state = done ? Call::done : Call::aborted;
    pellum::port::signal(it.news_);
}

// --- requests ------------------------------------------------------------------------------------

int CNexoServer::SignalProcessor(SEMA) {
    for (;; requests_.DropOldest()) {
        AnswerEndedCalls();
        const Letter* const request = requests_.Oldest();
        if (request == nullptr || !ProcessSubPacket(*request)) return 0;
    }
}

/// False for a call that has to wait until another has ended.
bool CNexoServer::ProcessSubPacket(const Letter& request) {
    Packet packet;
    std::memcpy(static_cast<void*>(&packet), request.subPacket,
                std::min<std::size_t>(request.size, sizeof(packet)));
    if (packet.hdr.cmd == Command::call && begun_ - ended_ == callsInFlight) return false;

    if (const char* const reason = Serve(request, packet)) {
        PELLUM_ERROR(debugLevel_, "%s: request %d for slot %d goes back: %s", NameGet(),
                     packet.hdr.cmd, packet.builtinProgramId, reason);
        Return(request.message, request.subPacket, request.size);
    } else {
        ++served_[packet.hdr.cmd];
    }
    return true;
}

const char* CNexoServer::Serve(const Letter& request, Packet packet) {
    const sCDMediaBusManagerRecvBufMsg& message = request.message;
    const std::uint16_t cmd = packet.hdr.cmd;
    const std::uint32_t slot = packet.builtinProgramId;
    if (cmd >= Command::answered) {
        PELLUM_ERROR(debugLevel_, "ERROR: NexoSever cmd %d not expected", cmd);
        return "it is unknown";
    }
    const unsigned size = cmd == Command::call ? sizeof(Packet) : sizeof(sNexoIpcProgDescSubPacket);
    if (request.size < size ||
        std::max(request.size, packet.hdr.size) > neural::link::longest_sub_packet)
        return "its sub-packet has a wrong size";
    if (slot >= maxProgramServerSupported || !progProcInfo[slot].valid) return "the slot is empty";
    if (message.bufNbr != (cmd == Command::call ? 2 + neural::link::slots[slot].buffers : 1))
        return "it has a wrong number of buffers";
    if (message.bufSize[0] == 0) return "it has no program block";
    if (cmd == Command::call) return CallProcedure(message, packet);

    static constexpr decltype(&CNexoServer::LoadProgram) handlers[] = {
        &CNexoServer::GetProgramDescription, &CNexoServer::LoadProgram,
        &CNexoServer::UnloadProgram};
    const std::span block(static_cast<std::byte*>(message.bufAddr[0]), message.bufSize[0]);
    Trace(trace_describe + 2 * cmd, slot);
    if (const char* const reason = (this->*handlers[cmd])(slot, block)) return reason;
    Trace(trace_describe + 2 * cmd + 1, slot);
    packet.hdr.cmd += Command::answered;
    Return(message, &packet, size);
    return nullptr;
}

/// The peer chooses the block's place, so it may lie at any byte.
const char* CNexoServer::GetProgramDescription(std::uint32_t slot, std::span<std::byte> block) {
    using Description = sNexoProgramDescription;
    if (block.size() < sizeof(Description)) return short_block;
    const auto write = [&](std::size_t offset, const auto& value) {
        std::memcpy(&block[offset], &value, sizeof(value));
    };
    const neural::link::Slot& it = neural::link::slots[slot];
    std::memset(block.data(), 0, sizeof(Description));
    write(offsetof(Description, numIoBuffers), 1 + it.buffers);
    for (std::uint32_t n = 0; n <= it.buffers; ++n)
        write(offsetof(Description, iobufs) + n * sizeof(sCQelBufferDescriptor),
              IoBuffer(slot, it.last_procedure, n));
    write(offsetof(Description, version), it.version);
    return nullptr;
}

const char* CNexoServer::LoadProgram(std::uint32_t slot, std::span<std::byte> block) {
    if (!has_context(block)) return short_block;
    write_context(block, {progProcInfo[slot].progId, progProcInfo[slot].procId});
    return nullptr;
}

const char* CNexoServer::UnloadProgram(std::uint32_t slot, std::span<std::byte> block) {
    if (!has_context(block)) return short_block;
    ContextIds ids;
    std::memcpy(&ids, &block[ContextIds::offset], sizeof(ids));
    if (ids != ContextIds{progProcInfo[slot].progId, progProcInfo[slot].procId})
        return "its context is another program's";
    write_context(block, {neural::no_id, neural::no_id});
    return nullptr;
}

// --- calls ---------------------------------------------------------------------------------------

const char* CNexoServer::CallProcedure(const sCDMediaBusManagerRecvBufMsg& message,
                                       const Packet& packet) {
    const std::uint32_t slot = packet.builtinProgramId, procedure = packet.procedureId & 0xff;
    if (procedure > neural::link::slots[slot].last_procedure) {
        PELLUM_ERROR(debugLevel_, out_of_range_text(slot), procedure);
        return "there is no such procedure";
    }
    // Its priority stays 0, which overtakes all of the host's calls.
    command_.programId = progProcInfo[slot].progId;
    command_.processId = progProcInfo[slot].procId;
    command_.procedureId = procedure;
    command_.nbfOfbuffers = message.bufNbr - 1;
    for (std::uint32_t n = 0; n < command_.nbfOfbuffers; ++n) {
        sCQelBufferDescriptor& buffer = command_.buffers[n] = IoBuffer(slot, procedure, n);
        if (message.bufSize[n + 1] < buffer.size) return "a buffer is too short";
        buffer.buffer = pellum::board.address_of(message.bufAddr[n + 1]);
    }

    const std::size_t place = begun_ % callsInFlight;
    Call& call = calls_[place];
    call.param = neural::link::call_in(message, packet);
    std::ranges::copy(message.bufIndex, call.param.bufIndex);
    call.state = Call::running;
    NEURAL_TRACE(debugLevel_, "[ipc] callProc %llu",
                 static_cast<unsigned long long>(IspTimeCodeGet()));
    Trace(trace_call, slot);
    if (!CNexoProgramManagerFiske::instance->RunProc2(command_, {myProcCb, this, place}))
        return "the program manager refuses it";
    ++begun_;
    return nullptr;
}

void CNexoServer::AnswerEndedCalls() {
    for (; ended_ != begun_; ++ended_) {
        Call& call = calls_[ended_ % callsInFlight];
        if (call.state == Call::running) return;
        Packet& packet = call.param.progCallPacket;
        if (call.state == Call::done) {
            packet.hdr.cmd = Command::called;
            ++completed_;
            NEURAL_TRACE(debugLevel_, "NEXO processCallProc+ %zu", std::size_t{completed_});
        } else {
            PELLUM_ERROR(debugLevel_, "%s: a call of slot %d was aborted, and goes back", NameGet(),
                         packet.builtinProgramId);
        }
        Send(call.param, &packet, sizeof(packet));
    }
}

// --- the way back --------------------------------------------------------------------------------

/// With those of its buffers that the bus has found.
void CNexoServer::Return(const sCDMediaBusManagerRecvBufMsg& message, const void* subPacket,
                         unsigned size) {
    sNexoIpcProgramCallParam buffers;
    for (std::uint32_t i = 0; i < message.bufNbr; ++i) {
        if (message.bufSize[i] == 0) continue;
        buffers.bufAddr[buffers.bufNbr] = message.bufAddr[i];
        buffers.bufSize[buffers.bufNbr] = message.bufSize[i];
        buffers.bufIndex[buffers.bufNbr++] = message.bufIndex[i];
    }
    Send(buffers, subPacket, size);
}

/// A peer that is slow to read leaves the ring full for a while. The endpoint can't become idle
/// before the buffers have gone, so this goes on until they have.
void CNexoServer::Send(const sNexoIpcProgramCallParam& buffers, const void* subPacket,
                       unsigned size) {
    namespace link = neural::link;
    constexpr int pause_ms = 1;
    CDMediaBusManager& bus = *CDMediaBusManager::Instance();
    while (bus.SendBufMsg(link::endpoint, link::sap, subPacket, size, buffers.bufNbr,
                          buffers.bufAddr, buffers.bufSize, buffers.bufIndex) != 0) {
        eCDMediaBusManagerEndPointCBState state;
        bus.GetEndPointState(link::endpoint, state);
        if (state == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE) return;
        pellum::port::sleep(pause_ms);
    }
}
