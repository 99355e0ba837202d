#include "chip/host/neural/neural_host.h"

#include "platform/kedri/registers.h"

#include <algorithm>

namespace chip {

namespace {

constexpr sVersionRecord neural_image = [] {
    sVersionRecord record = {};
    record.shared_base = kedri::shared_base;
    record.shared_size = kedri::shared_size;
    return record;
}();

template <typename Record>
NeuralHost::Status status_in(const std::optional<Record>& answer) {
    return answer ? NeuralHost::Status(answer->header.status) : std::nullopt;
}

template <typename Record>
std::optional<std::uint32_t> result_in(const std::optional<Record>& answer,
                                       std::uint32_t Record::*field) {
    if (status_in(answer) != CQEL_STATUS_SUCCESS) return std::nullopt;
    return *answer.*field;
}

struct BareCommand {
    sCQelCmdHeader header;
};

} // namespace

NeuralHost::NeuralHost(Coprocessor& coprocessor)
    : wrapper_(coprocessor), hardware_(coprocessor, wrapper_.line(neural::reg::event_line),
                                       wrapper_.line(neural::reg::debug_event_line)),
      link_(coprocessor, {wrapper_.scratch(), wrapper_.doorbells()}, neural_image) {}

// --- power ---

bool NeuralHost::boot() {
    wrapper_.reset();
    hardware_.reset();
    return link_.start() && tell(CQEL_CMD_PING) == CQEL_STATUS_SUCCESS;
}

bool NeuralHost::start() {
    return boot() && tell(CQEL_CMD_SET_QEL_PMU_BASE, hardware_.pmu_base) == CQEL_STATUS_SUCCESS &&
           tell(CQEL_CMD_START) == CQEL_STATUS_SUCCESS;
}

bool NeuralHost::send_down(eCQelCmdID id) {
    const sCQelCmdHeader command{0, id, 0};
    const auto send = [&] {
        return commands_.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                              [this](CommandSender::Answer) { is_back_ = true; });
    };
    const auto is_down = [this] {
        return wrapper_.scratch()[4 * pellum::scratch::answer] == pellum_handshake_word;
    };
    is_back_ = false;
    return wait(send) && wait([&] { return is_down() || is_back_; }) && is_down();
}

bool NeuralHost::suspend() {
    if (!send_down(CQEL_CMD_SUSPEND)) return false;
    wrapper_.reset();
    return true;
}

bool NeuralHost::resume() {
    hardware_.power_on();
    return link_.resume() && wait([this] { return is_back_; });
}

bool NeuralHost::power_down() { return send_down(CQEL_CMD_POWER_DOWN); }

// --- commands ---

NeuralHost::Status NeuralHost::tell(eCQelCmdID id) { return status_in(ask<BareCommand>(id)); }

NeuralHost::Status NeuralHost::tell(eCQelCmdID id, std::uint32_t word) {
    return status_in(ask(id, sCQelCmdWord{{}, word}));
}

NeuralHost::Status NeuralHost::set(std::uint32_t property, std::uint32_t value) {
    return status_in(ask(CQEL_CMD_CH_PROPERTY_WRITE, sCQelCmdProperty{{}, 0, property, value}));
}

// --- programs ---

std::optional<std::uint32_t> NeuralHost::load(const sCQelCmdProgramLoad& program) {
    return result_in(ask(CQEL_CMD_LOAD_PROGRAM, program), &sCQelCmdProgramLoad::programId);
}

bool NeuralHost::unload(std::uint32_t program) {
    return tell(CQEL_CMD_UNLOAD_PROGRAM, program) == CQEL_STATUS_SUCCESS;
}

std::optional<std::uint32_t> NeuralHost::create_process(std::uint32_t program) {
    return result_in(ask(CQEL_CMD_CREATE_PROCESS, sCQelCmdProcess{{}, program, 0}),
                     &sCQelCmdProcess::processId);
}

bool NeuralHost::terminate(std::uint32_t program, std::uint32_t process) {
    return status_in(ask(CQEL_CMD_TERMINATE_PROCESS, sCQelCmdProcess{{}, program, process})) ==
           CQEL_STATUS_SUCCESS;
}

std::optional<std::uint32_t> NeuralHost::statistics_size(std::uint32_t program,
                                                         std::optional<std::uint32_t> events) {
    sCQelCmdStatsBufferSize question = {};
    question.programId = program;
    question.dbgEvents = events.value_or(0);
    question.flags = events ? question.countsValid : 0;
    return result_in(ask(CQEL_CMD_STATS_BUFFER_SIZE_GET, question), &sCQelCmdStatsBufferSize::size);
}

bool NeuralHost::call(const sCQelCmdProcedureCall& call) {
    return status_in(ask(CQEL_CMD_PROCEDURE_CALL, call)) == CQEL_STATUS_SUCCESS;
}

std::optional<std::uint32_t> NeuralHost::wait_for_end(std::uint64_t uuid) {
    const std::vector<sCQelCmdProgramEvent>& events = back_channel_.events;
    std::size_t next = 0;
    const bool has_ended = wait([&] {
        while (next < events.size() &&
               (events[next].uuid != uuid || events[next].kind == sCQelCmdProgramEvent::started))
            ++next;
        return next < events.size();
    });
    return has_ended ? std::optional(events[next].kind) : std::nullopt;
}

void NeuralHost::rest(unsigned milliseconds) {
    constexpr std::uint64_t millisecond = 24'000;
    Coprocessor& core = coprocessor();
    const std::uint64_t end = core.now() + milliseconds * millisecond;
    Wakener wakener;
    core.set_alarm(wakener, end);
    while (!core.stopped() && !wait([&] { return core.now() >= end; })) {
    }
    core.set_alarm(wakener, Clock::never);
}

} // namespace chip
