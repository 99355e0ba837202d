/*
 * Gathers the hub's services into one table and defines the five of them whose objects live here.
 * A row is found by name and leads through a pointer to the service's object, and the pointers
 * keep the classes out of the header. The same pointers serve as keys when the motion services are
 * marked as left out, so a row can be recognised whatever its name or place.
 */
#include "alwayson/services.h"

#include "alwayson/OSPRY/bus/I2CService.h"
#include "alwayson/OSPRY/sensors/BMI262.h"
#include "alwayson/OSPRY/sensors/Systick.h"

namespace {

ComboAccel accel_service;
ComboGyro gyro_service;
// The chip's object takes references to both sensor services, so it stands below them: objects of
// one file are constructed from top to bottom.
BMI262 inertial_chip_service(accel_service, gyro_service);
Systick systick_service;
I2CService i2c_service;

constexpr std::uint32_t late = OSPRYServiceRecord::late, hidden = OSPRYServiceRecord::hidden;

OSPRYServiceRecord row(const char* name, OSPRYService* instance, std::uint32_t flags = 0,
                       std::uint32_t unit = 0) {
    return {.name = name, .flags = flags, .instance = instance, .unit = unit};
}

} // namespace

namespace OSPRY_services {
// Constant initialisation sets these pointers before any constructor runs. The table copies such
// pointers from several files, whose order of initialisation is otherwise open, and could pick up
// nulls without it.
constinit OSPRYService* const accel = &accel_service;
constinit OSPRYService* const gyro = &gyro_service;
constinit OSPRYService* const inertial_chip = &inertial_chip_service;
constinit OSPRYService* const systick = &systick_service;
constinit OSPRYService* const i2c = &i2c_service;
} // namespace OSPRY_services

namespace services = OSPRY_services;

// The number of rows must agree with the size in the header: one row too few still compiles and
// leaves an empty record at the end.
std::array<OSPRYServiceRecord, 30> OSPRY_service_table{
    row("OSPRYApp", services::app, late),
    row("wakehint", services::wake_hint),
    row("accel", services::accel),
    row("gyro", services::gyro),
    row("profile", services::profile, late),
    row("systick", services::systick, late),
    row("galdrincontrol", services::galdrin_control, late),
    row("galdrin", services::galdrin, late),
    row("isptarsa", services::isp_tarsa, late),
    row("ispcontrol", services::isp_control, late),
    row("bexil", services::bexil, late),
    row("i2c", services::i2c, late),
    row("baseband", services::baseband, late),
    row("bmi262", services::inertial_chip, hidden),
    row("compass", services::compass_601),
    row("compass", services::compass_602),
    row("pressure", services::pressure),
    row("devmotion6", services::device_motion_6),
    row("vqa", services::vqa),
    row("gesture", services::gesture),
    row("orientation", services::orientation),
    row("devmotion", services::device_motion),
    row("devmotion10", services::device_motion_10),
    row("zeph-voicetrigger", services::voice_trigger, late),
    row("zeph-audio", services::audio, late),
    row("prox", services::proximity),
    row("als", services::light, 0, 5),
    row("als2", services::second_light, 0, 6),
    row("ttw", services::touch),
    row("wireless_chrg", services::wireless_charging),
};

void OSPRY_services_leave_motion_out() {
    const OSPRYService* const motion[] = {
        services::vqa,           services::gesture,         services::orientation,
        services::device_motion, services::device_motion_6, services::device_motion_10};
    // Rows are matched by object and not by name, so a row into which a test has put its own
    // service stays untouched. The flag is added to those that the row has already.
    for (OSPRYServiceRecord& record : OSPRY_service_table)
        if (std::ranges::count(motion, record.instance) != 0) record.flags |= record.failed;
}
