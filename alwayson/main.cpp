#include "alwayson/main.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/OSPRY/sensors/UmbelSensor.h"
#include "alwayson/kernel/patches.h"
#include "alwayson/services.h"
#include "kernel/interrupts/masking.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"

namespace {

constinit RunLoop main_loop;

void OSPRY_platform_init() {
    _kor_hub_devices_start();
    OSPRY_psm_request(2);
    DRAMAccess::start();
    constexpr std::uint32_t logged_messages = 64, all_endpoints = ~0u;
    KOR_mbi_create_log(0, logged_messages, all_endpoints);
    // It idles between any two batches of samples, and keeps its registers and caches meanwhile.
    _kor_power.sleep_mode = kor_power::SleepMode::only_wait;
    KOR_power_enable(0);
    _kor_scheduler_init(0);
    KOR_enable_all_interrupts();
    constexpr std::uint32_t priority = 15;
    main_loop.init("main", nullptr, 0, priority);
    KOR_mgmt_wait_for_services();
    // Only now can a missing seed be told to the host.
    KOR_dev_prng.operate(KOR_DEV_START);
}

void start_services() {
    DRAMAccess::acquire();
    OSPRY_board_pin_setup();
    OSPRY_modem_link_start(&main_loop);
    OSPRY_dram_access_init(&main_loop);
    OSPRY_endpoints_configure();
    UmbelSensor::deliversAll = OSPRY_patch_deliver_samples.get() != 0;
    if (OSPRY_patch_without_motion.get() != 0) OSPRY_services_leave_motion_out();
    OSPRY_init(&main_loop, OSPRY_service_table, OSPRY_endpoint_routes);
    DRAMAccess::release();
}

} // namespace

void OSPRY_main() {
    OSPRY_platform_init();
    start_services();
    if (OSPRY_patch_may_idle.get() != 0) _kor_power_vote(false);
    KOR_dev_ap_force_wake.operate(KOR_FORCE_WAKE_ARM_WATCHDOG, 1);
    main_loop.enableHeartbeat();
    _kor_workloop_run(&main_loop, false);
}
