#pragma once
// What gravity tells of the camera: whether it shakes, and which way it is held.

#include "camera/filters/Algorithm/3A/focus/hint/History.h"
#include "camera/records/motion.h"

namespace af {

struct Motion {
    /// 0 to 3 are quarter turns of an upright camera.
    static constexpr u8 looking_down = 4, looking_up = 5;
    static constexpr u32 log_capacity = 256;

    /// One reading a frame, in g. A rear camera sees x mirrored.
    void Take(const _sVector3d& reading, bool rear, float threshold, bool scanning);
    /// Squared changes: the largest of the newest three, and the smallest of the newest twenty.
    float Recent() const;
    float Sustained() const;

    _sVector3d gravity = {}, previous = {};
    std::array<float, 32> ring = {};
    u32 index = 0;
    std::array<u8, 8> orientations = {};
    u32 orientationIndex = 0;
    u8 orientation = 0;

    // For the host only.
    float stability = 0;
    std::array<std::array<float, 16>, 3> log = {}; ///< the start of a scan
    u32 logCount = 0;

  private:
    void Orient(bool rear);
    void Log();
    float Newest(std::size_t age) const { return ring[(index - 1 - age) % ring.size()]; }
};

} // namespace af
