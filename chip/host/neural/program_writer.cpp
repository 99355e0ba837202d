#include "chip/host/neural/program_writer.h"

#include "neural/drivers/registers.h"
#include "neural/drivers/td/wire.h"
#include "pellum/round_up.h"

#include <algorithm>
#include <array>
#include <bit>

namespace chip {

namespace td = neural::td;

namespace {

using Bytes = NeuralProgram::Bytes;

enum Bar : std::uint32_t { td_bar, kernel_bar, scratch_bar, output_bar, input_bar };

constexpr std::size_t td_alignment = 512, section_alignment = 256, tensor_alignment = 64;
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
    const std::size_t start = pellum::round_up(bytes.size(), alignment);
    bytes.resize(start + values.size_bytes());
    std::ranges::copy(std::as_bytes(values), bytes.data() + start);
    return word(start);
}
template <typename T>
void append(Bytes& bytes, const T& value) {
    append_all<T>(bytes, {&value, 1});
}

layer::Tensor tensor(const TensorShape& shape, layer::Place place) {
    return {place,
            shape.element,
            shape.zero,
            shape.width,
            shape.height,
            shape.channels,
            shape.channels,
            shape.width * shape.channels,
            1};
}

class Writer {
  public:
    explicit Writer(const ProgramOptions& options) : options_(options) {}
    void add(const Network& network);
    NeuralProgram finish();

  private:
    layer::Registers describe(const NetworkLayer& it, const layer::Tensor& input,
                              const layer::Tensor& output);
    nexo_TD_HEADER_t header(std::uint32_t task, bool is_last) const;
    void add_td(const nexo_TD_HEADER_t& header, const layer::Registers& registers);
    void write_procedures();

    const ProgramOptions options_;
    NeuralProgram program_;
    std::vector<sCQelCmdProgramOperationProperty> operations_;
    std::vector<sCQelCmdProgramTDSectionListHeader::Entry> tds_;
};

/// Results go back and forth between the halves of the scratch buffer; the last is the output.
void Writer::add(const Network& network) {
    const auto works = [](const NetworkLayer& it) {
        return it.operation != layer::Operation::idle;
    };
    std::uint32_t half = tensor_alignment;
    TensorShape shape = network.input;
    for (const NetworkLayer& it : network.layers) {
        shape = it.output(shape);
        half = std::max(half, word(pellum::round_up(shape.size(), tensor_alignment)));
    }
    program_.scratch_size = std::max(program_.scratch_size, 2 * half);
    program_.sizes.push_back({network.input.size(), shape.size()});

    const auto first_td = static_cast<std::uint16_t>(tds_.size());
    auto working = std::ranges::count_if(network.layers, works);
    shape = network.input;
    layer::Tensor input = tensor(shape, {input_bar, 0});
    for (std::uint32_t task = 0; const NetworkLayer& it : network.layers) {
        layer::Tensor output = input;
        if (works(it)) {
            shape = it.output(shape);
            output = --working == 0 ? tensor(shape, {output_bar, 0})
                                    : tensor(shape, {scratch_bar, working % 2 ? half : 0});
        }
        add_td(header(task, task + 1 == network.layers.size()), describe(it, input, output));
        input = output;
        ++task;
    }

    const std::uint32_t procedure = word(operations_.size());
    operations_.push_back({sCQelCmdProgramOperationProperty::engineType,
                           {.firstTd = first_td,
                            .carried = static_cast<std::uint16_t>(options_.td_size),
                            .lastTd = static_cast<std::uint16_t>(tds_.size() - 1),
                            .engines = 8,
                            .barNbr = 5,
                            .bar = {{td_bar, NeuralProgram::td_index},
                                    {kernel_bar, NeuralProgram::kernel_index},
                                    {scratch_bar, NeuralProgram::scratch_index},
                                    {output_bar, NeuralProgram::output_index(procedure)},
                                    {input_bar, NeuralProgram::input_index(procedure)}}}});
}

layer::Registers Writer::describe(const NetworkLayer& it, const layer::Tensor& input,
                                  const layer::Tensor& output) {
    const std::int32_t lowest = output.element == layer::Element::int8 ? -128 : 0;
    return {
        .operation = it.operation,
        .input = input,
        .output = output,
        .window = {it.width, it.height, it.step_x, it.step_y, it.padding.left, it.padding.top},
        .min = std::max(it.min, lowest),
        .max = std::min(it.max, lowest + 255),
        .groups = it.groups,
        .weights = {kernel_bar, append_all<std::int8_t>(program_.kernel, it.weights, 16)},
        .bias = {kernel_bar, append_all<std::int32_t>(program_.kernel, it.bias, 16)},
        .scale = it.scale,
    };
}

nexo_TD_HEADER_t Writer::header(std::uint32_t task, bool is_last) const {
    nexo_TD_HEADER_t it = {};
    td::TaskID.set(it.Hdr0, task);
    td::ENE.set(it.Hdr6, td::engine_enables(all_engines));
    if (options_.wrong_links) {
        td::Last.set(it.Hdr0, !is_last);
        it.Hdr5 = 4 * task;
        return it;
    }
    td::Last.set(it.Hdr0, is_last);
    if (is_last) {
        it.Hdr2 = 1 << NEXO_TM_EVENT_FINISH;
        return it;
    }
    const std::size_t own = pellum::round_up(program_.tds.size(), td_alignment);
    it.Hdr5 = word(pellum::round_up(own + options_.td_size, td_alignment));
    td::NextSize.set(it.Hdr1, options_.td_size / 4 - 1);
    return it;
}

void Writer::add_td(const nexo_TD_HEADER_t& header, const layer::Registers& registers) {
    const auto head = std::bit_cast<std::array<std::uint32_t, 8>>(header);
    std::vector<std::uint32_t> words(head.begin(), head.begin() + header.size() / 4);
    const auto group = [&](std::uint32_t first, std::span<const std::uint32_t> values) {
        std::uint32_t command = 0;
        td::FirstRegister.set(command, first);
        td::MoreWords.set(command, word(values.size() - 1));
        words.push_back(command);
        words.insert(words.end(), values.begin(), values.end());
    };
    std::uint32_t config = 0;
    td::ActiveNE.set(config, all_engines);
    group(td::common_config, {&config, 1});
    group(layer::first_register,
          std::bit_cast<std::array<std::uint32_t, layer::register_count>>(registers));

    // A group has at least two words, so an odd rest starts with one of three.
    constexpr std::uint32_t zeros[2] = {};
    for (const std::size_t end = options_.td_size / 4; words.size() < end;)
        group(spare_register, {zeros, 1 + (end - words.size()) % 2});

    const std::uint32_t offset = append_all<std::uint32_t>(program_.tds, words, td_alignment);
    tds_.push_back({td::TaskID.get(header.Hdr0), offset, word(4 * words.size()), {}});
}

/// The last record ends 4 bytes behind the section, as those of other compilers do.
void Writer::write_procedures() {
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
    append(it.generic, sCQelCmdProgramGenericSection{1, 8, {}, word(1 + 2 * it.sizes.size())});
    append(it.generic, Buffer::of(it.scratch_index, neural::scratch_buffer, 0, it.scratch_size));
    for (std::uint32_t p = 0; p < it.sizes.size(); ++p) {
        const auto [input, output] = it.sizes[p];
        append(it.generic, Buffer::of(it.input_index(p), neural::input_buffer, 0, input));
        append(it.generic, Buffer::of(it.output_index(p), neural::output_buffer, 0, output));
    }
    append(it.operations, word(operations_.size()));
    append_all<sCQelCmdProgramOperationProperty>(it.operations, operations_);
    append(it.td_properties, word(tds_.size()));
    append_all<sCQelCmdProgramTDSectionListHeader::Entry>(it.td_properties, tds_);
    write_procedures();
    if (it.kernel.empty()) it.kernel.resize(16); // every operation names it
    return std::move(program_);
}

} // namespace

NeuralProgram write_program(const std::vector<Network>& networks, const ProgramOptions& options) {
    Writer writer(options);
    for (const Network& network : networks)
        writer.add(network);
    return writer.finish();
}

std::size_t NeuralProgram::size() const {
    std::size_t total = 0;
    for (const SectionRow& row : section_rows)
        total += pellum::round_up((this->*row.bytes).size(), section_alignment);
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
        offset += pellum::round_up(bytes.size(), section_alignment);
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
