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
    static constexpr std::uint32_t kMaxAwaitingInit = 16;

    CMIRELControllerBase* pController = nullptr;
    std::uint32_t codec = 0;
    CMIRELControllerBase::Session session;
    bool hasSession = false; ///< its last INIT has succeeded
    bool isInitQueued = false;
    /// Frames and further INITs behind the queued one, whose session decides the frames' types and
    /// their order.
    sCmdInformation awaitingInit[kMaxAwaitingInit];
    std::uint32_t numAwaitingInit = 0;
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
    /// False when there is no room.
    bool AwaitInit(const sCmdInformation& command) {
        if (numAwaitingInit == kMaxAwaitingInit) return false;
        awaitingInit[numAwaitingInit++] = command;
        return true;
    }
    /// They are the caller's now, who may let each that it has copied wait again.
    std::span<const sCmdInformation> TakeCommandsAwaitingInit() {
        return {awaitingInit, std::exchange(numAwaitingInit, 0)};
    }
    void ReturnBuffer(const EncodeCommand& buffer) {
        buffersInUse &= ~(1u << (&buffer - cmdBuffers));
    }
};
