/*
 * Brings up the proximity service and handles the requests that have nothing to do with reports.
 * init() makes the service's own thread and prepares the front end, setUp() puts the timers on
 * that thread, and start() connects the bus callback and the projector's packets before it lets
 * commands in. A client's subscription doesn't touch the front end itself: it leaves a flag and
 * wakes runCycle() on the service's thread.
 */
#include "alwayson/proximity/QuentiService.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/links/IspTarsaService.h"
#include "alwayson/proximity/log.h"
#include "alwayson/services.h"

namespace {

QuentiService proximity_service;

// clang-format off
constexpr std::uint8_t proximity_descriptor[66] = {
    0x06, 0x00, 0xff, 0x95, 1, 0x15, 0, 0x26, 0xff, 0x00, 0x0a, 8, 0, 0xa1, 0x01,
    // usage   report id   size in bits      input
    0x09, 0xa0, 0x85, 0xa0, 0x76, 0x98, 0x00, 0x82, 0x22, 0x01,
    0x09, 0xa2, 0x85, 0xa2, 0x76, 0x58, 0x04, 0x82, 0x22, 0x01,
    0x09, 0xa1, 0x85, 0xa1, 0x76, 0x18, 0x04, 0x82, 0x22, 0x01,
    0x09, 0xa3, 0x85, 0xa3, 0x76, 0x80, 0x01, 0x82, 0x22, 0x01,
    0x09, 0xa4, 0x85, 0xa4, 0x76, 0x20, 0x01, 0x82, 0x22, 0x01,
    0xc0};
// clang-format on

/// Those that end in "_ECE" are for the host's tools; no mode books them.
constexpr const char* proximity_residencies[] = {"OFF",      "ACT_ECE", "ACT_FULL", "LOW_ECE",
                                                 "LOW_FULL", "PKT_ECE", "PKT_FULL", "MON_ECE",
                                                 "MON_FULL", "TRIGGRD", "HIFREQ"};

} // namespace

// The address is a constant, so the pointer is set before any constructor runs at start-up.
constinit OSPRYService* const OSPRY_services::proximity = &proximity_service;

OSPRYResult QuentiService::init(RunLoop* loop) {
    constexpr std::uint32_t priority = 14;
    const OSPRYBoard& board = OSPRYBoard::get();
    if (!board.proximityRecord) {
        QUENTI_LOG(error, "Board ID check failed, abort init");
        return OSPRY_ERR_GENERAL;
    }
    QUENTI_LOG(information, "Initializing Quenti!\n");
    // The loop runs on a stack inside this object, which lives as long as the program.
    loop_ = RunLoop::create("prox", stack_, sizeof stack_, priority);
    if (!loop_) return OSPRY_ERR_NO_MEMORY;
    // Both timers lead to the same cycle, which has to tell from the state it finds what there is
    // to do.
    scan_timer_.init<&QuentiService::runCycle>(this);
    request_timer_.init<&QuentiService::runCycle>(this);

    // The bus has to be open before front_end_.init(). A failure here is only logged and returned,
    // while one of the front end is also kept in errors_.
    if (!front_end_.bus.open(board)) {
        QUENTI_LOG(error, "Failed to get I2C handle");
        return OSPRY_ERR_GENERAL;
    }
    QUENTI_LOG(information, "Quenti using %s", front_end_.bus.usesScript() ? "SCM" : "I2C");
    if (const OSPRYResult result = front_end_.init()) {
        noteFailure(result);
        return result;
    }

    // Taken only after the front end's init() has succeeded; until then the map is empty.
    settings_.channel_map = front_end_.nvm().defaultMap;
    errors_.set(zeph::proximity::error_flag::uncalibrated);
    front_end_.recalibrateTiming();
    // Both intervals start now, so neither looks overdue to the first cycle.
    recalibrated_at_ = trimmed_at_ = OSPRY_get_current_timestamp();
    // Last, so that each failure above returns without the base class being initialized.
    return OSPRYService::init(loop);
}

OSPRYResult QuentiService::setUp(RunLoop*) {
    QUENTI_LOG(information, "%s:", "start");
    // The timers go on the service's own loop, not on the one passed in, so that runCycle() runs
    // on the thread with the stack made for it.
    loop_->addEventSource(&scan_timer_);
    loop_->addEventSource(&request_timer_);
    return OSPRY_OK;
}

void QuentiService::start(RunLoop*) {
    residency_.setUp(proximity_residencies);
    residency_.publish({0, "Zeph Sensors", "prox"});
    // The callback must return a number, hence the comma: it calls scanFinished() and then yields
    // 0.
    front_end_.bus.attach(
        loop_, [](void* self) { return static_cast<QuentiService*>(self)->scanFinished(), 0u; },
        this);
    QUENTI_LOG(information, "Setting up Tarsa coex manager");
    // The link may be missing. No packets then come from it, and without a session mayStart()
    // holds back no scan.
    if (OSPRYServiceRecord* const link = OSPRY_service_named("isptarsa"))
        OSPRY_require("Quenti", __LINE__,
                      OSPRY_service_register_data_callback(
                          link, QuentiTarsaCoexManager::packetReceived, &coexistence_, this));
    // Set last, since processCommand() turns everything away until the setup above is complete.
    is_ready_ = true;
}

void QuentiService::noteFailure(OSPRYResult result) {
    namespace flag = zeph::proximity::error_flag;
    if (result == OSPRY_OK) return;
    // Any failure other than these two device errors counts as one of power. Flags are only added
    // here, never cleared.
    errors_.set(result == OSPRY_ERR_DEVICE      ? flag::validation
                : result == OSPRY_ERR_NO_DEVICE ? flag::not_found
                                                : flag::power);
}

void QuentiService::requestConfiguration() {
    // The mask lasts until the return, so no interrupt comes between the flag and the signal. The
    // flag is set first, so the cycle that the signal starts finds it.
    const arch::IrqMask masked;
    wants_configuration_ = true;
    request_timer_.signal();
}

OSPRYResult QuentiService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::proximity::serial_number_property)
        return OSPRYService::getProperty(id, request);
    return request.answer(front_end_.nvm().serialNumber);
}

OSPRYResult QuentiService::getPropertyByName(const char* name, OSPRYRequest& request) {
    if (std::strcmp(name, "ZephSupportsCobrel") == 0) return request.answerWord(1);
    return OSPRYService::getPropertyByName(name, request);
}

OSPRYResult QuentiService::getReportDescriptor(OSPRYRequest& request) {
    // Whatever the reason for a failed answer, the caller sees an underrun.
    return request.answer(proximity_descriptor) == OSPRY_OK ? OSPRY_OK : OSPRY_ERR_UNDERRUN;
}

OSPRYResult QuentiService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    constexpr std::uint32_t client_message = 32;
    if (!is_ready_) {
        QUENTI_LOG(error, "Quenti not ready yet!");
        return OSPRY_ERR_NOT_READY;
    }
    return code == client_message ? clientMessage(request)
                                  : OSPRYService::processCommand(code, request);
}

OSPRYResult QuentiService::clientMessage(OSPRYRequest& request) {
    using Clients = QuentiZephClientManager;
    using Subscription = IspTarsaService::Subscription;
    constexpr std::size_t flag_at = offsetof(Subscription, enable);
    QUENTI_LOG(debug, "Zeph Client message received");
    // A message that ends just before the enable byte passes this check, but is then accepted
    // without effect, as is an unknown kind. Only a longer one is certain to hold the byte read
    // below.
    if (request.data.size() < flag_at) return OSPRY_ERR_BAD_ARGUMENT;
    const auto kind = request.read<Clients::Kind>();
    if (request.data.size() == flag_at || kind >= Clients::kinds) return OSPRY_OK;

    // The host can send this command too, and the client's entry function will be called.
    auto* const client = request.read<OSPRYServiceRecord*>(offsetof(Subscription, subscriber));
    // The pointer is only compared with the list's entries, so an unknown one is refused before
    // anything follows it.
    if (std::ranges::count(OSPRY_service_list, client) == 0) return OSPRY_ERR_BAD_ARGUMENT;
    const unsigned subscribes = request.read<std::uint8_t>(flag_at);
    if (kind == Clients::state)
        QUENTI_LOG(debug, "Zeph Client state subscribe : %u", subscribes);
    else
        QUENTI_LOG(debug, "Zeph Client mode subscribe : %u", subscribes);
    if (!subscribes) {
        clients_.unsubscribe(client, kind);
        return OSPRY_OK;
    }

    // A new mode subscriber gets the current mode in the answer. This comes before subscribe(), so
    // a buffer that is too small leaves no subscription behind.
    if (kind == Clients::mode && request.answer(Clients::ModeEvent{kind, mode_}) != OSPRY_OK) {
        QUENTI_LOG(error, "Output buffer too small");
        return OSPRY_ERR_NO_MEMORY;
    }
    const OSPRYResult result = clients_.subscribe(client, kind);
    // The first state subscriber can change what the cycle should do, so it is asked to configure
    // anew; later ones find that done.
    if (result == OSPRY_OK && kind == Clients::state && clients_.stateSubscribers() == 1)
        requestConfiguration();
    return result;
}
