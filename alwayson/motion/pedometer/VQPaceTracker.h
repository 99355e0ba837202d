#pragma once
// Pace and cadence over the last minute. A pass whose pace is out of line waits until the next ones
// have shown whether it was a slip or a change.

#include "alwayson/motion/core/VQStatWindow.h"

class VQPaceTracker {
  public:
    /// For each pass of the pedometer.
    void update(unsigned steps, float seconds, float metres);
    /// The outputs outlast the reset that ends a walk, and the one after it.
    void reset();

    float fPace = 0;    ///< seconds a metre
    float fCadence = 0; ///< steps a second

  private:
    enum class State { idle, collecting, locked };
    enum class Verdict { accept, accept_alone, wait, reject, start_anew };
    struct Entry {
        float seconds, steps, metres, pace;
    };

    Verdict judge(float tolerance, float usual, float deviation) const;
    void accept();

    State fState = State::idle;
    int fHold = 0, fLowInputs = 0;
    std::size_t fRejections = 0;
    VQStatWindow<Entry, 20> fAccepted;
    VQStatWindow<Entry, 4> fRecent;
};
