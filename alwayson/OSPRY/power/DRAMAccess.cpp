#include "alwayson/OSPRY/power/DRAMAccess.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/patches.h"
#include "alwayson/kernel/platform.h"
#include "kernel/containers/atomic.h"
#include "kernel/memory/vm.h"
#include "kernel/power/power.h"

#include <utility>

#ifdef FW_IMAGE
extern "C" std::byte _kor_dram_start[], _kor_dram_end[];
#endif

namespace {

struct DramState {
    kor_lock lock{};
    std::uint32_t holders = 0;
    bool mapped = false;
    bool host_awake = false;
    kor_lock hold_lock{};
    std::uint32_t watchdog_holders = 0;

    std::uintptr_t start = 0;
    std::size_t length = 0;
    std::uint64_t physical = 0;
};
constinit DramState dram;

/// The one source of those who have none of their own.
struct SharedDramSource {
    DRAMRunLoopEventSource source;
    kor_lock lock{};
    void (*callback)(void*) = nullptr;
    void* context = nullptr;
};
constinit SharedDramSource shared_dram;

} // namespace

// --- the segment ------------------------------------------------------------------------------

void DRAMAccess::start() {
    dram.physical = OSPRY_patch_dram_copy.get();
#ifdef FW_IMAGE
    dram.start = reinterpret_cast<std::uintptr_t>(_kor_dram_start);
    dram.length = static_cast<std::size_t>(_kor_dram_end - _kor_dram_start);
    // A loader that has made no copy leaves the segment where it was loaded.
    if (dram.physical == 0) KOR_vm_virt_to_phys(dram.start, &dram.physical);
    dram.mapped = true;
    setMapped(false);
#else
    dram.length = KOR_mmu_get_page_size();
    dram.start = KOR_vm_allocate_virtual_space(kor_vm::space_2, dram.length);
#endif
    _kor_power_register_host_callback(
        [](void*, std::uint32_t, std::uint32_t next) { powerStateChanged(next); }, nullptr);
}

std::uintptr_t DRAMAccess::segment() { return dram.start; }

void DRAMAccess::setMapped(bool on) {
    if (std::exchange(dram.mapped, on) == on) OSPRY_abort("DRAMAccess", 164, on);
    if (dram.physical % KOR_mmu_get_page_size() != 0) OSPRY_abort("DRAMAccess", 186, dram.physical);
    const std::uintptr_t first = KOR_mmu_page_for_address(dram.start);
    const std::size_t pages = KOR_mmu_pages_for_size(dram.length);
    const arch::IrqMask masked;
    OSPRY_require("DRAMAccess", 186,
                  on ? KOR_mmu_map(KOR_mmu_page_for_address(dram.physical), first, pages,
                                   kor_map::execute_all | kor_map::write_back)
                     : KOR_mmu_unmap(first, pages));
}

void DRAMAccess::acquire() {
    const kor_lock_guard guard(dram.lock);
    if (dram.holders++ == 0) setMapped(true);
}

void DRAMAccess::release() {
    const kor_lock_guard guard(dram.lock);
    if (dram.holders == 0) KOR_abort("unbalanced refcount");
    if (--dram.holders == 0) setMapped(false);
}

void DRAMAccess::holdPowerDomain(Holder holder, bool giveBack) {
    const kor_lock_guard guard(dram.hold_lock);
    const std::uint32_t others = dram.watchdog_holders & ~holder;
    if ((dram.watchdog_holders != others) != giveBack)
        OSPRY_abort("DRAMAccess", giveBack ? 92 : 102);
    dram.watchdog_holders ^= holder;
    if (others != 0) return;
    OSPRY_require("DRAMAccess", giveBack ? 98 : 106,
                  KOR_dev_dram_force_wake.operate(KOR_FORCE_WAKE_ARM_WATCHDOG, giveBack));
}

void DRAMAccess::powerStateChanged(std::uint32_t hostState) {
    const bool awake = hostState == KOR_POWER_ON;
    if (std::exchange(dram.host_awake, awake) == awake) return;
    awake ? acquire() : release();
    holdPowerDomain(host_runs, !awake);
}

// --- asking for it ----------------------------------------------------------------------------

void DRAMRunLoopEventSource::init(AccessCallback callback, void* context) {
    RunLoopEventSource::init<&DRAMRunLoopEventSource::run>(this);
    callback_ = callback;
    context_ = context;
    wake_ = {.ready = granted, .context = this};
    timeout_.callback = timedOut;
    timeout_.argument = this;
}

void DRAMRunLoopEventSource::request() {
    if (!_kor_swap_if(&state_, State::idle, State::requested)) return;
    _kor_power_vote(true);
    KOR_timer_call_after(&timeout_, patience);
    KOR_dev_dram_force_wake.operate(KOR_FORCE_WAKE_ASYNC, 0, &wake_);
}

void DRAMRunLoopEventSource::granted(void* argument) {
    auto& source = *static_cast<DRAMRunLoopEventSource*>(argument);
    KOR_timer_cancel(&source.timeout_);
    source.signal();
}

void DRAMRunLoopEventSource::timedOut(void*) { ++timeouts; }

void DRAMRunLoopEventSource::run() {
    if (state_ == State::idle) return;
    if (state_ == State::running) OSPRY_abort("DRAMRunLoopEventSource", 87);
    state_ = State::running;
    __atomic_add_fetch(&running, 1, __ATOMIC_RELAXED);
    DRAMAccess::acquire();
    if (const std::uint32_t result = callback_(context_))
        OSPRY_abort("DRAMRunLoopEventSource", 102, result);
    if (autoRelease) release();
}

void DRAMRunLoopEventSource::release() {
    if (state_ == State::idle) return;
    if (state_ == State::running) {
        __atomic_sub_fetch(&running, 1, __ATOMIC_RELAXED);
        DRAMAccess::release();
    }
    KOR_dev_dram_force_wake.operate(KOR_FORCE_WAKE_DEASSERT, 0, &wake_);
    // A grant of this request must not be taken for one of the next.
    KOR_timer_cancel(&timeout_);
    clearPending();
    _kor_power_vote(false);
    state_ = State::idle;
}

void OSPRY_dram_access_init(RunLoop* loop) {
    shared_dram.source.init(
        [](void*) {
            std::exchange(shared_dram.callback, nullptr)(shared_dram.context);
            return 0u;
        },
        nullptr);
    loop->addEventSource(&shared_dram.source);
}

void OSPRY_dram_access_request(void (*callback)(void*), void* context, bool releaseAfter) {
    const kor_lock_guard guard(shared_dram.lock);
    if (!shared_dram.source.isIdle()) return;
    shared_dram.callback = callback;
    shared_dram.context = context;
    shared_dram.source.autoRelease = releaseAfter;
    shared_dram.source.request();
}

void OSPRY_dram_access_release() { shared_dram.source.release(); }
