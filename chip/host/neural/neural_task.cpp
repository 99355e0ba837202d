#include "chip/host/neural/neural_task.h"

#include <algorithm>

namespace chip {

namespace {

SharedMemory buffer_for(NeuralHost& host, std::size_t size) {
    return host.coprocessor().lend(std::max<std::size_t>(size, 1));
}

} // namespace

NeuralTask::NeuralTask(NeuralHost& host, const Network& network, const ProgramOptions& options)
    : host_(host), program_(write_program({network}, options)),
      sections_(buffer_for(host, program_.size())),
      input_(buffer_for(host, program_.sizes[0].input)),
      output_(buffer_for(host, program_.sizes[0].output)),
      scratch_(buffer_for(host, program_.scratch_size)), load_(program_.place(sections_)),
      id_(host.load(load_)) {
    if (!id_) return;
    statistics_size_ = host.statistics_size(*id_).value_or(sizeof(sCNexoStats));
    statistics_ = buffer_for(host, statistics_size_);
    process_ = host.create_process(*id_);
}

NeuralTask::~NeuralTask() {
    const bool answers = !host_.coprocessor().stopped();
    if (answers && process_) host_.terminate(*id_, *process_);
    if (answers && id_) host_.unload(*id_);
    for (const SharedMemory& memory : {sections_, input_, output_, scratch_, statistics_})
        if (memory) host_.coprocessor().take_back(memory);
}

std::span<const _sCNexoStatsDataDbgEvent::Event> NeuralTask::debug_events() const {
    using Event = _sCNexoStatsDataDbgEvent::Event;
    const std::size_t room = (statistics_size_ - sizeof(sCNexoStats)) / sizeof(Event);
    return {reinterpret_cast<const Event*>(&statistics() + 1),
            std::min<std::size_t>(statistics().dbgEvent.stored, room)};
}

sCQelCmdProcedureCall NeuralTask::next_call(bool with_statistics, std::uint32_t priority) const {
    static std::uint64_t uuid = 0;
    sCQelCmdProcedureCall call =
        program_.call(0, input_.address, output_.address, scratch_.address);
    call.programId = id_.value_or(neural::no_id);
    call.processId = process_.value_or(neural::no_id);
    call.priority = priority;
    call.uuid = ++uuid;
    if (with_statistics)
        call.statsBuffer = sCQelBufferDescriptor::of(
            0, neural::output_buffer, static_cast<std::uint32_t>(statistics_.address),
            statistics_size_);
    return call;
}

bool NeuralTask::run(bool with_statistics) {
    const sCQelCmdProcedureCall call = next_call(with_statistics);
    return host_.call(call) && host_.wait_for_end(call.uuid) == sCQelCmdProgramEvent::completed;
}

} // namespace chip
