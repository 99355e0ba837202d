#pragma once
// The power states of the coprocessor and of its host. A thread of its own brings the coprocessor
// where the host wants it and tells everybody on the way. The states are in power_state.h.

#include "kernel/power/power_callbacks.h"
#include "kernel/power/power_state.h"
#include "kernel/status.h"
#include "kernel/sync/lock.h"

#include <cstdint>

struct kor_thread;

/// Starts the machinery: the coprocessor comes up as soon as threads run. A flag other than 0 lets
/// it sleep whenever it has nothing to do; otherwise it stays awake until the host allows that.
void KOR_power_enable(std::uint32_t flag);

/// Calls back around every change of the coprocessor's own state: in the order of registration on
/// the way up, in the reverse order on the way down. On the power thread, which may wait.
kor_status KOR_power_register_callback(kor_power_callback callback, void* argument);
/// The same for the host's state, always in the order of registration.
kor_status _kor_power_register_host_callback(kor_power_callback callback, void* argument);

/// Takes or releases a reference. The coprocessor stays awake while there is any.
void _kor_power_vote(bool take);

// What the host says. Safe in interrupt handlers.
void _kor_power_request(std::uint32_t state);
/// Stops the firmware when the host was in that state already.
void _kor_power_set_host_state(std::uint32_t state);

struct kor_power {
    enum class SleepMode : std::uint8_t { lose_context, only_wait, as_deep_sleep };

    kor_thread* thread = nullptr;
    std::uint32_t references = 1;
    kor_lock lock{}; ///< held during every change
    std::uint32_t state = KOR_POWER_OFF;
    std::uint32_t requested_state = KOR_POWER_OFF;
    bool owes_answer = false; ///< the host waits to hear which state its request has led to
    kor_power_callbacks callbacks{};

    std::uint32_t host_state = KOR_POWER_OFF;           ///< that everybody knows of
    std::uint32_t requested_host_state = KOR_POWER_OFF; ///< that the host has announced
    std::uint32_t followed_host_state = KOR_POWER_OFF;  ///< that everybody knows of, or hears now
    std::uint32_t overtaken_host_state = 0; ///< announced before the latest, and not followed yet
    kor_power_callbacks host_callbacks{};
    /// Hears of a change of the host before and after everybody else.
    kor_power_callback host_hook = nullptr;
    void* host_hook_argument = nullptr;

    // How to sleep between interrupts.
    std::uint64_t idle_threshold = 0; ///< microseconds: not when a timer is due so soon
    bool keep_context = false;        ///< this core's registers need no saving
    bool clean_cache = true;          ///< before every sleep, however short
    SleepMode sleep_mode = SleepMode::lose_context;
};
extern kor_power _kor_power;

/// The host's own state as it announced it last: KOR_POWER_ON while it runs.
inline constexpr const std::uint32_t& _kor_host_power_state = _kor_power.requested_host_state;
