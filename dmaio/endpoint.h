#pragma once
// Logical endpoints: whom the host's messages are for.

#include "dmaio/protocol.h"
#include "dmaio/ring.h"
#include "kernel/containers/list.h"

namespace dmaio {

/// By itself it only keeps what it is sent, as the host's messages to nobody in particular.
class ep_object {
  public:
    explicit ep_object(std::uint8_t endpoint_index);
    ep_object(const ep_object&) = delete;
    ep_object& operator=(const ep_object&) = delete;

    // What the main loop does with each active endpoint, and with those that get a message.
    virtual void dump() {}
    virtual void retire() {}
    virtual void handle_msg(const dma_ep_msg&) {}
    virtual void process() {}

    const std::uint8_t index;
    bool is_active = false;
    kor_link<ep_object> link{};
    Recent<dma_ep_msg, 16> messages; ///< both ways

  protected:
    ~ep_object() = default; // they stay
};
using ep_list = kor_list<ep_object, &ep_object::link>;

/// By the number in a message, whatever that is. Those of nobody lead to the default endpoint.
extern std::array<ep_object*, 256> endpoints;
extern ep_list active_endpoints, inactive_endpoints;

void ep_activate(ep_object& endpoint);
void ep_deactivate(ep_object& endpoint);

/// Calls for every active endpoint; each may leave the list meanwhile.
template <typename Function>
void for_each_active(Function function) {
    for (ep_object *endpoint = active_endpoints.first(), *next; endpoint; endpoint = next) {
        next = ep_list::next(endpoint);
        function(*endpoint);
    }
}

/// Takes one message of the host's, unless the answer would find no room.
void ep_receive_msg();
/// False when there is none now; the work semaphore is signalled as soon as there is.
bool ep_can_send();
void ep_send_msg(ep_object& endpoint, const dma_ep_msg& message);

// Answers to a request.
void ep_send_reply(ep_object& endpoint, const dma_ep_msg& request, std::uint8_t code,
                   std::uint32_t value);
void ep_send_error(ep_object& endpoint, const dma_ep_msg& request, dma_error type,
                   std::uint32_t value = 0);
inline void ep_send_ack(ep_object& endpoint, const dma_ep_msg& request) {
    ep_send_reply(endpoint, request, dma_reply::ack, request.opcode);
}

void ep_log_msg(ep_object& endpoint, const dma_ep_msg& message);
void ep_msg_log_dump(const ep_object& endpoint);
void ep_list_dump();

} // namespace dmaio
