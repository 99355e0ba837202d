#pragma once
// A focus coil whose module was measured facing up and facing down. Held in any other way, it
// behaves in between. Codes are signed, around no current.

#include "camera/drivers/FOCUS/position/CoilModel.h"

namespace focus {

class TurnedCoil {
  public:
    explicit TurnedCoil(const PositionChip& chip) : chip_(chip) {}

    void Calibrate(const sApsCalData& data);
    /// In g along the optical axis; 1: the lens faces up.
    void Turn(float gravity);

    /// µm, within the stops.
    float HeightOf(int code) const;
    int CodeOf(float height) const;
    /// From the first code facing down to the last one facing up, and a little more.
    Stops Search(int lowest, int highest) const;

  private:
    struct Curve {
        Cubic height, current;
        Stops codes, heights, stops; ///< beyond the codes it goes on straight
    };

    const PositionChip& chip_;
    Curve up_ = {}, down_ = {}, now_ = {};
};

} // namespace focus
