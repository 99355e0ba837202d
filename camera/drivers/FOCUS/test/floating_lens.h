/*
 * Puts a modelled chip with position sensors on the bus, takes the first driver that oisArray
 * yields, and gives it calibration records made for the very lens in the model. Tests run inside
 * with_bus or with_each. attach builds the chip and driver, loads the records, starts and wakes
 * the driver, and then sets gravity and temperature. After that measure() tells where the driver
 * believes the lens to be and place() where the model has it, so the two can be compared.
 */
#pragma once
// A chip with position sensors and its driver, on a board's bus. The factory of the lens's model
// has measured it, and the firmware's own parser reads what that has written.

#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/FOCUS/test/older_modules.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"
#include "camera/system/probe_lists.h"
#include "camera/system/test/board.h"
#include "chip/devices/actuator/position_actuator.h"
#include "chip/devices/calibration/measured.h"

#include <random>

namespace camera::test {

using chip::LensModule, chip::Vector3;
using chip::calibration::Position;

// Lengths go to and from the driver in 256ths of a micrometre: fixed(1.5) is 384. Halves round
// away from zero.
inline constexpr double q8 = 256;
inline int fixed(double micrometres) { return static_cast<int>(std::lround(micrometres * q8)); }

struct Fitting {
    const char* name;
    const chip::PositionChip& chip;
    Position position;
    /// The AD5843 knows how its Hall sensors are mounted by the module's project.
    bool is_first_hall_reversed;
    /// Nobody has measured how its lens departs from a straight line, or how heavy it is.
    bool is_older = false;
    int patience = 33; ///< calls until it has learned a stop

    // Without noise the same lens gives the same readings. For an older module the unmeasured
    // terms are taken out of the lens itself, since its records couldn't account for them.
    LensModule lens() const {
        LensModule it = {.noise = 0};
        it.halls[0].is_reversed = is_first_hall_reversed;
        if (!is_older) return it;
        it.lift[2] = it.lift[3] = 0;
        it.sag = 43;
        it.focus_sensor.is_difference = true;
        it.halls[0].focus_field = it.halls[1].focus_field = {};
        return it;
    }
};
inline const Fitting fittings[] = {
    {"AD5842", chip::actuators::ad5842, Position::wide, false, true, 63},
    {"AD5843, wide", chip::actuators::ad5843, Position::wide, false},
    {"AD5843, tele", chip::actuators::ad5843, Position::tele, true},
    {"AD5844, wide", chip::actuators::ad5844, Position::wide, false},
    {"AD5844, tele", chip::actuators::ad5844, Position::tele, false},
};

struct FloatingLens : PoweredBoard {
    static constexpr unsigned bus_number = 2;

    FloatingLens() { offer.platform = 194; }

    void with_each(const std::function<void(const Fitting&)>& body) {
        with_bus([&] {
            for (const Fitting& it : fittings) {
                SCOPED_TRACE(it.name);
                attach(it, it.lens());
                body(it);
            }
        });
    }
    void with_bus(const std::function<void()>& body) {
        powered([&](Configurator& system) {
            bus = system.SMBInstanceGet(bus_number);
            bus->SetSMBRegisters(bus_number, false);
            body();
            // The driver uses the bus, so it goes before the board loses its power.
            driver = nullptr;
        });
    }

    /// A chip that nobody has told of its module.
    void fit(const chip::PositionChip& kind, const LensModule& lens) {
        driver = nullptr;
        // The bus has to let go of the old chip before emplace destroys it. The driver that spoke
        // to it is gone by then.
        if (model) model->disconnect(board.bus(bus_number));
        model.emplace(board.clock(), kind, lens);
        model->connect(board.bus(bus_number));
        model->set(true);
        const sCImageSensorInfo info = {};
        // The cast is unchecked, so whatever a probe in this list returns has to be a COisDevice.
        for (auto* probe = oisArray; driver == nullptr && *probe != nullptr; ++probe)
            driver.reset(static_cast<COisDevice*>((*probe)(bus, "Lens", nullptr, &info, 0)));
        ASSERT_NE(driver, nullptr);
    }
    void attach(const Fitting& it, LensModule lens) {
        const chip::Optics optics = {.field = it.position == Position::wide ? 0.696f : 0.348f};
        // Replaces the focal length the caller's lens came with, so that the lens and the records
        // describe the same optics.
        lens.focal_millimetres = measured_module(it.position, optics).distortion.efl;
        fit(it.chip, lens);
        aps = std::make_unique<sApsCalData>();
        const auto ois = std::make_unique<sOisCalData>();
        if (it.is_older) {
            *aps = older_focus_record(lens, it.chip.codes_a_milliampere);
            *ois = older_stabiliser_record(lens, it.chip.codes_a_milliampere);
        } else {
            // The image is made from this lens and this chip's current scale, then read by the
            // parser, so a mismatch between writer and parser shows here too.
            auto image = measured_image(it.position, optics, lens, it.chip.codes_a_milliampere);
            CNVMParserDualCamera parser("NVM", nullptr, image);
            EXPECT_EQ(parser.GetAPSCalData(aps.get()), 0u);
            EXPECT_EQ(parser.GetOISCalData(ois.get()), 0u);
        }
        driver->APSCalibrationDataSet(aps.get());
        driver->OisCalibrationDataSet(ois.get());
        driver->SetOISBias(true);
        driver->SetAPSBias(true);
        driver->Start();
        driver->Standby(false);
        // Each test begins with the lens looking up at the temperature of its calibration, and has
        // to change these itself if it wants others.
        turn(1);
        warm(LensModule::calibrated_at);
    }
    /// 1: the lens looks up.
    void turn(double z) {
        // Model and driver are told the same, or the driver would correct for a pull that the lens
        // doesn't feel.
        model->set_gravity({0, 0, z});
        driver->UpdateZGravity(static_cast<float>(z), false);
    }
    void warm(double celsius) {
        model->set_temperature(celsius);
        driver->TemperatureSet(static_cast<float>(celsius));
    }

    // x and y come first, because the height is worked out for the place they give. Nothing waits
    // here, so a moving lens is caught on its way.
    Vector3 measure() {
        int x = 0, y = 0, z = 0;
        driver->OisGetPosition(&x, &y, true);
        driver->APSDeltaGetPosition(&z, x, y, 0, false, false);
        return Vector3{x / q8, y / q8, z / q8};
    }
    /// When it has come to rest.
    Vector3 place() {
        // Gives the lens time to settle. The place then comes from the model itself and not
        // through the sensors.
        pellum::port::sleep(500);
        return model->lens().place();
    }

    CSMBusController* bus = nullptr;
    std::optional<chip::PositionActuator> model;
    std::unique_ptr<COisDevice> driver;
    std::unique_ptr<sApsCalData> aps; ///< what the module's memory says of the focus
    // A fixed seed, so each test draws the same numbers on every run.
    std::mt19937 dice{61};
    double between(double low, double high) {
        return std::uniform_real_distribution(low, high)(dice);
    }
};

} // namespace camera::test
