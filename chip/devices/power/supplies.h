#pragma once
// Who has power. A chip on the board needs some outputs of the power chip, and perhaps a clock and
// the release of its reset; it is told whenever it gets or loses the last of them.

#include "chip/devices/power/power_chip.h"
#include "chip/devices/power/sensor_pins.h"

namespace chip {

/// Outputs by their registers in the power chip, pins by their offsets; 0 is none.
struct Needs {
    std::array<std::uint16_t, 5> outputs = {};
    std::array<std::uint16_t, 2> either = {}; ///< outputs of which one is enough
    std::uint32_t clock = 0;
    std::uint32_t reset = 0;
};

class Supplies {
  public:
    explicit Supplies(SensorPins& pins);
    ~Supplies() { pins_.listen(nullptr); }

    PowerChip& chip() { return chip_; }
    bool meet(const Needs& needs);

    /// `power` is set now, and at every change until it is disconnected.
    void connect(const Needs& needs, Line& power);
    void disconnect(Line& power);

  private:
    void update();

    struct Consumer {
        Needs needs;
        Line* power;
        bool on;
    };
    SensorPins& pins_;
    PowerChip chip_;
    std::vector<Consumer> consumers_;
};

} // namespace chip
