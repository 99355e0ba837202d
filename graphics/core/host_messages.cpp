#include "graphics/core/host_messages.h"

#include "graphics/core/events.h"
#include "graphics/core/shared.h"
#include "kernel/abort.h"
#include "kernel/link/mbi.h"

namespace graphics {

std::uint32_t kqoHandleHostMessage(void*, std::uint64_t word) {
    using Type = wire::HostMessage::Type;
    const wire::HostMessage message{word};
    switch (message.type()) {
    case Type::kick:
        if (message.queue() < kqoInitRecord->work_queues.size())
            kqoPostEvent(kqoMainEvents, main_event::queue_0 << message.queue());
        return 1;
    case Type::wake:
        kqoPostEvent(kqoMainEvents, main_event::wake);
        return 1;
    case Type::stop:
        if (message.token() != kqoMapRequestRing->token) return 1;
        firmware_status().stop_requested = 1;
        kqoPostEvent(kqoRecoveryEvents, recovery_event::stop);
        return 1;
    }
    KOR_abort("Unknown msg type!");
}

void attach_host() {
    KOR_mbi_endpoint_attach(wire::host_endpoint, kqoHandleHostMessage, nullptr);
    std::uint64_t message;
    while (KOR_mbi_endpoint_receive_msg(wire::host_endpoint, &message, 0) == KOR_ST_OK)
        kqoHandleHostMessage(nullptr, message);
}

void detach_host() { KOR_mbi_endpoint_attach(wire::host_endpoint, nullptr, nullptr); }

} // namespace graphics
