/*
 * Passes a mode on to the Fiske register configuration, so that callers needn't include its
 * header.
 */
#include "camera/system/tunables/default_tunables.h"

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"

bool DefaultHWRegTunablesApply(unsigned int mode) {
    return CIspHWRegConfigFiske::ApplyTunables(mode);
}
