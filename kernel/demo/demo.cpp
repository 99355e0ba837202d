/*
 * Starts the wrapper, the scheduler, interrupts, power and the message log in that order, creates
 * a thread that returns at once, and then answers the messages of its endpoint one by one for as
 * long as the firmware runs.
 */
#include "kernel/demo/demo.h"

#include "kernel/devices/wrapper.h"
#include "kernel/interrupts/masking.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

namespace korvo_demo {

void main() {
    KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
    _kor_scheduler_init(0);
    KOR_enable_all_interrupts();
    KOR_power_enable(0);
    constexpr std::uint32_t kept_messages = 16, all_endpoints = ~0u;
    KOR_mbi_create_log(0, kept_messages, all_endpoints);
    constexpr std::uint32_t priority = 15;
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, priority);

    KOR_mgmt_wait_for_services();
    for (;;) {
        std::uint64_t message;
        // A receive that fails sends nothing, and the loop waits anew.
        if (KOR_mbi_endpoint_receive_msg(endpoint, &message, KOR_FOREVER) == KOR_ST_OK)
            KOR_mbi_endpoint_send_msg(endpoint, answer_to(message), KOR_FOREVER);
    }
}

} // namespace korvo_demo
