#pragma once
// One loaded program. Setting it up wires its sections, copies what later calls need of its tables,
// and rewrites its TD headers so that the TDs of each operation form a chain that reports its end.
//
// Set-up checks all that the firmware's own safety rests on; verification, which can be switched
// off, checks that the program makes sense. Not thread-safe: the program manager's lock is held.

#include "neural/common/misc/resources.h"
#include "neural/drivers/td/wire.h"
#include "neural/nexoEngine/program/sections.h"
#include "pellum/containers/CIndexPool.h"
#include "pellum/objects/CObject.h"

struct NEXORegs_t;

/// The host's sections must lie in its own memory; the firmware's may lie in its image.
enum class ProgramSource : std::uint8_t { host, firmware };

class CNexoProgramFiske final : public CObject {
  public:
    static constexpr std::uint32_t unknownCount = 0xFFFFFFFF;
    using Operation = sCQelCmdProgramOperationProperty;
    struct TD {
        std::uint32_t taskId, offset, size;
    };
    struct Procedure {
        std::uint32_t type, operationIndex;
    };

    CNexoProgramFiske(const char* name, CObject* parent);
    ~CNexoProgramFiske() override;

    // --- setting up; after a failure, too, UnSetProgram() follows ---
    void enableFullEvent(bool on) { fullEvent_ = on; } ///< every TD reports its start and end
    void enableTDReadOnly(bool on) { tdReadOnly_ = on; }
    /// With `tdDebug`, task ids are checked and the TDs' own debug events enabled. When it fails,
    /// no TD has been written.
    bool SetProgram(const sCQelCmdProgramLoad& load, bool tdDebug);
    void UnSetProgram();

    // --- what has been set up ---
    const sCQelCmdProgramLoad& load() const { return load_; }
    std::span<const Operation> operations() const { return operations_.all(); }
    std::span<const TD> tds() const { return tds_.all(); } ///< all lie within the TD section
    std::span<const Procedure> procedures() const { return procInfo_.all(); }
    std::span<std::byte> bytes(const TD& td) const;
    std::uint32_t getTotalDbgEvent() const { return totDbgEvent_; }
    /// Nothing, after an error line, for a procedure that can't be called.
    std::optional<std::uint32_t> getProcedureCallType(std::uint32_t procedureId) const;

    // --- verification (verification.cpp) ---
    /// Whether the sections lie where they may. Comes before anything else touches them.
    static bool verifyProgramSection(const sCQelCmdProgramLoad& load, ProgramSource source);
    bool verifyProgram() const;
    bool verifyProcedure(const sCQelCmdProcedureCall& call) const;
    static bool verifyGenericSection(neural::Section section);
    static bool verifyKernelPropSection(neural::Section section);
    static bool verifyOperationSection(neural::Section section);
    static bool verifyProcedureSection(neural::Section section);
    static bool verifyTdSection(neural::Section tdProp, std::uint32_t tdSectionSize);

    // --- files on the host, for debugging (dumps.cpp) ---
    static void SaveProgram(const sCQelCmdProgramLoad& load, ProgramSource source);
    static void SaveProcedureCall(const sCQelCmdProcedureCall& call);

  private:
    struct Declaration {
        std::uint32_t bufIndex, size;
        bool valid;
    };
    /// The firmware's copy of a table.
    template <typename T>
    class Copy {
      public:
        bool allocate(std::size_t count) {
            entries_.reset(new (std::nothrow) T[count]());
            count_ = entries_ ? count : 0;
            return entries_ != nullptr;
        }
        std::span<T> all() const { return {entries_.get(), count_}; }

      private:
        std::unique_ptr<T[]> entries_;
        std::size_t count_ = 0;
    };
    /// What all programs share.
    struct Shared {
        static constexpr std::size_t images = 2;
        neural::Mutex mutexGlobal;
        std::uint32_t refCount = 0;
        std::unique_ptr<NEXORegs_t> pOutNexo[images];
        CIndexPool pNexoRegIdxPool{images};
        std::size_t tdsKept = 0; ///< in the copies of all programs
    };

    /// Logs which step of setting a program up has failed.
    bool Passes(bool step, const char* what) const;
    bool MapProgram();
    void UnMapProgram();
    bool parseGeneric();
    bool parseTdProp();
    bool parseOperation();
    bool parseProc();

    // patching.cpp
    bool PrepareTDs(bool tdDebug);
    bool CheckOperation(std::span<const TD> chain, NEXORegs_t& image, bool tdDebug) const;
    void updateTdPropOneOperation(std::span<const TD> chain, NEXORegs_t& image, bool tdDebug);
    void Link(nexo_TD_HEADER_t& header, const TD& next) const;
    std::span<const TD> Chain(const Operation& operation) const; ///< empty: no such TDs

    bool verifyTDs() const;
    bool verifyBAR() const;
    bool checkBarEachNexoOp(const sCQelCmdProgramOperationNEXOProperty& operation) const;

    sCQelCmdProgramLoad load_ = {};
    std::size_t wired_ = 0; ///< how far MapProgram() has come
    Copy<Declaration> buffers_;
    Copy<Operation> operations_;
    Copy<TD> tds_;
    Copy<Procedure> procInfo_;
    std::uint32_t totDbgEvent_ = unknownCount;
    bool fullEvent_ = false;
    bool tdReadOnly_ = false;

    static Shared* shared;
};
