#pragma once
// Turns the classifier's verdicts into an activity that doesn't flicker. There are two: one knows
// only the classes, the other also the speed and what the host is connected to.

#include "alwayson/motion/core/VQStateMachine.h"
#include "alwayson/motion/core/records.h"

class VQActivityMachine {
  public:
    /// The passes over which the driving sums run.
    static constexpr std::size_t driving_passes = 24;

    /// What a pass knows besides the class. Times are 0 for what has never happened.
    struct Input {
        bool hasNewSteps = false;
        std::uint64_t steadySince = vq::no_time, now = 0, stepTime = 0;
        std::uint64_t gpsSpeedTime = 0, gpsLowerBoundTime = 0;
        std::uint8_t contextFlags = 0; ///< of VQActivityRecord
        std::uint32_t lastClass = 0;
        VQDrivingSums sums{};

        bool isRecent(std::uint64_t time, std::uint64_t seconds) const {
            return time != 0 && vq::age(now, time) < seconds * vq::one_second;
        }
    };

    VQActivityMachine();
    void postMachineInput(const Input& input, bool withContext,
                          bool consumeBasebandSpeedInActivity);
    /// The class's code, or 0; the latest speed in metres a second; the sums with this pass.
    void postClass(std::uint32_t code, float speed, const VQDrivingSums& sums);

    bool isInVehicle() const { return fMachine.state() >= driving; }
    VQActivityRecord record() const;

  private:
    enum State : std::uint8_t {
        still,
        moving,
        walking,
        running,
        cycling,
        driving,
        by_speed, ///< from here on: driving, by what evidence
        by_bluetooth,
        by_least_speed,
        by_modem
    };
    enum Event : std::uint8_t {
        no_class = 1,
        walks,
        runs,
        rests,
        drives,
        cycles,
        is_fast,
        connected,
        unconnected,
        strolls,
        was_fast,
        modem_is_fast,
        driving_fades
    };
    using Self = VQActivityMachine;
    using Machine = VQStateMachine<Self, State, Event>;
    static const Machine::Transition table[99];

    void postContext(bool consumesModem);

    bool newSteps() const { return fInput.hasNewSteps; }
    bool drivingTrend() const;
    bool longPause() const { return fWindowCount >= 20; }
    bool longStay() const;
    bool notFast() const { return !(fInput.contextFlags & VQActivityRecord::fast_gps); }
    bool parked() const { return notFast() && longStay(); }
    bool walksOff() const { return notFast() && newSteps(); }
    bool walkedLately() const { return notFast() && fInput.isRecent(fInput.stepTime, 120); }

    void beginStay() { fStayCount = 0; }
    void beginWalk() { fWindowCount = 0; }
    void pause() { ++fWindowCount; }
    void doubt() { fCode = VQActivityRecord::doubtful; }
    void assure() { fCode = VQActivityRecord::certain; }
    void beginStroll() { beginWalk(), doubt(); }
    void connect() { beginStay(), assure(); }
    void getOut() { beginStay(), doubt(); }

    Machine fMachine;
    Input fInput;
    std::uint32_t fCode = VQActivityRecord::usual;
    unsigned fWindowCount = 0, fStayCount = 0;
};
