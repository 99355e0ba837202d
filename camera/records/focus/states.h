#pragma once
// What the focus core is doing, in the numbers that the frame's metadata and the host's have.

#include <cstdint>

enum eAFOneShotState : std::uint32_t {
    AF_ONE_SHOT_IDLE = 0,
    AF_ONE_SHOT_SCANNING = 1,
    AF_ONE_SHOT_FINISHED = 2, ///< the lens is on its way to the result
    AF_ONE_SHOT_DONE = 3,     ///< until it has been reported
    AF_ONE_SHOT_REQUESTED = 4,
    AF_ONE_SHOT_PROBING = 5,
};

enum ePeakTrackingAFState : std::uint32_t {
    AF_TRACKING_IDLE = 0,
    AF_TRACKING_START = 1,
    AF_TRACKING_REVERSED = 2,
    AF_TRACKING_PROBE_AGAIN = 3,
    AF_TRACKING_PROBING = 4,
    AF_TRACKING_GIVEN_UP = 5,
    AF_TRACKING_CLIMB_FROM_PROBE = 6,
    AF_TRACKING_CLIMB_FROM_END = 7,
    AF_TRACKING_CLIMBING = 8,
    AF_TRACKING_SETTLING = 9,
    AF_TRACKING_ARRIVED = 10,
    AF_TRACKING_DONE = 11,
};

/// Only the reported activity depends on it.
enum eAFPeakTrackingType : std::uint32_t {
    AF_TRACKING_TYPE_CONTRAST = 0,
    AF_TRACKING_TYPE_OTHER = 1,
    AF_TRACKING_TYPE_WITH_PDAF = 2,
};

/// How far a manual move is, or one that follows another camera.
enum eAFMoveState : std::uint32_t {
    AF_MOVE_IDLE = 0,
    AF_MOVE_REQUESTED = 1,
    AF_MOVE_MADE = 2,
    AF_MOVE_FINISHED = 3, ///< only when following
};

enum eAFStatus : std::uint32_t { AF_STATUS_IDLE = 0, AF_STATUS_SETTLING = 1, AF_STATUS_BUSY = 2 };

enum eAFActivity : std::uint32_t {
    AF_ACTIVITY_NONE = 0,
    AF_ACTIVITY_ONE_SHOT = 1,
    AF_ACTIVITY_TRACKING = 2,
    AF_ACTIVITY_OTHER_TRACKING = 3,
    AF_ACTIVITY_PDAF = 4,
    AF_ACTIVITY_FOLLOW = 5,
    AF_ACTIVITY_GUIDED_BY_PDAF = 6, ///< the filter's word for a search that phase detection steers
};

/// What a search looks at.
enum eAFRoiType : std::uint32_t {
    AF_ROI_SOME_WINDOWS = 0,
    AF_ROI_ALL_WINDOWS = 1,
    AF_ROI_FACE = 2,
    AF_ROI_UNKNOWN = 0xffffffff,
};

/// Which of the peaks of the good windows a tensor selector takes. Other values: the best one's.
enum eAFTensorBestPosSelectMode : std::uint32_t {
    AF_SELECT_BEST_WINDOW = 0,
    AF_SELECT_PERCENTILE = 1,
    AF_SELECT_MEDIAN = 2,
};
