// Whether a program and its calls keep the rules of the format. All sums have 64 bits.

#include "neural/nexoEngine/program/CNexoProgramFiske.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

using neural::Section;

namespace {

constexpr std::uint32_t engines_max = 8;

/// The entries' blocks follow each other without overlapping, and end within `limit`.
template <typename Table>
bool ascends(const std::optional<Table>& table, std::uint64_t limit) {
    std::uint64_t end = 0;
    return table && table->all([&](const auto& entry) {
        const bool follows = entry.offset >= end;
        end = std::uint64_t{entry.offset} + entry.size;
        return follows && end <= limit;
    });
}

bool has_good_bars(const sCQelCmdProgramOperationNEXOProperty& operation) {
    return operation.barNbr <= operation.barMax &&
           std::ranges::all_of(std::span(operation.bar, operation.barNbr),
                               [&](const auto& bar) { return bar.barIndex < operation.barMax; });
}

} // namespace

bool CNexoProgramFiske::verifyProgramSection(const sCQelCmdProgramLoad& load,
                                             ProgramSource source) {
    const pellum::Board& board = pellum::board;
    for (const sCQelBufferDescriptor* const it :
         {&load.genericSection, &load.kernelSection, &load.tdSection, &load.operationSection,
          &load.procedureSection, &load.kernelPropSection, &load.tdPropSection}) {
        const bool ends_in_time =
            std::uint64_t{it->buffer} + it->size <= board.shared_base + board.shared_size;
        const bool is_the_hosts = it->buffer == 0 || board.takes(it->buffer, it->size);
        if (ends_in_time && (is_the_hosts || source == ProgramSource::firmware)) continue;
        PELLUM_ERROR(pellum::profile.debug_level,
                     "buffer address out of boundary, load_program failed");
        return false;
    }
    return true;
}

// --- one section each ----------------------------------------------------------------------------

bool CNexoProgramFiske::verifyGenericSection(Section section) {
    const auto header = section.read<sCQelCmdProgramGenericSection>(0);
    const auto buffers = neural::GenericTable::in(section, maxBufferPerProgram);
    return header && header->format == 1 && header->engines <= engines_max && buffers &&
           buffers->size() != 0 && buffers->all([](const sCQelBufferDescriptor& buffer) {
               return buffer.valid() && buffer.type <= neural::buffer_type_max;
           });
}

bool CNexoProgramFiske::verifyOperationSection(Section section) {
    const auto operations = neural::OperationTable::in(section, maxOperationPerProgram);
    return operations && operations->all([](const Operation& it) {
        if (it.type != Operation::engineType) return it.type <= Operation::typeMax;
        return it.nexo.engines <= engines_max && has_good_bars(it.nexo);
    });
}

bool CNexoProgramFiske::verifyProcedureSection(Section section) {
    return ascends(neural::ProcedureTable::in(section), section.bytes().size());
}

bool CNexoProgramFiske::verifyKernelPropSection(Section section) {
    return ascends(neural::KernelTable::in(section), section.bytes().size());
}

bool CNexoProgramFiske::verifyTdSection(Section tdProp, std::uint32_t tdSectionSize) {
    return ascends(neural::TDTable::in(tdProp), tdSectionSize);
}

// --- the whole -----------------------------------------------------------------------------------

bool CNexoProgramFiske::verifyProgram() const {
    const sCQelCmdProgramLoad& it = load_;
    const bool complete = it.genericSection.present() && it.tdSection.present() &&
                          it.tdPropSection.present() && it.operationSection.present() &&
                          it.procedureSection.present() &&
                          (!it.kernelSection.valid() || it.kernelSection.present());
    return Passes(complete, "sections") &&
           Passes(verifyGenericSection(Section(it.genericSection)), "generic section") &&
           Passes(verifyOperationSection(Section(it.operationSection)), "operation section") &&
           Passes(verifyProcedureSection(Section(it.procedureSection)), "procedure section") &&
           Passes(!it.kernelPropSection.valid() ||
                      verifyKernelPropSection(Section(it.kernelPropSection)),
                  "kernel property section") &&
           Passes(verifyTdSection(Section(it.tdPropSection), it.tdSection.size),
                  "TD property section") &&
           Passes(verifyTDs(), "TD section") && Passes(verifyBAR(), "base addresses");
}

bool CNexoProgramFiske::verifyTDs() const {
    namespace td = neural::td;
    for (const Operation& operation : operations()) {
        if (operation.type != Operation::engineType) continue;
        const std::span chain = Chain(operation);
        for (std::uint32_t i = 0; i < chain.size(); ++i) {
            nexo_TD_HEADER_t header = {};
            std::memcpy(&header, bytes(chain[i]).data(), td::size_min);
            if (td::TaskID.of(header.Hdr0) != i || chain[i].taskId != i) return false;
            if (i + 1 == chain.size()) break;
            const TD& next = chain[i + 1];
            if (header.Hdr5 != next.offset || 4 * td::NextSize.of(header.Hdr1) + 4 != next.size)
                return false;
        }
    }
    return true;
}

bool CNexoProgramFiske::verifyBAR() const {
    if (load_.kernelSection.valid() && load_.kernelSection.size == 0) return false;
    return std::ranges::all_of(operations(), [this](const Operation& it) {
        return it.type != Operation::engineType || checkBarEachNexoOp(it.nexo);
    });
}

bool CNexoProgramFiske::checkBarEachNexoOp(
    const sCQelCmdProgramOperationNEXOProperty& operation) const {
    const auto names_one = [this](const auto& bar) {
        const std::uint32_t index = bar.bufIndex;
        const bool is_tds = index == load_.tdSection.bufIndex;
        const bool is_kernel = load_.kernelSection.valid() && index == load_.kernelSection.bufIndex;
        const auto declared = std::ranges::count(buffers_.all(), index, &Declaration::bufIndex);
        return is_tds + is_kernel + declared == 1;
    };
    return has_good_bars(operation) &&
           std::ranges::all_of(std::span(operation.bar, operation.barNbr), names_one);
}

bool CNexoProgramFiske::verifyProcedure(const sCQelCmdProcedureCall& call) const {
    if (call.nbfOfbuffers == 0 || call.nbfOfbuffers > call.bufferMax) return false;
    return std::ranges::all_of(std::span(call.buffers, call.nbfOfbuffers), [&](const auto& buffer) {
        const std::uint32_t index = buffer.bufIndex;
        const std::span all = buffers_.all();
        if (!buffer.valid() || index == load_.tdSection.bufIndex ||
            (load_.kernelSection.valid() && index == load_.kernelSection.bufIndex) ||
            std::ranges::count(all, index, &Declaration::bufIndex) != 1)
            return false;
        const Declaration& declared = *std::ranges::find(all, index, &Declaration::bufIndex);
        return declared.valid && declared.size != 0 && declared.size <= buffer.size;
    });
}
