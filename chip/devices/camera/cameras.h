#pragma once
// Fits a board with its cameras, each on its bus, its supplies and its receiver:
//
//     chip::Cameras cameras{board, 194};

#include "chip/devices/actuator/actuator.h"
#include "chip/devices/actuator/position_actuator.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/devices/flash/flash_chip.h"
#include "chip/devices/sensor/image_sensor.h"

#include <optional>

namespace chip {

class Cameras {
  public:
    /// Board 194 gets an IMX343 and an IMX353 at the rear and an IMX354 in front, board 180 an
    /// IMX229 and an IMX314; other boards start empty. All modules but the IMX229's are
    /// calibrated for the scene's optics as they are now. The rear cameras have focus actuators.
    Cameras(CameraBoard& board, std::uint32_t board_id);
    ~Cameras();

    /// In place of the camera that is there.
    ImageSensor& fit(unsigned camera, const SensorChip& chip, SensorModule module = {});
    /// In place of the camera's actuator. From now on the scene is seen through its lens.
    Actuator& fit(unsigned camera, const ActuatorChip& chip, double focal_millimetres);
    /// A floating lens instead, with its focal length from the scene. A rear camera's module gets
    /// the memory that its factory writes for it.
    PositionActuator& fit(unsigned camera, const PositionChip& chip, LensModule lens = {});
    /// With its actuator.
    void remove(unsigned camera);
    /// Then everything is sharp.
    void remove_actuator(unsigned camera);

    bool has(unsigned camera) const { return sensors_.at(camera).has_value(); }
    ImageSensor& operator[](unsigned camera) { return *sensors_.at(camera); }
    Actuator& actuator(unsigned camera) { return actuators_.at(camera).value(); }
    PositionActuator& floating_lens(unsigned camera) { return floating_lenses_.at(camera).value(); }
    /// Board 194 has two chips for the flash, which either rear camera fires.
    FlashChip& flash(unsigned chip) { return flashes_.at(chip).value(); }

  private:
    FlashChip::Pulse latest_pulse() const;
    SmbusWire& bus_of(unsigned camera);

    CameraBoard& board_;
    std::array<std::optional<ImageSensor>, 4> sensors_;
    std::array<std::optional<Actuator>, 4> actuators_;
    std::array<std::optional<PositionActuator>, 4> floating_lenses_;
    std::array<std::optional<FlashChip>, 2> flashes_;
    std::array<SensorPort*, 4> ports_ = {};
};

} // namespace chip
