#pragma once
// The lens's height in the oldest modules: West and East each give one, and the mean counts.

#include "camera/drivers/FOCUS/position/PositionModel.h"
#include "camera/drivers/FOCUS/position/SensorTable.h"
#include "camera/records/lens/actuator.h"
#include "camera/records/lens/stabiliser_calibration.h"

namespace focus {

/// What a sensor sees of the stabiliser, at the lens's neutral height and at macro; `share` of the
/// way lies between them.
float field_of(const sApsGaldrinCalData& neutral, const sApsGaldrinCalData& macro, float share,
               const PositionModel::Surroundings& around);

class TwoSensorModel {
  public:
    struct Sensors {
        float west = 0, east = 0;
    };
    struct Reading {
        float height = 0;
        Sensors stabiliser, coil; ///< what disturbed, in counts
        Sensors counts, countsAtCalibration, heights;
    };

    explicit TwoSensorModel(const PositionChip& chip) : chip_(chip) {}

    void Calibrate(const sApsCalData& data);
    /// The stabiliser was driven when its field was measured. Its own record knows how far.
    void Correct(const sOisCalData& data);
    void SetDrifts(std::int16_t west, std::int16_t east);
    /// The sensors have shifted since the factory if they see the lens elsewhere where it is again.
    void Recalibrate(Sensors factory, float factoryTemperature, Sensors now, float temperature,
                     const PositionModel::Surroundings& around, float share);

    /// `share`: see field_of().
    Reading HeightOf(Sensors counts, float temperature, const PositionModel::Surroundings& around,
                     float share) const;
    /// At a time when nothing disturbed the sensors.
    Reading Factory(Sensors counts, float temperature) const;

  private:
    struct Side {
        SensorTable table;
        sApsGaldrinCalData measured[2] = {}, stabiliser[2] = {}; ///< at neutral and macro
        float coilAtLow = 0, coilAtHigh = 0;
    };

    Sensors FieldOfStabiliser(const PositionModel::Surroundings& around, float share) const;
    float FieldOfCoil(const Side& side, const PositionModel::Surroundings& around) const;

    const PositionChip& chip_;
    Side west_, east_;
    Cubic current_; ///< that holds a height
    bool atTwoHeights_ = false;
    Sensors shifts_;
};

} // namespace focus
