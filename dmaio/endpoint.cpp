/*
 * Keeps the endpoints in an active and an inactive list, takes the host's messages and sends the
 * answers. A message is taken only when there is room for an answer, then logged and handed to the
 * endpoint that its number selects. Replies and errors are built from the request, so they carry
 * its tag, and leave through ep_send_msg, which logs them too.
 */
#include "dmaio/endpoint.h"

#include "dmaio/channels.h"
#include "dmaio/log.h"
#include "dmaio/trace.h"
#include "dmaio/work.h"
#include "kernel/devices/mailbox.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/link/mbi.h"

namespace dmaio {

// Ready before any constructor runs, since endpoints with static storage may enter themselves from
// other files in an unspecified order.
constinit ep_list active_endpoints, inactive_endpoints;

ep_object::ep_object(std::uint8_t endpoint_index) : index(endpoint_index) {
    inactive_endpoints.push_back(this);
}

namespace {

void move(ep_object& endpoint, bool to_active) {
    // The endpoint has one link for both lists, so is_active must match the list that it is in.
    // Without this check a repeated call would remove it from a list that doesn't hold it.
    if (endpoint.is_active == to_active) return;
    (to_active ? inactive_endpoints : active_endpoints).remove(&endpoint);
    (to_active ? active_endpoints : inactive_endpoints).push_back(&endpoint);
    endpoint.is_active = to_active;
    _kor_kdebug_record(to_active ? trace::endpoint_activated : trace::endpoint_deactivated, 1,
                       std::uint32_t{endpoint.index});
}

} // namespace

void ep_activate(ep_object& endpoint) { move(endpoint, true); }
void ep_deactivate(ep_object& endpoint) { move(endpoint, false); }

bool ep_can_send() {
    // Runs when room appears and wakes the main loop, which can then try again.
    const auto room = [](void*) { work.signal(); };
    return KOR_DEV_CALL("dmaio", kor_mbox::ask_for_room, KOR_DEV_WRAPPER_OUTBOX, room, nullptr);
}

void ep_receive_msg() {
    std::uint64_t word;
    // Room is checked first, so a message that couldn't be answered stays in the mailbox. The
    // timeout of 0 makes an empty mailbox return at once.
    if (!ep_can_send() || KOR_mbi_endpoint_receive_msg(mailbox_endpoint, &word, 0) != KOR_ST_OK)
        return;
    work.flag = true; // there may be more
    const dma_ep_msg message = from_word(word);
    // The table has an entry for each of the 256 possible numbers, so the index needs no check.
    ep_object& endpoint = *endpoints[message.endpoint];
    ep_log_msg(endpoint, message);
    endpoint.handle_msg(message);
}

void ep_send_msg(ep_object& endpoint, const dma_ep_msg& message) {
    ep_log_msg(endpoint, message);
    // Waits without limit for room, so the caller stands still while the outbox is full.
    KOR_mbi_endpoint_send_msg(mailbox_endpoint, to_word(message), KOR_FOREVER);
}

void ep_send_reply(ep_object& endpoint, const dma_ep_msg& request, std::uint8_t code,
                   std::uint32_t value) {
    if (code != dma_reply::ack && code != dma_reply::info)
        KOR_abort("attempted to send unsupported reply %d", code);
    // An info reply repeats the request's parameter to show what its value is about; an ack has 0
    // there.
    const std::uint8_t parameter = code == dma_reply::info ? request.parameter : std::uint8_t{0};
    ep_send_msg(endpoint, {request.endpoint, request.tag, code, parameter, value});
}

void ep_send_error(ep_object& endpoint, const dma_ep_msg& request, dma_error type,
                   std::uint32_t value) {
    constexpr std::uint8_t last = 9;
    const auto number = static_cast<std::uint8_t>(type);
    // 0 and numbers above 9 are mistakes of the firmware itself, so they stop it instead of
    // reaching the host.
    if (number == 0 || number > last) KOR_abort("attempt to send unsupported error %d", number);
    dma_ep_msg answer{request.endpoint, request.tag, dma_reply::error, number, 0};
    // A request for an endpoint 200 that doesn't exist is answered from endpoint 0, with 200 as
    // the data. Only wrong_state passes on the caller's value; other errors send 0.
    if (type == dma_error::invalid_endpoint) {
        answer.endpoint = 0;
        answer.data = request.endpoint;
    } else if (type == dma_error::wrong_state) {
        answer.data = value;
    }
    ep_send_msg(endpoint, answer);
}

void ep_log_msg(ep_object& endpoint, const dma_ep_msg& message) { endpoint.messages.add(message); }

void ep_msg_log_dump(const ep_object& endpoint) {
    dma_log_printf("EP Message Log\n");
    endpoint.messages.for_each_oldest_first([](const dma_ep_msg& message) {
        dma_log_printf("T:%d O: %d P: %d D: 0x%08X\n", message.tag, message.opcode,
                       message.parameter, message.data);
    });
}

void ep_list_dump() {
    const auto dump = [](const ep_object& endpoint) {
        dma_log_printf("Endpoint(%d) : %s\n", endpoint.index, endpoint_name(endpoint.index));
        ep_msg_log_dump(endpoint);
    };
    dma_log_printf("---Active Endpoints---\n");
    // Active endpoints add their own state to their messages; inactive ones below show only the
    // messages.
    for_each_active([&](ep_object& endpoint) {
        dump(endpoint);
        endpoint.dump();
        dma_log_printf("\n");
    });
    dma_log_printf("---Inactive Endpoints---\n");
    for (const ep_object* each = inactive_endpoints.first(); each; each = ep_list::next(each))
        dump(*each);
}

} // namespace dmaio
