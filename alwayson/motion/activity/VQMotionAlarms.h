#pragma once
// Tells the host, and wakes it if need be, when a condition has held for as long as it has asked.

#include "alwayson/motion/core/VQServiceModule.h"

class VQMotionAlarms final : public VQServiceModule {
    /// The latest time in which something held.
    struct Episode {
        bool holds = false;
        std::uint64_t since = vq::no_time, until = vq::no_time;

        void update(bool holdsNow, std::uint64_t time);
        /// It lasted longer than that, and ended within a minute before the other began.
        bool ledTo(const Episode& other, std::uint64_t length) const;
    };

    void start(RunLoop* loop, VQModuleHost& service) override;
    void evaluate();
    void followConditions(const VQActivityState& state);

    VQModuleHost* fService = nullptr;
    VQEventClient<VQActivityState> fClient{VQ_channels.activityState};
    std::array<std::uint64_t, vq::trigger_count> fSince; ///< vq::no_time: it doesn't hold
    Episode fVehicle, fPedestrian, fStill;
};
