#pragma once
// Mends the projector's calibration while it is at work: it drifts as the module warms. A frame
// whose matches are looked for further off than usual shows by how much.
//
// So far nobody is asked for the better calibration: a run ends without one.

#include "pellum/port/port.h"

#include <cstdint>

enum eGMCState : std::uint32_t {
    GMC_NEED_TO_RUN = 0, ///< with the next frame that allows it
    GMC_PASSED = 1,
    GMC_FAILED = 2,
    GMC_SCANMODE = 3, ///< tries small turns of the projector, one after the other
    GMC_RGB_IR_NEED_TO_RUN = 4,
    GMC_RUNNING = 100,
};

constexpr const char* name_of(eGMCState state) {
    constexpr const char* names[] = {"NEED_TO_RUN", "PASSED", "FAILED", "SCANMODE",
                                     "RGB_IR_NEED_TO_RUN"};
    return state <= GMC_RGB_IR_NEED_TO_RUN ? names[state] : "RUNNING";
}

class CalibrationLoop {
  public:
    static constexpr float no_temperature = 99999;

    /// `done` is signalled when a run has a result.
    explicit CalibrationLoop(SEMA done) : semaGMCDone_(done) {}

    eGMCState gmcState = GMC_NEED_TO_RUN;
    std::uint32_t rgbIrMiState = 0;
    float gmcTemperature = no_temperature; ///< of the projector, at the last run

    bool IsDue() const { return gmcState == GMC_NEED_TO_RUN || gmcState == GMC_SCANMODE; }
    /// Its frames need registers of their own.
    bool NeedsPreset() const { return IsDue() && gmcTemperature == no_temperature; }
    /// A frame waits for its result.
    bool HoldsFrame() const { return gmcState == GMC_SCANMODE || gmcState == GMC_RUNNING; }

    void Demand(eGMCState state) {
        gmcState = state;
        rgbIrMiState = 0;
    }
    /// With the matches of a frame.
    void Run() {
        gmcState = GMC_RUNNING;
        pellum::port::signal(semaGMCDone_);
    }
    void ProcessResults() { gmcState = GMC_FAILED; }
    void Reset() {
        pellum::port::clear(semaGMCDone_);
        Demand(GMC_NEED_TO_RUN);
        gmcTemperature = no_temperature;
    }

  private:
    const SEMA semaGMCDone_;
};
