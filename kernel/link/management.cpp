/*
 * Keeps the link to the host in step with the coprocessor's power state. When power comes on,
 * bring_up() says hello and sleeps until the replies have taken the state through version_accepted
 * to up. Messages take one of two paths: take_message() settles some in interrupt context, and
 * leaves the others queued for handle_messages() on the endpoints' workloop. Both paths and the
 * power callback share management_endpoint, and _kor_management_start() must have filled in its
 * handle and route before anything is sent.
 */
#include "kernel/link/management.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/link/route.h"
#include "kernel/link/wire.h"
#include "kernel/power/power.h"

using namespace kor_management;

constinit kor_management_endpoint management_endpoint;

namespace {

constexpr std::uint64_t hello_content = protocol_version << 16 | 3;

struct PowerCode {
    std::uint32_t state;
    Power code;
};
// Read by encode() only. decode() has its own mapping, since the host's messages spread a state
// over a code and a modifier bit.
constexpr PowerCode power_codes[] = {{3, Power::sleep_3}, {4, Power::sleep_4},  {7, Power::sleep_7},
                                     {8, Power::sleep_8}, {10, Power::reduced}, {16, Power::on}};

constexpr std::uint32_t encode(std::uint32_t state) {
    for (const PowerCode& known : power_codes)
        if (known.state == state) return static_cast<std::uint32_t>(known.code);
    // A state without an entry is sent as 0, for instance 5.
    return 0;
}

// The low byte is the code and bit 9 selects the second state of a sleep code: 0x003 gives 4 and
// 0x203 gives 7. Codes 1 and 2 mean the same, 3 or with the bit 8. An unknown code gives 0.
constexpr std::uint32_t decode(std::uint64_t message) {
    const bool modified = message >> 9 & 1;
    switch (message & 0xff) {
    case 0:
        return KOR_POWER_OFF;
    case 1:
    case 2:
        return modified ? 8 : 3;
    case 3:
        return modified ? 7 : 4;
    case 0x10:
        return KOR_POWER_REDUCED;
    case 0x20:
        return KOR_POWER_ON;
    default:
        return 0;
    }
}

kor_status send(std::uint64_t message, std::uint32_t time) {
    return KOR_mbi_endpoint_send_msg(management_endpoint.handle, message, time);
}

// Does not return, which is why the cases in handle_messages() that end in it need no break.
[[noreturn]] void refuse(std::uint64_t message, kor_status status) {
    KOR_abort("MGMT msg=0x%llx st=%x\n", static_cast<unsigned long long>(message), status);
}

// The state is stored before the wakeup, so that bring_up() finds the new value when it checks its
// condition again.
void set_state(std::uint32_t state) {
    management_endpoint.state = state;
    _kor_thread_wakeup(&management_endpoint);
}

const kor_mbi_route& route() {
    kor_mbi_route* found;
    const kor_status status = _kor_mbi_find(management_endpoint.route, &found);
    KOR_ASSERT("management", KOR_ST_OK == status);
    return *found;
}

// The route's number starts at bit 8: endpoint 3 of route 1 is 0x103.
std::uint32_t handle_of(std::uint32_t endpoint) {
    return management_endpoint.route << 8 | endpoint;
}

// --- what can wait: on the endpoints' workloop ------------------------------------------------

void take_hello_reply(std::uint64_t message) {
    management_endpoint.hello = static_cast<std::uint32_t>(message);
    // Bits 16 to 31 of the reply are the host's version, which must match exactly. Bits 32 to 51
    // are its options.
    if ((message >> 16 & 0xffff) != protocol_version) {
        management_endpoint.host_options = 0;
        set_state(kor_management_endpoint::version_refused);
        refuse(message, KOR_ST_NOT_SUPPORTED);
    }
    management_endpoint.host_options = static_cast<std::uint32_t>(message >> 32 & 0xfffff);
    set_state(kor_management_endpoint::version_accepted);
    // Offers the endpoints that this image has. The host answers with a map of its own, which
    // start_endpoints() acts on.
    const kor_status status = send(make(Type::endpoint_map, route().bitmap), KOR_FOREVER);
    KOR_ASSERT("management", KOR_ST_OK == status);
}

void start_endpoints(std::uint64_t bitmap) {
    const kor_mbi_route& own = route();
    // Endpoint 0 is left out because bring_up() has started it already. The bitmap comes as the
    // whole message, type included, hence the bound at type_shift. A bitmap of 0xa starts
    // endpoints 1 and 3.
    for (std::uint32_t number = 1; number <= own.highest && number < type_shift; ++number)
        if (bitmap >> number & 1) _kor_mbi_endpoint_start(handle_of(number));
    // Comes last, so that whoever waits for this state finds the endpoints started.
    set_state(kor_management_endpoint::up);
}

std::uint32_t handle_messages(void*) {
    std::uint64_t message;
    // Empties the queue in one call, without waiting, so a single signal may stand for several
    // messages.
    while (KOR_mbi_endpoint_receive_msg(management_endpoint.handle, &message, 0) == KOR_ST_OK) {
        switch (type_of(message)) {
        case Type::hello_reply:
            take_hello_reply(message);
            break;
        case Type::ping:
            // Returns the low 32 bits of the ping.
            send(make(Type::pong, static_cast<std::uint32_t>(message)), KOR_FOREVER);
            break;
        case Type::endpoint_map:
            start_endpoints(message);
            break;
        case Type::pong:
            // The firmware sends no ping, so a pong can't be an answer to anything.
            refuse(message, KOR_ST_UNKNOWN_OPERATION);
        default:
            refuse(message, KOR_ST_NOT_SUPPORTED);
        }
    }
    return 0;
}

// --- what can't: in interrupt context ---------------------------------------------------------

void change_endpoint(std::uint64_t message) {
    // The low word is the request and bits 32 to 47 are the handle. A request that is neither
    // start nor stop ends in the assertion, like a start or stop that fails.
    const auto request = static_cast<std::uint32_t>(message);
    const auto handle = static_cast<std::uint32_t>(message >> 32 & 0xffff);
    const kor_status status = request == start_endpoint  ? _kor_mbi_endpoint_start(handle)
                              : request == stop_endpoint ? _kor_mbi_endpoint_stop(handle)
                                                         : KOR_ST_INVALID_ARGUMENT;
    KOR_ASSERT("management", KOR_ST_OK == status);
}

// An answer of 1 means that the message is done with. The default case answers 0, which leaves the
// message in the queue, and signals the loop that will fetch it. Types settled here therefore
// don't reach handle_messages().
std::uint32_t take_message(void*, std::uint64_t message) {
    switch (type_of(message)) {
    case Type::nothing:
    case Type::firmware_power_reached:
    case Type::reserved:
        return 1;
    case Type::endpoint:
        change_endpoint(message);
        return 1;
    case Type::firmware_power:
        _kor_power_request(decode(message));
        return 1;
    case Type::power_reference:
        // The vote is true for a low word of 0 and false for other values.
        _kor_power_vote(static_cast<std::uint32_t>(message) == 0);
        return 1;
    case Type::host_power:
        _kor_power_set_host_state(decode(message));
        return 1;
    default:
        _kor_workloop_signal(&management_endpoint.loop);
        return 0;
    }
}

// --- the link follows the power state ---------------------------------------------------------

void open_route() {
    kor_status status = _kor_mbi_route_enable(management_endpoint.route, false);
    // Skipped if the first call fails, so that the assertion shows the first error.
    if (status == KOR_ST_OK) status = _kor_mbi_route_enable(management_endpoint.route, true);
    KOR_ASSERT("management", KOR_ST_OK == status);
}

void bring_up() {
    // What a former host has left in the inbox must be gone before the route can deliver it.
    const bool is_up = management_endpoint.state == kor_management_endpoint::up;
    if (!is_up) KOR_DEV_CALL("management", kor_dispatch, route().inbox, KOR_MBOX_DRAIN, 0, nullptr);
    open_route();
    const kor_status status = _kor_mbi_endpoint_start(management_endpoint.handle);
    KOR_ASSERT("management", KOR_ST_OK == status);

    if (is_up) return;
    // Set before the hello is sent: a quick reply could otherwise move the state on and then be
    // overwritten.
    management_endpoint.state = kor_management_endpoint::hello_sent;
    send(make(Type::hello, hello_content), KOR_FOREVER);
    // The state becomes up on the endpoints' workloop, so this must not run there, or the wait
    // would have no end.
    _kor_wait_until(&management_endpoint,
                    [] { return management_endpoint.state == kor_management_endpoint::up; });
}

void take_down(std::uint32_t power_state) {
    // The host knows nothing of idle sleep: what it has started stays so.
    if (power_state == KOR_POWER_IDLE) return;
    management_endpoint.services_ready = 0;
    // Above KOR_POWER_REDUCED only the services count as gone. From there down the link returns to
    // reset, and the next bring_up() starts with a drained inbox and a new hello.
    if (power_state > KOR_POWER_REDUCED) return;

    management_endpoint.state = kor_management_endpoint::reset;
    management_endpoint.hello = management_endpoint.host_options = 0;
    // Endpoint 0 stays open. The crash log's endpoint is stopped along with the others, so it can
    // be started again only after the loop.
    const std::uint32_t highest = route().highest;
    for (std::uint32_t number = 1; number <= highest; ++number)
        _kor_mbi_endpoint_stop(handle_of(number));
    // Crashes on the way to sleep are still to be heard of.
    if (!_kor_power_state_loses_buffers(power_state))
        _kor_mbi_endpoint_start(handle_of(kor_endpoints::crashlog));
}

void power_changed(void*, std::uint32_t previous, std::uint32_t next) {
    // A sleep has reset the mailbox, and the host must still reach whoever is only half awake.
    if (next == KOR_POWER_REDUCED && previous < KOR_POWER_IDLE) open_route();
    // Only a step to or from KOR_POWER_ON changes the link. Between two other states power_state
    // keeps its value.
    if (previous == next || (previous != KOR_POWER_ON && next != KOR_POWER_ON)) return;
    if (next == KOR_POWER_ON)
        bring_up();
    else
        take_down(next);
    management_endpoint.power_state = next;
}

/// For messages that must not get lost, while the host takes others out of the mailbox.
kor_status acknowledge(Type type, std::uint32_t state, std::uint32_t time) {
    if (!management_endpoint.started) return KOR_ST_NOT_PRESENT;
    kor_status status;
    // With a time of 0 a full mailbox is reported at once, and this loop spins until there is
    // room. Other errors end it.
    while ((status = send(make(type, encode(state)), time)) == KOR_ST_FULL)
        arch::relax();
    return status;
}

/// The application may go on.
void services_are_ready() {
    management_endpoint.services_ready = 1;
    _kor_thread_wakeup(&management_endpoint.services_ready);
}

} // namespace

kor_status _kor_management_start(std::uint32_t handle) {
    // Handle, route and loop are set before the attach, as take_message() may be called right
    // after it and uses the loop.
    management_endpoint.handle = handle;
    management_endpoint.route = _kor_mbi_route_of(handle);
    management_endpoint.loop.handler = handle_messages;
    _kor_workloop_add_source(&_kor_endpoint_workloop, &management_endpoint.loop);
    if (const kor_status status = KOR_mbi_endpoint_attach(handle, take_message, nullptr))
        return status;
    // Until then acknowledge() answers KOR_ST_NOT_PRESENT, also when the attach has failed.
    management_endpoint.started = true;
    return KOR_power_register_callback(power_changed, nullptr);
}

void KOR_mgmt_wait_for_services() {
    // Returns at once if the services are ready. take_down() clears the flag, so callers wait
    // again after such a sleep.
    _kor_wait_until(&management_endpoint.services_ready,
                    [] { return management_endpoint.services_ready == 1; });
}

kor_status KOR_platform_ack_local_power_state(std::uint32_t state) {
    const bool is_on = state == KOR_POWER_ON;
    const kor_status status =
        acknowledge(Type::firmware_power_reached, state, is_on ? KOR_FOREVER : 0);
    // The host announces its own state only when that changes.
    if (is_on && _kor_power.host_state == KOR_POWER_ON) services_are_ready();
    return status;
}

kor_status KOR_platform_ack_remote_power_state(std::uint32_t state) {
    const kor_status status = acknowledge(Type::host_power, state, KOR_FOREVER);
    // Doesn't depend on the status, so waiting threads go on even where there is no management
    // endpoint.
    if (state == KOR_POWER_ON) services_are_ready();
    return status;
}
