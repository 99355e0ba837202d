#pragma once
// What the activities of the focus core share: settings, the frame, the history, and where the lens
// is to go. At most one of them moves the lens at a time.

#include "camera/drivers/Algorithm/3A/focus/Selector.h"
#include "camera/drivers/Algorithm/3A/focus/StepRule.h"
#include "camera/records/focus/pdaf_result.h"
#include "camera/records/tuning.h"

namespace aaa::focus {

struct EarlyOutParam {
    u8 earlyOutEnable = 0;
    u8 earlyOutAtStart = 0;   ///< also when the first position was the best
    u8 earlyOutMinDrops = 0;  ///< falling scores in a row
    u8 earlyOutDropRatio = 0; ///< 64ths of the peak, below which the score must be
};

template <typename T>
constexpr PerPlace<T> all_places(T value) {
    PerPlace<T> places;
    places.fill(value);
    return places;
}

/// These hold from one stream to the next.
struct Settings {
    std::array<u16, AF_MAX_NUM_SEARCH_POSITIONS> presetPos = {0,   32,  64,  96, 128,
                                                              160, 192, 224, 255};
    u16 numScanPositions = 9;
    /// The positions of the running or the last search. An adaptive one starts from the first two
    /// that are preset, and goes on with its own.
    decltype(presetPos) scanPos = presetPos;
    Weights windowWeight = all_places<u8>(255);
    std::array<PerPlace<float>, 2> jitterWinWeight = {all_places(1.0f), all_places(1.0f)};
    EarlyOutParam earlyOutParam;
    bool continuousFocusEnabled = false;
    s32 slaveWindowID = -1, slaveWindowIDLatched = -1;
    Fallback fallback;
};

struct Activities {
    eAFOneShotState oneShot = AF_ONE_SHOT_IDLE;
    bool roiRestartEnabled = false; ///< the search is for a flash
    ePeakTrackingAFState peakTracking = AF_TRACKING_IDLE;
    PDAF::Status pdaf = PDAF::Status::NONE;
    bool afPDAFFocusStable = false;
    eAFMoveState manual = AF_MOVE_IDLE, follow = AF_MOVE_IDLE;
};

/// The steps of the running or the last activity, for the host.
struct StepLog {
    static constexpr std::size_t scored = 16;

    u32 index = 0;
    std::array<u16, AF_MAX_NUM_SEARCH_POSITIONS> positions = {};
    std::array<Scores, scored> weighted = {};

    void NotePosition(u16 position) {
        if (index < positions.size()) positions[index] = position;
    }
};

/// Three positions in a row, whose slopes vote for the direction in which focus improves.
struct Probe {
    struct Votes {
        float against = 0, in_favour = 0, abstained = 0;
    };

    std::array<u16, probe_positions> positions = {};
    std::array<Scores, probe_positions> weighted = {}; ///< the whole frame's
    u16 lensTarget = 0;
    std::array<PerPlace<double>, 2> slopes = {};
    std::array<Votes, 2> votes = {};

    /// Both can hold, since the two series vote apart.
    bool rises() const {
        return std::ranges::any_of(votes, [](Votes it) { return it.in_favour > it.against; });
    }
    bool falls() const {
        return std::ranges::any_of(votes, [](Votes it) { return it.in_favour < it.against; });
    }
    /// All that could vote reads 0.
    bool seesNothing() const {
        return std::ranges::all_of(votes, [](Votes it) {
            return it.abstained > 0 && it.in_favour == 0 && it.against == 0;
        });
    }
};

/// These start afresh with each stream.
struct Run {
    static constexpr u16 matrix_mode = 1;

    bool peakPredictionEnabled = false;
    u16 focusPosOverride = no_position;
    u16 focusMode = 0;
    MatrixFocusParameters configured, params; ///< each activity tunes its own copy

    Activities state;
    u16 bestScanPos = 0; ///< where the lens is to go, unless a scan or a probe sends it elsewhere
    Measurement peak, previous;
    u16 blurObjectId = BLURM_DEFAULT;
    u32 blurWaits = 0; ///< frames in a row, for blur results of the lens's position
    RoiWindow roiSnapshot;
    StepRule steps;
    Probe probe;
    Selection selection;
    StepLog log;

    // The end of the last activity.
    Measurement lastFrameScore;
    u16 lastFramePos = 0; ///< where the lens has last been left, or led without a scan
    u64 scanStartTime = 0, scanEndTime = 0;
    u32 scanDurationUs = 0;
    float afMaxScanAngle = 0; ///< radians by which the camera has turned during the scan
};

struct Core {
    explicit Core(Services& world);

    /// What of the modes can be had: most need the history's details.
    Modes Possible(Modes wanted) const;
    /// Ends all activities, and empties the history. The selectors are as configured again.
    void BeginScan();
    /// `filters`: their scores, too.
    void RecordEnd(const Scores& scores, bool filters, u16 position);
    /// One that appears under way lacks the first positions, so a curve follows the one with which
    /// it `begins` for as long as that is measured.
    void SetBlurMObjectIdForAf(bool begins) {
        if (begins || !frame.blurObjects[run.blurObjectId].enabled)
            run.blurObjectId = frame.BlurObjectToFollow();
    }
    /// Answers whether the frame's blur results are of the lens's position. After a long wait
    /// the activity has to go on without any.
    bool decideBlurMDataValid(const Optics& optics) {
        const bool valid = frame.blurLensPosition == optics.lensPosition;
        run.blurWaits = valid ? 0 : run.blurWaits + 1;
        return valid;
    }
    /// The frame as a whole decides, not a face or the window that the master camera has chosen.
    bool InMatrixMode() const {
        return run.focusMode == Run::matrix_mode && settings.slaveWindowID == -1 && !frame.roi;
    }
    /// Among the valid windows, the one that is followed by itself; none while all decide.
    std::optional<std::size_t> FollowedWindow() const;
    Selector SelectorOver(Positions visited, bool adaptive);

    /// Over the probe's rows of the history: by windows, of which one that is followed by itself
    /// can vote alone, or by the followed object's blur tiles.
    void Vote(s16 step, bool blur, bool followedAlone);

    Services& services;
    const sFocusPeakTrackingSpeedTable* speedTable;
    u32 historyPositionCount = 0; ///< 0: the history has no details
    History history;
    Settings settings;
    Run run;
    Frame frame;
};

} // namespace aaa::focus
