// A program and a call as files on the host. What doesn't lie in the host's own memory is left out.

#include "neural/common/Debug/CDebugUtility.h"
#include "neural/nexoEngine/program/CNexoProgramFiske.h"
#include "pellum/link/HostMemory.h"

#include <algorithm>

void CNexoProgramFiske::SaveProgram(const sCQelCmdProgramLoad& load, ProgramSource source) {
    CDebugUtility* const files = CDebugUtility::instance;
    if (files == nullptr) return;
    files->fileWrite(&load, sizeof(load), "./program/program.bin");

    const std::pair<const char*, const sCQelBufferDescriptor&> sections[] = {
        {"./program/generic.bin", load.genericSection},
        {"./program/kernel.bin", load.kernelSection},
        {"./program/td.bin", load.tdSection},
        {"./program/operation.bin", load.operationSection},
        {"./program/procedure.bin", load.procedureSection},
        {"./program/kernelProp.bin", load.kernelPropSection},
        {"./program/tdProp.bin", load.tdPropSection},
        {"./program/opDbg.bin", load.opDbgSection},
        {"./program/procProp.bin", load.procPropSection},
    };
    for (const auto& [name, section] : sections) {
        const pellum::HostMemory memory(section.buffer, section.size);
        const std::span bytes =
            source == ProgramSource::host ? memory.bytes() : neural::Section(section).bytes();
        if (!bytes.empty()) files->fileWrite(bytes.data(), bytes.size(), "%s", name);
    }
}

void CNexoProgramFiske::SaveProcedureCall(const sCQelCmdProcedureCall& call) {
    CDebugUtility* const files = CDebugUtility::instance;
    if (files == nullptr) return;
    files->fileWrite(&call.header, sizeof(call.header), "./program/cmdprocedurecall.bin");
    for (std::uint32_t i = 0; i < std::min(call.nbfOfbuffers, call.bufferMax); ++i) {
        const sCQelBufferDescriptor& buffer = call.buffers[i];
        const pellum::HostMemory memory(buffer.buffer, buffer.size);
        if (!memory.bytes().empty())
            files->fileWrite(memory.bytes().data(), buffer.size, "./program/iobuf%d-%d.bin", i,
                             buffer.bufIndex);
    }
}
