#pragma once
// The host's way to the hub as a whole: its identity, properties of several services at once, and
// commands for tests and diagnosis.

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/kernel/PowerStateLog.h"

class OSPRYApp final : public OSPRYService {
  public:
    enum Property : std::uint32_t {
        identification = 20,
        processor_vote = 44,
        audio_calibration = 69,
        of_one_service = 70,
        of_all_services = 71,
        unavailable = 72,
        first_of_haptics = 208,
        haptics_state = 210,
        last_of_haptics = 211,
        of_bravin = 218,
        processor_state = 221,
        radio_motion = 222,
        host_wake_counts = 223,
        pause_watchdogs = 228,
    };
    enum Command : std::uint16_t {
        echo = 0,
        schedule_panic = 32,
        schedule_wake = 33,
        hold_dram = 34,
        drive_pin = 35,
        read_pin = 36,
        sleep_with_dram = 37,
        test_flags = 38,
        reach_service = 39,
        measure_clock = 40,
        place_load = 41,
        call_hook = 42,
        user_panic = 121,
    };
    static constexpr std::uint16_t wake_report = 0xd0;

    OSPRYResult setUp(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult dispatch(const OSPRYCommand& command) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;

    void (*hook)(bool on) = nullptr;

  private:
    void followHostState();
    OSPRYResult gatherFromAll(OSPRYRequest& request);
    OSPRYResult scatterToAll(OSPRYRequest& request);
    OSPRYResult setProcessorVote(std::uint32_t wanted);
    OSPRYResult setProcessorState(OSPRYRequest& request);
    OSPRYResult pauseWatchdogs(OSPRYRequest& request);

    OSPRYResult holdDram(OSPRYRequest& request);
    OSPRYResult setTestFlags(OSPRYRequest& request);
    OSPRYResult reachService(OSPRYRequest& request);
    OSPRYResult placeLoad(OSPRYRequest& request);
    void wakeHost();
    void runLoad();
    void requestDram();
    static std::uint32_t dramGranted(void* app);
    void keepDram(bool on);
    static void holdOneSecond(void*);

    RunLoop* loop_ = nullptr;
    PowerStateLog host_states_;
    OSPRYServiceRecord *haptics_ = nullptr, *load_target_ = nullptr;
    DelayedRunLoopEventSource wake_, panic_, load_, dram_request_, dram_release_;
    DRAMRunLoopEventSource held_dram_, kept_dram_;
    std::uint32_t load_duration_ = 0;
    bool load_is_masked_ = false, holds_vote_ = false, watchdogs_paused_ = false;
    std::uint32_t processor_votes_ = 0, dram_hold_seconds_ = 0, test_flags_ = 0;
};
