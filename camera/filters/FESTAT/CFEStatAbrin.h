#pragma once
// The statistics filter of a channel. The capture filter tells it of each frame before that frame
// arrives. It sets the engine up and lets capture go on; then it hands each kind of statistics to
// its consumer as soon as the hardware has it, and retires the frame when all are in.
//
// A subclass brings the driver and the interrupts. All else happens on the filter's task.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/FE/routing.h"
#include "camera/drivers/STAT/CFEStatsDrv.h"
#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/filters/FESTAT/pipe/StatsPipe.h"
#include "camera/filters/IC/machines.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "pellum/port/port.h"

#include <atomic>

class CFEStatAbrin : public CFEStat {
  public:
    ~CFEStatAbrin() override;

    using CObject::Info;
    int Info() const override;
    void DMAInfo() const override;

    void SetupExecute() override { hFSM.Post(Event::RESET); }
    void TearDownExecute() override { hFSM.Post(Event::TEARDOWN); }
    void Started() override;
    void Stopped() override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;

  protected:
    using u32 = std::uint32_t;

    /// What is collected of a frame. Each is a bit of `expected` and `collected`, and a signal.
    enum Kind { AE, AWB, AF, LTM, HR, ALL };
    enum Signal {
        semaTiledDone,
        semaMiscDMADone,
        semaFirstKind,
        semaHWTimeout = semaFirstKind + ALL + 1,
        signalCount
    };

    /// What the capture filter has sent, and what the frame's statistics go into.
    struct FrameDesc {
        std::array<HeldBuffer, CIC_BUFFER_STAT0 + 1> ref; ///< by eCICFrameBuffer
        sFrameExtraInfo info = {};
        eRegisterBankSelection bank = REGISTER_BANK_SELECTION_0;
        HeldBuffer statsBuffer, rawBuffer;
        _FE_3A_Stats_Fiske* record = nullptr; ///< in statsBuffer or the host's block; null: no room
        /// The record's header as it was written. The host may have changed that one since.
        const _FE_3A_Stats_Fiske* header = nullptr;
        int passes = 1; ///< of the engine, still to come

        sMetaData& Meta() const { return *ref[CIC_BUFFER_METADATA].as<sMetaData>(); }
        HostBlock Host() const { return HostBlock(ref[CIC_BUFFER_HOST_METADATA].get()); }
        bool FromMemory() const {
            return ref[CIC_BUFFER_RAW] && Meta().format.path == STREAMING_MODE_DMA;
        }
    };

    CFEStatAbrin(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                 std::size_t channel, int statId);
    /// Starts the task. The subclass calls it when it has its driver, and Finalization() before it
    /// loses it.
    void Initialization(CFEStatsDrv& driver);
    void Finalization();

    // --- what a generation does ---
    virtual void InterruptsMask() = 0;
    virtual void InterruptsUnmask() = 0;
    /// Chooses the interrupts that make each kind complete, and answers the kinds. Null: none.
    virtual u32 StatInterruptSelect(const _FE_3A_Stats_Fiske* header) = 0;
    /// Those that make a kind of the current frame complete.
    virtual unsigned long long InterruptsExpected(int kind) const = 0;
    virtual void InterruptsInfo(PellumPrinter print) const = 0;
    /// `isFirst`: of a stream, when nothing is known of what the registers hold.
    virtual void InputProcessPDP(const sMetaData& meta, eRegisterBankSelection bank,
                                 bool isFirst) = 0;
    virtual void ConfigRTDMAs(const sMetaData& meta) = 0;
    /// Which bank of the hardware a channel's bank is.
    virtual eRegisterBank HardwareBank(std::size_t channel, u32 bank) const = 0;

    /// For interrupts.
    void Raise(int signal) const { pellum::port::signal(signals_[signal]); }
    void PassEnded();

    const std::size_t channel_;
    const int mStatId;
    eBankOpMode bankOpMode_ = BANK_OP_MODE_SINGLE;
    std::optional<StatsPipe> pipe_;

  private:
    // clang-format off
    enum class State {
        OFF, DEFAULT, STOPPED, READY, PROCESSING, PROCESSING_NEXT_READY, STOPPING, STOPPING_WAIT_NEXT
    };
    enum class Event {
        RESET, START = 3, STOP, CMD, BUFFER = 7, PROCESS_NEXT, STAT_COLLECTED_AE, STAT_COLLECTED_AWB,
        STAT_COLLECTED_AF, STAT_COLLECTED_LTM, STAT_COLLECTED_HR, STAT_COMPLETED, STAT_COLLECTED,
        TEARDOWN, HW_RESET
    };
    // clang-format on
    static const sCFSMElem statsFSMDefinition[];
    static constexpr std::size_t inputQueueDepth = 8;

    // --- CFEStatAbrinFSM.cpp ---
    void EventReset();
    void HwReset() { hDrv->ProcBlockReset(channel_); }
    void EventStart();
    void Ready();
    void WaitForStats();
    void EventInputQueue();
    void EventStopping();
    void EventStop();
    void EventStopInReady();
    void HardwareTimedOut();
    template <Kind kind>
    void EventCollectedStopping() {
        collected |= 1u << kind;
    }

    // --- CFEStatAbrinCmd.cpp ---
    bool AnswerAtOnce(std::size_t opcode, void* arguments);
    void CmdColorHistCapture(void* arguments);
    void ColorHistCaptureEnd(const void* histogram);
    void CmdProcessorCommon(std::size_t opcode, std::size_t size, void* arguments);
    void TableKeep(sEntry& command);
    void EventCmd();
    void EventCmdStopped();
    void CommandProcess();
    void CommandRun(sEntry& command);
    void FlushCommandQueues();

    // --- CFEStatAbrinInput.cpp ---
    void InputQueueFlush();
    void InputLate();
    void InputTake(FrameDesc& frame);
    void InputProcess();
    void InputProcessNext();
    void InputProcessCommon(FrameDesc& frame);
    void DestinationGet(FrameDesc& frame);
    void OutputPrepare(FrameDesc& frame);
    void OutputsSet(FrameDesc& frame);
    void PixelOutputSet(FrameDesc& frame, u32 source, bool reprocessed);
    void RouteSet(FrameDesc& frame);
    void ProcessCompletedToNext();
    void FrameBegin();
    eDataSource MemorySource() const;

    // --- CFEStatAbrinDevice.cpp ---

    bool Post(eCFEStatOutput pin, std::initializer_list<CBuffer*> buffers);
    bool PostAll(eCFEStatOutput pin, bool withHostBlock = true);
    bool IsDue(Kind kind) const;
    void WindowsCollect(Kind kind);
    void AEStatsProcess();
    void AWBStatsProcess();
    void AFStatsProcess();
    void LTMStatsProcess();
    void HDRStatsProcess();
    void EventAllStatCollected();
    void OutputsDisable();
    void UpdateLocalHistogram();
    void ProcessCompleted();

    CFEStatsDrv* hDrv = nullptr;
    ic::Machine<State, Event> hFSM;
    std::array<SEMA, signalCount> signals_ = {};
    pellum::port::Timer* pHWTimeoutTimer = nullptr;
    eStreamingMode streamingMode_ = STREAMING_MODE_OTF;

    CPool msgPool;
    CMsgQueue cmdQueue;                ///< for the next frame
    CMsgQueue cmdDelayedQueue;         ///< parked
    CMsgQueue cmdDualBankDelayedQueue; ///< the other bank has yet to get them
    sEntry* postedCommand_ = nullptr;
    // A queued command can't count on its sender's memory.
    sCFEStatAFWindowsSet afWindowsCopy_ = {};
    std::array<std::uint16_t, FESTAT_GAMMA_POINTS> gammaCopy_ = {};
    std::array<u32, FESTAT_GAMMA_POINTS> linearisationCopy_ = {};

    std::array<FrameDesc, inputQueueDepth> inputQueue_;
    std::size_t inputsWaiting_ = 0;
    FrameDesc frameDescCurr, frameDescNext;
    std::array<_FE_3A_Stats_Fiske, 2> headers_; ///< theirs
    u32 expected = 0, collected = 0;
    std::atomic<int> passesEnded_ = 0;
    u32 frameCounter_ = 0;
    int lateFrames_ = 0; ///< that have passed while the current one was waited for

    /// Whether the last frame's camera was the master; nothing before the first.
    std::optional<bool> wasMaster_;
    bool masterChanged_ = false;
};
