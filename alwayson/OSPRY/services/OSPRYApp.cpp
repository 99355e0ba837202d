// The start and the properties. OSPRYAppCommands.cpp has the commands.

#include "alwayson/OSPRY/services/OSPRYApp.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/power/OSPRYPowerState.h"
#include "alwayson/OSPRY/sensors/Systick.h"
#include "kernel/boot/version.h"
#include "kernel/image.h"
#include "kernel/power/power.h"

#include <utility>

namespace {

constexpr const char* calibrated_audio_services[] = {"arc", "btmspk"};
/// For what(1). Its text is a placeholder, like the module's name.
[[gnu::used]] constexpr char what_string[] = "@(#)PROGRAM:always-on-fw";
constexpr char module_name[] = "Zeph";

/// Starts with a service's id.
using ServiceEntry = std::array<std::uint32_t, 3>;

OSPRYResult app_refuses(std::uint32_t line, OSPRYResult code = OSPRY_ERR_BAD_ARGUMENT) {
    return OSPRY_fail("UmbelApp", line, code);
}

OSPRYResult identify(OSPRYApp&, OSPRYRequest& request) {
    char text[256] = {};
    OSPRY_string_append(text, sizeof text, "Korvo: %s - Client: %s", _kor_version_string,
                        KOR_image.client_version);
    OSPRY_string_append(text, sizeof text, "\nModules:\n    %s\n\n%s", module_name,
                        what_string + std::strlen("@(#)"));
    return request.answerBytes(
        std::as_bytes(std::span(text, std::min(std::strlen(text), request.reply.size()))));
}

OSPRYResult get_audio_calibration(OSPRYApp& app, OSPRYRequest& request) {
    std::byte slots[std::size(calibrated_audio_services)][32] = {};
    for (std::size_t i = 0; i < std::size(slots); ++i) {
        OSPRYRequest part{.reply = slots[i], .sender = request.sender};
        OSPRY_forward_get(OSPRY_service_named(calibrated_audio_services[i]), app.audio_calibration,
                          part);
    }
    return request.answer(slots);
}

OSPRYResult set_audio_calibration(OSPRYApp& app, OSPRYRequest& request) {
    for (const char* const name : calibrated_audio_services)
        OSPRY_forward_set(OSPRY_service_named(name), app.audio_calibration, request);
    return OSPRY_OK;
}

OSPRYResult set_of_one_service(OSPRYApp& app, OSPRYRequest& request) {
    OSPRYServiceRecord* to = nullptr;
    if (!OSPRY_service_find_by_id(request.word(), &to)) return OSPRY_ERR_NO_DEVICE;
    if (to == app.record) return OSPRY_ERR_NOT_PERMITTED; // it would pass it on for ever
    return OSPRY_forward_set(to, app.of_one_service, request);
}

OSPRYResult get_host_wake_counts(OSPRYApp&, OSPRYRequest& request) {
    const OSPRYPowerState::Counts counts = OSPRY_ap_force_wake.counts();
    const std::size_t clients = std::min(OSPRY_ap_force_wake.clients(), counts.size());
    if (request.reply.size() < clients)
        return OSPRY_fail("OSPRY_ap_force_wake", 45, OSPRY_ERR_BAD_ARGUMENT);
    return request.answerBytes(OSPRY_bytes_of(counts).first(clients));
}

} // namespace

/// The host reads in an I/O report how long it has slept, and how often.
void OSPRYApp::followHostState() {
    static constexpr const char* states[] = {"awake", "asleep"};
    host_states_.setUp(states);
    host_states_.publish({0, "Zeph App", "host state"});
    const auto changed = [](void* log, std::uint32_t, std::uint32_t state) {
        static_cast<PowerStateLog*>(log)->enter(state != KOR_POWER_ON);
    };
    _kor_power_register_host_callback(changed, &host_states_);
}

OSPRYResult OSPRYApp::setUp(RunLoop* loop) {
    loop_ = loop;
    followHostState();
    wake_.init<&OSPRYApp::wakeHost>(this);
    load_.init<&OSPRYApp::runLoad>(this);
    dram_request_.init<&OSPRYApp::requestDram>(this);
    panic_.init([](void*) -> std::uint32_t { KOR_abort("scheduled panic"); }, nullptr);
    dram_release_.init(
        [](void* app) {
            static_cast<OSPRYApp*>(app)->held_dram_.release();
            return 0u;
        },
        this);
    held_dram_.init(dramGranted, this);
    kept_dram_.init([](void*) { return 0u; }, nullptr);
    for (RunLoopEventSource* const source : {&wake_, &panic_, &dram_request_, &dram_release_})
        loop->addEventSource(source);
    for (DRAMRunLoopEventSource* const source : {&held_dram_, &kept_dram_})
        loop->addEventSource(source);
    return OSPRY_OK;
}

void OSPRYApp::start(RunLoop*) {
    constexpr std::uint32_t consumer_page = 12, consumer_control = 1;
    if (!OSPRY_service_find(consumer_page, consumer_control, &haptics_) &&
        OSPRY_service_find_by_name("zeph-haptics-audio", &haptics_))
        OSPRY_log(OSPRY_level::information, "UmbelApp", 123,
                  "UmbelApp Haptics Audio Service Found");
}

OSPRYResult OSPRYApp::dispatch(const OSPRYCommand& command) {
    return OSPRY_serve_source_command(loop_, command) ? OSPRY_OK : OSPRYService::dispatch(command);
}

OSPRYResult OSPRYApp::gatherFromAll(OSPRYRequest& request) {
    for (OSPRYServiceRecord* const other : OSPRY_service_list) {
        std::byte entry[sizeof(ServiceEntry)];
        OSPRYRequest part{.reply = entry, .sender = request.sender};
        if (other != record && OSPRY_forward_get(other, of_all_services, part) == OSPRY_OK &&
            part.replyLength == sizeof entry)
            request.answer(entry);
    }
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::scatterToAll(OSPRYRequest& request) {
    for (std::size_t i = 0; i < request.data.size() / sizeof(ServiceEntry); ++i) {
        const auto entry = request.read<ServiceEntry>(i * sizeof(ServiceEntry));
        OSPRYServiceRecord* to = nullptr;
        if (!OSPRY_service_find_by_id(entry[0], &to)) return app_refuses(687, OSPRY_ERR_NO_DEVICE);
        if (to == record) return app_refuses(688, OSPRY_ERR_NOT_PERMITTED);
        if (const OSPRYResult result = OSPRY_forward_set(
                to, of_all_services, {.data = OSPRY_bytes_of(entry), .sender = request.sender}))
            return app_refuses(691, result);
    }
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::setProcessorVote(std::uint32_t wanted) {
    if (wanted > 1) return wanted == 2 ? OSPRY_ERR_UNSUPPORTED : OSPRY_ERR_BAD_ARGUMENT;
    if (std::exchange(holds_vote_, wanted == 1) != (wanted == 1)) _kor_power_vote(holds_vote_);
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::setProcessorState(OSPRYRequest& request) {
    if (!request.hasWord(1)) return app_refuses(715);
    if (request.word() != 1) return app_refuses(716);
    const std::uint32_t on = request.word(1);
    if (on || processor_votes_ > 0) {
        on ? ++processor_votes_ : --processor_votes_;
        _kor_power_vote(on != 0);
    }
    OSPRY_log(OSPRY_level::information, "UmbelApp", 728,
              "Seting ZEPH_CPU power state: %d [count=%d]", static_cast<int>(on),
              static_cast<int>(processor_votes_));
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::pauseWatchdogs(OSPRYRequest& request) {
    constexpr std::uint32_t host_asks = 2;
    const bool pauses = request.word() != 0;
    if (std::exchange(watchdogs_paused_, pauses) == pauses) return OSPRY_OK;
    Systick::get().pause(host_asks, pauses);
    pauses ? RunLoop::pauseHeartbeat() : RunLoop::resumeHeartbeat();
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = OSPRYApp;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> properties[] = {
        {identification, 0, identify},
        {audio_calibration, 0, get_audio_calibration},
        {of_all_services, 0, OSPRY_method<&S::gatherFromAll>},
        {haptics_state, 0,
         [](S& s, R& r) {
             return s.haptics_ ? OSPRY_forward_get(s.haptics_, haptics_state, r) : app_refuses(398);
         }},
        {of_bravin, 0,
         [](S&, R& r) { return OSPRY_forward_get(OSPRY_service_named("bravin"), of_bravin, r); }},
        {host_wake_counts, 0, get_host_wake_counts},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return OSPRYService::getProperty(id, request);
}

OSPRYResult OSPRYApp::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = OSPRYApp;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> properties[] = {
        {processor_vote, 4,
         [](S& s, R& r) {
             return r.data.size() == 4 ? s.setProcessorVote(r.word()) : OSPRY_ERR_BAD_ARGUMENT;
         }},
        {audio_calibration, 0, set_audio_calibration},
        {of_one_service, 4, set_of_one_service},
        {of_all_services, 0, OSPRY_method<&S::scatterToAll>},
        {unavailable, 0,
         [](S&, R& r) { return r.data.empty() ? app_refuses(699) : OSPRY_ERR_UNSUPPORTED; }},
        {of_bravin, 0,
         [](S&, R& r) { return OSPRY_forward_set(OSPRY_service_named("bravin"), of_bravin, r); }},
        {processor_state, 0, OSPRY_method<&S::setProcessorState>},
        {radio_motion, 0,
         [](S&, R& r) {
             return r.data.size() == 4 ? radio_set_motion_gpio(r.word()) : app_refuses(733);
         }},
        {pause_watchdogs, 4, OSPRY_method<&S::pauseWatchdogs>},
    };
    if (id >= first_of_haptics && id <= last_of_haptics)
        return haptics_ ? OSPRY_forward_set(haptics_, id, request) : app_refuses(633);
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return OSPRYService::setProperty(id, request);
}
