#pragma once
// The machine "ICFocus": wakes a lens, moves it and parks it, a timed step at a time. A step is
// repeated until the actuator has arrived. Whoever steers the lens owns one: the capture filter, or
// the lens controller's driver.

#include "camera/common/StateMachine.h"
#include "camera/records/lens/place.h"

#include <optional>

class CAutoFocusDevice;

class FocusMoves {
  public:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;

    enum class State { FOCUS_IDLE, FOCUS_RUN, FOCUS_RUN_PARKING, FOCUS_RUN_STANDBY2INFINITY };
    enum class Event {
        FOCUS_BEGIN,
        FOCUS_END,
        FOCUS_DELAY_DONE,
        FOCUS_MOVE,
        FOCUS_PARK2STANDBY,
        FOCUS_INFINITY2STANDBY,
        FOCUS_STANDBY2INFINITY,
        FOCUS_STANDBY2INFINITYDONE,
    };

    /// What the moves need of who steers.
    struct Owner {
        /// With a fraction of a position, if the step is `fine`. False: nobody can.
        virtual bool FocusStep(u16 position, u16 fraction, bool fine) = 0;
        /// DelayDone() is to be called after so many nanoseconds.
        virtual void FocusDelay(u32 nanoseconds) = 0;
        virtual void FocusArrived() = 0;
        /// Adds what it knows of the focus to an event of the lens's history.
        virtual void FocusRecordFill(_sLenPositionZ&) const {}

      protected:
        ~Owner() = default;
    };

    /// For one direction.
    struct Settings {
        u16 vcmStepSize, vcmSoftLandingLimit;
        u32 settlingTime, stepDelay; ///< µs
        u32 buffer;
        u16 slrStepSize, slrLandingLimit;
        u32 slrStepDelay;
        bool fineSteps;
        u8 maxStep, rate;
    };

    /// The machine is named after its owner, which is `object`, too.
    FocusMoves(Owner& owner, const CObject& object) : owner_(owner), object_(object) {}
    void Create(std::size_t channel);
    void Delete() { machine_.Delete(); }
    void SettingsRead(CAutoFocusDevice& lens); ///< the actuator's own

    /// Answers the µs that the lens takes to settle. A final move to 0 parks it; one that comes
    /// meanwhile follows when it rests, and is answered with 0.
    u32 Start(CAutoFocusDevice& lens, u16 target, bool finalMove);
    /// The same in one step, for owners without a timer.
    u32 Jump(CAutoFocusDevice& lens, u16 target);
    void DelayDone() { machine_.Post(Event::FOCUS_DELAY_DONE); }
    void Reset() {
        machine_.Reset();
        machine_.Post(Event::FOCUS_END); // an action that is under way ends in another state
        afterParking_.reset();
    }

    bool Active() const { return machine_.Active(); }
    void Log(PellumPrinter print) const { machine_.Log(print); }
    void Record(u16 from, u16 to, eLensMoveType kind, u32 microseconds) const;

    Settings infinitySettings = {6, 0, 25000, 3000, 0, 1, 80, 2000, false, 3, 1};
    Settings macroSettings = {6, 200, 5000, 1000, 0, 1, 200, 1000, false, 3, 1};
    bool fast = false;           ///< the next step is as large as it can be
    bool ringingControl = false; ///< small moves may go in quarters, if the actuator damps them
    bool debugPrint = false;

  private:
    static const sCFSMElem definition_[];

    u32 Begin(u16 target, bool finalMove);
    u32 Prepare(bool finalMove);
    void PlanStep();
    void Step();
    bool StepAgain();
    bool IsTaken() const;
    void StepDone();
    void ParkStepDone();
    void Wake();
    void Arrived();

    Owner& owner_;
    const CObject& object_;
    camera::StateMachine<State, Event> machine_;
    std::size_t channel_ = 0;
    CAutoFocusDevice* lens_ = nullptr;
    struct Move {
        u16 target;
        bool final;
    };
    std::optional<Move> afterParking_;

    // The move that is under way.
    u16 startPosition_ = 0, targetPosition_ = 0;
    int delta_ = 0;
    bool hwSlewRate_ = false;
    u16 nextPosition_ = 0, fraction_ = 0;
    u32 delay_ = 0; ///< µs, after the next step
    u32 steps_ = 0;
    struct LastStep {
        u16 from, to;
        u32 mode;
    };
    std::optional<LastStep> lastStep_; ///< towards this target
    bool landing_ = false;             ///< it has come to infinity, and the actuator parks it
    std::uint64_t ramp_ = 0;           ///< ns that the actuator has asked for, to park or to wake
};
