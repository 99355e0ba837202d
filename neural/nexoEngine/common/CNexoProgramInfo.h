#pragma once
// Counts what happens to programs, processes and calls, and on request checks a program's sections
// once more when it comes and goes.

#include "neural/nexoEngine/program/wire.h"

enum eProgramProcedureEventType : std::uint32_t {
    eProgramEvent_loaded,
    eProgramEvent_unloaded,
    eProcessEvent_created,
    eProcessEvent_terminated,
    eProcedureEvent_started,
    eProcedureEvent_completed = 6,
    eProgramProcedureEvent_max,
};

enum eProcedureAbortType : std::uint32_t {
    eProcedureAbort_raisePriority, ///< the list has run to its end
    eProcedureAbort_abortQueue,
    eProcedureAbort_max,
};

class CNexoProgramInfo {
  public:
    CNexoProgramInfo();
    ~CNexoProgramInfo() { instance = nullptr; }
    CNexoProgramInfo(const CNexoProgramInfo&) = delete;
    CNexoProgramInfo& operator=(const CNexoProgramInfo&) = delete;

    // From any task.
    void reportProcedure(eProgramProcedureEventType type);
    void reportAbort(eProcedureAbortType type, std::uint32_t lists); ///< 0 counts as 1
    std::uint32_t count(eProgramProcedureEventType type) const { return events_[type]; }
    std::uint32_t count(eProcedureAbortType type) const { return aborts_[type]; }

    /// 2, 4, 6 and 8 switch something on, the next number switches it off.
    void print(std::uint32_t value);
    // The sections of a load are wired.
    void printCommandInfo(const sCQelCmdProgramLoad& load, int debugLevel) const;
    void printCommandInfo(const sCQelCmdHeader& command, int debugLevel) const;
    void printInfo(const sCQelCmdProgramLoad& load) const;

    static CNexoProgramInfo* instance;

  private:
    enum Switch : unsigned { command_info, program_sections, td_info, operation_info, switches };

    std::uint32_t events_[eProgramProcedureEvent_max] = {};
    std::uint32_t aborts_[eProcedureAbort_max] = {};
    bool on_[switches] = {};
};
