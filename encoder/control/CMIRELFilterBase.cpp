#include "encoder/control/CMIRELFilterBase.h"

#include <cstring>

#include "pellum/filters/CPipe.h"
#include "pellum/profile.h"

int CMIRELFilterBase::SendNotification(size_t pipeIndex, uint32_t kind, const void* payload,
                                       uint8_t length) {
    pellumMsg message = {};
    message.header =
        pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, pellum::profile.message_payload);
    std::memcpy(message.data.bytes, &kind, sizeof(kind));
    if (payload) std::memcpy(message.data.bytes + sizeof(kind), payload, length);
    return outputPipe_[pipeIndex]->Post(&message, 0);
}
