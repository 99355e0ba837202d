#pragma once
// Where a frame's lens was: its block of the record that travels with the frame. Rows are read as
// in rows.inc.

#include "camera/records/owner.h"

// clang-format off
#include "camera/records/rows.inc"

/// Where the lens was, and why. The AF filter's results have the same form; their rows from
/// largeMoveThreshold to updatePending reach the frame, but for flashFocusCanStart and `lens`'s.
struct sAFMetaData {
    BLOCK(sAFMetaData, 2696);
    FIELD(  2696, focus,   u16,      request);             ///< bits 0-2: the lens is to move
    FIELD(  2698, capture, u16,      status);              ///< requests that have yet to take effect
    FIELD(  2700, capture, u16,      counter);             ///< of the last that has
    FIELD(  2702, capture, u16,      targetPosition);      ///< where it has last been sent
    FIXED(  2704, capture, u16,      lensPosition);        ///< logical; in a result the target
    FIELD(  2706, focus,   u16,      largeMoveThreshold);
    FIELD(  2708, focus,   u16,      previousPosition);    ///< in a result: where the lens was
    FIXED(  2710, focus,   u8,       flashFocusCanStart, 0);
    FIELD(  2711, focus,   u8,       flashFocusDone);
    FIELD(  2712, focus,   u8,       fastMove);            ///< somebody else moves the lens
    FIELD(  2713, focus,   u8,       finalMove);           ///< it may land softly
    FIELD(  2714, focus,   u16,      windowRows);          ///< that the statistics look at
    FIELD(  2716, focus,   u32,      focusTargetIndex);    ///< the tag of the last manual move
    FIELD(  2720, focus,   u32,      oneShotState);        ///< eAFOneShotState
    FIELD(  2724, focus,   u32,      peakTrackingState);   ///< ePeakTrackingAFState
    FIELD(  2728, focus,   u32,      pdafState);           ///< PDAF::Status
    FIELD(  2732, focus,   float,    pdafConfidence);
    FIELD(  2736, focus,   float,    pdafTargetRaw);
    FIXED(  2740, focus,   s16,      lensGoal);            ///< also pdafTargetPos
    FIELD(  2742, focus,   u8,       valid);
    FIELD(  2743, focus,   u8,       done);                ///< the activity has ended with this frame
    FIELD(  2744, focus,   float,    pdafTargetFiltered);
    FIELD(  2748, focus,   u8,       pdafStable);
    FIELD(  2749, focus,   u8,       roiRestartDone);
    FIELD(  2750, focus,   u16,      firstScanPosition);
    FIELD(  2752, focus,   u32[4],   afeWindow);           ///< where phase detection looks next
    FIXED(  2768, lens,    u8,       byte2768);            ///< phase detection passes it on
    FIXED(  2769, lens,    u8,       lensMoving);
    FIELD(  2770, focus,   u16,      afeVerticalMode);
    FIELD(  2772, focus,   u16,      oneShotBusy);
    FIELD(  2774, focus,   u16,      peakTrackingActive);
    FIELD(  2776, focus,   u16,      pdafContinuous);
    FIELD(  2778, focus,   u16,      manualActive);
    FIELD(  2780, focus,   u32,      manualState);
    FIELD(  2784, focus,   u8[16],   windowWeights);
    FIELD(  2800, focus,   u64,      excludedWindowScore);
    FIELD(  2808, focus,   u32,      excludedWindowIndex);
    FIELD(  2812, focus,   s32,      slaveWindow);         ///< -1: none
    FIELD(  2816, focus,   s32,      reserved);            ///< -1
    FIELD(  2820, focus,   u16[5],   roiSnapshot);         ///< the face window: x, y, width, height, index
    FIELD(  2830, focus,   u16,      focusRunning);
    // Windows that are switched off have no place in the scores; they do in the means.
    FIELD(  2832, focus,   u64[2][16], bandPassScores);    ///< of the two band-pass filters
    FIELD(  3088, focus,   float[5][16], windowMeans);     ///< Gr, R, B, Gb, luma
    FIELD(  3408, focus,   std::int64_t[16], windowScores); ///< how sharp each window is
    FIELD(  3536, focus,   u8,       scaleMode);           ///< 1 or 2: the scores are twice or four times as high
    FIELD(  3537, capture, u8,       flashFocusHold);      ///< a flash wants the lens to rest, without a search
    FIELD(  3538, focus,   u16,      pdafControlFlag);
    FIXED(  3540, focus,   u32,      lensMode);            ///< eAFActivity
    FIELD(  3544, focus,   s16,      afStepSizeFine);      ///< lens codes
    FIELD(  3546, focus,   s16,      afStepSizeMedium);
    FIELD(  3548, focus,   s16,      afStepSizeCoarse);
    FIELD(  3550, focus,   u8[8],    newStats);            ///< the filter's switches
    FIELD(  3558, focus,   u8,       plintor);
    FIELD(  3559, focus,   u8,       restart);
    FIELD(  3560, focus,   u8,       hasContrastDebug);    ///< the host's block has that section
    FIELD(  3561, focus,   u8,       hasBlurDebug);
    FIXED(  3562, focus,   u8,       focusMapRequest);
    FIELD(  3563, focus,   u8,       continuousFocus);
    FIELD(  3564, focus,   u8,       pdafActive);
    FIELD(  3565, focus,   u8,       suspended);           ///< for a bracket
    FIELD(  3566, focus,   u8,       panning);
    FIELD(  3567, focus,   u8,       inFlash);
    FIELD(  3568, focus,   u16,      anyChannelBusy);
    FIELD(  3570, focus,   u16,      channelBusy);
    FIELD(  3572, focus,   u32,      intent);
    FIELD(  3576, focus,   u32[4],   pdafRegion);
    FIELD(  3592, focus,   u32,      smallestWindowTop);   ///< thousandths of the frame
    FIELD(  3596, focus,   s32,      regionType);
    FIELD(  3600, focus,   u16[4],   focusRect);           ///< thousandths of the frame
    FIELD(  3608, focus,   u32,      focusStatus);         ///< eAFStatus
    FREE(   3612, 3664);
    // In thousandths of the frame. The first window is the face's.
    FIXED(  3664, focus,   u16[16],  windowLeft);
    FIXED(  3696, focus,   u16[16],  windowTop);
    FIXED(  3728, focus,   u16[16],  windowWidth);
    FIXED(  3760, focus,   u16[16],  windowHeight);
    FIXED(  3792, focus,   u16,      defaultWindow);
    FIXED(  3794, focus,   u16,      faceWindow);
    FIXED(  3796, focus,   u16,      touchWindow);
    FIELD(  3798, capture, u8,       updatePending);
    FIELD(  3799, capture, u8,       updateApplied);
    FIELD(  3800, capture, u32,      focusState);
    FIELD(  3804, capture, float,    focusDistance);
    FIELD(  3808, capture, float,    apsSensitivity);      ///< µm for a logical position
    FIELD(  3812, capture, float[3], defaultPositionInfo); ///< as the actuator has it
    FIELD(  3824, capture, s32,      apsLogicalPosition);  ///< of the hyperfocal distance
    FREE(   3828, 3840);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sAFMetaData) == 1144);
