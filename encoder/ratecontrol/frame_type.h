#pragma once

#include "encoder/records/rate_control.h"
#include "encoder/records/status.h"

#include <cstdint>

constexpr std::uint32_t FRAME_TYPE_NONE = 13;

struct FrameTypeDecision {
    std::uint32_t type; ///< FrameType, or FRAME_TYPE_NONE without a frame
    std::uint16_t temporalId;
    std::uint16_t
        virtualTemporalId; ///< the same for a group of eight, however many layers there are
    bool reference;        ///< breaks the pattern: refers to one picture only
};

/// Decides the type of every frame, in display order: key frames at fixed distances in time or in
/// frames, between them P and B frames, in plain runs or in groups with temporal layers.
class CFrameType {
  public:
    /// Refuses more than three layers above the base.
    MirelStatus init(const sCFrameTypeInitParams& params);

    /// Frames that others would refer to are lost: the next one is an IDR frame.
    void StartAnew();

    /// The average distance of frames in ticks, measured from time stamps.
    void UpdateFpsAndDuration(float fps, float duration);
    /// Two passes over the same frames decide separately.
    void SelectPass(std::uint32_t index) { pass = index & 1; }
    /// From the next key frame on groups have no B frames.
    void SetTransitionToPOnly(bool transition) { passes[pass].transitionToPOnly = transition; }

    /// In a hierarchy, writes into the record how many frames have passed since the last IDR frame:
    /// the picture order count.
    FrameTypeDecision FrameType(RCFrameInfo* info, std::uint32_t& lowDelay);

  private:
    /// Where key frames of one kind are counted from. Moved on by whole intervals: a late key frame
    /// doesn't delay the next.
    struct KeyGrid {
        std::uint64_t frame;
        double pts;
    };

    struct Pass {
        HierarchicalMode hierMode;
        std::uint32_t temporalLayerMode;
        std::int32_t timescale;
        KeyGrid intra;
        KeyGrid idr;
        std::uint32_t keyRequest; ///< put off until the next frame
        bool followsKeyFrame;

        std::uint32_t bCountdown;
        bool inBRun;

        std::uint32_t sinceIdr; ///< frames since the last IDR frame, missing ones too
        std::uint32_t position; ///< frames since the group's start
        double previousPts;
        double basePts; ///< of the last base frame
        bool isClosed;  ///< a P frame has ended the group, a key frame follows
        bool transitionToPOnly;
    };

    void Start(const RCFrameInfo& info);
    void FollowClock(const RCFrameInfo& info);
    bool IsTimed(const RCFrameInfo& info) const;
    double FrameDuration(const RCFrameInfo& info) const;
    bool HasClosingFrame() const;

    std::uint32_t KeyRequest(const RCFrameInfo& info) const;
    bool IsKeyFrameDue(const KeyGrid& grid, const RCFrameInfo& info) const;
    void MoveGrid(KeyGrid& grid, const RCFrameInfo& info, bool restarts) const;

    std::uint32_t PlainType(const RCFrameInfo& info);
    FrameTypeDecision GroupType(const RCFrameInfo& info);
    FrameTypeDecision KeyFrameOfGroup(const RCFrameInfo& info, std::uint32_t request,
                                      std::uint32_t framesPassed);
    FrameTypeDecision FrameOfGroup(const RCFrameInfo& info, std::uint32_t framesPassed);
    std::uint32_t TypeAt(std::uint32_t place) const;
    std::uint32_t GroupSize() const;

    sCFrameTypeInitParams params = {};
    double averageDuration = 0;
    Pass passes[2] = {};
    std::uint32_t pass = 0;
};
