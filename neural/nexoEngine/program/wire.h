#pragma once
// A neural program, a call of one of its procedures, and the call's statistics, as the host and the
// firmware both see them. A program is a descriptor that names up to nine sections in shared
// memory. A procedure runs an operation, which is a chain of TDs (drivers/td/wire.h).

#include <cstddef>
#include <cstdint>

/// What every message between the host and the firmware starts with.
struct sCQelCmdHeader {
    std::uint32_t tag; ///< only in messages to the host
    std::uint16_t id;
    std::uint16_t status;
};

namespace neural {

inline constexpr std::uint16_t load_command = 0x200, create_process_command = 0x202,
                               call_command = 0x204;

/// No program, no process.
inline constexpr std::uint32_t no_id = 0xFFFFFFFF;

enum BufferType : std::uint32_t {
    input_buffer,
    output_buffer,
    scratch_buffer,
    kernel_buffer,
    section_buffer,
    buffer_type_max = 5,
};

} // namespace neural

struct sCQelBufferDescriptor {
    std::uint32_t flags;    ///< bit 0: valid
    std::uint32_t bufIndex; ///< how operations and calls name it
    std::uint32_t type;     ///< a BufferType
    std::uint32_t buffer;   ///< its address
    std::uint32_t unused;
    std::uint32_t size;
    std::uint32_t carried[4];

    constexpr bool valid() const { return flags & 1; }
    constexpr bool present() const { return valid() && buffer != 0; }
    static constexpr sCQelBufferDescriptor of(std::uint32_t bufIndex, neural::BufferType type,
                                              std::uint32_t buffer, std::uint32_t size) {
        return {1, bufIndex, type, buffer, 0, size, {}};
    }
};
static_assert(sizeof(sCQelBufferDescriptor) == 40 && offsetof(sCQelBufferDescriptor, size) == 0x14);

struct sCQelCmdProgramLoad {
    sCQelCmdHeader header;
    sCQelBufferDescriptor genericSection;
    sCQelBufferDescriptor kernelSection; ///< the weights; optional
    sCQelBufferDescriptor tdSection;
    sCQelBufferDescriptor operationSection;
    sCQelBufferDescriptor procedureSection;
    sCQelBufferDescriptor kernelPropSection; ///< optional
    sCQelBufferDescriptor tdPropSection;
    sCQelBufferDescriptor opDbgSection; ///< these two are only dumped
    sCQelBufferDescriptor procPropSection;
    std::uint32_t programId; ///< the answer
    std::uint32_t carried;
};
static_assert(sizeof(sCQelCmdProgramLoad) == 376);
static_assert(offsetof(sCQelCmdProgramLoad, programId) == 0x170);

// --- sections: each is a header that ends with a count, and so many entries ----------------------

inline constexpr std::uint32_t maxBufferPerProgram = 512;
inline constexpr std::uint32_t maxOperationPerProgram = 128;
inline constexpr std::uint32_t maxProcPerProgram = 128;

/// Declares the buffers that calls bring, with the least size of each.
struct sCQelCmdProgramGenericSection {
    using Entry = sCQelBufferDescriptor;
    std::uint32_t format;  ///< 1
    std::uint32_t engines; ///< at most 8
    std::byte carried[508];
    std::uint32_t totalBufferNbr;
};
static_assert(sizeof(sCQelCmdProgramGenericSection) == 0x208);

struct sCQelCmdProgramKernelSectionListHeader {
    struct Entry {
        std::uint32_t carried[2];
        std::uint32_t offset, size; ///< of a block in this section
    };
    std::uint32_t tot;
};

struct sCQelCmdProgramTDSectionListHeader {
    struct Entry {
        std::uint32_t taskId;
        std::uint32_t offset, size; ///< of the TD in the TD section
        std::uint32_t carried[9];
    };
    std::uint32_t tot;
};
static_assert(sizeof(sCQelCmdProgramTDSectionListHeader::Entry) == 48);

struct sCQelCmdProgramOperationNEXOProperty {
    static constexpr std::uint32_t barMax = 8;
    struct Bar {
        std::uint32_t barIndex; ///< the base-address register that gets the buffer's address
        std::uint32_t bufIndex;
    };
    std::uint16_t firstTd;
    std::uint16_t carried;
    std::uint16_t lastTd;  ///< inclusive
    std::uint16_t engines; ///< at most 8
    std::uint32_t barNbr;
    Bar bar[barMax];
};

struct sCQelCmdProgramOperationProperty {
    static constexpr std::uint32_t engineType = 0, typeMax = 3; ///< the others have no TDs to run
    std::uint32_t type;
    sCQelCmdProgramOperationNEXOProperty nexo;
};
static_assert(sizeof(sCQelCmdProgramOperationProperty) == 80);

struct sCQelCmdProgramOperationSectionListHeader {
    using Entry = sCQelCmdProgramOperationProperty;
    std::uint32_t tot;
};

struct sCQelCmdProgramProcedureProperty {
    std::uint32_t offset; ///< of its record, from the end of the section's count
    std::uint32_t size;
};

struct sCQelCmdProgramProcedureSectionListHeader {
    using Entry = sCQelCmdProgramProcedureProperty;
    std::uint32_t tot;
};

struct sCQelCmdProgramProcedureRecord {
    static constexpr std::uint32_t tdType = 0, graphType = 2;
    /// Where the number of the operation stands within the event-mask list.
    static constexpr std::uint32_t operationOffset = 8;
    std::uint32_t type;
    std::uint32_t nbrOfEventMask; ///< 1
    std::uint32_t carried;
    std::uint32_t eventMaskOffset; ///< from the record's start
};

// --- calls ---------------------------------------------------------------------------------------

struct sCQelCmdProcedureCall {
    static constexpr std::uint32_t bufferMax = 64;
    sCQelCmdHeader header;
    std::uint32_t programId, processId, procedureId;
    std::uint32_t unused0;
    std::uint32_t priority; ///< 0 to 7; 0 runs first
    std::uint32_t unused1;
    std::uint64_t uuid; ///< the caller's; comes back in every event
    std::uint32_t nbfOfbuffers;
    std::uint32_t unused2;
    sCQelBufferDescriptor statsBuffer; ///< optional
    sCQelBufferDescriptor buffers[bufferMax];
};
static_assert(sizeof(sCQelCmdProcedureCall) == 2648);
static_assert(offsetof(sCQelCmdProcedureCall, buffers) == 0x58);

/// The end of a statistics buffer: this, then room for `capacity` events.
struct _sCNexoStatsDataDbgEvent {
    struct [[gnu::packed]] Event {
        std::uint32_t tid, nid, type;
        std::uint64_t tick;
    };
    std::uint32_t capacity;
    std::uint32_t stored;
    std::uint32_t seen; ///< also those that didn't fit
};
static_assert(sizeof(_sCNexoStatsDataDbgEvent::Event) == 20);

struct sCNexoStats {
    static constexpr std::uint16_t currentVersion = 0x0100;
    std::uint16_t version;
    std::uint16_t untouched;
    std::uint32_t programId, processId, procedureId;
    std::uint32_t uuidLow, uuidHigh;
    std::uint32_t descriptors; ///< 1: the next two words
    std::uint32_t dbgEventOffset, dbgEventSize;
    _sCNexoStatsDataDbgEvent dbgEvent;

    static constexpr std::uint64_t sizeFor(std::uint64_t events) {
        return sizeof(sCNexoStats) + events * sizeof(_sCNexoStatsDataDbgEvent::Event);
    }
};
static_assert(sizeof(sCNexoStats) == 48 && offsetof(sCNexoStats, dbgEvent) == 36);
