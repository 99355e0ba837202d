#pragma once
// Keeps a power domain outside this processor awake while anybody asks for it, and stops the
// firmware when that takes too much of the time.

#include "alwayson/board.h"
#include "alwayson/kernel/PowerStateLog.h"
#include "alwayson/kernel/device.h"
#include "kernel/sync/lock.h"
#include "kernel/time/timer.h"

/// Operations besides the common ones. Thread context.
enum : std::uint32_t {
    KOR_FORCE_WAKE_ASSERT = 20,
    KOR_FORCE_WAKE_DEASSERT = 21, ///< `out`: a kor_wake_request that is given up, or null
    KOR_FORCE_WAKE_ARM_WATCHDOG = 22,
    KOR_FORCE_WAKE_IS_READY = 24,
    KOR_FORCE_WAKE_ASYNC = 25, ///< asserts; `out`: the kor_wake_request
    KOR_FORCE_WAKE_AND_WAIT = 27,
    KOR_FORCE_WAKE_IS_ASSERTED = 30,
    KOR_FORCE_WAKE_READ_STATUS = 31, ///< stores 32 bits
};

/// Belongs to the caller. The callback may come at once, or later in interrupt context.
struct kor_wake_request {
    void (*ready)(void* context) = nullptr;
    void* context = nullptr;

    class dev_force_wake* device = nullptr;
    kor_timer poll{};
};

struct kor_force_wake_settings {
    const char* name = nullptr;
    zeph::board::Domain domain{};
    // In microseconds.
    std::uint32_t poll_interval = 100;
    std::uint32_t settle_delay = 0;    ///< after it the domain counts as ready; 0: only by status
    std::uint64_t longest_on_time = 0; ///< 0: no limit
    std::uint32_t highest_duty_cycle = 0; ///< percent; 0: no limit
    bool ready_while_host_runs = false;
    bool holds_processor = false; ///< who waits for the domain keeps this processor from idling
    const char* report_group = nullptr;
    kor_lock* lock = nullptr; ///< of a block that others share; its holder may call the device
};

class dev_force_wake : public kor_hub_device<dev_force_wake> {
  public:
    constexpr dev_force_wake(std::uint64_t address, std::size_t bytes,
                             const kor_force_wake_settings& settings)
        : kor_hub_device(address, bytes), settings_(settings) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);

  private:
    const char* name() const { return settings_.name ? settings_.name : "dev"; }
    kor_lock& lock() { return settings_.lock ? *settings_.lock : own_lock_; }
    std::uint32_t status() const;
    bool is_ready() const;

    kor_status start();
    void assert_wake();
    void deassert_wake();
    void check_duty_cycle();
    void wake_and_wait();
    static void poll(void* request);

    const kor_force_wake_settings settings_;
    kor_lock own_lock_{};
    std::uint32_t references_ = 0;
    volatile bool settled_ = false;
    bool watchdog_armed_ = false;
    bool holds_vote_ = false;
    kor_timer settle_timer_{}, watchdog_{};
    PowerStateLog log_;
};
