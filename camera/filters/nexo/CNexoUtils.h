#pragma once
// What a filter keeps of a network, and of the memory that it calls it with.

#include "neural/server/wire.h"

struct CNexoModelInfo {
    std::uint32_t builtinProgramId = 0;
    std::uint32_t userId = 0;
    sNexoProgramDescription desc = {};
    sNexoProgramContext ctx = {};
    std::uint64_t inputBufSize = 0; ///< of the largest input
    std::uint64_t intermediateBufSize = 0;
    std::uint64_t outputBufSize = 0;
};

struct CNexoSharedMemoryHandle {
    void* data = nullptr;
    std::uint64_t size = 0;
    std::uint32_t index = 0;
};

/// Fills in the three sizes. False for a description that no call can serve: it wants one output,
/// one intermediate buffer, and no more buffers than a message names.
bool InfoProgramDesc(const sNexoProgramDescription& progDesc, CNexoModelInfo& modelInfo,
                     int dbgLevel);
