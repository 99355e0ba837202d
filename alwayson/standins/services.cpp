// Each of these is announced to the host and knows its unit, but serves nothing else.

#include "alwayson/services.h"

namespace {
/// An object for each pointer.
template <OSPRYService* const*>
OSPRYPlainService stand_in;
} // namespace

namespace OSPRY_services {
constinit OSPRYService* const proximity = &stand_in<&proximity>;
constinit OSPRYService* const light = &stand_in<&light>;
constinit OSPRYService* const second_light = &stand_in<&second_light>;
constinit OSPRYService* const touch = &stand_in<&touch>;
constinit OSPRYService* const wireless_charging = &stand_in<&wireless_charging>;
} // namespace OSPRY_services
