// Each of these is announced to the host and knows its unit, but serves nothing else.

#include "alwayson/services.h"

#include "alwayson/OSPRY/profile.h"

namespace {
/// An object for each pointer.
template <OSPRYService* const*>
OSPRYPlainService stand_in;
} // namespace

namespace OSPRY_services {
constinit OSPRYService* const compass_602 = &stand_in<&compass_602>;
constinit OSPRYService* const compass_601 = &stand_in<&compass_601>;
constinit OSPRYService* const pressure = &stand_in<&pressure>;
constinit OSPRYService* const app = &stand_in<&app>;
constinit OSPRYService* const wake_hint = &stand_in<&wake_hint>;
constinit OSPRYService* const profile = &stand_in<&profile>;
constinit OSPRYService* const baseband = &stand_in<&baseband>;
constinit OSPRYService* const bexil = &stand_in<&bexil>;
constinit OSPRYService* const galdrin_control = &stand_in<&galdrin_control>;
constinit OSPRYService* const galdrin = &stand_in<&galdrin>;
constinit OSPRYService* const isp_tarsa = &stand_in<&isp_tarsa>;
constinit OSPRYService* const isp_control = &stand_in<&isp_control>;
constinit OSPRYService* const device_motion = &stand_in<&device_motion>;
constinit OSPRYService* const device_motion_6 = &stand_in<&device_motion_6>;
constinit OSPRYService* const device_motion_10 = &stand_in<&device_motion_10>;
constinit OSPRYService* const vqa = &stand_in<&vqa>;
constinit OSPRYService* const gesture = &stand_in<&gesture>;
constinit OSPRYService* const orientation = &stand_in<&orientation>;
constinit OSPRYService* const voice_trigger = &stand_in<&voice_trigger>;
constinit OSPRYService* const audio = &stand_in<&audio>;
constinit OSPRYService* const proximity = &stand_in<&proximity>;
constinit OSPRYService* const light = &stand_in<&light>;
constinit OSPRYService* const second_light = &stand_in<&second_light>;
constinit OSPRYService* const touch = &stand_in<&touch>;
constinit OSPRYService* const wireless_charging = &stand_in<&wireless_charging>;
} // namespace OSPRY_services

void OSPRY_profile_wake(std::uint32_t, std::uint64_t) {}
