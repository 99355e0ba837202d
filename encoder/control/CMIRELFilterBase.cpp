/*
 * Packs a kind and an optional payload into one message and posts it without waiting.
 */
#include "encoder/control/CMIRELFilterBase.h"

#include "pellum/filters/CPipe.h"
#include "pellum/profile.h"

#include <cstring>

int CMIRELFilterBase::SendNotification(std::size_t pipeIndex, std::uint32_t kind,
                                       const void* payload, std::uint8_t length) {
    pellumMsg message = {};
    message.header =
        pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, pellum::profile.message_payload);
    std::memcpy(message.data.bytes, &kind, sizeof(kind));
    // The payload starts right behind the kind and must fit in the rest; without one, those bytes
    // stay zero.
    if (payload) std::memcpy(message.data.bytes + sizeof(kind), payload, length);
    return outputPipe_[pipeIndex]->Post(&message, 0);
}
