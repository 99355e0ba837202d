/*
 * Lays a program and the buffers for its calls into one block of lent memory and drives it through
 * the host. A subject goes from start() through calls to stop(), and may then start again; the ids
 * kept in between tell stop() how much there is to undo. Calls are built first and sent
 * separately, so a test can alter them on the way. The fixture's functions at the end sort the
 * events that the host has received and count what the firmware holds.
 */
#include "neural/nexoEngine/test/subject.h"

#include "arch/round_up.h"
#include "pellum/hardware/CMMU.h"

// Weight 1 and bias 1 make each layer add one, so five layers turn an input of 0 into 5.
chip::Network counting_network(std::uint32_t layers) {
    const chip::NetworkLayer add_one{
        .operation = chip::layer::Operation::convolution, .weights = {1}, .bias = {1}};
    return {{4, 4, 1}, std::vector(layers, add_one)};
}

std::uint32_t rounds(const char* variable, std::uint32_t usual) {
    const char* const text = std::getenv(variable);
    // A text that doesn't start with a number counts as 0, and the run is then empty.
    return text != nullptr ? static_cast<std::uint32_t>(std::atol(text)) : usual;
}

// The members are initialised in the order of their declaration, which matters here: the size of
// the block comes from the program, and place() needs the block.
Subject::Subject(chip::NeuralHost& host, const std::vector<chip::Network>& networks,
                 const chip::ProgramOptions& options)
    : program(chip::write_program(networks, options)),
      memory(host.coprocessor().lend(program.size() + parts * part_size(program))),
      load(program.place(memory)), host_(host) {}

// All parts get the size of the largest need, so one multiplication finds any of them. A need of
// 1100 bytes is rounded up to 1152, and no part is smaller than the 1024 for statistics.
std::size_t Subject::part_size(const chip::NeuralProgram& program) {
    std::uint32_t size = std::max(program.scratch_size, statistics_size);
    for (const auto [input, output] : program.sizes)
        size = std::max({size, input, output});
    return arch::round_up(size, 64);
}

void Subject::restore() { load = program.place(memory); }

// If the process can't be created, the id of the program stays, so that stop() still unloads it.
// Starting twice without a stop would lose the first ids.
bool Subject::start() {
    id = host_.load(load);
    if (id) process = host_.create_process(*id);
    return process.has_value();
}

bool Subject::stop() {
    // The process has to go before its program. If that fails, unloading isn't tried, and the ids
    // are forgotten in either case.
    const bool done = (!process || host_.terminate(*id, *process)) && (!id || host_.unload(*id));
    id = process = std::nullopt;
    return done;
}

sCQelCmdProcedureCall Subject::call(std::uint32_t priority, std::uint32_t procedure) const {
    // Shared by all subjects, so no two calls of a test run have the same uuid. The upper half
    // isn't zero, so a uuid cut to 32 bits matches none.
    static std::uint64_t uuid = std::uint64_t{7} << 32;
    sCQelCmdProcedureCall it =
        program.call(procedure, memory.address + offset(input_part),
                     memory.address + offset(output_part), memory.address + offset(scratch_part));
    // Without a program or process the call can still be built and carries no_id.
    it.programId = id.value_or(neural::no_id);
    it.processId = process.value_or(neural::no_id);
    it.priority = priority;
    it.uuid = ++uuid;
    return it;
}

sCQelCmdProcedureCall Subject::with_statistics(sCQelCmdProcedureCall call,
                                               std::uint32_t size) const {
    const auto address = static_cast<std::uint32_t>(memory.address + offset(statistics_part));
    call.statsBuffer = sCQelBufferDescriptor::of(0, neural::output_buffer, address, size);
    return call;
}

std::optional<std::uint32_t> Subject::run(const sCQelCmdProcedureCall& call) {
    // Empty if the host's call was refused, so a test can tell that from any kind of end.
    return host_.call(call) ? host_.wait_for_end(call.uuid) : std::nullopt;
}

std::uint64_t Subject::send(std::uint32_t priority) {
    const sCQelCmdProcedureCall it = call(priority);
    // A refusal fails the test but doesn't end it, and the uuid is returned all the same.
    EXPECT_TRUE(host_.call(it));
    return it.uuid;
}

std::span<std::byte> Subject::input(std::uint32_t procedure) const {
    return {memory.data + offset(input_part), program.sizes[procedure].input};
}

std::span<std::byte> Subject::output(std::uint32_t procedure) const {
    return {memory.data + offset(output_part), program.sizes[procedure].output};
}

sCNexoStats& Subject::statistics() const {
    return *reinterpret_cast<sCNexoStats*>(memory.data + offset(statistics_part));
}

std::span<const _sCNexoStatsDataDbgEvent::Event> Subject::debug_events() const {
    // The events follow the statistics directly, and their number comes from what the firmware has
    // stored there.
    return {reinterpret_cast<const _sCNexoStatsDataDbgEvent::Event*>(&statistics() + 1),
            statistics().dbgEvent.stored};
}

std::vector<std::uint32_t> NeuralEngine::kinds(std::uint64_t uuid) {
    std::vector<std::uint32_t> all;
    for (const ProgramEvent& event : events())
        if (event.uuid == uuid) all.push_back(event.kind);
    return all;
}

std::vector<std::uint64_t> NeuralEngine::ended() {
    std::vector<std::uint64_t> all;
    // Whatever isn't a start counts as an end, be it completion or abortion.
    for (const ProgramEvent& event : events())
        if (event.kind != event.started) all.push_back(event.uuid);
    return all;
}

NeuralEngine::Holdings NeuralEngine::holdings() {
    // Work that is still under way would make two counts differ, so the firmware gets time to
    // finish first.
    host.rest(5);
    Holdings it = {0, host.link().memory().blocks().size(), 0, 0, host.hardware().domains_on()};
    // These three belong to the firmware's own objects and are read on one of its tasks.
    on_firmware([&] {
        it.wired_ranges = CMMU::Instance()->WiredRanges();
        it.programs = Manager::instance->ProgramCount();
        it.processes = Manager::instance->ProcessCount();
    });
    return it;
}
