/*
 * Keeps a fixed table of clients' wishes and finds the smallest of them. Entries are taken from
 * the front and never given back, so the first taken_ entries are exactly those with an owner.
 */
#include "alwayson/OSPRY/sensors/SensorClientTable.h"

#include "kernel/abort.h"

#include <algorithm>

void SensorClient::set(Value kind, std::uint32_t value) {
    if (kind == Value::periodic) periodic = static_cast<std::uint8_t>(value);
    if (kind == Value::period) period = value;
    if (kind == Value::latency) latency = value;
    if (kind == Value::power_mode) powerMode = static_cast<std::uint8_t>(value);
    if (kind == Value::motion_threshold) motionThreshold = value;
    if (kind == Value::motion_duration) motionDuration = value;
}

std::uint32_t SensorClient::query(Value kind) const {
    switch (kind) {
    case Value::periodic:
        return periodic;
    case Value::period:
        return period;
    case Value::latency:
        return latency;
    case Value::power_mode:
        return powerMode;
    case Value::motion_threshold:
        return motionThreshold;
    case Value::motion_duration:
        return motionDuration;
    }
    return 0;
}

SensorClient* SensorClientTable::find(const void* owner) {
    const auto entry = std::ranges::find(entries_, owner, &SensorClient::owner);
    return entry == entries_.end() ? nullptr : &*entry;
}

// The owner must not be null: that would match a free entry, which would be returned without being
// counted as taken.
SensorClient& SensorClientTable::findOrTake(const void* owner) {
    if (SensorClient* const entry = find(owner)) return *entry;
    if (taken_ == entries_.size()) KOR_abort("mux table full");
    entries_[taken_].owner = owner;
    return entries_[taken_++];
}

void SensorClientTable::set(Value kind, std::uint32_t value, const void* owner) {
    if (owner) findOrTake(owner).set(kind, value);
}

std::uint32_t SensorClientTable::query(Value kind, const void* owner) {
    // Even a query takes an entry for an owner not seen before, and then answers with the
    // defaults.
    return owner ? findOrTake(owner).query(kind) : 0;
}

std::uint32_t SensorClientTable::minimum(Value kind, bool activeOnly) const {
    std::uint32_t least = UINT32_MAX;
    // A value of 0 means no wish and is passed over: periods of 0, 5000 and 20000 give 5000.
    // UINT32_MAX marks that nothing was found.
    for (const SensorClient& client : all().first(taken_))
        if (const std::uint32_t value = client.query(kind);
            value != 0 && (!activeOnly || client.period != 0))
            least = std::min(least, value);
    return least == UINT32_MAX ? 0 : least;
}
