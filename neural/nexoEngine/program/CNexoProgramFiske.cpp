#include "neural/nexoEngine/program/CNexoProgramFiske.h"

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/drivers/tm/CQelTMDrv.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <utility>

using neural::Section;

CNexoProgramFiske::Shared* CNexoProgramFiske::shared = nullptr;

namespace {

struct WiredSection {
    const char* name;
    sCQelBufferDescriptor sCQelCmdProgramLoad::*descriptor;
    bool required;
};
/// The others are for the engine alone, or only dumped.
constexpr WiredSection wired_sections[] = {
    {"genericSection", &sCQelCmdProgramLoad::genericSection, true},
    {"tdSection", &sCQelCmdProgramLoad::tdSection, true},
    {"tdPropSection", &sCQelCmdProgramLoad::tdPropSection, true},
    {"operationSection", &sCQelCmdProgramLoad::operationSection, false},
    {"procedureSection", &sCQelCmdProgramLoad::procedureSection, false},
    {"kernelPropSection", &sCQelCmdProgramLoad::kernelPropSection, false},
};

/// TD numbers have 16 bits, and so has a list's count.
constexpr std::uint32_t tds_per_program_max = 0xFFFF;
/// The copies of all programs' TD tables get 3 MiB, so that a host can't use up the heap.
constexpr std::size_t tds_kept_max = 256 * 1024;

/// The record of a procedure; nothing when the words that count lie outside it or its section. The
/// rest of it may: offsets count from behind the section's first word, sizes don't.
std::optional<CNexoProgramFiske::Procedure> read_procedure(Section section,
                                                           sCQelCmdProgramProcedureProperty place) {
    using Record = sCQelCmdProgramProcedureRecord;
    const std::uint64_t start = sizeof(std::uint32_t) + std::uint64_t{place.offset};
    const auto type = section.read<std::uint32_t>(start);
    if (!type) return std::nullopt;
    if (*type != Record::tdType) return {{*type, 0}};

    const auto record = section.read<Record>(start);
    if (!record || record->nbrOfEventMask != 1) return std::nullopt;
    const std::uint64_t offset = std::uint64_t{record->eventMaskOffset} + Record::operationOffset;
    const auto operation = section.read<std::uint32_t>(start + offset);
    if (!operation || offset + sizeof(*operation) > place.size) return std::nullopt;
    return {{*type, *operation}};
}

} // namespace

CNexoProgramFiske::CNexoProgramFiske(const char* name, CObject* parent) : CObject(name, parent) {
    if (shared == nullptr) {
        shared = neural::make<Shared>("pNexoRegIdxPool").release();
        for (auto& pOutNexo : shared->pOutNexo) {
            pOutNexo.reset(new (std::nothrow) NEXORegs_t); // not cleared: 3 MiB, one word is read
            PELLUM_CHECK(ASSERT, pOutNexo);
        }
    }
    const CScopedLock guard(shared->mutexGlobal);
    ++shared->refCount;
}

CNexoProgramFiske::~CNexoProgramFiske() {
    UnSetProgram();
    {
        const CScopedLock guard(shared->mutexGlobal);
        if (--shared->refCount != 0) return;
    }
    delete std::exchange(shared, nullptr);
}

bool CNexoProgramFiske::SetProgram(const sCQelCmdProgramLoad& load, bool tdDebug) {
    load_ = load;
    load_.carried = 0;
    return MapProgram() && Passes(parseGeneric(), "buffers") &&
           Passes(parseTdProp(), "table of task descriptors") &&
           Passes(parseOperation(), "operations") && Passes(parseProc(), "procedures") &&
           Passes(PrepareTDs(tdDebug), "task descriptors");
}

bool CNexoProgramFiske::Passes(bool step, const char* what) const {
    if (!step) PELLUM_ERROR(debugLevel_, "load_program failed at its %s\n", what);
    return step;
}

void CNexoProgramFiske::UnSetProgram() {
    UnMapProgram();
    shared->tdsKept -= tds().size();
    buffers_ = {};
    operations_ = {};
    tds_ = {};
    procInfo_ = {};
    totDbgEvent_ = unknownCount;
}

std::span<std::byte> CNexoProgramFiske::bytes(const TD& td) const {
    return Section(load_.tdSection).bytes().subspan(td.offset, td.size);
}

std::optional<std::uint32_t>
CNexoProgramFiske::getProcedureCallType(std::uint32_t procedureId) const {
    using Record = sCQelCmdProgramProcedureRecord;
    if (procedureId >= procedures().size()) {
        PELLUM_ERROR(debugLevel_, "getProcedureCallType(): invalid procedureId=%d, tot=%d\n",
                     procedureId, static_cast<int>(procedures().size()));
        return std::nullopt;
    }
    const std::uint32_t type = procedures()[procedureId].type;
    if (type == Record::tdType || type == Record::graphType) return type;
    PELLUM_ERROR(debugLevel_, "getProcedureCallType(): invalid procedureType=%d\n", type);
    return std::nullopt;
}

// --- wiring --------------------------------------------------------------------------------------

bool CNexoProgramFiske::MapProgram() {
    for (const auto& [name, descriptor, required] : wired_sections) {
        const sCQelBufferDescriptor& section = load_.*descriptor;
        const std::span bytes = Section(section).bytes();
        if (bytes.empty() ? required
                          : CMMU::Instance()->WireShared(bytes.data(), bytes.size(), 0, __LINE__)) {
            PELLUM_ERROR(debugLevel_, "Map %s failed (addr:0x%x, size:0x%x)\n", name,
                         section.buffer, section.size);
            return false;
        }
        ++wired_;
    }
    return true;
}

void CNexoProgramFiske::UnMapProgram() {
    for (const WiredSection& row : std::span(wired_sections, std::exchange(wired_, 0))) {
        const sCQelBufferDescriptor& section = load_.*row.descriptor;
        const std::span bytes = Section(section).bytes();
        if (!bytes.empty() &&
            CMMU::Instance()->UnwireShared(bytes.data(), bytes.size(), 0, __LINE__) != 0)
            PELLUM_ERROR(debugLevel_, "Unmap %s failed (addr:0x%x, size:0x%x)\n", row.name,
                         section.buffer, section.size);
    }
}

// --- copying the tables --------------------------------------------------------------------------

/// Only verification needs the declarations: a table that makes no sense declares nothing.
bool CNexoProgramFiske::parseGeneric() {
    const auto table = neural::GenericTable::in(Section(load_.genericSection), maxBufferPerProgram);
    if (!table) return true;
    if (!buffers_.allocate(table->size())) return false;
    for (std::uint32_t i = 0; Declaration & kept : buffers_.all()) {
        const sCQelBufferDescriptor buffer = (*table)[i++];
        kept = {buffer.bufIndex, buffer.size, buffer.valid()};
    }
    return true;
}

bool CNexoProgramFiske::parseTdProp() {
    const auto table = neural::TDTable::in(Section(load_.tdPropSection), tds_per_program_max);
    if (!table || shared->tdsKept + table->size() > tds_kept_max || !tds_.allocate(table->size()))
        return false;
    shared->tdsKept += table->size();
    for (std::uint32_t i = 0; TD & kept : tds_.all()) {
        const auto td = (*table)[i++];
        kept = {td.taskId, td.offset, td.size};
        if (!Section(load_.tdSection).holds(td.offset, td.size)) return false;
    }
    return true;
}

bool CNexoProgramFiske::parseOperation() {
    const Section section(load_.operationSection);
    const auto table = neural::OperationTable::in(section, maxOperationPerProgram);
    if (!load_.operationSection.valid() || !table) return false;
    // Early compilers leave the count of their only operation at 0.
    const std::uint32_t count = std::max(table->size(), 1u);
    if (!section.holds(sizeof(count), count * sizeof(Operation)) || !operations_.allocate(count))
        return false;
    if (table->size() == 0) std::memcpy(section.bytes().data(), &count, sizeof(count));
    std::memcpy(operations_.all().data(), &section.bytes()[sizeof(count)],
                count * sizeof(Operation));

    if (count > 1) {
        NEURAL_TRACE(debugLevel_, "Received an program whose has more than 1 operation : %d",
                     count);
        return true;
    }
    operations_.all()[0].nexo.firstTd = 0;
    operations_.all()[0].nexo.lastTd = static_cast<std::uint16_t>(tds().size() - 1);
    return true;
}

bool CNexoProgramFiske::parseProc() {
    const Section section(load_.procedureSection);
    const auto table = neural::ProcedureTable::in(section, maxProcPerProgram);
    if (!load_.procedureSection.valid() || !table || !procInfo_.allocate(table->size()))
        return false;
    for (std::uint32_t i = 0; Procedure & kept : procInfo_.all()) {
        const auto procedure = read_procedure(section, (*table)[i++]);
        if (!procedure) return false;
        kept = {procedure->type, operations().size() == 1 ? 0 : procedure->operationIndex};
        if (kept.operationIndex >= operations().size()) return false;
    }
    return true;
}
