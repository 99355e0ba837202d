#pragma once
// Owns the loaded programs and their processes, and turns calls into requests for the engine.
//
// A process is one user of a program. The hardware takes a list's NID from its first TD, so a
// process has its own copies of every operation's first TD, one for each of the 32 calls that it
// may have under way. Any task may call; a refused operation has changed nothing.

#include "neural/nexoEngine/common/CNexoProgramInfo.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineClient.h"
#include "neural/nexoEngine/program/CNexoProgramFiske.h"
#include "neural/ssi/src/common/CWorkTask.h"

enum eProcessState : std::uint32_t {
    eProcessState_Idle,
    eProcessState_running,
    eProcessState_terminating,
};

class CNexoProgramManagerFiske final : public CWorkTask {
  public:
    static constexpr std::uint32_t maxProg = 256;
    static constexpr std::uint32_t maxProc = 512;
    static constexpr std::uint32_t maxProcTdSection = 32; ///< calls of a process at a time

    enum Property : std::uint32_t {
        debug_level = 0x10A0,
        debug_event_mode = 0x10A1, ///< an eNetworkPrintMode
        debug_event_print = 0x10A2,
        dump = 0x10A3,
        td_read_only = 0x10A4,
        info_print = 0x10A5,
        verification = 0x10A6,
        td_debug = 0x10B0,
        bypass = 0x10C0,
        abort_mode = 0x1201,
        reset_mode = 0x1202,
        task_switch_display = 0x1203,
    };

    struct Process {
        eProcessState state = eProcessState_Idle;
        std::uint32_t progId = neural::no_id;
        std::unique_ptr<CIndexPool> pTdPool; ///< its request slots
        void* block = nullptr;               ///< lent by the host
        std::uint32_t tdBase = 0;            ///< of the copies, within the block
        std::uint32_t slotSize = 0;          ///< from one copy to the next
    };

    /// The execution loop exists, and eispPellumInit() has run.
    CNexoProgramManagerFiske(std::uint32_t tag, std::uint32_t depth, int priority);
    ~CNexoProgramManagerFiske() override;

    // --- programs and processes; ids are neural::no_id and results -1 after a refusal ---
    /// `load` is the firmware's own copy of the command.
    std::uint32_t AddProgram(const sCQelCmdProgramLoad& load,
                             ProgramSource source = ProgramSource::host);
    int DeleteProgram(std::uint32_t programId); ///< without processes
    std::uint32_t CreateProcess(std::uint32_t programId, const sCQelCmdHeader* command = nullptr);
    /// Aborts its calls, and waits until all have ended.
    int TerminateProcess(std::uint32_t programId, std::uint32_t processId);

    Process* GetProcInfo(std::uint32_t processId, std::uint32_t programId); ///< null: none such
    std::optional<std::uint32_t> getProcedureCallType(std::uint32_t programId,
                                                      std::uint32_t procedureId);
    /// For so many debug events; with unknownCount, for all of the program's. 0: refused.
    std::uint32_t statsBufferSizeGet(std::uint32_t programId, std::uint32_t events);
    std::uint32_t ProgramCount();
    std::uint32_t ProcessCount();
    const CNexoProgramInfo& Information() const { return info_; }
    void propertyWrite(std::uint32_t id, std::uint32_t value);

    // --- calls (calls.cpp); after false, nobody has heard of the call or ever will ---
    /// The host hears of the call's start and end through program events.
    bool RunProc(const sCQelCmdProcedureCall& call, bool reportStart, bool reportEnd);
    /// The function hears of its start and its end, on the execution loop's task. An abort is an
    /// end.
    bool RunProc2(const sCQelCmdProcedureCall& call, const sCallCompletion& completion);
    static void NexoCallBack(const _sEngineRequest& request, eEngineRequestCallBackEvent event,
                             const RunningRequests* running);

    void WaitForCalls(std::uint32_t programId, std::uint32_t processId); ///< until all have ended

    void loadProgram() { sendMsg({}); }
    void msgHandler(const _sMessage& message, std::uint32_t length) override;
    bool rpcHandler(const _sRpcMsg&, _sRpcMsg&) override { return true; }

    static CNexoProgramManagerFiske* instance;

  private:
    struct Program {
        bool used = false;
        std::unique_ptr<CNexoProgramFiske> pProgram;
        std::uint32_t processes = 0;
    };
    CNexoProgramFiske* Loaded(std::uint32_t programId) const; ///< null: none such
    static bool CopyFirstTDs(const CNexoProgramFiske& program, Process& process);
    void AbortCalls(std::uint32_t programId, std::uint32_t processId);

    bool RunProcInternal(const sCQelCmdProcedureCall& call, _sEngineRequest& request);
    bool ResolveBuffers(const sCQelCmdProcedureCall& call, const CNexoProgramFiske& program,
                        const sCQelCmdProgramOperationNEXOProperty& operation,
                        _sEngineRequest& request) const;
    bool PrepareStatistics(const sCQelCmdProcedureCall& call, _sEngineRequest& request) const;
    void PrepareDump(const sCQelCmdProcedureCall& call);
    bool Dispatch(const _sEngineRequest& request);
    void Release(const _sEngineRequest& request);

    neural::Mutex lock_;
    Program progList[maxProg];
    Process processList[maxProc];
    CIndexPool programIds_{maxProg};
    CIndexPool processIds_{maxProc};
    CNexoProgramInfo info_;
    CNexoEngineClient client_;

    int debugLevel_ = 20;
    std::uint32_t dbgEventMode_ = 0;
    bool verify_ = true;
    bool tdDebug_ = true;
    bool dump_ = false;
    bool tdReadOnly_ = false;
    bool bypass_ = true; ///< requests go to the execution loop, not to a graph engine
    sCQelCmdProcedureCall dumpedCall_ = {};
};
