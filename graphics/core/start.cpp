#include "graphics/core/start.h"

#include "arch/processor.h"
#include "graphics/core/bodies.h"
#include "graphics/core/core_bit.h"
#include "graphics/core/events.h"
#include "graphics/core/exceptions.h"
#include "graphics/core/host_messages.h"
#include "graphics/core/interrupts.h"
#include "graphics/core/mapping.h"
#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/power/idle_time.h"
#include "graphics/sampling/sampler.h"
#include "graphics/work/work_handlers.h"
#include "kernel/devices/core_control.h"
#include "kernel/devices/wrapper.h"
#include "kernel/interrupts/masking.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"

namespace graphics {

namespace {

void check(kor_status status) { KOR_ASSERT("graphics", status == KOR_ST_OK); }

void start_platform() {
    check(KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr));
    KOR_DEV_CALL("graphics", kor_core::set_control, KOR_DEV_WISP, 1);
    KOR_power_enable(0);
    KOR_enable_all_interrupts();
    _kor_scheduler_init(0);
    constexpr std::uint32_t log_entries = 64, all_endpoints = ~0u;
    check(KOR_mbi_create_log(0, log_entries, all_endpoints));
}

void become_background_thread() {
    constexpr std::uint32_t priority = 15;
    kqoThreads[static_cast<std::size_t>(Context::background)] = KOR_thread_create(
        "background", [](void*) {}, nullptr, nullptr, 0, priority);
}

void set_ready(bool ready) {
    kqoFirmwareArea->ready = ready;
    arch::barrier();
}

} // namespace

void meet_host() {
    start_platform();
    become_background_thread();
    kqoGetInitData();
    set_core_bit();
    set_ready(false);
    reload_time_offset();
}

void kqoFirmwareInit() {
    meet_host();
    kqoRegisterCacheFlushHooks();
    kqoMapRegisterWindows();
    kqoPrintBanner();
    kqoInitSampler();
    kqoLogPrintf("Q24 Firmware initializing");
    kqoRegisterInterrupts();
    kqoInitUtilisation(*kqoInitRecord->utilisation, firmware_time());
    kqoInitDataMasters();
    kqoResetWorkHandlers();
    set_ready(true);
    create_threads();
    attach_host();
    post(PowerEvent::start);
    kqoMainEventLoop();
}

} // namespace graphics
