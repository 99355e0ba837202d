#pragma once
// Decides, frame by frame, whether the scene has changed so much that a new search is due.
//
// After a search it lays a band around each window's score. A search is due when enough windows
// have left their bands and have come to rest there for some frames. Nothing happens while the
// camera shakes or pans; a camera that has moved searches when it is at rest again.
//
// Pure: all that it knows comes in a HintFrame.

#include "camera/filters/Algorithm/3A/focus/hint/HintTuning.h"
#include "camera/filters/Algorithm/3A/focus/hint/Motion.h"
#include "camera/records/focus/blur_measure.h"
#include "camera/records/focus/messages.h"
#include "camera/records/metadata.h"
#include "camera/records/statistics/statistics.h"

#include <optional>
#include <span>
#include <utility>

namespace af {

enum class HintVersion {
    v1, ///< by the scores
    v2, ///< by brightness as well, and it follows a face's size
    v3, ///< by the blur measurement
};

/// Two time codes.
struct Interval {
    u64 start = 0, end = 0;
};

struct HintFrame {
    HintVersion version = HintVersion::v1;
    const sMetaData& meta; ///< its AF record has the scores
    const _FE_3A_Stats_Fiske& stats;
    const sBlurMOutput& blur;
    HintConditions conditions = {};
    std::optional<_sVector3d> gravity = {};
    bool rear = true;
    bool searching = false, phaseInProcess = false; ///< the core is
    bool measured = true;                           ///< by the search
    bool lock = false, panning = false, exposureStable = true;
    u64 now = 0;
    Interval scan = {};  ///< the last
    float scanAngle = 0; ///< by which the camera has turned during it
};

class FocusHint {
  public:
    static constexpr std::size_t metrics = 3; ///< extent less confidence, sharpness L1 and L2

    struct Window {
        History<s64> score;
        History<float> luma;
        std::array<History<double>, metrics> blur;
        u32 weight = 0;
        float voteWeight = 0; ///< in a direction probe; motion leaves it alone
    };
    struct Weights {
        u64 total = 0, changed = 0, scoreStable = 0, lumaStable = 0;
        std::array<u64, metrics> metricChanged = {}, metricStable = {};
    };
    /// Starts again with each search.
    struct Watch {
        bool referenceValid = false;
        bool hasBlurBands = false; ///< the reference has them, too
        u32 aeStableCount = 0, settleCount = 0, outOfBandCount = 0;
        u32 scoreCount = 0; ///< frames whose scores are in the histories
        u32 blurCount = 0;  ///< frames in a row whose blur is known
        u32 scoreStableCount = 0, lumaStableCount = 0;
        float scanAngle = 0;
        Interval lock;
    };
    /// Reasons to search sooner; they last until a search is due.
    struct Marks {
        bool roleChange = false, targetAppeared = false, motionSeen = false;
    };
    struct Target {
        bool present = false, sizeSimilar = false;
        Samples<float> width, height;
    };

    /// Tunes itself, and answers whether a search is due.
    bool GetFocusHint(const HintFrame& frame);
    /// After a search that somebody else has started.
    void ResetFocusHintParams();
    /// While nothing is watched. The sharp picture stays the reference.
    void Pause();
    /// A turn during the last search, or a face that it has missed, has been told, and counts no
    /// more: there may never be another search.
    void AcceptLastSearch() { accepted_ = scan.start; }
    /// Now there may be one, so that counts again.
    void ReviewLastSearch() {
        if (!IsAccepted()) return;
        accepted_.reset();
        // A turn is judged with the reference. Otherwise that may just tell of a new scene.
        if (watch.scanAngle > tuning.scanAngleLimit) watch = {};
    }

    HintTuning tuning;
    Motion motion;
    u32 windowCount = 0;
    std::array<Window, CAF_WINDOWS> windows;
    Watch watch;
    Marks marks;
    Target target;
    float totalGain = 1;
    Interval scan; ///< the search before the reference

    // For the host only.
    Weights weights;
    std::array<u32, metrics> metricStableCount = {};
    float recentMotion = 0, sustainedMotion = 0;
    u16 lux = 0, frameRate = 0;
    u32 gravityLogAtReference = 0;
    u64 triggerTime = 0;

  private:
    std::span<Window> Counted() { return std::span(windows).first(windowCount); }
    void BeginFrame(const HintFrame& frame);
    void TrackTarget(const HintFrame& frame);
    bool DecideV1(const HintFrame& frame);
    bool DecideV2(const HintFrame& frame);
    bool Shakes() const { return recentMotion > tuning.motionThreshold * tuning.motionThreshold; }
    bool KeepsShaking() const {
        return sustainedMotion > tuning.motionThreshold * tuning.motionThreshold;
    }
    bool Settle(const HintFrame& frame);
    void Average();
    void CountExposure(const HintFrame& frame);
    bool HaveReference(const HintFrame& frame);
    void SetAcceptableFocusBands();
    void SetAcceptableFocusBandsV3();
    void EmptyBands(s64 reason);
    bool Locked(const HintFrame& frame);
    std::optional<bool> DecideByTarget(const HintFrame& frame);
    bool BlurChanged(const Window& window, bool video);
    template <typename Changed>
    bool EnoughChanged(Changed changed);
    bool Exceeds(u64 weight) const;
    bool IsOverdue() const;

    /// What tells, without regard to focus, that a search sees another scene.
    struct Scene {
        u64 lux = 0, area = 0; ///< of the windows

        static Scene of(const HintFrame& frame);
        bool IsLike(Scene other) const;
    };

    bool IsAccepted() const { return scan.start == accepted_; }

    std::optional<u64> accepted_;   ///< when that search began
    std::optional<Scene> searched_; ///< as the last search began, until that has been judged
    bool hasSceneChanged_ = false;  ///< during that search, even if it is back
    unsigned repeats_ = 0;          ///< in a row, for the scene's sake
};

} // namespace af
