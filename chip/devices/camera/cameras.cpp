/*
 * Fits sensors, lens actuators and flash chips to a camera board and takes them off again. The
 * constructor wires the board, finds each camera's receiver and fits the usual parts of that
 * board; the `fit` overloads exchange a part later. Fitting connects a part to its bus and
 * supplies, and a lens also to the scene's optics. Since the board holds on to these connections,
 * removal undoes them before the part is destroyed, and the board must outlive this object.
 */
#include "chip/devices/camera/cameras.h"

#include "chip/devices/calibration/measured.h"

namespace chip {

namespace {

// Buses from this number on aren't among the board's own four, so `bus_of` refuses cameras that
// sit there.
constexpr int first_bridged_bus = 4;

using calibration::Position;

// The IMX229's module only says which actuator it has.
const std::vector<std::uint8_t> plain_module_nvm = {0, 0, 0, 0, 0, 0x10};
constexpr double plain_module_focal_length = 3.3;

// `first_board` is compared with the `first_id` of the wiring that was found, not with the board's
// own identifier, so all boards with the same wiring get the same cameras.
constexpr struct {
    std::uint32_t first_board;
    unsigned camera;
    const SensorChip& chip;
    std::optional<Position> calibrated_as;
    const ActuatorChip* actuator = nullptr;
} usual_cameras[] = {
    {194, 0, imx343, Position::wide, &actuators::sx8750},
    {194, 1, imx353, Position::tele, &actuators::sx8750},
    {194, 2, imx354, Position::front},
    {180, 0, imx229, std::nullopt, &actuators::ad5816},
    {180, 2, imx314, Position::front},
};

constexpr std::uint32_t board_with_flash = 194;
constexpr struct {
    unsigned bus;
    std::uint8_t address;
} flash_places[] = {{3, 0x63}, {0, 0x67}};

} // namespace

Cameras::Cameras(CameraBoard& board, std::uint32_t board_id) : board_(board) {
    board_.wire_as(board_id);
    // The ports have to be known before the first `fit`, which connects a sensor to its port. A
    // CSI receiver takes precedence; a camera with only a bus gets a plug on the link receiver.
    for (unsigned camera = 0; camera < ports_.size(); ++camera) {
        const CameraWiring& wiring = board_.wiring().cameras[camera];
        if (wiring.csi_receiver != CameraWiring::none)
            ports_[camera] = &board_.csi_receiver(static_cast<unsigned>(wiring.csi_receiver));
        else if (wiring.bus != CameraWiring::none)
            ports_[camera] = &board_.link_receiver().plug(wiring.lanes, wiring.auxiliary_lane);
    }
    for (const auto& usual : usual_cameras) {
        if (usual.first_board != board_.wiring().first_id) continue;
        SensorModule& module = fit(usual.camera, usual.chip).module;
        const Optics& optics = board_.scene().optics[usual.camera];
        module.nvm =
            usual.calibrated_as ? measured_image(*usual.calibrated_as, optics) : plain_module_nvm;
        if (usual.actuator == nullptr) continue;
        // A calibrated module's actuator gets the focal length that its memory image is made from,
        // so that lens and calibration agree.
        fit(usual.camera, *usual.actuator,
            usual.calibrated_as ? measured_module(*usual.calibrated_as, optics).distortion.efl
                                : plain_module_focal_length);
    }
    if (board_.wiring().first_id != board_with_flash) return;
    for (std::size_t i = 0; i < flashes_.size(); ++i) {
        // The callback keeps `this`, so the object has to stay where it is as long as the flash
        // chips can ask for a pulse.
        FlashChip& chip = flashes_[i].emplace(board_.clock(), FlashChip::Kind::lm3566,
                                              board_.scene(), [this] { return latest_pulse(); });
        board_.bus(flash_places[i].bus).connect(flash_places[i].address, &chip);
        board_.supplies().connect(board_.wiring().flash, chip);
    }
}

Cameras::~Cameras() {
    // The flash places are filled from the front or not at all, so the first empty one ends the
    // loop.
    for (std::size_t i = 0; i < flashes_.size() && flashes_[i]; ++i) {
        board_.bus(flash_places[i].bus).connect(flash_places[i].address, nullptr);
        board_.supplies().disconnect(*flashes_[i]);
    }
    for (unsigned camera = 0; camera < sensors_.size(); ++camera)
        remove(camera);
}

// Takes the flash window that starts last among cameras 0 and 1. If neither starts later than a
// default pulse, the default comes back.
FlashChip::Pulse Cameras::latest_pulse() const {
    FlashChip::Pulse latest;
    for (const auto& sensor : std::span(sensors_).first(2))
        if (sensor && sensor->frame().flash_from > latest.from)
            latest = {sensor->frame().flash_from, sensor->frame().flash_until};
    return latest;
}

// Call this only for a camera that the board has on one of its own buses; anything else is
// refused. `remove` therefore asks for the bus only once it has found a part.
SmbusWire& Cameras::bus_of(unsigned camera) {
    const int bus = board_.wiring().cameras.at(camera).bus;
    if (bus == CameraWiring::none) refuse("camera board", camera, "it has no such camera");
    if (bus >= first_bridged_bus)
        refuse("camera board", camera, "that camera is behind the bridge");
    return board_.bus(static_cast<std::size_t>(bus));
}

// Removes the camera's old sensor and its actuator too, so an actuator has to be fitted after the
// sensor.
ImageSensor& Cameras::fit(unsigned camera, const SensorChip& chip, SensorModule module) {
    remove(camera);
    auto& sensor = sensors_[camera];
    sensor.emplace(board_.clock(), chip, std::move(module), camera);
    const CameraWiring& wiring = board_.wiring().cameras[camera];
    bus_of(camera).connect(chip.bus_address, &*sensor);
    board_.supplies().connect(wiring.needs, *sensor);
    // A sensor with the other kind of lanes answers on the bus, but nobody gets its frames.
    if (chip.has_link() == (wiring.csi_receiver == CameraWiring::none))
        sensor->connect(ports_[camera]);
    // Flipping the lowest bit pairs 0 with 1 and 2 with 3. The sensor that is fitted second makes
    // the pair, so the order of the two doesn't matter.
    if (auto& partner = sensors_[camera ^ 1]) sensor->pair_with(*partner);
    return *sensor;
}

Actuator& Cameras::fit(unsigned camera, const ActuatorChip& chip, double focal_millimetres) {
    // Takes off either kind of actuator, as both would set the same `lens` pointer in the scene.
    remove_actuator(camera);
    Actuator& actuator = actuators_[camera].emplace(board_.clock(), chip, focal_millimetres);
    bus_of(camera).connect(chip.bus_address, &actuator);
    board_.supplies().connect(board_.wiring().focus, actuator);
    board_.scene().optics[camera].lens = &actuator;
    return actuator;
}

PositionActuator& Cameras::fit(unsigned camera, const PositionChip& chip, LensModule lens) {
    remove_actuator(camera);
    Optics& optics = board_.scene().optics[camera];
    // Cameras 0 and 1 have measured modules, whose focal length replaces the caller's. Their
    // memory is written anew for this lens and the chip's current codes, but only if a sensor is
    // already fitted. Other cameras keep the lens as given.
    if (camera < 2) {
        const Position position = camera == 0 ? Position::wide : Position::tele;
        lens.focal_millimetres = measured_module(position, optics).distortion.efl;
        // The wide module's memory leaves unsaid how its Hall sensors are mounted.
        lens.halls[0].is_reversed = position == Position::wide;
        if (has(camera))
            (*this)[camera].module.nvm =
                measured_image(position, optics, lens, chip.codes_a_milliampere, chip.zero_code);
    }
    PositionActuator& actuator = floating_lenses_[camera].emplace(board_.clock(), chip, lens);
    actuator.connect(bus_of(camera));
    board_.supplies().connect(board_.wiring().focus, actuator);
    optics.lens = &actuator.lens();
    return actuator;
}

// Each actuator `fit` calls this first, so a camera has at most one of the two kinds and the early
// return misses nothing. The scene's pointer is cleared before the actuator goes, or it would
// point at a destroyed lens.
void Cameras::remove_actuator(unsigned camera) {
    if (auto& floating = floating_lenses_.at(camera)) {
        board_.scene().optics[camera].lens = nullptr;
        floating->disconnect(bus_of(camera));
        board_.supplies().disconnect(*floating);
        floating.reset();
    }
    auto& actuator = actuators_.at(camera);
    if (!actuator) return;
    board_.scene().optics[camera].lens = nullptr;
    bus_of(camera).connect(actuator->chip().bus_address, nullptr);
    board_.supplies().disconnect(*actuator);
    actuator.reset();
}

// Does nothing for a camera without parts, so the destructor can call it for every number, even
// for cameras the board lacks. The bus address is read from the sensor's chip, so `reset` has to
// come last.
void Cameras::remove(unsigned camera) {
    remove_actuator(camera);
    auto& sensor = sensors_.at(camera);
    if (!sensor) return;
    bus_of(camera).connect(sensor->chip().bus_address, nullptr);
    board_.supplies().disconnect(*sensor);
    sensor.reset();
}

} // namespace chip
