#include "chip/host/neural/program_writer.h"

#include "arch/round_up.h"
#include "neural/drivers/registers.h"
#include "neural/drivers/td/wire.h"

#include <algorithm>
#include <array>
#include <bit>

namespace chip {

namespace td = neural::td;

namespace {

using Bytes = NeuralProgram::Bytes;

constexpr std::size_t td_alignment = 512, section_alignment = 256;
constexpr std::uint32_t all_engines = 3;        ///< as ActiveNE
constexpr std::uint32_t spare_register = 0x100; ///< from here on, nothing listens
constexpr std::uint32_t procedure_record_size = 256;

struct SectionRow {
    Bytes NeuralProgram::*bytes;
    sCQelBufferDescriptor sCQelCmdProgramLoad::*descriptor;
    std::uint32_t index;
};
constexpr SectionRow section_rows[] = {
    {&NeuralProgram::tds, &sCQelCmdProgramLoad::tdSection, NeuralProgram::td_index},
    {&NeuralProgram::kernel, &sCQelCmdProgramLoad::kernelSection, NeuralProgram::kernel_index},
    {&NeuralProgram::generic, &sCQelCmdProgramLoad::genericSection, 1002},
    {&NeuralProgram::operations, &sCQelCmdProgramLoad::operationSection, 1003},
    {&NeuralProgram::procedures, &sCQelCmdProgramLoad::procedureSection, 1004},
    {&NeuralProgram::td_properties, &sCQelCmdProgramLoad::tdPropSection, 1005},
};

std::uint32_t word(std::size_t value) { return static_cast<std::uint32_t>(value); }

/// Answers where they begin.
template <typename T>
std::uint32_t append_all(Bytes& bytes, std::span<const T> values, std::size_t alignment = 1) {
    const std::size_t start = arch::round_up(bytes.size(), alignment);
    bytes.resize(start + values.size_bytes());
    std::ranges::copy(std::as_bytes(values), bytes.data() + start);
    return word(start);
}
template <typename T>
void append(Bytes& bytes, const T& value) {
    append_all<T>(bytes, {&value, 1});
}

class Writer {
  public:
    explicit Writer(const ProgramOptions& options) : options_(options) {}
    void add(const Procedure& procedure);
    NeuralProgram finish();

  private:
    std::uint32_t declare(neural::BufferType type, std::uint32_t size);
    nexo_TD_HEADER_t header(std::uint32_t task, bool is_last) const;
    void add_td(const nexo_TD_HEADER_t& header, const layer::Registers& registers);
    void write_records();

    const ProgramOptions options_;
    NeuralProgram program_;
    std::vector<sCQelBufferDescriptor> buffers_; ///< all but the scratch buffer
    std::vector<sCQelCmdProgramOperationProperty> operations_;
    std::vector<sCQelCmdProgramTDSectionListHeader::Entry> tds_;
};

/// Answers its bufIndex.
std::uint32_t Writer::declare(neural::BufferType type, std::uint32_t size) {
    const std::uint32_t index = NeuralProgram::input_index(0) + word(buffers_.size());
    buffers_.push_back(sCQelBufferDescriptor::of(index, type, 0, size));
    return index;
}

void Writer::add(const Procedure& procedure) {
    program_.scratch_size = std::max(program_.scratch_size, procedure.scratch);
    program_.sizes.push_back({procedure.inputs[0], procedure.output});

    const auto first_td = static_cast<std::uint16_t>(tds_.size());
    program_.tds.resize(arch::round_up(program_.tds.size(), options_.operation_alignment));
    for (std::uint32_t task = 0; const Step& step : procedure.steps) {
        add_td(header(task, task + 1 == procedure.steps.size()), describe(step, program_.kernel));
        ++task;
    }

    sCQelCmdProgramOperationNEXOProperty operation = {
        .firstTd = first_td,
        .carried = static_cast<std::uint16_t>(options_.td_size),
        .lastTd = static_cast<std::uint16_t>(tds_.size() - 1),
        .engines = 8,
        .barNbr = input_bar,
        .bar = {{td_bar, NeuralProgram::td_index},
                {kernel_bar, NeuralProgram::kernel_index},
                {scratch_bar, NeuralProgram::scratch_index}}};
    for (const std::uint32_t size : procedure.inputs) {
        const std::uint32_t bar = operation.barNbr++;
        operation.bar[bar] = {bar, declare(neural::input_buffer, size)};
    }
    operation.bar[output_bar] = {output_bar, declare(neural::output_buffer, procedure.output)};
    operations_.push_back({sCQelCmdProgramOperationProperty::engineType, operation});
}

nexo_TD_HEADER_t Writer::header(std::uint32_t task, bool is_last) const {
    nexo_TD_HEADER_t it = {};
    td::TaskID.put(it.Hdr0, task);
    td::ENE.put(it.Hdr6, td::engine_enables(all_engines));
    if (options_.wrong_links) {
        td::Last.put(it.Hdr0, !is_last);
        it.Hdr5 = 4 * task;
        return it;
    }
    td::Last.put(it.Hdr0, is_last);
    if (is_last) {
        it.Hdr2 = 1 << NEXO_TM_EVENT_FINISH;
        return it;
    }
    const std::size_t own = arch::round_up(program_.tds.size(), td_alignment);
    it.Hdr5 = word(arch::round_up(own + options_.td_size, td_alignment));
    td::NextSize.put(it.Hdr1, options_.td_size / 4 - 1);
    return it;
}

void Writer::add_td(const nexo_TD_HEADER_t& header, const layer::Registers& registers) {
    const auto head = std::bit_cast<std::array<std::uint32_t, 8>>(header);
    std::vector<std::uint32_t> words(head.begin(), head.begin() + header.size() / 4);
    const auto group = [&](std::uint32_t first, std::span<const std::uint32_t> values) {
        std::uint32_t command = 0;
        td::FirstRegister.put(command, first);
        td::MoreWords.put(command, word(values.size() - 1));
        words.push_back(command);
        words.insert(words.end(), values.begin(), values.end());
    };
    std::uint32_t config = 0;
    td::ActiveNE.put(config, all_engines);
    group(td::common_config, {&config, 1});
    group(layer::first_register,
          std::bit_cast<std::array<std::uint32_t, layer::register_count>>(registers));

    // A group has at least two words, so an odd rest starts with one of three.
    constexpr std::uint32_t zeros[2] = {};
    for (const std::size_t end = options_.td_size / 4; words.size() < end;)
        group(spare_register, {zeros, 1 + (end - words.size()) % 2});

    const std::uint32_t offset = append_all<std::uint32_t>(program_.tds, words, td_alignment);
    tds_.push_back({td::TaskID.of(header.Hdr0), offset, word(4 * words.size()), {}});
}

/// The last record ends 4 bytes behind the section, as those of other compilers do.
void Writer::write_records() {
    using Record = sCQelCmdProgramProcedureRecord;
    Bytes& bytes = program_.procedures;
    const std::uint32_t count = word(operations_.size());
    const auto offset = [&](std::uint32_t procedure) {
        return word(4 + count * sizeof(sCQelCmdProgramProcedureProperty) +
                    procedure * procedure_record_size);
    };
    append(bytes, count);
    for (std::uint32_t procedure = 0; procedure < count; ++procedure)
        append(bytes, sCQelCmdProgramProcedureProperty{offset(procedure), procedure_record_size});
    for (std::uint32_t procedure = 0; procedure < count; ++procedure) {
        bytes.resize(4 + offset(procedure));
        append(bytes, Record{Record::tdType, 1, 0, sizeof(Record)});
        bytes.resize(bytes.size() + Record::operationOffset);
        append(bytes, procedure);
    }
    bytes.resize(offset(count));
}

NeuralProgram Writer::finish() {
    using Buffer = sCQelBufferDescriptor;
    NeuralProgram& it = program_;
    append(it.generic, sCQelCmdProgramGenericSection{1, 8, {}, word(1 + buffers_.size())});
    append(it.generic, Buffer::of(it.scratch_index, neural::scratch_buffer, 0, it.scratch_size));
    append_all<Buffer>(it.generic, buffers_);
    append(it.operations, word(operations_.size()));
    append_all<sCQelCmdProgramOperationProperty>(it.operations, operations_);
    append(it.td_properties, word(tds_.size()));
    append_all<sCQelCmdProgramTDSectionListHeader::Entry>(it.td_properties, tds_);
    write_records();
    if (it.kernel.empty()) it.kernel.resize(16); // every operation names it
    return std::move(program_);
}

} // namespace

NeuralProgram write_procedures(std::span<const Procedure> procedures,
                               const ProgramOptions& options) {
    Writer writer(options);
    for (const Procedure& procedure : procedures)
        writer.add(procedure);
    return writer.finish();
}

NeuralProgram write_program(const std::vector<Network>& networks, const ProgramOptions& options) {
    std::vector<Procedure> procedures;
    for (const Network& network : networks)
        procedures.push_back(lay_out(network));
    return write_procedures(procedures, options);
}

std::size_t NeuralProgram::size() const {
    std::size_t total = 0;
    for (const SectionRow& row : section_rows)
        total += arch::round_up((this->*row.bytes).size(), section_alignment);
    return total;
}

sCQelCmdProgramLoad NeuralProgram::place(const SharedMemory& memory) const {
    sCQelCmdProgramLoad load = {};
    load.header.id = neural::load_command;
    std::size_t offset = 0;
    for (const SectionRow& row : section_rows) {
        const Bytes& bytes = this->*row.bytes;
        std::ranges::copy(bytes, memory.data + offset);
        load.*row.descriptor = sCQelBufferDescriptor::of(
            row.index, row.index == kernel_index ? neural::kernel_buffer : neural::section_buffer,
            word(memory.address + offset), word(bytes.size()));
        offset += arch::round_up(bytes.size(), section_alignment);
    }
    return load;
}

sCQelCmdProcedureCall NeuralProgram::call(std::uint32_t procedure, std::uint64_t input,
                                          std::uint64_t output, std::uint64_t scratch) const {
    using Buffer = sCQelBufferDescriptor;
    sCQelCmdProcedureCall it = {};
    it.header.id = neural::call_command;
    it.procedureId = procedure;
    it.nbfOfbuffers = 3;
    it.buffers[0] = Buffer::of(input_index(procedure), neural::input_buffer, word(input),
                               sizes[procedure].input);
    it.buffers[1] = Buffer::of(output_index(procedure), neural::output_buffer, word(output),
                               sizes[procedure].output);
    it.buffers[2] = Buffer::of(scratch_index, neural::scratch_buffer, word(scratch), scratch_size);
    return it;
}

} // namespace chip
