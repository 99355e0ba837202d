/*
 * Starts the firmware; main only calls kqoFirmwareInit.
 */
#include "graphics/core/start.h"

int main() { graphics::kqoFirmwareInit(); }
