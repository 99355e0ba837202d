#pragma once
// Runs the built-in networks for the camera's firmware; wire.h has what the two say. Every network
// is loaded once, with one process, so loading and unloading only hand ids out and take them back.
//
// The server's task does all the work. The media bus and the execution loop leave their news and
// signal it, so neither ever waits for the server. A request that breaks the rules goes back as it
// came, after an error line.

#include "neural/common/misc/resources.h"
#include "neural/nexoEngine/common/engine_request.h"
#include "neural/server/wire.h"
#include "pellum/filters/CFilter.h"
#include "pellum/mediabus/Inbox.h"

#include <atomic>

class CNexoServer final : public CFilter {
  public:
    /// The program manager and the media-bus manager exist.
    CNexoServer(const char* name, CObject* parent, int priority);
    ~CNexoServer() override;

    // --- for the controller's task ---
    void RegSapService();
    bool SapRegistered() const { return sapRegistered_; }
    int ProgramSetup(); ///< comes back when it is done; -1 the second time
    int ProgramCount() const { return programs_; }
    bool HasProgram(std::uint32_t programId) const;
    bool HasProcess(std::uint32_t processId) const;
    void ProgramInfo() const;

    using CObject::Info;
    int Info() const override;

    static CNexoServer* instance;

  private:
    using Letter = pellum::mediabus::Inbox::Letter;
    using Packet = sNexoIpcProgCallSubPacket;
    enum Opcode : std::int32_t { propertyWrite, propertyRead, programSetup };
    /// Where there are two, the second is the next number.
    enum TracePoint : std::uint32_t {
        trace_life = 0,
        trace_describe = 2,
        trace_load = 4,
        trace_unload = 6,
        trace_call = 10,
        trace_received = 11,
        trace_slot = 12,
    };
    struct ProgProcInfo {
        std::uint32_t progId = neural::no_id, procId = neural::no_id;
        bool valid = false;
    };
    struct Call {
        enum State : std::uint8_t { free, running, done, aborted };
        std::atomic<State> state = free; ///< the execution loop ends it
        sNexoIpcProgramCallParam param;
    };
    static constexpr std::size_t callsInFlight = 4;

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    static void Trace(std::uint32_t point, std::uint32_t word = 0);

    // --- builtin_programs.cpp ---
    void CmdProgramSetup();
    bool InitProgrm(std::uint32_t slot);
    void ProgramRelease(std::uint32_t slot);
    sCQelBufferDescriptor IoBuffer(std::uint32_t slot, std::uint32_t procedure,
                                   std::uint32_t n) const;

    // --- requests.cpp: a handler answers why it refuses, or null ---
    static int SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* message, unsigned,
                                      void* subPacket, unsigned subPacketSize, void* server);
    static void myProcCb(std::uint32_t programId, std::uint32_t processId,
                         std::uint32_t procedureId, std::uint64_t uuid,
                         eEngineRequestCallBackEvent event, void* server, std::uintptr_t call);
    int SignalProcessor(SEMA) override;
    bool ProcessSubPacket(const Letter& request);
    const char* Serve(const Letter& request, Packet packet);
    const char* GetProgramDescription(std::uint32_t slot, std::span<std::byte> block);
    const char* LoadProgram(std::uint32_t slot, std::span<std::byte> block);
    const char* UnloadProgram(std::uint32_t slot, std::span<std::byte> block);
    const char* CallProcedure(const sCDMediaBusManagerRecvBufMsg& message, const Packet& packet);
    void AnswerEndedCalls();
    void Return(const sCDMediaBusManagerRecvBufMsg& message, const void* subPacket, unsigned size);
    void Send(const sNexoIpcProgramCallParam& buffers, const void* subPacket, unsigned size);

    sCQelCmdProgramLoad progIn[maxProgramServerSupported] = {};
    void* progInTd[maxProgramServerSupported] = {};
    ProgProcInfo progProcInfo[maxProgramServerSupported];
    int programs_ = 0;
    bool sapRegistered_ = false, programSetupDone_ = false;

    const SEMA news_ = neural::signal_semaphore("news != (SEMA)0");
    pellum::mediabus::Inbox requests_{callsInFlight};
    Call calls_[callsInFlight];          ///< a ring: the engine ends them in their order
    std::size_t begun_ = 0, ended_ = 0;  ///< calls so far
    sCQelCmdProcedureCall command_ = {}; ///< too large for the stack
    std::uint64_t served_[neural::link::answered] = {}; ///< by command
    std::uint64_t completed_ = 0;
};
