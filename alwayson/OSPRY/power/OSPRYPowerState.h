#pragma once
// Something that has power while any of its clients asks for it. Counts are kept by client, so that
// an imbalance names who caused it.

#include "alwayson/wire.h"
#include "kernel/sync/lock.h"

#include <array>

class OSPRYPowerState {
  public:
    static constexpr std::size_t client_types = 15;
    using Counts = std::array<std::int8_t, client_types>;
    using Function = OSPRYResult (*)(bool on);

    constexpr OSPRYPowerState(const char* title, Function function)
        : name(title), function_(function) {}

    /// Stops the firmware when all have been given away.
    std::uint8_t takeClientId();
    /// Thread context.
    void netRefCount(std::uint32_t client, bool take);
    Counts counts();
    /// How many ids have been given away.
    std::size_t clients() const { return next_client_; }

    const char* const name;
    /// How long the latest whole periods took, in microseconds.
    std::uint64_t lastOnDuration = 0, lastOffDuration = 0;

  private:
    const Function function_;
    kor_lock lock_{};
    std::int32_t total_ = 0;
    Counts counts_{};
    std::uint64_t changed_at_ = 0;
    std::uint32_t next_client_ = 0;
};

/// Keeps the host's power domain awake from a request to wake it until it has answered.
extern OSPRYPowerState OSPRY_ap_force_wake;
OSPRYResult OSPRY_ap_force_wake_set(bool on);
