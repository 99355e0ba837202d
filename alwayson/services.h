#pragma once
// The hub's services and endpoints. Each subsystem defines the objects of its own services.

#include "alwayson/OSPRY/core/OSPRY_init.h"
#include "alwayson/OSPRY/endpoints/InterruptSharedMemoryEndpoint.h"

#include <array>

/// In the order of the start. A test may put a service of its own into a row beforehand.
extern std::array<OSPRYServiceRecord, 30> OSPRY_service_table;
extern const std::array<OSPRYEndpointRoute, 9> OSPRY_endpoint_routes;

/// For bringing sensors up and measuring them: the motion services would keep them running.
void OSPRY_services_leave_motion_out();

/// Part of the board's set-up: the link is there before its service starts.
void OSPRY_modem_link_start(RunLoop* loop);

/// The camera's links, which their services start.
extern InterruptSharedMemoryEndpoint OSPRY_galdrin_endpoint, OSPRY_isptarsa_endpoint,
    OSPRY_ispcontrol_endpoint;
/// Takes over what the host's loader has chosen.
void OSPRY_endpoints_configure();

// Pointers, so that this header needs none of the classes. Define them `constinit`.
namespace OSPRY_services {
extern OSPRYService *const accel, *const gyro, *const inertial_chip, *const systick, *const i2c;
extern OSPRYService *const compass_602, *const compass_601, *const pressure;
extern OSPRYService *const app, *const wake_hint, *const profile, *const baseband, *const bexil;
extern OSPRYService *const galdrin_control, *const galdrin, *const isp_tarsa, *const isp_control;
extern OSPRYService *const device_motion, *const device_motion_6, *const device_motion_10;
extern OSPRYService *const vqa, *const gesture, *const orientation;
extern OSPRYService *const voice_trigger, *const audio;
extern OSPRYService *const proximity, *const light, *const second_light,
                                                        *const touch, *const wireless_charging;
} // namespace OSPRY_services
