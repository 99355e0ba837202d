/*
 * Counts requests for power by client and calls the power function on the first take and the last
 * release. A client draws an id from takeClientId() and passes it to netRefCount() with each take
 * and its matching release; one lock covers the counts and the switching.
 */
#include "alwayson/OSPRY/power/OSPRYPowerState.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/platform.h"

constinit OSPRYPowerState OSPRY_ap_force_wake("ap_force_wake", OSPRY_ap_force_wake_set);

OSPRYResult OSPRY_ap_force_wake_set(bool on) {
    const kor_status status =
        KOR_dev_ap_force_wake.operate(on ? KOR_FORCE_WAKE_ASSERT : KOR_FORCE_WAKE_DEASSERT);
    return KOR_ST_IS_ERROR(status) ? OSPRY_ERR_GENERAL : OSPRY_OK;
}

std::uint8_t OSPRYPowerState::takeClientId() {
    // Ids run from 0 to 14; the atomic add keeps two callers from getting the same one without
    // taking the lock.
    const std::uint32_t id = __atomic_fetch_add(&next_client_, 1, __ATOMIC_RELAXED);
    if (id >= client_types) OSPRY_abort("ClientIdManager", 27, id);
    return static_cast<std::uint8_t>(id);
}

void OSPRYPowerState::netRefCount(std::uint32_t client, bool take) {
    if (!function_) KOR_abort("PSM: No Power State Function Provided");
    if (client >= client_types) KOR_abort("PSM: Unknown Client Type %d", static_cast<int>(client));
    const kor_lock_guard guard(lock_);
    const int step = take ? 1 : -1;
    counts_[client] = static_cast<std::int8_t>(counts_[client] + step);
    total_ += step;
    if (counts_[client] < 0)
        KOR_abort("PSM: Imbalance in Power State Calls Client Type %d Request %d",
                  static_cast<int>(client), take);
    if (total_ < 0) KOR_abort("PSM: Imbalance in netRefCount");
    // Only the steps 0 to 1 and 1 to 0 switch anything.
    if (total_ != (take ? 1 : 0)) return;

    function_(take);
    const std::uint64_t now = OSPRY_get_current_timestamp();
    (take ? lastOffDuration : lastOnDuration) = now - changed_at_;
    changed_at_ = now;
}

OSPRYPowerState::Counts OSPRYPowerState::counts() {
    const kor_lock_guard guard(lock_);
    return counts_;
}
