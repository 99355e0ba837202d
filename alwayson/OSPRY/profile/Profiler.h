#pragma once
// Which events of one group are traced: a mask for each class.

#include "alwayson/OSPRY/profile.h"

class ProfileService;
struct RunLoop;

class Profiler {
  public:
    /// Registers with the service.
    Profiler(ProfileService& owner, std::uint32_t slot, std::span<std::uint32_t> masks);
    virtual ~Profiler() = default;

    void init() { std::ranges::fill(masks_, 0); }
    bool isEnabled(std::uint32_t eventClass, std::uint32_t bit) const {
        return eventClass < masks_.size() && bit < 32 && (masks_[eventClass] >> bit & 1);
    }
    OSPRYResult configure(const OSPRYProfileConfig& config);
    /// Adds a record for each mask that isn't 0 to the reply, while there is room.
    void exportConfig(OSPRYRequest& request) const;
    virtual OSPRYResult read(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }

    // For a profiler that has work of its own. None of this image's has.
    virtual void attach(RunLoop*) {}
    virtual void start() {}
    /// Writes what it has gathered, before the queue is read.
    virtual void flush() {}
    /// An error refuses the change, and the masks stay as they were.
    virtual OSPRYResult apply(const OSPRYProfileConfig&) { return OSPRY_OK; }

    ProfileService& service;
    const std::uint32_t number;

  private:
    const std::span<std::uint32_t> masks_;
};

/// Also counts how often the host is woken for each reason.
class WakeProfiler final : public Profiler {
  public:
    static constexpr std::uint32_t counts_bit = 0, records_bit = 1;

    using Profiler::Profiler;
    OSPRYResult read(OSPRYRequest& request) override;

    std::array<std::uint32_t, 34> counters{};
};
