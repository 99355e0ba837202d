// The networks in the image, and how they become programs with a process each.

#include "arch/tag.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/server/CNexoServer.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"

#include <utility>

/// networks.S: a descriptor for each slot, then the sections. Addresses count from its start.
extern "C" const std::byte builtin_networks[];

void CNexoServer::CmdProgramSetup() {
    NEURAL_TRACE(debugLevel_, "CmdProgramSetup starting %d", programSetupDone_);
    for (std::uint32_t slot = 0; slot < maxProgramServerSupported; ++slot) {
        const char* const name = neural::link::slots[slot].name;
        if (name == nullptr || InitProgrm(slot)) continue;
        PELLUM_ERROR(debugLevel_, "%s: network %s can't be set up, slot %d stays empty", NameGet(),
                     name, slot);
        ProgramRelease(slot);
    }
    programSetupDone_ = true;
}

/// Loading rewrites the TDs, so they are copied. All else is used where it lies.
bool CNexoServer::InitProgrm(std::uint32_t slot) {
    constexpr std::uint32_t td_tag = arch::tag("MISC");
    Trace(trace_slot, slot);
    sCQelCmdProgramLoad& load = progIn[slot];
    std::memcpy(&load, &builtin_networks[slot * sizeof(load)], sizeof(load));
    for (sCQelBufferDescriptor* const section :
         {&load.genericSection, &load.kernelSection, &load.operationSection, &load.procedureSection,
          &load.tdPropSection})
        section->buffer += pellum::board.address_of(builtin_networks);

    void* const tds = progInTd[slot] = CSharedMemory::Malloc(load.tdSection.size, td_tag);
    if (tds == nullptr) return false;
    std::memcpy(tds, &builtin_networks[load.tdSection.buffer], load.tdSection.size);
    load.tdSection.buffer = pellum::board.address_of(tds);

    CNexoProgramManagerFiske& manager = *CNexoProgramManagerFiske::instance;
    ProgProcInfo& it = progProcInfo[slot];
    it.progId = load.programId = manager.AddProgram(load, ProgramSource::firmware);
    it.procId = manager.CreateProcess(it.progId);
    if (it.procId == neural::no_id) return false;
    it.valid = true;
    ++programs_;
    Trace(trace_slot + 1, slot);
    return true;
}

/// Releases as much as the slot has.
void CNexoServer::ProgramRelease(std::uint32_t slot) {
    CNexoProgramManagerFiske& manager = *CNexoProgramManagerFiske::instance;
    const ProgProcInfo it = std::exchange(progProcInfo[slot], {});
    manager.TerminateProcess(it.progId, it.procId);
    manager.DeleteProgram(it.progId);
    if (void* const tds = std::exchange(progInTd[slot], nullptr)) CSharedMemory::Free(tds);
    programs_ -= it.valid;
}

/// The n-th buffer that a call of the procedure brings, as its program declares it.
sCQelBufferDescriptor CNexoServer::IoBuffer(std::uint32_t slot, std::uint32_t procedure,
                                            std::uint32_t n) const {
    const auto buffers = neural::GenericTable::in(neural::Section(progIn[slot].genericSection));
    return (*buffers)[neural::link::slots[slot].generic_buffer(procedure, n)];
}
