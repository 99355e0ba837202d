#pragma once
// The demonstration's scenes after those of the inertial chip. False when one goes wrong.

#include "alwayson/demo/machine.h"

bool show_environment(HubMachine& machine);
bool show_camera_and_trace(HubMachine& machine);
bool show_voice(HubMachine& machine);
