#pragma once
// What a module's calibration says about its position sensor: the height that a reading stands for,
// and the range in which the lens is worth searching. Heights are µm; a reading is in counts.

#include "camera/drivers/FOCUS/position/CoilModel.h"
#include "camera/drivers/FOCUS/position/code_window.h"
#include "camera/drivers/FOCUS/position/influence.h"

namespace focus {

class PositionModel {
  public:
    /// What stood around the sensor when it was read.
    struct Surroundings {
        int code = 0;               ///< of the focus coil
        float x = 0, y = 0;         ///< the stabiliser's place, µm
        int driveX = 0, driveY = 0; ///< its codes
        float neighbour = 0;        ///< the other lens's coil, mA
        float height = 0;           ///< the lens's last
        /// Where the other lens is between the two heights at which its stabiliser was measured.
        float neighboursShare = 0;
    };
    /// How much of a reading isn't the lens.
    struct Disturbance {
        float stabiliser = 0, drives = 0, coil = 0, neighbour = 0;
        float Sum() const { return stabiliser + drives + coil + neighbour; }
    };
    /// What has shifted since the factory, in counts.
    struct Offsets {
        float stop = 0, estimated = 0;
        float unexplained = 0; ///< taken off only where it is said
    };
    struct Reading {
        float height = 0, heightWithoutOffset = 0;
        float linear = 0;   ///< on a scale on which the sensor itself is linear
        float feedback = 0; ///< for the control loop
        float counts = 0;   ///< without what disturbs
        float countsInTheWarm = 0, countsAtCalibration = 0; ///< less two steps of the temperature
    };
    struct Range {
        float bottom, top;
    };

    explicit PositionModel(const PositionChip& chip) : chip_(chip) { Calibrate({}); }

    void Calibrate(const sApsCalData& data);
    /// What depends on the codes that the lens may have.
    void Search(const CodeWindow& window);
    /// The coupling's range follows gravity, if its ends were measured.
    void Follow(float gravity, bool tracksStops);

    Disturbance Disturb(const Surroundings& around) const;
    Influence InfluenceAt(float height) const { return InfluenceBetween(Between(height)); }
    float Between(float height) const; ///< the two heights at which the stabiliser was measured
    float CouplingAt(float code) const { return Blend(effective_, code); }
    /// With the range that the factory had.
    float NominalCouplingAt(float code) const { return Blend(nominal_, code); }
    const CouplingRange& Coupling() const { return effective_; }

    Reading HeightOf(float counts, float temperature, const Offsets& offsets,
                     bool useUnexplained) const;
    /// How the sensor has shifted since the factory, if the lens is at its bottom stop.
    float ShiftAtStop(float counts, float temperature, const Surroundings& around) const;
    /// Where on the linear scale the stop is that is looked for again and again. Without a gravity:
    /// for all.
    float StopReference(std::optional<float> gravity) const;

    const sApsCalData& Data() const { return data_; }
    sApsCalData& Data() { return data_; }
    const PositionChip& Chip() const { return chip_; }
    const Module& ModuleRow() const { return *module_; }
    const CoilModel& Lens() const { return coil_; }
    /// At a time when nothing disturbed the sensor.
    float FactoryHeight(float counts, float temperature) const {
        return Factory(counts, temperature).height;
    }
    bool SumsHalves() const { return sums_; }
    bool SeesStabiliser() const { return hasInfluence_; }
    float MoveGain() const { return moveGain_; }
    float HalfSag() const { return halfSag_; }
    float LowerHeight() const { return measuredAt_[0]; }
    float UpperHeight() const { return measuredAt_[1]; }
    float BottomStop() const { return bottomStop_; }
    Range Linear() const { return linear_; }     ///< of the closed loop's search
    Range OpenLoop() const { return openLoop_; } ///< of the open loop's
    float ToCounts(float micrometres) const;

  private:
    Influence InfluenceBetween(float share) const {
        return influence_[0].blend(influence_[1], blendsInfluence_ ? share : 0);
    }
    float Blend(const CouplingRange& range, float code) const;
    Reading Factory(float counts, float temperature) const {
        return HeightOf(counts, temperature, {}, false);
    }
    /// At the bottom stop, against which the coil pressed.
    Reading AtBottomStop(std::uint8_t undriven) const;
    float OnScale(float counts) const;
    float MeasuredNeutral() const;
    void FindSensor();
    void FindRest();
    void FindStops();
    Range LinearByScale() const;
    Range LinearByCounts() const;

    const PositionChip& chip_;
    const Module* module_ = nullptr;
    sApsCalData data_ = {};
    CoilModel coil_;
    Cubic toHeight_;
    float fading_[5] = {}, drift_[2] = {}; ///< by the height, and by a degree
    bool hasScale_ = false;                ///< on which the sensor is linear
    bool sums_ = true, hasInfluence_ = false, blendsInfluence_ = true;
    float moveGain_ = 1, halfSag_ = 43;
    Influence influence_[2] = {};
    float measuredAt_[2] = {};
    CouplingRange nominal_ = {-448, 960}, effective_ = nominal_;
    float bottomStop_ = 0;
    float linearBottomStop_ = 0, linearTopStop_ = 0;
    float stopFacingUp_ = 0, stopFacingDown_ = 0;
    Range linear_ = {20, 220}, openLoop_ = linear_;
    /// Beyond the stops hybrid feedback goes on straight.
    std::optional<Range> stopCounts_;
};

/// The row for a module's project.
const Module& module_of(const PositionChip& chip, std::uint8_t project);

} // namespace focus
