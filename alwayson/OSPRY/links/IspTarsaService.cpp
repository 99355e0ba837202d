#include "alwayson/OSPRY/links/IspTarsaService.h"

#include "alwayson/OSPRY/core/utilities.h"

namespace {

/// From a message of the proximity service.
OSPRYResult parse_state(OSPRYBytes bytes, sQuentiState& state) {
    const OSPRYRequest message{bytes};
    state = {.type = message.read<sQuentiState::Type>()};
    if (state.type == state.proximity_report) {
        if (bytes.size() <= 20) return OSPRY_fail("Tarsa", 249, OSPRY_ERR_GENERAL);
        state.timestamp = message.read<std::uint64_t>(9);
        state.proximity = message.read<std::uint16_t>(17);
        return OSPRY_OK;
    }
    if (state.type != state.detection_mode) return OSPRY_ERR_UNSUPPORTED;
    if (bytes.size() < 2) return OSPRY_fail("Tarsa", 237, OSPRY_ERR_GENERAL);
    state.timestamp = OSPRY_get_current_timestamp();
    state.mode = message.read<std::uint8_t>(1);
    return OSPRY_OK;
}

void log_hexdump(const char* title, OSPRYBytes bytes) {
    constexpr std::size_t row_size = 16;
    RunLoop::pauseHeartbeat();
    OSPRY_log(OSPRY_level::information, "hexdump", 72, "== %s (size=%u) ==", title,
              static_cast<unsigned>(bytes.size()));
    for (std::size_t row = 0; row < bytes.size(); row += row_size) {
        char text[3 * row_size] = {};
        for (std::size_t i = row; i < std::min(row + row_size, bytes.size()); ++i)
            OSPRY_string_append(text, sizeof text, i == row ? "%02x" : " %02x",
                                static_cast<unsigned>(bytes[i]));
        OSPRY_log(OSPRY_level::information, "hexdump", 85, "%08x: %s", static_cast<unsigned>(row),
                  text);
    }
    RunLoop::resumeHeartbeat();
}

} // namespace

OSPRYResult IspTarsaService::init(RunLoop*) {
    constexpr std::uint32_t priority = 20;
    runLoop = RunLoop::create("tarsa", stack_, sizeof stack_, priority);
    if (!runLoop) OSPRY_abort("Tarsa", 44);
    runLoop->enableHeartbeat();
    return OSPRY_OK;
}

void IspTarsaService::start(RunLoop*) {
    proximity_ = OSPRY_service_named("prox");
    control_ = OSPRY_service_named("galdrincontrol");
    GaldrinService::start(runLoop);
}

OSPRYResult IspTarsaService::dispatch(const OSPRYCommand& command) {
    return OSPRY_serve_source_command(runLoop, command) ? OSPRY_OK
                                                        : GaldrinService::dispatch(command);
}

OSPRYResult IspTarsaService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::link::last_payload) return GaldrinService::getProperty(id, request);
    return request.answerBytes({last_payload_, last_length_});
}

OSPRYResult IspTarsaService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::link::hexdump) return GaldrinService::setProperty(id, request);
    if (!request.hasWord(0)) return OSPRY_ERR_BAD_ARGUMENT;
    dumps_ = request.word() != 0;
    return OSPRY_OK;
}

OSPRYResult IspTarsaService::handleMessage(std::uint32_t, OSPRYBytes data, const void*,
                                           const OSPRYReplyHandler* reply) {
    sQuentiState state;
    if (const OSPRYResult result = parse_state(data, state)) return result;
    return sendMessage(kOspryPacketTypeQuentiStateReport, OSPRY_bytes_of(state), reply);
}

OSPRYResult IspTarsaService::subscribe(sQuentiState::Type kind, bool on, OSPRYRequest& request) {
    constexpr std::uint32_t subscription_command = 32;
    if (!proximity_) return OSPRY_fail("Tarsa", 193, OSPRY_ERR_NOT_READY);
    const OSPRYResult result = OSPRY_forward_command(
        proximity_, subscription_command, OSPRY_bytes_of(Subscription{kind, record, on}), request);
    if (result != OSPRY_OK || request.replyLength == 0) return result;
    sQuentiState state;
    if (const OSPRYResult error = parse_state(request.reply.first(request.replyLength), state))
        return error;
    request.replyLength = 0;
    return request.answer(state);
}

OSPRYResult IspTarsaService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    using namespace zeph::link;
    if (code == subscribe_detection || code == unsubscribe_detection)
        return subscribe(sQuentiState::detection_mode, code == subscribe_detection, request);
    if (code != subscribe_proximity && code != unsubscribe_proximity)
        return GaldrinService::processCommand(code, request);

    // For analytics, when the control service carries them.
    constexpr std::uint32_t add_to_sum = 8;
    const std::uint32_t event[] = {code == subscribe_proximity ? 0x30u : 0x31u, 1};
    if (control_) OSPRY_service_call(control_, add_to_sum, event, sizeof event);
    return subscribe(sQuentiState::proximity_report, code == subscribe_proximity, request);
}

void IspTarsaService::notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                             const void* sender) {
    if (kind != link_disabled) return GaldrinService::notify(kind, argument, data, sender);
    if (argument != 0 || !proximity_) return;
    OSPRY_service_notify(proximity_, kind, argument, data, record);
    for (const auto type : {sQuentiState::proximity_report, sQuentiState::detection_mode}) {
        OSPRYRequest without_reply{.sender = record};
        subscribe(type, false, without_reply);
    }
    const std::uint64_t empty_message[] = {OSPRY_get_current_timestamp(), 0};
    publishPayload(projector_report, OSPRY_bytes_of(empty_message));
}

void IspTarsaService::packetReceived(const OSPRYReportHeader& header, OSPRYBytes payload) {
    publishPayload(projector_report, payload);
    last_length_ = OSPRY_iovec_copy(last_payload_, {&payload, 1});
    if (dumps_) log_hexdump("tarsa_payload", payload);
    if (header.kind() == ZephPacketKind::data_with_acknowledgement)
        sendWithStatus(header.type | header.response_bit, ZephPacketKind::acknowledgement,
                       header.value, {});
}
