#include "graphics/core/ring_writer.h"

#include "arch/processor.h"
#include "kernel/link/mbi.h"

namespace graphics {

RingClaim::RingClaim() : may_wait_(arch::in_thread_context() && arch::irq_enabled()) {
    taken_ = (may_wait_ ? KOR_lock_lock(&kqoTraceLock) : KOR_lock_try(&kqoTraceLock)) == KOR_ST_OK;
}

void advance(wire::RingControl& control) {
    arch::barrier();
    control.write = wire::next_index(control.write);
}

void RingNotifier::after_write(const wire::RingControl& control, bool in_any_case) {
    const std::uint32_t read = control.read;
    if (!in_any_case && (read - control.write) % wire::ring_size >= low_water)
        told_at_ = none;
    else if (read != told_at_ && notify_host())
        told_at_ = read;
}

kor_status tell_host() {
    arch::barrier();
    return KOR_mbi_endpoint_send_msg(wire::message_endpoint, wire::ring_notification, 0);
}

} // namespace graphics
