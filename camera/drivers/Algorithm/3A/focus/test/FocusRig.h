#pragma once
// A focus core in front of the scene, called as its filter calls it. The lens is in place for each
// step. It links no test framework.

#include "camera/drivers/Algorithm/3A/focus/CAFAFEESKO.h"
#include "camera/drivers/Algorithm/3A/focus/test/FocusScene.h"
#include "camera/records/host/sections_3a.h"

#include <functional>

namespace aaa::test {

/// Where the lens has been sent, without repeats.
using Path = std::vector<int>;

inline constexpr focus::Modes bank_modes = {.newStats = true};
inline constexpr focus::Modes adaptive_modes = {
    .newStats = true, .adaptiveSearch = true, .jitterEnable = true};

class FocusRig {
  public:
    /// With modes, the core gets its history buffers.
    FocusRig() = default;
    explicit FocusRig(focus::Modes wanted);

    FocusScene scene;
    CAFAFEESKO core{"AFDev0", nullptr, scene};
    focus::Modes modes;
    focus::TrackingOptions tracking; ///< the rig sets the modes and the start
    u32 probe_direction = 0;
    std::unique_ptr<CPDAFResult> phase; ///< drives the lens when nothing else does

    u16 lens = 0;
    Path path;
    int steps = 0; ///< of the last activity, up to the one that reported it done
    sAFMetaData out = {};
    sCIspMetaDataSharedAF host = {};
    std::unique_ptr<sCIspMetaDataSharedCBAFDebug> contrast_debug;
    std::unique_ptr<sCIspMetaDataSharedBlurAFDebug> blur_debug;
    /// Stands around all that the core does for a step: to measure it, or to disturb its inputs.
    std::function<void(const std::function<void()>&)> around = [](const auto& work) { work(); };

    void UseDebugSections();
    /// As the filter sets an adaptive search up.
    void UseEarlyOut() { core.SetEarlyOutParam({1, 1, 2, 56}); }
    /// From now on phase detection tracks this target, with one gain for all distances.
    CPDAFResult& ExpectPhase(float target, float gain, s16 near);

    // Each runs to its end, and answers where the lens is then.
    int Search(bool flash = false);
    int Track();
    int MoveTo(u16 position);

    void Step();
    bool Busy() const;
    /// Steps until the core is idle, but no more than `most` times.
    int Finish(int most = 1000);

  private:
    void RunCore();

    std::function<void()> start_; ///< for the next step
};

/// Random statistics, positions, settings, modes and commands. Answers how many activities didn't
/// end or left the lens's range, and adds all that the lens did to the digest.
int random_focus(u64 seed, int rounds, class Digest& digest);

} // namespace aaa::test
