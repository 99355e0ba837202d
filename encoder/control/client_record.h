#pragma once

#include "encoder/control/CMIRELControllerBase.h"

#include <bit>
#include <cstdint>

struct PendingComplete {
    std::uint32_t frameNumber;
    std::uint32_t hostTag;
    std::uint32_t plane;
};

/// What the flow controller keeps of one client.
struct sMirelClientState {
    static constexpr std::uint32_t kMaxCompletes = 8;

    CMIRELControllerBase* pController = nullptr;
    std::uint32_t codec = 0;
    CMIRELControllerBase::Session session;
    bool hasSession = false; ///< its last INIT has succeeded
    bool isChanging = false; ///< an INIT or a STOP is queued
    bool bTranscodeIdle = true;

    std::uint32_t encodesQueued[MIREL_PLANES] = {};
    std::uint32_t encodesDone[MIREL_PLANES] = {};
    /// Frames up to this count got their types before one was lost, and may refer to it.
    std::uint32_t orphansUntil[MIREL_PLANES] = {};
    PendingComplete pendingComplete[kMaxCompletes] = {};
    std::uint32_t completeWrite = 0;
    std::uint32_t completeRead = 0;
    std::uint32_t buffersInUse = 0; ///< a bit for each

    bool IsPlaneDone(std::uint32_t plane) const {
        return encodesDone[plane] == encodesQueued[plane];
    }
};

/// With the copies of its encode commands, which need no clearing between clients.
struct sMirelClientRecord : sMirelClientState {
    EncodeCommand cmdBuffers[MIREL_MAX_ENCODES_PER_CLIENT];

    /// Null when all are in use.
    EncodeCommand* TakeBuffer() {
        const int index = std::countr_one(buffersInUse);
        if (index == MIREL_MAX_ENCODES_PER_CLIENT) return nullptr;
        buffersInUse |= 1u << index;
        return &cmdBuffers[index];
    }
    void ReturnBuffer(const EncodeCommand& buffer) {
        buffersInUse &= ~(1u << (&buffer - cmdBuffers));
    }
};
