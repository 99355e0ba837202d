/*
 * Holds the one manager and does the work that doesn't depend on the chip's generation: merging
 * tables into registers, keeping the values found there, and running the performance monitor as a
 * task of its own. The base constructor publishes the instance, and the subclass's constructor
 * then loads its tables. While a set is first loaded, TunableRegisterRead() records the old
 * values, until CompleteLoading() closes the set for RestoreTunables(). The monitor is started by
 * Spawn() and stopped through the semaphore abort_, which has to outlive the task.
 */
#include "camera/system/tunables/TunableManager.h"

#include "arch/mmio.h"
#include "camera/records/channels.h"
#include "camera/system/tunables/FiskeTunableManager.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <new>

namespace port = pellum::port;

namespace {

constexpr int monitor_priority = 64;
constexpr std::size_t monitor_stack = 1024;

// Serves 32-bit and 64-bit registers alike, and works through the table in order, so a later
// triplet for the same register builds on an earlier one.
template <typename Word>
void load(std::uintptr_t base, std::span<const TunableTripletOf<Word>> table, int level) {
    PELLUM_TRACE(level, " bank_base_addr=%#lx, tunable_entry_cnt=%d", base,
                 static_cast<int>(3 * table.size()));
    for (const TunableTripletOf<Word>& triplet : table) {
        const std::uintptr_t address = base + triplet.offset;
        const Word old = arch::read<Word>(address);
        const Word value = triplet.AppliedTo(old);
        arch::write(address, value);
        using Wide = unsigned long long;
        // Shows the value found, the value written and what the register holds afterwards, which
        // may differ if some bits can't be written. All are widened so that one format fits both
        // word sizes.
        PELLUM_TRACE(level, " offset=%#llx, value=(%#llx, %#llx, %#llx)", Wide{triplet.offset},
                     Wide{old}, Wide{value}, Wide{arch::read<Word>(address)});
    }
}

} // namespace

// Once there is a manager, the arguments are ignored and that one comes back.
TunableManager* TunableManager::Create(std::uint32_t chipId, std::uint32_t sets, CObject* parent) {
    if (mpInstance != nullptr) return mpInstance;
    const bool isFiske = chipId == 6 || (chipId >= 9 && chipId <= 12);
    PELLUM_CHECK_TEXT(ASSERT, "0", isFiske);
    // The result needn't be kept, as the constructor enters the object in mpInstance. If there is
    // no memory, mpInstance stays null and GetInstance() asserts.
    new (std::nothrow) FiskeTunableManager("FiskeTunableMgr", parent, sets);
    return GetInstance();
}

TunableManager* TunableManager::GetInstance() {
    PELLUM_CHECK_TEXT(ASSERT, "0", mpInstance != nullptr);
    return mpInstance;
}

TunableManager::TunableManager(const char* name, CObject* parent, std::uint32_t sets,
                               std::uint32_t entriesPerSet)
    : CObject(name, parent), mBankTot(sets), mMaxTunableCnt(entriesPerSet),
      mpOriginalHwTunables(pellum::create_array<Originals>("mpOriginalHwTunables != 0", sets)),
      abort_(CSemaphorePool::Instance()->ObjectAcquire()) {
    for (Originals& set : std::span(mpOriginalHwTunables, mBankTot))
        set.entries = pellum::create_array<Original>("mpOriginalHwTunables != 0", mMaxTunableCnt);
    PELLUM_CHECK(ASSERT, abort_ != 0);
    // Runs before the body of the subclass's constructor, so the instance can be found while its
    // tables are still being loaded.
    mpInstance = this;
}

TunableManager::~TunableManager() {
    // The task waits on abort_ and uses this object, so it must have ended before either goes.
    PerfMonitorEnd();
    // The semaphore goes back to a pool, and its next user mustn't find a signal left from here.
    port::clear(abort_);
    CSemaphorePool::Instance()->Return(abort_);
    for (const Originals& set : std::span(mpOriginalHwTunables, mBankTot))
        delete[] set.entries;
    delete[] mpOriginalHwTunables;
    mpInstance = nullptr;
}

int TunableManager::Info() const {
    CObject::Info();
    Outputter()("tunableMode =%d, BWR=%d\n", tunableMode_, GetRTBWR());
    for (unsigned long ch = 0; ch < ISP_CAMERA_CHANNEL_TOT; ++ch) {
        std::uint32_t read = 0, write = 0;
        const std::uint32_t total = GetRTBWR(ch, read, write);
        Outputter()("  ch=%ld, BWR=%d, rBWR=%d, wBWR=%d\n", ch, total, read, write);
        DumpRTDmaConfig(ch);
    }
    return 0;
}

// --- tables -------------------------------------------------------------------------------------

void TunableManager::LoadStaticTunables(std::uintptr_t base, TunableTable table) const {
    load(base, table, debugLevel_);
}

void TunableManager::LoadStaticTunables(std::uintptr_t base,
                                        std::span<const TunableTriplet64> table) const {
    load(base, table, debugLevel_);
}

std::uint32_t TunableManager::TunableRegisterRead(std::uint32_t bankId, std::uintptr_t base,
                                                  std::uint32_t offset) {
    const std::uint32_t value = arch::read32(base + offset);
    Originals& set = mpOriginalHwTunables[bankId];
    if (!set.complete) {
        // A set has room for mMaxTunableCnt values, one for each triplet of its first load, so no
        // table may be longer than that.
        PELLUM_CHECK(ASSERT, mpOriginalHwTunables[bankId].count < mMaxTunableCnt);
        set.entries[set.count++] = {base + offset, value};
    }
    return value;
}

void TunableManager::RestoreTunables(std::uint32_t bankId) {
    PELLUM_CHECK(PRE, bankId < mBankTot);
    PELLUM_TRACE(debugLevel_, " bankId=%d", bankId);
    const Originals& set = mpOriginalHwTunables[bankId];
    // A set whose first load hasn't finished is left alone.
    if (!set.complete) return;
    for (const Original& original : std::span(set.entries, set.count))
        arch::write32(original.address, original.value);
}

// --- the performance monitor --------------------------------------------------------------------

void TunableManager::Spawn(std::uint32_t argument) {
    if (monitorTask_ != 0) {
        PELLUM_ERROR(debugLevel_,
                     "trying to spawn a perf monitor task where there is one alrea!!.");
        return;
    }
    selector_ = static_cast<std::uint8_t>(argument);
    // 0x00640003 gives selector 3 and a period of 100 ticks; 0x00000003 has no period and gets 1.
    period_ = std::max(argument >> 16, 1u); // without a pause it would starve all below it
    // A signal left from an earlier Abort() would end the new task after its first reading.
    port::clear(abort_);
    EnablePerfMonitorCounters(selector_);
    // It captures nothing, so that it can serve as a plain function; the manager reaches it as the
    // task's argument.
    const auto entry = [] {
        static_cast<TunableManager*>(CTaskPool::InqTaskArg())->PerfMonitor();
        CTaskPool::Instance()->Terminate(0);
    };
    CTaskPool::Instance()->Spawn("PerfMonitor", monitor_priority, monitor_stack, entry, this, true,
                                 &monitorTask_);
}

// Reads at least once, then once per period. The wait is both the pause and the test for the end:
// a timeout means another round, and any other result ends the loop.
void TunableManager::PerfMonitor() {
    do {
        ReadSifQStat(selector_);
        ReadDmaStallCnt();
    } while (port::wait(abort_, static_cast<int>(period_)) == PELLUM_WAIT_TIMEOUT);
    DisablePerfMonitorCounters(selector_);
    PELLUM_MESSAGE(debugLevel_, "Aborted!");
    monitorTask_ = 0; // last of all: from here on the manager may go
}

// Just asks the task to end and doesn't wait for it; PerfMonitorEnd() does both.
void TunableManager::Abort() {
    if (monitorTask_ != 0) port::signal(abort_);
}

void TunableManager::PerfMonitorEnd() {
    // Copied first, because the task sets monitorTask_ to 0 before it dies and the handle is still
    // needed to wait for it.
    const TASK task = monitorTask_;
    if (task == 0) return;
    Abort();
    CTaskPool::Instance()->WaitTillDie(task);
}

// A call that the subclass doesn't support is logged, and the caller goes on.
void TunableManager::NotHere() const {
    PELLUM_ERROR(debugLevel_, "This function should be override in child class");
}
