#pragma once
// From an EIT to what the sensor is programmed with: time, gains and frame length, and the same for
// the short second exposure of a sensor in SIFR mode.

#include "camera/drivers/Algorithm/3A/exposure/Tables.h"

namespace aaa::exposure {

/// What the limit solver was raising when it met its target.
enum ExposureMode : u32 {
    mode_lines = 0,
    mode_bands = 1,
    mode_gain = 2,
    mode_frame_length = 3,
    mode_high_gain = 4,
    mode_digital_gain = 5,
    mode_manual = 6, ///< the time is the host's
    mode_shutter_limit = 8,
};

struct TableOptions {
    bool noMaxExposure = false; ///< the frame grows with the exposure
    bool noEITClamp = false;
    u32 frameHeight = 0; ///< at least; 0: the nominal one
    float sifrRatio = 0; ///< 0: the usual one
    int sifrChoice = -1; ///< 0 off, positive on, negative by the EIT
};

class Solver : public Part {
  public:
    static constexpr float usual_sifr_ratio = 0.25f;

    Solver(const CObject& core, const Limits& sensor, const Tables& programmes)
        : Part(core), limits(sensor), tables(programmes) {}

    /// Time first, then gain, then frame length.
    void ByLimits(u64 eit, EITUpdateParams& set, u32 frameHeight);
    /// By the limits, as long as the table is empty.
    void ByTable(u64 eit, s32 type, EITUpdateParams& set, TableOptions options = {});

    /// Takes from a frame how the sensor runs.
    void Follow(const sMetaData& frame);
    /// Brings the SIFR's share of a frame and its turn-off EIT up to date. Answers whether the mode
    /// has changed.
    bool FollowSifrMode();
    void UpdateSifrTurnoffEIT(s32 tableType, u8 sensorIndex);
    /// The largest EIT whose time fits beside the short frame's read-out.
    u64 DetermineSifrTurnoffEIT(s32 type) const;
    /// Whether an EIT gets a short frame, and its weight in the blend.
    void DecideSifr(u64 eit, EITUpdateParams& set, bool noMaxExposure) const;
    void SetSifrParam(EITUpdateParams& set, float ratio) const;
    void ComputeFrameSize(EITUpdateParams& set, u32 frameHeight, bool noMaxExposure) const;

    // --- the outcome of the last request ---
    u32 exposureMode = mode_bands;
    bool atMaxFrame = false, gainCapped = false, exposureAtLimit = false;

    u32 manualITimeUs = 0;      ///< the sensor's shortest, if that is longer
    bool lightFlickers = false; ///< by the photometer
    bool sifrMode = false;      ///< of the sensor's configuration
    bool sifrHold = false;      ///< the frame had a short exposure
    bool sifrWasOn = false;     ///< the last request had one
    u32 sifrLines = 0;
    float sifrRatio = 0;
    u64 sifrTurnoffEIT = 0;

  private:
    struct Choice {
        ExposureMode mode;
        u64 time, gain;
    };
    static bool HasSifr(const EITUpdateParams& set) { return set.sifrOn || set.sifrTurningOff; }
    bool TwoRates() const { return tables[table_preview].mode == table_mode_two_rates; }
    /// A burst's table has times of its own, also while the preview's is the host's.
    bool TimeIsHosts() const { return exposureMode == mode_manual && exposureAtLimit; }
    u64 LongestTime() const;
    TimeAndGain LookUp(const Table& table, u64 eit, u64 maxExposure, u32 flickerFreq = 0) const {
        return LookUpExposureParamsFromTable(Core(), limits, table, eit, maxExposure, 0,
                                             flickerFreq);
    }

    void SetParamsToMeetTargetEITPrimary(u64 eit, EITUpdateParams& set);
    Choice Manual(u64 eit) const;
    Choice BelowOneBand(u64 eit) const;
    Choice Choose(u64 eit) const;
    void AutomaticSifr(u64 eit, EITUpdateParams& set, bool noMaxExposure) const;
    u64 TimeBesideSifr() const;
    u64 MostWithSifr() const;
    u64 TowardsOneBand(u64 shortEIT, u64 mainEIT, u64 from) const;
    void AdjustExposureToBlank(EITUpdateParams& set) const;
    void CutSifrToItsLines(EITUpdateParams& set) const;

    const Limits& limits;
    const Tables& tables;
    u32 minFrameLength = 0;
};

} // namespace aaa::exposure
