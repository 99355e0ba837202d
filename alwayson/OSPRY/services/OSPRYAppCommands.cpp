// The commands for tests and diagnosis.

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/services/OSPRYApp.h"
#include "alwayson/kernel/cycle_counter.h"
#include "alwayson/kernel/platform.h"

#include <utility>

namespace {

OSPRYResult trigger_after(DelayedRunLoopEventSource& source, std::uint32_t seconds) {
    source.interval = seconds * std::uint64_t{1'000'000};
    source.trigger();
    return OSPRY_OK;
}

void spin_until(std::uint64_t count) {
    while (arch::counter() < count)
        arch::relax();
}

OSPRYResult drive_a_pin(OSPRYApp&, OSPRYRequest& request) {
    const auto [pin, level] = request.read<std::array<std::uint8_t, 2>>();
    std::uint64_t times[2];
    if (request.reply.size() < sizeof times) return OSPRY_ERR_NO_SPACE;
    if (KOR_dev_gpio[0].configure(pin, kor_gpio::output_read_back | kor_gpio::keep_pull))
        return OSPRY_ERR_GENERAL;
    times[0] = OSPRY_get_current_timestamp();
    KOR_dev_gpio[0].set_output(pin, level != 0);
    times[1] = OSPRY_get_current_timestamp();
    return request.answer(times);
}

OSPRYResult read_a_pin(OSPRYApp&, OSPRYRequest& request) {
    bool is_high = false;
    if (KOR_dev_gpio[0].read_level(request.read<std::uint8_t>(), &is_high))
        return OSPRY_ERR_GENERAL;
    return request.answer(is_high);
}

OSPRYResult measure_processor_clock(OSPRYApp&, OSPRYRequest& request) {
    const arch::IrqMask masked;
    const kor_cycle_counter cycles{};
    spin_until(arch::counter() + 1);
    const std::uint64_t began = arch::counter(), first = cycles.read();
    spin_until(began + OSPRY_us_to_ticks(1000));
    const std::uint64_t counted = cycles.read() - first, ticks = arch::counter() - began;
    return request.answer(counted * OSPRY_us_to_ticks(1'000'000) / ticks);
}

OSPRYResult panic_for_user(OSPRYApp&, OSPRYRequest& request) {
    const bool has_text = !request.data.empty() && request.data.back() == std::byte{};
    KOR_abort("user panic: %s",
              has_text ? reinterpret_cast<const char*>(request.data.data()) : "<unknown>");
}

void suspend_services(bool on, const void* sender) {
    const std::uint32_t value = on;
    const std::size_t count = OSPRY_service_list.size();
    for (std::size_t i = 0; i < count; ++i)
        OSPRY_service_set_property(OSPRY_service_list[on ? count - 1 - i : i],
                                   zeph::property::locked, &value, sizeof value, sender);
}

} // namespace

void OSPRYApp::wakeHost() {
    static constexpr char text[] = "\0scheduled wake";
    const OSPRYReportHeader header = OSPRY_report_header_init(wake_report, sizeof text);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(text)};
    if (endpoint) OSPRY_endpoint_report_wake(endpoint, record, zeph::wake::scheduled, pieces);
}

// --- the host's memory ------------------------------------------------------------------------
// Tests hold it by sources of their own: reports that are kept meanwhile need the shared one.

OSPRYResult OSPRYApp::holdDram(OSPRYRequest& request) {
    constexpr std::uint32_t longest_hold = 9;
    if (request.word(1) > longest_hold) return OSPRY_ERR_BAD_ARGUMENT;
    dram_hold_seconds_ = request.word(1);
    return trigger_after(dram_request_, request.word());
}

void OSPRYApp::requestDram() { held_dram_.request(); }

std::uint32_t OSPRYApp::dramGranted(void* app) {
    OSPRYApp& self = *static_cast<OSPRYApp*>(app);
    return trigger_after(self.dram_release_, self.dram_hold_seconds_);
}

void OSPRYApp::keepDram(bool on) {
    if (!on) kept_dram_.release();
    DRAMAccess::holdPowerDomain(DRAMAccess::host_tests, !on);
    if (on) kept_dram_.request();
}

void OSPRYApp::holdOneSecond(void*) {
    RunLoop::pauseHeartbeat();
    OSPRY_delay_ms(1000);
    RunLoop::resumeHeartbeat();
}

// --- other services ---------------------------------------------------------------------------

OSPRYResult OSPRYApp::setTestFlags(OSPRYRequest& request) {
    constexpr std::uint32_t suspend = 1 << 0, dram = 1 << 1, vote = 1 << 2;
    const std::uint32_t flags = request.word(), changed = flags ^ std::exchange(test_flags_, flags);
    if (changed & suspend) suspend_services(flags & suspend, this);
    if (changed & dram) keepDram((flags & dram) != 0);
    if (changed & vote) setProcessorVote((flags & vote) != 0);
    return OSPRY_OK;
}

OSPRYResult OSPRYApp::reachService(OSPRYRequest& request) {
    enum Operation : std::uint32_t { get, set, command };
    OSPRYServiceRecord* to = nullptr;
    if (!OSPRY_service_find_by_id(request.word(), &to)) return OSPRY_ERR_NO_DEVICE;
    const std::uint32_t operation = request.word(1), code = request.word(2);
    const OSPRYBytes payload = request.data.subspan(12);
    if (operation == set)
        return OSPRY_service_set_property(to, code, payload.data(), payload.size(), request.sender);

    if (operation == get) return OSPRY_forward_get(to, code, request);
    if (operation != command) return OSPRY_ERR_BAD_ARGUMENT;
    // The first would take the host's bytes for pointers, the second could nest without end.
    if (code >= zeph::command::first_internal || (to == record && code == reach_service))
        return OSPRY_ERR_UNSUPPORTED;
    return OSPRY_forward_command(to, code, payload, request);
}

OSPRYResult OSPRYApp::placeLoad(OSPRYRequest& request) {
    RunLoopEventSource* const source = &load_;
    if (load_target_) {
        load_.cancel();
        if (const auto result =
                OSPRY_service_call(load_target_, OSPRY_command::remove_source, source))
            return OSPRY_fail("UmbelApp", 206, result);
        load_target_ = nullptr;
    }
    const std::uint32_t period = request.word();
    if (period == 0) return OSPRY_OK;

    auto name = request.read<std::array<char, sizeof(zeph::Announcement::name)>>(12);
    name.back() = '\0';
    OSPRYServiceRecord* target = nullptr;
    if (!OSPRY_service_find_by_name(name.data(), &target))
        return OSPRY_fail("UmbelApp", 215, OSPRY_ERR_NOT_FOUND);
    if (const auto result = OSPRY_service_call(target, OSPRY_command::add_source, source))
        return OSPRY_fail("UmbelApp", 218, result);
    load_target_ = target;
    load_duration_ = request.word(1);
    load_is_masked_ = request.word(2) != 0;
    load_.arm(period, period);
    return OSPRY_OK;
}

void OSPRYApp::runLoad() {
    std::optional<arch::IrqMask> masked;
    if (load_is_masked_) masked.emplace();
    spin_until(arch::counter() + OSPRY_us_to_ticks(load_duration_));
}

OSPRYResult OSPRYApp::processCommand(std::uint32_t code, OSPRYRequest& request) {
    using S = OSPRYApp;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> commands[] = {
        {echo, 0,
         [](S&, R& r) {
             r.replyLength = OSPRY_iovec_copy(r.reply, {&r.data, 1});
             return OSPRY_OK;
         }},
        {schedule_panic, 4, [](S& s, R& r) { return trigger_after(s.panic_, r.word()); }},
        {schedule_wake, 4, [](S& s, R& r) { return trigger_after(s.wake_, r.word()); }},
        {hold_dram, 8, OSPRY_method<&S::holdDram>},
        {drive_pin, 2, drive_a_pin},
        {read_pin, 1, read_a_pin},
        {sleep_with_dram, 0,
         [](S&, R&) {
             OSPRY_dram_access_request_release(holdOneSecond, nullptr);
             return OSPRY_OK;
         }},
        {test_flags, 4, OSPRY_method<&S::setTestFlags>},
        {reach_service, 12, OSPRY_method<&S::reachService>},
        {measure_clock, 0, measure_processor_clock},
        {place_load, 12, OSPRY_method<&S::placeLoad>},
        {call_hook, 0,
         [](S& s, R& r) {
             if (r.data.empty()) return OSPRY_fail("UmbelApp", 340, OSPRY_ERR_BAD_ARGUMENT);
             if (s.hook) s.hook(r.word() != 0);
             return OSPRY_OK;
         }},
        {user_panic, 0, panic_for_user},
    };
    if (const auto result = OSPRY_serve(commands, *this, code, request)) return *result;
    return OSPRYService::processCommand(code, request);
}
