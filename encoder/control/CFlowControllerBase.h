#pragma once

#include "encoder/control/CMIRELControllerBase.h"
#include "encoder/control/CMIRELPipeISRManager.h"
#include "encoder/control/CMIRELPipeMcpuController.h"
#include "encoder/control/CMIRELPriorityQueue.h"
#include "encoder/control/client_record.h"
#include "encoder/control/stitching.h"
#include "encoder/records/notifications.h"
#include "pellum/link/CController.h"

#include <cstdint>

/// Serves the host: takes its commands, queues them by client, leads frames through the hardware's
/// three stages and answers. All of it runs on the controller's one task, so nothing is locked.
///
/// By subject: host_commands.cpp, scheduling.cpp, stages.cpp, completions.cpp.
class CFlowControllerBase : public CController {
  public:
    ~CFlowControllerBase() override;

  protected:
    struct Channel {
        CChannelManager* manager;
        std::size_t index;
    };
    CFlowControllerBase(const char* name, CObject* parent, int priority, Channel io, Channel ioT2H);
    /// Starts the task: for the end of a subclass's constructor.
    void Begin(std::size_t stackSize);

    /// Null for a codec that there is none for.
    virtual CMIRELControllerBase* ControllerCreate(const char* name, int priority,
                                                   std::uint32_t codec) = 0;
    virtual void SetPipeClockGating(std::uint32_t regAddr, bool gate) = 0;

    int CmdProcessor(void* message, std::uint32_t length, std::uint32_t* replyLength) override;
    int SignalProcessor(SEMA semaphore) override;

  private:
    static constexpr std::uint32_t kRingSize = 4;
    static constexpr std::uint32_t kNotificationSlots = 24;
    static constexpr std::uint32_t kHistorySize = 16;

    /// As it came, until the host gets it back.
    struct HostCommand {
        void* message;
        std::uint32_t length;
        std::uint32_t replyLength;
        bool isHandedBack = false;
    };
    /// Behind its client's INIT or STOP. The host has it back, and may have written the next one
    /// there: this is the copy. Only an INIT stays where it is.
    struct HeldCommand {
        HostCommand command;
        std::byte copy[sizeof(EncodeCommand)];
    };
    static constexpr std::uint32_t kMaxHeld = 32; ///< and a STOP of each client

    /// The short commands whole, of the others the header.
    union ShortCommand {
        sCMirelCmdHeader header;
        sCMirelCmdConfig config;
        sCMirelCmdFlush flush;
        sCMirelCmdComplete complete;
    };

    enum StageState : int { IDLE, RUNNING, FINISHING };
    enum StageEvent : int { START, DONE, STATS_DONE };
    /// The stages take the same runs in the same order, in the two hardware contexts in turn.
    struct Stage {
        CFlowControllerBase* owner = nullptr;
        EncoderStage kind = STAGE_PIPE;
        void* fsm = nullptr;
        std::uint32_t read = 0;    ///< frames of the ring that it is through with
        std::uint32_t started = 0; ///< runs
        std::uint32_t context = 1; ///< of the latest run
        struct Run {
            bool skipped = false; ///< it has had no hardware
            bool done = false;
            sCMirelGetStatsDoneInternal stats;
        } runs[2];

        bool IsIdle() const;
        void Post(StageEvent event);
        /// A step of the owner's as an action.
        template <auto step>
        static void Take(Stage& stage);
    };

    // --- host_commands.cpp ---
    void Take(const HostCommand& it);
    void Hold(const sCMirelCmdHeader& header, const HostCommand& it);
    void TakeHeldCommands();
    void Dispatch(const ShortCommand& command, const HostCommand& it);
    void Ack(const HostCommand& it);
    void Refuse(const sCMirelCmdHeader& header, MirelStatus status);
    void ProcessConfig(const sCMirelCmdConfig& config);
    void ProcessStart(const sCMirelCmdHeader& header);
    void ProcessInit(const sCMirelCmdHeader& header, void* message);
    MirelStatus CopyEncode(const sCMirelCmdHeader& header, const void* message,
                           EncodeCommand** copy);
    MirelStatus ProcessEncode(EncodeCommand& command);
    void ProcessFlush(const sCMirelCmdFlush& flush);
    void ProcessStop(const sCMirelCmdHeader& header);
    void ProcessComplete(const sCMirelCmdComplete& complete);
    sMirelClientRecord* CreateClient(std::uint32_t clientId, std::uint32_t codec);
    sMirelClientRecord* Registered(const sCMirelCmdHeader& header);
    bool Enqueue(const sCMirelCmdHeader& header, void* record = nullptr,
                 const CMIRELPriorityQueue::FrameInfo* frame = nullptr);
    void PrepareHardware(std::uint32_t codec);

    // --- scheduling.cpp ---
    void ProcessQueue();
    bool RunNextCommand();
    bool Admits(const sCmdInformation& frame);
    bool LetFramesEnd(std::uint32_t clientId);
    void RunInit(const sCmdInformation& init);
    void RunStop(const sCmdInformation& stop);
    bool MayStartLrme();
    bool MayStartPipe();
    bool MayStartTranscode();
    sCmdInformation* LastInFlight(std::uint32_t clientId);

    // --- stages.cpp ---
    void CreateStage(Stage& stage, EncoderStage kind, const char* suffix);
    void StartStage(Stage& stage);
    void EndWithoutHardware(Stage& stage);
    void StartEvent(Stage& stage);
    void DoneEvent(Stage& stage);
    void GetStatsDoneEvent(Stage& stage);
    void NotificationProcessor(const pellumMsg& message);

    // --- completions.cpp ---
    void ProcessEncDone(sCmdInformation& frame, std::uint32_t context);
    void AccountFrame(const sCmdInformation& frame);
    void AnswerFrame(const sCmdInformation& frame, bool dropped);
    void AnswerCodedFrame(sCmdInformation& frame, std::uint32_t context);
    void AnswerFlushMark(sCmdInformation& frame);
    void AnswerPendingCompletes(std::uint32_t clientId);
    void FlushQueueForClient(std::uint32_t clientId);
    void Answer(MirelCompletion code, std::uint32_t clientId, std::uint32_t tag, MirelStatus error);
    void AnswerComplete(std::uint32_t clientId, const PendingComplete& complete, MirelStatus error);
    template <typename Notification>
    void Notify(const Notification& notification);

    /// A client stays until the last of its commands has left queue and ring.
    sMirelClientRecord& Client(std::uint32_t clientId) {
        return clients[queue.GetClientIndexFromID(clientId)];
    }
    sCmdInformation& FrameOf(const Stage& stage) { return ring[stage.read % kRingSize]; }
    sMirelClientRecord& ClientOf(const Stage& stage) { return Client(FrameOf(stage).clientId); }

    const int priority;
    CChannelManager* const chMan;
    CChannelManager* const chManT2H;

    /// As the last CONFIG has left them.
    bool bNoMcpuMode = false;
    bool bUseMcpuController = true;
    bool bOverlapTranscode = true;
    bool bSerialLrme = true;
    std::uint32_t pipeClockGateReg = 0;
    std::uint8_t postInitArg0 = 0;
    std::uint8_t postInitArg1 = 0;

    std::uint32_t cmdHistory[kHistorySize] = {};    ///< ids, for whoever looks at a dump
    std::uint32_t cmdHistoryIndex = 0;              ///< commands ever received
    HeldCommand held[kMaxHeld + MIREL_MAX_CLIENTS]; ///< in order
    std::uint32_t numHeld = 0;
    CMIRELPriorityQueue queue;
    sMirelClientRecord clients[MIREL_MAX_CLIENTS];
    CMIRELControllerBase* resetting = nullptr; ///< of the CONFIG whose turn it is

    sCmdInformation ring[kRingSize]; ///< frames in flight
    std::uint32_t write = 0;         ///< frames that have entered it
    std::uint32_t retire = 0;        ///< and left
    Stage stages[STAGE_COUNT];
    Stage& lrme = stages[STAGE_LRME];
    Stage& pipe = stages[STAGE_PIPE];
    Stage& transcode = stages[STAGE_TRANSCODE];
    std::uint32_t lastPipeClient = CMIRELPriorityQueue::kNoClient;

    /// One for each client's notification pipe, then the stages' interrupts.
    SEMA signals[MIREL_MAX_CLIENTS + CMIRELPipeISRManager::signalCount] = {};
    CPipe* notifCh[MIREL_MAX_CLIENTS] = {};
    uCMirelNotification* pNotifSlots = nullptr;
    std::uint32_t notifSlotIndex = 0;

    Stitcher stitcher;
    CMIRELPipeISRManager* pPipeISRManager = nullptr;
    CMIRELPipeMcpuController* pMcpuController = nullptr;
};
