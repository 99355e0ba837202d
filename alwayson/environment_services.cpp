/*
 * Holds the two compass services and the pressure service as static objects, and offers each to
 * the rest of the firmware as a pointer to OSPRYService that is set at compile time.
 */
#include "alwayson/OSPRY/compass/HSCDTD601A.h"
#include "alwayson/OSPRY/compass/HSCDTD602A.h"
#include "alwayson/OSPRY/pressure/BMP284.h"
#include "alwayson/services.h"

namespace {
HSCDTD601A compass_601_service;
HSCDTD602A compass_602_service;
BMP284 pressure_service;
} // namespace

namespace OSPRY_services {
constinit OSPRYService* const compass_601 = &compass_601_service;
constinit OSPRYService* const compass_602 = &compass_602_service;
constinit OSPRYService* const pressure = &pressure_service;
} // namespace OSPRY_services
