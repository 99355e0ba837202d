#pragma once

#include <cstdint>

#include "encoder/control/stage_records.h"

// The commands that wait for the encoder. Serves the client of the highest priority, among equals
// the earliest command. Where the firmware manages references it puts frames into coding order: B
// frames wait until the frame behind them has come, and follow it.
//
// Not thread-safe: only the flow controller's task uses it.
class CMIRELPriorityQueue {
  public:
    static constexpr uint32_t kNoClient = 0xFFFFFFFF;

    struct FrameInfo {
        uint32_t temporalId = 0;
        uint32_t virtualTemporalId = 0;
        uint32_t referenceWord = 0;
        uint32_t plane = 0;
        uint32_t frameNumber = 0; // this and the next are taken from the command
        uint32_t frameType = 0;
        bool bConverted = false;
    };

    CMIRELPriorityQueue();

    bool AddClient(uint32_t clientId, uint32_t* index, uint32_t codec);
    bool RemoveClient(uint32_t clientId);
    uint32_t GetClientIndexFromID(uint32_t clientId) const;
    bool IsClientRegistered(uint32_t clientId) const {
        return GetClientIndexFromID(clientId) != kNoClient;
    }
    bool SetClientPriority(uint32_t clientId, int32_t priority);
    bool SetClientUseFirmwareRC(uint32_t clientId, bool reorder);
    void GetNumClientsPerCodec(uint32_t* avc, uint32_t* hevc) const;

    // `record` is an EncodeCommand where there is a FrameInfo.
    bool Enqueue(uint32_t clientId, uint32_t arrival, uint32_t cmdId, uint32_t tag, void* record,
                 const FrameInfo* frameInfo);
    bool Peek(sCmdInformation* info);
    bool Dequeue(sCmdInformation* info);
    // Takes the client's oldest command, ready or not; or its oldest frame.
    bool Flush(uint32_t clientId, sCmdInformation* info, bool onlyFrames = false);

    // No later frame will come: a waiting B frame of this number becomes a P frame.
    bool Complete(uint32_t clientId, uint32_t frameNumber, uint32_t plane);
    // This P frame has been dropped: the last of the B frames before it takes its place.
    void ReplaceDropped(uint32_t clientId, uint32_t frameNumber, uint32_t plane);

  private:
    struct Command {
        uint32_t arrival;
        uint32_t id;
        uint32_t tag;
        void* record;
        bool bReady;
        FrameInfo frame;

        bool IsBFrame() const;
    };

    struct CommandQueue {
        static constexpr uint32_t kEntries = 64;

        bool bReorder;
        uint32_t head; // entries ever put in
        uint32_t tail; // and taken out
        uint32_t lastNonBFrame;
        uint32_t prevNonBFrame;
        Command entries[kEntries];

        bool IsEmpty() const { return head == tail; }
        Command& At(uint32_t index) { return entries[index % kEntries]; }
        void ReorderFrames(uint32_t index);
        void Complete(uint32_t frameNumber);
        void CompleteWaiting();
        void Convert(uint32_t index);
        void RestoreLastNonBFrameNumber(uint32_t frameNumber);
        void ReplaceDropped(uint32_t frameNumber);
    };

    struct Client {
        bool bRegistered = false;
        uint32_t clientId = 0;
        uint32_t codec = 0;
        int32_t priority = 0;
        CommandQueue queues[MIREL_PLANES] = {};
    };

    struct Choice {
        Client* client = nullptr;
        CommandQueue* queue = nullptr;
    };

    Client* Find(uint32_t clientId);
    Choice GetCommandQueueToDequeue();
    static sCmdInformation Describe(const Choice& choice);

    uint32_t numClients = 0;
    Client clients[MIREL_MAX_CLIENTS];
};
