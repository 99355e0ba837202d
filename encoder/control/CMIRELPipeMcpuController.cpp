/*
 * Creates, starts and removes the objects for the pipe's units, by codec. unitsOf says which units
 * a codec uses, and the other methods walk that list or test against it. McpuInit has to run for a
 * codec before its units are started or written to, since those calls expect each listed object to
 * exist. Init and Start work directly on the caller's task; CmdProcessor offers the same steps as
 * commands.
 */
#include "encoder/control/CMIRELPipeMcpuController.h"

#include "encoder/print.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace {

using McpuId = encoder_reg::mcpu::Id;

std::span<const McpuId> unitsOf(bool avc) {
    using enum encoder_reg::mcpu::Id;
    // The arrays are static because the span returned only points to them.
    static constexpr McpuId h264[] = {mbInput,   intraEst,    motionEst, modeDecision,
                                      reconLuma, reconChroma, cavlc};
    static constexpr McpuId h265[] = {mbInput, motionEst, md5, rcr5, bef5, seb5};
    return avc ? std::span<const McpuId>(h264) : h265;
}

} // namespace

CMIRELPipeMcpuController::CMIRELPipeMcpuController(const char* name, CObject* parent, int priority)
    : CMIRELFilterBase(name, parent, priority, 1, 1) {
    encoderDebug("+ CMIRELPipeMcpuControllerBase::CMIRELPipeMcpuControllerBase\n");
    Spawn(4096, 0, nullptr, false);
    encoderDebug("- CMIRELPipeMcpuControllerBase::CMIRELPipeMcpuControllerBase\n");
}

void CMIRELPipeMcpuController::Init(bool avc) {
    encoderDebug("+ CMIRELPipeMcpuController::Init: thread id:%d\n", encoderTaskId());
    McpuInit(avc);
    encoderDebug("- CMIRELPipeMcpuController::Init\n");
}

void CMIRELPipeMcpuController::McpuInit(bool avc) {
    encoderDebug("+ CMIRELPipeMcpuController::McpuInit start: thread id:%d\n", encoderTaskId());
    for (const McpuId id : unitsOf(avc)) {
        // mbInput and motionEst are in both lists. If AVC has been set up before, HEVC keeps these
        // two objects and adds only its other four.
        if (units[id]) continue;
        units[id] = new CMirelPipeMcpu(this, id);
        units[id]->Init();
    }
    encoderDebug("- CMIRELPipeMcpuController::McpuInit done\n");
}

void CMIRELPipeMcpuController::Start(bool avc, bool sel, bool force) {
    encoderDebug("+ CMIRELPipeMcpuController::Start: thread id:%d\n", encoderTaskId());
    StartMirelPipe(avc, sel, force);
}

void CMIRELPipeMcpuController::StartMirelPipe(bool avc, bool sel, bool force) {
    encoderDebug("+ CMIRELPipeMcpuController::Start Mirel Pipe: thread id:%d\n", encoderTaskId());
    for (const McpuId id : unitsOf(avc))
        units[id]->StartUnit(avc, sel, force);
    encoderDebug("- CMIRELPipeMcpuController::Start done\n");
}

void CMIRELPipeMcpuController::WriteMCPUCtrl(bool avc, std::uint32_t value) {
    for (const McpuId id : unitsOf(avc))
        units[id]->WriteMCPUCtrl(value);
}

void CMIRELPipeMcpuController::ResetStatePerActiveClients(std::uint32_t numAvc,
                                                          std::uint32_t numHevc) {
    encoderDebug("ResetStatePerActiveClients called with numAvcCLients = %d and numHevcClients = "
                 "%d\n",
                 numAvc, numHevc);
    for (std::uint32_t id = 0; id < std::size(units); ++id) {
        const auto serves = [id](bool avc) { return std::ranges::count(unitsOf(avc), id) != 0; };
        // A unit stays while a codec with clients lists it. With no AVC and two HEVC clients,
        // mbInput and motionEst remain and the other five AVC units go. The slot becomes null, so
        // that McpuInit can create the unit again; deleting an empty slot does nothing.
        if (!(numAvc && serves(true)) && !(numHevc && serves(false)))
            delete std::exchange(units[id], nullptr);
    }
}

int CMIRELPipeMcpuController::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                           void* arguments) {
    encoderDebug(" CMIRELPipeMcpuController:: command received id=0x%08x\n",
                 static_cast<std::uint32_t>(opcode));
    std::uint32_t words[3] = {};
    // Copies at most three words, and those that the sender left out stay 0. A start command with
    // a single word thus runs with sel and force false.
    std::memcpy(words, arguments, std::min(size, sizeof(words)));
    if (opcode == start)
        StartMirelPipe(words[0], words[1], words[2]);
    else if (opcode == init)
        McpuInit(words[0]);
    else
        encoderPrint("invalid mirel pipe mcpu command\n");
    return 0;
}
