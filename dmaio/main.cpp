/*
 * Brings the firmware up and then runs its main loop, which doesn't return. Setup maps the
 * devices, attaches the interrupts and the mailbox callback and fills the endpoint table, all
 * before interrupts are enabled. From then on the mailbox callback just signals work, and the loop
 * does the rest: a pass retires, receives and processes, then waits on the semaphore if work.flag
 * is clear. The power callback sets the shims' interrupts up again when their registers were lost.
 */
#include "dmaio/main.h"

#include "arch/tag.h"
#include "dmaio/board_setup.h"
#include "dmaio/control.h"
#include "dmaio/interrupts.h"
#include "dmaio/power.h"
#include "dmaio/reports.h"
#include "dmaio/statistics.h"
#include "dmaio/trace.h"
#include "dmaio/work.h"
#include "kernel/devices/core_control.h"
#include "kernel/devices/wrapper.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/interrupts/masking.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

namespace dmaio {

constinit Work work;
constinit decltype(endpoints) endpoints{};

namespace {

/// Keeps messages for those that don't exist.
class DefaultEndpoint final : public ep_object {
  public:
    DefaultEndpoint() : ep_object(0) {}
};

// The order is that of the table: whoever comes later has the place.
DefaultEndpoint nobody;
ControlEndpoint control;
PerfEndpoint perf;

void check(kor_status status) { KOR_ASSERT("dmaio", status == KOR_ST_OK); }

std::uint32_t dma_mbi_callback(void*, std::uint64_t) {
    work.signal();
    return 0; // the message waits for the main loop
}

void dma_power_callback(void*, std::uint32_t previous, std::uint32_t) {
    if (!has_lost_registers(previous)) return;
    dma_interrupts_init();
    tunables_apply(shim_tunables); // that has written one of their registers whole
}

void dma_platform_init() {
    check(KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr));
    KOR_DEV_CALL("dmaio", kor_core::set_control, KOR_DEV_WISP, 0);
    // The semaphore has to be ready before the mailbox callback is attached, because that callback
    // signals work.
    check(KOR_semaphore_init(&work.semaphore, 0));
    check(KOR_mbi_endpoint_attach(mailbox_endpoint, dma_mbi_callback, nullptr));
    // Devices without an address are skipped here. The others have to be mapped before
    // dma_interrupts_init writes to their registers.
    for (kor_device* const device : devices)
        if (is_given(*device)) check(KOR_dev_map_registers(device));
    dma_interrupts_init();
}

void fill_endpoint_table() {
    // No entry stays null, so a message for an unused number still finds an object. Of two objects
    // with the same index, the later one in the list takes the place.
    endpoints.fill(&nobody);
    for (ep_object* each = inactive_endpoints.first(); each; each = ep_list::next(each))
        endpoints[each->index] = each;
}

void wait_for_work() {
    stats_count_wait();
    stats_wait_begin();
    _kor_kdebug_record(trace::wait_begins, 1, 0);
    KOR_semaphore_wait(&work.semaphore);
    _kor_kdebug_record(trace::wait_ends, 1, 0);
    stats_wait_end();
}

[[noreturn]] void dma_app_main_loop() {
    stats_reset();
    // The flag is cleared after it has been looked at, so work signalled during a pass brings
    // another pass without a wait. A signal between the end of the wait and the clearing loses
    // nothing either, because a full pass follows.
    for (;; work.flag = false) {
        stats_pass_begin();
        for_each_active([](ep_object& endpoint) { endpoint.retire(); });
        ep_receive_msg();
        for_each_active([](ep_object& endpoint) { endpoint.process(); });
        stats_pass_end();
        stats_count_pass();
        if (!work.flag) wait_for_work();
    }
}

} // namespace

void dma_app_main() {
    dma_platform_init();
    fill_endpoint_table();
    _kor_scheduler_init(0);
    KOR_enable_all_interrupts();

    check(KOR_power_register_callback(tunables_power_callback, nullptr));
    check(KOR_power_register_callback(dma_power_callback, nullptr));
    KOR_power_enable(0);

    constexpr std::uint32_t tag = arch::tag("Cstr"), flags = 257;
    check(KOR_crashlog_register_handler(tag, flags, crashlog_dump, nullptr));
    constexpr std::uint32_t log_entries = 64, all_endpoints = ~0u;
    check(KOR_mbi_create_log(0, log_entries, all_endpoints));
    constexpr std::uint32_t trace_entries = 1024, timebase_ticks = 1;
    check(KOR_kdebug_init(trace_entries, KOR_DEV_KDEBUG));
    KOR_kdebug_set_time_type(timebase_ticks);

    constexpr std::uint32_t priority = 15;
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, priority);
    // The thread created above has an empty body. The loop runs in the caller's context, once this
    // wait is over.
    KOR_mgmt_wait_for_services();
    dma_app_main_loop();
}

} // namespace dmaio
