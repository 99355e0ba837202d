#pragma once
// Counts floors. An episode is a stretch of steady rising or falling; it counts when it is too fast
// for the weather and has too many steps for a lift. Elevations are metres.

#include "alwayson/motion/elevation/histories.h"

class VQFloorEpisode {
  public:
    /// Why an episode doesn't count, and what else the host is told.
    enum Flag : std::uint16_t {
        turned_on = 4,
        turned_off = 8,
        too_short = 0x100,
        too_low = 0x200,
        too_few_steps = 0x400,
        too_slow = 0x800,
        suspended = 0x2000,
        other_activity = 0x4000,
    };

    VQFloorEpisode(const VQHistory& elevations, const VQStepHistory& steps)
        : fElevations(elevations), fSteps(steps) {}

    /// Every 2.56 s, for a time that both histories have reached. Adds to the flags.
    void update(std::uint64_t time, std::uint16_t& flags);

    /// 1 up, -1 down.
    int direction() const { return fDirection; }
    /// With those of the episode that is going on.
    std::uint32_t floors(int direction) const;

  private:
    static constexpr float floor_height = 3.4f;
    struct Point {
        float elevation;
        std::uint32_t steps;
    };
    struct Tally {
        std::uint32_t floors = 0;
        float carry = 0; ///< what the floors so far have left over, or owe

        void add(float change);
    };

    Point at(std::uint64_t time, std::uint64_t before = 0) const;
    Point turningPoint(std::uint64_t time) const;
    void begin(int direction, Point start);
    float valueAt(Point point, std::uint16_t& flags) const;
    void end(Point point, std::uint16_t& flags);

    const VQHistory& fElevations;
    const VQStepHistory& fSteps;
    int fDirection = 0;
    Point fStart{};
    unsigned fUpdates = 0, fStalls = 0;
    float fLargestChange = 0;
    Tally fUp, fDown;
};
