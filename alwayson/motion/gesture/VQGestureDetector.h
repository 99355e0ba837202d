#pragma once
// Recognises by gravity alone that the device is raised into its user's view. Angles are degrees.

#include "alwayson/motion/core/VQStatWindow.h"
#include "alwayson/motion/core/VQStateMachine.h"

#include <optional>

class VQGestureDetector {
  public:
    enum class StartPose : std::uint8_t { none, flat, sloped, upright = 6, face_down };
    enum class EndPose : std::uint8_t { none, portrait, flat, face_down = 6, landscape = 8 };
    struct Notification {
        vq::Gesture kind;
        std::uint8_t mode;
        StartPose start;
        EndPose end;
    };
    using Callback = void (*)(void* context, Notification notification, std::uint64_t time);

    VQGestureDetector(Callback callback, void* context);

    /// In g, 50 a second.
    void addGravity(VQVector gravity, std::uint64_t time);
    /// Smoothed, 10 a second.
    void addSlowGravity(VQVector gravity) { fSlowHistory.push(gravity); }
    /// The user has put the screen out: a raise that only continues that motion doesn't count.
    void dismiss(std::uint64_t time);
    void reset();
    /// Which edge is down in the view that has been confirmed.
    vq::Orientation direction() const;

  private:
    enum State : std::uint8_t { waiting, raising, viewing };
    enum Event : std::uint8_t { sample = 1, step, request, check, cancel = 8, confirm = 10 };
    using Machine = VQStateMachine<VQGestureDetector, State, Event>;
    static const Machine::Transition table[13];

    float startAngle() const;
    float endAngle() const;
    float rotation() const;
    /// The larger change of x and y.
    float sidewaysChange() const;

    // Guards.
    bool hasStarted() const;
    bool hasTimedOut() const;
    bool meetsCriteria() const;
    bool qualifiesFromFlat() const;
    bool isOutOfView() const;
    bool hasScored() const { return fScore >= 5; }
    bool isPutDown() const;
    bool isOver() const { return vq::age(fNow, fDetectedAt) > 60 * vq::one_second; }

    // Actions.
    void updateStartPose();
    /// True when the history has shown where a raise would start.
    template <typename History>
    bool refreshStartGravity(const History& history);
    void updateEndPose();
    void begin();
    void abort();
    void addToScore();
    void lowerScore() { fScore = std::max(fScore - 1, 0.f); }
    void evaluateRequest();
    void confirmView();
    void trackView();
    void cancelGesture() { notify(vq::Gesture::cancelled), reset(); }
    void putDown() { notify(vq::Gesture::put_down), clear(); }
    void clear();
    void notify(vq::Gesture kind) const;

    const Callback fCallback;
    void* const fContext;
    Machine fMachine;

    VQStatWindow<VQVector, 50> fHistory;
    VQStatWindow<VQVector, 25> fSlowHistory;
    std::uint64_t fNow = 0, fStartedAt = 0, fLastStepAt = 0, fDetectedAt = 0;
    std::optional<std::uint64_t> fRequestTime;
    float fScore = 0;

    StartPose fStartPose = StartPose::none;
    std::optional<VQVector> fStartReference;
    VQVector fStartGravity{}; ///< its direction
    float fMagnitudeReference = 1;
    bool fWasStill = false;

    // Found in the last five samples.
    EndPose fEndPose = EndPose::none;
    VQVector fEndGravity{}, fShortVariance{};
    float fEndMagnitude = 0;

    VQVector fViewReference{};
};
