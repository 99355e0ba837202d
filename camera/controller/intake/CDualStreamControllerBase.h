#pragma once
// The top of the camera: the task that takes the host's commands. It keeps one state machine for
// the camera and one for each channel, and turns commands into their events; the machines' actions
// call the controller of the chip's generation (CDSControllerBase.h). Commands to the camera as a
// whole it runs itself.
//
// Everything runs on the controller's task, except the set-up of all four channels at once, which
// two workers share.

#include "camera/controller/CommandGate.h"
#include "camera/records/channels.h"
#include "pellum/link/CController.h"

#include <array>

class CBufferPoolDynamicManager;
class CBufferPoolDynamicManagerSynch;
class CDSControllerBase;
class CParallelTaskProc;
class CPipe;
class CRPCClient;
class CTimeProfiler;
struct pellumMsg;
struct sCFSMElem;

class CDualStreamControllerBase : public CController {
  public:
    /// One of the channels between firmware and host.
    struct Link {
        CChannelManager* manager;
        std::size_t index;
    };
    struct Links {
        Link io, toHost, bufH2T, bufT2H;
    };

    CDualStreamControllerBase(const char* name, CObject* parent, int priority,
                              std::size_t stackSize, const Links& links, bool sharedCached,
                              bool poolManagerFlag, std::size_t chTot, bool configFlag);
    ~CDualStreamControllerBase() override;

    // Power the camera on and off. They come back when the controller's task has done it.
    void Setup() { CmdInternal(powerOn); }
    void TearDown() { CmdInternal(powerOff); }

    /// Only while the host has enabled it.
    [[gnu::format(printf, 2, 3)]] int Print(const char* format, ...) const;
    using CObject::Info;
    int Info() const override;

  protected:
    virtual CDSControllerBase* ControllerCreate(const char* name, int priority,
                                                CBufferPoolDynamicManager* poolManager,
                                                bool sharedCached, std::size_t chTot) = 0;
    virtual void ControllerDelete(CDSControllerBase* controller) = 0;

    bool printEnable_ = false;
    const bool configFlag_;

  private:
    friend class SystemCommands;

    enum Internal : std::uint32_t { powerOn, powerOff };
    enum MainState : int { OFF, IDLE_DEFAULT, IDLE, PROCESSING };
    enum MainEvent : int { START, STOP, RESET, POWERON, POWEROFF };
    enum StreamState : int {
        STREAM_OFF,
        STREAM_IDLE_DEFAULT,
        STREAM_IDLE,
        STREAM_INSTANDBY,
        STREAM_PROCESSING
    };
    enum StreamEvent : int {
        STREAM_START,
        STREAM_STOP,
        STREAM_STANDBY,
        STREAM_RESET,
        STREAM_CMD_APPLY,
        STREAM_CMD_APPLY_NOW,
        STREAM_SETUP,
        STREAM_TEARDOWN
    };

    struct sCmdLogEntry {
        std::uint32_t id;
        std::uint64_t channel; ///< the destination word; chTot for a system command
    };
    struct sDualStreamChannelDescr {
        std::uint32_t id = 0;
        void* fsm = nullptr;
        CDualStreamControllerBase* owner = nullptr;
        CPipe* notificationPipe = nullptr;
        CParallelTaskProc* hParallelTask = nullptr;
        SEMA notificationSema = 0;
    };
    using Channel = sDualStreamChannelDescr;

    std::span<Channel> Channels() { return {chDescr_.data(), chTot_}; }
    void ChannelCreate(Channel& channel, std::uint32_t id);

    // --- intake.cpp ---
    void CmdInternalProcessor(std::uint32_t code) override;
    int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) override;
    void CommandAnnounce(std::uint16_t id);
    void ChannelRoad();
    bool AcceptedNow(const Channel& channel) const;
    StreamEvent EventOfCommand() const;
    int ChannelCommandRun();
    /// Gives the current command its status, unless an earlier step has failed.
    void StatusSet(eCIspCmdStatus status);
    /// Answers the current command, unless that has been done.
    void Answer();
    static void CmdQuickCallback(void* controller, int result);
    static void ChCmdQuickCallback(void* channel, int result);
    static int ChannelCmd(const Channel& channel);
    static int ChannelCmdInvalid(const Channel& channel);

    // --- system_commands.cpp ---
    void SystemCommandRun();
    void MultiSessionDestroy();

    // --- machines.cpp ---
    static const sCFSMElem fsmMain[], fsmChannel[];
    static void EventPost(void* fsm, int event, void (*callback)(void*, int) = nullptr);
    int PowerOnEvent();
    int ResetEvent();
    int StartEvent();
    int StopEvent();
    int PowerOffEvent();
    int ForcePowerOffEvent();
    void ChannelsSetUpInPairs();
    static int ChannelSetup(const Channel& channel);
    static int ChannelReset(const Channel& channel);
    static int ChannelStart(const Channel& channel);
    static int ChannelTearDown(const Channel& channel);
    static int ChannelStop(const Channel& channel);
    static int ChannelStandby(const Channel& channel);

    // --- notifications.cpp ---
    int SignalProcessor(SEMA semaphore) override;
    virtual int NotificationProcessor(std::size_t channel, const pellumMsg* pMsg);
    int HostNotify(std::size_t channel, eCIspCmdID command, std::uint32_t notification);

    // --- sleep.cpp ---
    static void suspendWrapper(void* controller, int resume);
    void BeforeSleep();
    void AfterSleep();

    const int priority_;
    const Links links_;
    const bool sharedCached_, poolManagerFlag_;
    const std::size_t chTot_;

    CTimeProfiler* pTimeProfiler_ = nullptr;
    CRPCClient* hRpc_ = nullptr;
    SEMA rpcWaitSem_ = 0;
    void* notificationBlock_ = nullptr; ///< in the host's memory
    CBufferPoolDynamicManagerSynch* hPoolMan_ = nullptr;
    CDSControllerBase* hCtrl_ = nullptr;

    void* fsm_ = nullptr;
    std::array<Channel, ISP_CAMERA_CHANNEL_TOT> chDescr_;
    std::uint32_t channelMask_ = 0; ///< of the last start or stop
    std::uint32_t channelsSetUp_ = 0;
    bool backEndRuns_ = false; ///< from the first start to the last stop

    // The command at hand.
    camera::CommandGate gate_;
    void* unanswered_ = nullptr; ///< where it lies in the host's memory
    eCIspCmdStatus status_ = CISP_STATUS_DONE;

    static constexpr std::uint32_t cmdLogSize = 16;
    std::array<sCmdLogEntry, cmdLogSize> cmdLog_ = {};
    std::uint32_t cmdLogCount_ = 0;
};
