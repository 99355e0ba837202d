/*
 * Holds the services for the app, wake hints, Bexil and profiling as static objects, and offers
 * them as OSPRYService pointers set at compile time. Three profilers work on the one profile
 * service, each with its own mask words.
 */
#include "alwayson/OSPRY/profile/ProfileService.h"
#include "alwayson/OSPRY/services/BexilService.h"
#include "alwayson/OSPRY/services/OSPRYApp.h"
#include "alwayson/OSPRY/services/OSPRYWakeHint.h"
#include "alwayson/services.h"

namespace {

OSPRYApp app_service;
OSPRYWakeHint wake_hint_service;
BexilService bexil_service;

ProfileService profile_service;
std::uint32_t serial_masks[3], wake_masks[1], motion_masks[8];
// The profilers take the service by reference, so it is defined, and thus constructed, before
// them.
Profiler serial_profiler(profile_service, zeph::profile::serial, serial_masks);
WakeProfiler wake_profiler(profile_service, zeph::profile::wakes, wake_masks);
Profiler motion_profiler(profile_service, zeph::profile::motion, motion_masks);

} // namespace

namespace OSPRY_services {
constinit OSPRYService* const app = &app_service;
constinit OSPRYService* const wake_hint = &wake_hint_service;
constinit OSPRYService* const bexil = &bexil_service;
constinit OSPRYService* const profile = &profile_service;
} // namespace OSPRY_services
