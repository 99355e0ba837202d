#pragma once

#include "encoder/control/stage_records.h"

#include <cstdint>

/// The commands that wait for the encoder. Serves the client of the highest priority, among equals
/// the earliest command. Where the firmware manages references it puts frames into coding order: B
/// frames wait until the frame behind them has come, and follow it.
///
/// Not thread-safe: only the flow controller's task uses it.
class CMIRELPriorityQueue {
  public:
    static constexpr std::uint32_t kNoClient = 0xFFFFFFFF;

    struct FrameInfo {
        std::uint32_t temporalId = 0;
        std::uint32_t virtualTemporalId = 0;
        std::uint32_t referenceWord = 0;
        std::uint32_t plane = 0;
        std::uint32_t frameNumber = 0; ///< this and the next are taken from the command
        std::uint32_t frameType = 0;
        bool bConverted = false;
    };

    CMIRELPriorityQueue();

    bool AddClient(std::uint32_t clientId, std::uint32_t* index, std::uint32_t codec);
    bool RemoveClient(std::uint32_t clientId);
    std::uint32_t GetClientIndexFromID(std::uint32_t clientId) const;
    bool IsClientRegistered(std::uint32_t clientId) const {
        return GetClientIndexFromID(clientId) != kNoClient;
    }
    bool SetClientPriority(std::uint32_t clientId, std::int32_t priority);
    bool SetClientUseFirmwareRC(std::uint32_t clientId, bool reorder);
    void GetNumClientsPerCodec(std::uint32_t* avc, std::uint32_t* hevc) const;

    /// `record` is an EncodeCommand where there is a FrameInfo.
    bool Enqueue(std::uint32_t clientId, std::uint32_t arrival, std::uint32_t cmdId,
                 std::uint32_t tag, void* record, const FrameInfo* frameInfo);
    bool Peek(sCmdInformation* info);
    bool Dequeue(sCmdInformation* info);
    /// Takes the client's oldest frame, ready or not.
    bool Flush(std::uint32_t clientId, sCmdInformation* info);

    /// No later frame will come: a waiting B frame of this number becomes a P frame.
    bool Complete(std::uint32_t clientId, std::uint32_t frameNumber, std::uint32_t plane);
    /// This P frame has been dropped: the last of the B frames before it takes its place.
    void ReplaceDropped(std::uint32_t clientId, std::uint32_t frameNumber, std::uint32_t plane);

  private:
    struct Command {
        std::uint32_t arrival;
        std::uint32_t id;
        std::uint32_t tag;
        void* record;
        bool bReady;
        FrameInfo frame;

        bool IsBFrame() const;
    };

    struct CommandQueue {
        static constexpr std::uint32_t kEntries = 64;

        bool bReorder;
        std::uint32_t head; ///< entries ever put in
        std::uint32_t tail; ///< and taken out
        std::uint32_t lastNonBFrame;
        std::uint32_t prevNonBFrame;
        Command entries[kEntries];

        bool IsEmpty() const { return head == tail; }
        Command& At(std::uint32_t index) { return entries[index % kEntries]; }
        void ReorderFrames(std::uint32_t index);
        void Complete(std::uint32_t frameNumber, bool alsoReady);
        void CompleteWaiting();
        void Convert(std::uint32_t index);
        void RestoreLastNonBFrameNumber(std::uint32_t frameNumber);
        void ReplaceDropped(std::uint32_t frameNumber);
    };

    struct Client {
        bool bRegistered = false;
        std::uint32_t clientId = 0;
        std::uint32_t codec = 0;
        std::int32_t priority = 0;
        CommandQueue queues[MIREL_PLANES] = {};
    };

    struct Choice {
        Client* client = nullptr;
        CommandQueue* queue = nullptr;
    };

    Client* Find(std::uint32_t clientId);
    Choice GetCommandQueueToDequeue();
    static sCmdInformation Describe(const Choice& choice);

    std::uint32_t numClients = 0;
    Client clients[MIREL_MAX_CLIENTS];
};
