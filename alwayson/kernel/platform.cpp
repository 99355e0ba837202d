#include "alwayson/kernel/platform.h"

#include "alwayson/kernel/log.h"
#include "arch/change.h"
#include "kernel/devices/core_control.h"
#include "kernel/devices/wrapper.h"
#include "kernel/devices/wrapper_config.h"
#include "kernel/memory/vm.h"

namespace board = zeph::board;

namespace {

constexpr dev_gpio make_gpio(std::size_t index) {
    return {board::gpio[index].address, board::window_size, board::gpio[index].first_interrupt,
            board::gpio_groups, board::gpio_power_keys[index]};
}

/// The register becomes `value`, but for the bits that are `kept`.
struct Tunable {
    std::uint64_t block;
    std::uint32_t offset, width;
    std::uint64_t kept, value;
};
// Placeholders, in both tables.
constexpr Tunable boot_tunables[] = {
    {board::core, 0x140100, 64, ~0xffull, 0x11},   {board::core, 0x140108, 64, ~0xffull, 0x22},
    {board::core, 0x140110, 64, ~0xffull, 0x33},   {board::core, 0x140118, 64, ~0xffull, 0x44},
    {board::wrapper, 0x410, 32, 0xffffff00, 0x55}, {board::wrapper, 0x414, 32, 0xffffff00, 0x66},
    {board::wrapper, 0x418, 32, 0xffffff00, 0x77},
};

struct DomainTunable {
    std::uint32_t power_key;
    Tunable tunable;
};
constexpr DomainTunable script_tunable(std::size_t index) {
    const board::ScriptBlock& block = board::script_blocks[index];
    return {block.power_key, {block.address, scm_registers::block_configuration, 32, ~0xfu, 0x3}};
}
constexpr DomainTunable domain_tunables[] = {script_tunable(0), script_tunable(1),
                                             script_tunable(2)};

void apply(const Tunable& tunable) {
    const std::uintptr_t address = _kor_vm_map_physical(tunable.block + tunable.offset, 8);
    if (tunable.width == 64)
        arch::change64(address, ~tunable.kept, tunable.value);
    else if (tunable.width == 32)
        arch::change32(address, static_cast<std::uint32_t>(~tunable.kept),
                       static_cast<std::uint32_t>(tunable.value));
    else
        KOR_abort("Invalid tunable size %d", static_cast<int>(tunable.width));
}

void start_device(kor_device* device) {
    OSPRY_require("platform", __LINE__,
                  KOR_DEV_CALL("platform", kor_dispatch, device, KOR_DEV_START, 0, nullptr));
}

} // namespace

constinit dev_pmgr KOR_dev_pmgr(board::power_manager, board::window_size, board::power_table);
constinit decltype(KOR_dev_gpio) KOR_dev_gpio{make_gpio(0), make_gpio(1)};
constinit decltype(KOR_dev_scm) KOR_dev_scm{dev_scm(board::script_blocks[0]),
                                            dev_scm(board::script_blocks[1]),
                                            dev_scm(board::script_blocks[2])};
constinit dev_prng KOR_dev_prng;
constinit dev_shim KOR_dev_shim(board::shim);

// The watchdogs' limits are placeholders. The host's tests may hold its memory for 9 seconds.
dev_force_wake KOR_dev_ap_force_wake(board::force_wake, board::window_size,
                                     {.name = "ap",
                                      .domain = board::host_domain,
                                      .longest_on_time = 30'000'000,
                                      .report_group = "AP force wake"});
dev_force_wake KOR_dev_dram_force_wake(board::force_wake, board::window_size,
                                       {.name = "dram",
                                        .domain = board::dram_domain,
                                        .longest_on_time = 10'000'000,
                                        .ready_while_host_runs = true,
                                        .report_group = "DRAM force wake"});

void _kor_hub_devices_start() {
    KOR_dev_wisp.crashlog_tag = arch::tag("CasC");
    start_device(KOR_DEV_WISPWRAP);
    _kor_reports_start();
    start_device(&KOR_dev_pmgr);
    for (const Tunable& tunable : boot_tunables)
        apply(tunable);
    for (const auto& [power_key, tunable] : domain_tunables) {
        OSPRY_require("platform", __LINE__, KOR_dev_pmgr.set_power_state(power_key, dev_pmgr::on));
        apply(tunable);
    }
    for (dev_gpio& controller : KOR_dev_gpio)
        start_device(&controller);
    for (dev_scm& block : KOR_dev_scm)
        start_device(&block);
    start_device(&KOR_dev_shim);
    start_device(&KOR_dev_ap_force_wake);
    start_device(&KOR_dev_dram_force_wake);
}

kor_status _kor_dev_configure_start(std::uint32_t interrupt, kor_interrupt_handler handler,
                                    void* argument) {
    KOR_interrupt_disable(interrupt);
    if (const kor_status status = KOR_interrupt_attach(interrupt, handler, argument)) return status;
    KOR_interrupt_enable(interrupt);
    return KOR_ST_OK;
}

std::uintptr_t _kor_vm_map_physical(std::uint64_t physical, std::size_t size) {
    return KOR_vm_map_device(physical, size);
}

void OSPRY_psm_request(std::uint32_t code) {
    if (code != 0 && code != 2) KOR_abort("unsupported %#x", code);
    KOR_DEV_CALL("platform", kor_dispatch, &KOR_dev_wisp_config, KOR_WRAPPER_SET_BIT_0, code == 0,
                 nullptr);
}
