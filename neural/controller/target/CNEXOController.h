#pragma once
// The spine of the firmware: owns every long-lived object, and serves the host's commands on its
// task, one at a time. commands.cpp has their table.

#include "neural/common/misc/resources.h"
#include "neural/wire.h"
#include "pellum/link/CController.h"
#include "pellum/objects/CFSM.h"

#include <array>
#include <optional>

class CBufferPoolDynamicManagerSynch;
class CDMediaBusManager;
class CDebugUtility;
class CNexoCallManagerFiske;
class CNexoEngineExeLoopFiske;
class CNexoHWState;
class CNexoProgramManagerFiske;
class CNexoServer;
class CNexoSwEngineMaster;
class CPowerControlService;
class CRPCClient;
class CTraceBuffer;

/// Null for an id that is none.
const char* GetString_eCQelCmdID(std::uint32_t id);

class CNEXOController : public CController {
  public:
    struct Channel {
        CChannelManager* manager;
        std::size_t index;
    };
    struct Channels {
        Channel io, ioT2H, bufH2T, bufT2H;
    };

    /// `describeEmptySlots` is for the buffer-pool manager.
    CNEXOController(const char* name, CObject* parent, int priority, std::size_t stack,
                    const Channels& channels, bool describeEmptySlots, std::size_t streams);
    ~CNEXOController() override;

    // Power on and off, from other tasks. No command is served before Setup().
    void Setup() { CmdInternal(powerOn); }
    void TearDown() { CmdInternal(powerOff); }

    /// To the log and the trace buffer, while the host has enabled printing. For any task.
    [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) const;
    using CObject::Info;
    int Info() const override;

  protected:
    void CmdInternalProcessor(std::uint32_t code) override;
    int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) override;
    int SignalProcessor(SEMA semaphore) override;
    virtual int NotificationProcessor(std::size_t stream, const pellumMsg* pMsg);
    /// For a generation that has a controller of its own.
    virtual CObject* ControllerCreate() = 0;
    virtual CObject* ControllerDelete(CObject* controller) = 0;

  private:
    friend const char* GetString_eCQelCmdID(std::uint32_t id);
    using Status = eCQelCmdStatus;
    struct Command;
    struct Machines;

    enum InternalCommand : std::uint32_t { powerOn, powerOff };
    enum Event { EVENT_START, EVENT_STOP, EVENT_RESET, EVENT_POWER_ON, EVENT_POWER_OFF };

    /// No command uses the streams.
    struct Stream {
        std::uint32_t index = 0;
        void* fsm = nullptr;
        CNEXOController* controller = nullptr;
        std::unique_ptr<CPipe> notificationPipe;
        SEMA notificationSema = 0;
    };

    void StreamsCreate(std::size_t stack);
    void ServicesCreate(const Channel& ioT2H);
    static void suspendWrapper(void* controller, int kind);
    static void Profiling(const char* point);

    // --- state_machines.cpp ---
    void* MainMachineCreate();
    void* ChannelMachineCreate(std::size_t stream);
    int PowerOnEvent();
    int PowerOffEvent();
    /// Answers the current command with what the machine makes of the event.
    Status PostEvent(Event event);
    static void CmdQuickCallback(void* controller, int result);

    // --- commands.cpp ---
    static const Command* Find(std::uint32_t id);
    Status Execute();
    /// Hands the buffer back, unless that has happened. The host owns it from then on.
    void Reply(Status status);
    /// Prints a line whose format begins with the controller's name, the command's id and name.
    template <typename... Arguments>
    void Announce(const char* format, Arguments... arguments) const {
        if (printEnable_) Print(format, NameGet(), current_.id, current_.name, arguments...);
    }
    void Announce() const { Announce("[%s] CMD = %#04x [%s]\n"); }

    // --- system_commands.cpp: each works on `cmd_` ---
    Status CmdNothing();
    Status CmdStart();
    Status CmdStop();
    Status CmdReset();
    Status CmdConfigGet();
    Status CmdPrintEnable();
    Status CmdBuildInfo();
    Status CmdTimeProfile();
    Status CmdRunMode();
    Status CmdPowerDown();
    Status CmdPmuBase();
    Status CmdRpcCheck();
    Status CmdRpcEnable();
    Status CmdPlatformInfo();
    Status CmdDevicePower();
    Status CmdPropertyWrite();
    Status CmdPropertyRead();
    Status CmdTraceEnable();
    Status CmdSuspend();
    Status CmdDsidSet();
    Status CmdMCacheSize();
    Status propertyWrite(std::uint32_t property, std::uint32_t value);
    /// False while the camera's endpoint is in use, and when calls don't end.
    bool Quiesce();

    // --- link_commands.cpp ---
    Status CmdEndpointSet();
    Status CmdEndpointUnset();
    void AnnounceEndpoint(std::uint32_t trace, const char* firstWord) const;

    // --- program_commands.cpp ---
    Status CmdResourceInfo();
    Status CmdStatsBufferSize();
    Status CmdLoadProgram();
    Status CmdUnloadProgram();
    Status CmdCreateProcess();
    Status CmdTerminateProcess();
    Status CmdProcedureCall();

    const int priority_;
    const Channel bufH2T_, bufT2H_;
    const bool describeEmptySlots_;
    void* const commandBlock_; ///< the host expects to lend it; nothing is kept there

    const std::size_t streams_;
    const std::unique_ptr<Stream[]> chDescr_;
    void* fsm_ = nullptr;

    std::unique_ptr<CRPCClient> hRpc_;
    std::unique_ptr<CPowerControlService> pPowerControlService_;
    neural::Semaphore rpcWaitSem_{"rpcWaitSem != (SEMA)0"};
    std::unique_ptr<CNexoHWState> pWState_;
    std::unique_ptr<CNexoEngineExeLoopFiske> pNexoExe_;
    std::unique_ptr<CNexoProgramManagerFiske> pProgManager_;
    std::unique_ptr<CNexoCallManagerFiske> pCallManager_;
    std::unique_ptr<CNexoSwEngineMaster> pNexoSwMaster_;
    std::unique_ptr<CDMediaBusManager> pDMBus_;
    std::unique_ptr<CTraceBuffer> pTraceBuffer_;
    std::unique_ptr<CDebugUtility> pDbg_;
    std::unique_ptr<CNexoServer> pServer_;
    std::unique_ptr<CBufferPoolDynamicManagerSynch> hPoolMan_; ///< while powered on
    CObject* controller_ = nullptr;                            ///< the generation's own

    struct {
        std::uint16_t id = 0;
        const char* name = "";
        const Command* command = nullptr; ///< null: unknown, or its sizes are wrong
        std::uint32_t insize = 0, outsize = 0;
        std::span<std::byte> buffer; ///< the host's; empty once it is answered
    } current_;
    /// A copy of the current command, zero behind its end: the host may change its buffer.
    uCQelCmd cmd_ = {};
    std::array<std::uint16_t, 16> cmdLog_ = {};
    std::uint32_t issued_ = 0;

    std::optional<sCQelCmdIpcEndpoint> bound_; ///< the command that has bound the camera's link
    bool printEnable_ = false;
    bool programLoaded_ = false; ///< since the last START
    bool dummyProgramCommands_ = false;
};
