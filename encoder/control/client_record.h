#pragma once

#include "encoder/control/CMIRELControllerBase.h"

#include <bit>
#include <cstdint>
#include <span>
#include <utility>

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
    std::uint32_t initsQueued = 0;
    /// Frames behind a queued INIT, whose session decides their types and their order.
    EncodeCommand* framesAwaitingInit[MIREL_MAX_ENCODES_PER_CLIENT] = {};
    std::uint32_t awaitingInit = 0;
    bool bTranscodeIdle = true;

    std::uint32_t encodesQueued[MIREL_PLANES] = {};
    std::uint32_t encodesDone[MIREL_PLANES] = {};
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
    /// They are the caller's now.
    std::span<EncodeCommand* const> TakeFramesAwaitingInit() {
        return {framesAwaitingInit, std::exchange(awaitingInit, 0)};
    }
    void ReturnBuffer(const EncodeCommand& buffer) {
        buffersInUse &= ~(1u << (&buffer - cmdBuffers));
    }
};
