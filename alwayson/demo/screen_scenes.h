#pragma once

#include "alwayson/demo/machine.h"

/// Proximity, light, touch and charging. False when a scene goes wrong.
bool show_screen_and_charger(HubMachine& machine);
