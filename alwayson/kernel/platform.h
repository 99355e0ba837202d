#pragma once
// The devices of the always-on processor.

#include "alwayson/kernel/force_wake.h"
#include "alwayson/kernel/gpio.h"
#include "alwayson/kernel/pmgr.h"
#include "alwayson/kernel/prng.h"
#include "alwayson/kernel/scm.h"
#include "alwayson/kernel/shim.h"
#include "kernel/interrupts/handlers.h"

extern dev_pmgr KOR_dev_pmgr;
extern std::array<dev_gpio, zeph::board::gpio.size()> KOR_dev_gpio;
extern std::array<dev_scm, zeph::board::script_blocks.size()> KOR_dev_scm;
extern dev_force_wake KOR_dev_ap_force_wake;   ///< the host's own power domain
extern dev_force_wake KOR_dev_dram_force_wake; ///< that of its memory
extern dev_prng KOR_dev_prng;
extern dev_shim KOR_dev_shim;

/// Starts the wrapper and all of the above, and applies the boot tunables. On the boot context.
void _kor_hub_devices_start();

/// Gives an interrupt its handler while it is disabled, and enables it.
kor_status _kor_dev_configure_start(std::uint32_t interrupt, kor_interrupt_handler handler,
                                    void* argument);

/// The address of some registers, mapped once however often they are asked for; 0 without room.
std::uintptr_t _kor_vm_map_physical(std::uint64_t physical, std::size_t size);

/// The kernel tells how little power the core may need: 0 none, 2 that of its registers.
void OSPRY_psm_request(std::uint32_t code);
